import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import { COMPANION_ZONES } from '../../ground/hosted-service.ts'
import { COMPANION_TOKEN } from '../../ground/token-forms.ts'
import { isTailnetName } from '../../places/servers/tailnet.ts'
import type { CredentialDocument } from '../../this-computer/credentials/secure-credential-state.ts'
import { controlPlaneOrigin } from '../account/control-plane-origin.ts'
import { isBare } from '../account/forms.ts'
import { PORTS } from '../companion/ports.ts'

/** The computer whose window this app is, and the token by which that one knows this app. */
export interface DesktopCompanionAccess {
  readonly endpoint: string
  readonly token: string
  readonly deviceId: string
  readonly serverName: string
}

const FIELD = 'desktopCompanionRemote'
const MANAGED_NAME = /^c-[0-9a-f]{32}\.(.+)$/
const HAS_SCHEME = /^https?:\/\//i

/** Whether a secure address has this host. The control plane of a development world gives out addresses at its own. */
function managedCompanionHostname(host: string, env: NodeJS.ProcessEnv = process.env): boolean {
  const ownPlane = URL.parse(controlPlaneOrigin(env.KIV_CONTROL_PLANE_URL ?? ''))?.hostname
  return host === ownPlane || COMPANION_ZONES.includes(MANAGED_NAME.exec(host)?.[1] ?? '')
}

/**
 * The origin at which another computer's companion answers, or an empty text. A token that lasts may only go there by https,
 * or within a tailnet, which encrypts by itself.
 */
export function normalizeDesktopCompanionEndpoint(input: string, env: NodeJS.ProcessEnv = process.env): string {
  const given = input.trim()
  const isTailnet = isTailnetName(given.replace(/(:\d+)?\/?$/, ''))
  const url = URL.parse(HAS_SCHEME.test(given) ? given : `${isTailnet ? 'http' : 'https'}://${given}`)
  if (!url || !isBare(url) || url.port === '0') return ''
  const { protocol, hostname } = url
  if (protocol === 'https:') return managedCompanionHostname(hostname, env) ? url.origin : ''
  if (protocol !== 'http:' || !isTailnetName(hostname)) return ''
  url.port ||= String(PORTS.devices)
  return url.origin
}

/** A name as others gave it, on one line. */
export const plainName = (name: string, otherwise: string): string =>
  name
    .replace(/\p{Cc}/gu, ' ')
    .trim()
    .slice(0, 80) || otherwise

const accessForm = cleaner(
  v.object({
    endpoint: v.string(),
    token: v.pipe(v.string(), v.regex(COMPANION_TOKEN)),
    deviceId: v.pipe(v.string(), v.regex(/^[0-9a-f-]{36}$/i)),
    serverName: v.fallback(v.string(), ''),
  }),
)

export function readDesktopCompanionAccess(
  value: unknown,
  env?: NodeJS.ProcessEnv,
): DesktopCompanionAccess | undefined {
  const read = accessForm(value)
  const endpoint = read && normalizeDesktopCompanionEndpoint(read.endpoint, env)
  return endpoint
    ? { ...read, endpoint, serverName: plainName(read.serverName, new URL(endpoint).hostname) }
    : undefined
}

/** The access among the person's keys. One that can't be used counts as none: the app then is one of its own. */
export const desktopCompanionAccess = (document: CredentialDocument, env?: NodeJS.ProcessEnv) =>
  readDesktopCompanionAccess(document[FIELD], env)

export const withDesktopCompanionAccess = (
  document: CredentialDocument,
  access: DesktopCompanionAccess,
): CredentialDocument => ({ ...document, [FIELD]: access })

export function withoutDesktopCompanionAccess({ [FIELD]: _, ...rest }: CredentialDocument): CredentialDocument {
  return rest
}
