import { isLoopbackHost } from './server-address.ts'
import { isTailnetHost } from './tailnet.ts'

/** Why a saved server can't be used now. Every page that says so says it from this word. */
export type PlaceReach =
  | 'not-running'
  | 'access-removed'
  | 'needs-update'
  | 'other-network'
  | 'tailscale-off'
  | 'this-machine-only'
  | 'not-answering'
  | 'address-unknown'
  | 'certificate'
  | 'something-else'
  | 'insecure'
  | 'unreachable'

/** How a saved server was when it was last looked at. */
export interface ServerStatus {
  readonly state?: string | undefined
  /** Why it doesn't answer. */
  readonly cause?: string | undefined
  /** It runs an older release than this app. */
  readonly behind?: boolean | undefined
}

interface Facts {
  readonly origin?: string | undefined
  readonly status?: ServerStatus | undefined
  /** The address is this end of a tunnel, and says nothing of the computer at the other. */
  readonly tunnelled?: boolean | undefined
  /** Whether this computer is on a tailnet now, where that is known. */
  readonly onTailnet?: boolean | undefined
  /** The address is of another tailnet than this computer's. */
  readonly otherTailnet?: boolean | undefined
}

const causes: Readonly<Record<string, PlaceReach>> = {
  refused: 'not-running',
  // A gateway answered for a server that has stopped.
  proxy: 'not-running',
  dns: 'address-unknown',
  timeout: 'not-answering',
  noRoute: 'not-answering',
  certificate: 'certificate',
  notZelk: 'something-else',
}

/** Names only what a look at the server has really seen, and nothing that may pass by itself. */
export function placeReach(facts: Facts): PlaceReach | undefined {
  const { origin, status = {}, tunnelled, onTailnet, otherTailnet } = facts
  const { state, cause = '', behind } = status
  if (state === 'signedOut') return 'access-removed'
  if (state === 'insecure') return 'insecure'
  const failing = state === 'cantReach'
  if (otherTailnet && (failing || !state || state === 'checking')) return 'other-network'
  if (!failing) return state === 'connected' && behind ? 'needs-update' : undefined

  const host = (origin && URL.parse(origin)?.hostname) || ''
  if (!tunnelled && isLoopbackHost(host)) return 'this-machine-only'
  if (tunnelled && cause === 'refused') return 'unreachable'
  const silent = ['dns', 'timeout', 'noRoute'].includes(cause)
  if (silent && isTailnetHost(host)) {
    if (onTailnet === false) return 'tailscale-off'
    if (cause === 'dns') return 'other-network'
  }
  return Object.hasOwn(causes, cause) ? causes[cause] : 'unreachable'
}
