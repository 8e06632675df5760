import * as v from 'valibot'
import { failureKind } from '../../ground/network-failure.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'

const LOOK_MS = 3_000

const text = v.fallback(v.optional(v.string()), undefined)
const answer = v.fallback(v.object({ kind: text, environmentId: text }), {})

/**
 * "in": its page would open ready. "own": it is this computer's own server. "gone": nothing answers. "untrusted": its
 * certificate keeps the window away. "cut off": the way to it didn't open in time.
 */
type ServerLook = 'in' | 'own' | 'sign-in' | 'gone' | 'untrusted' | 'cut off'

export interface LookNeeds {
  /** With the main window's cookies. */
  readonly fetch: Fetch
  /** Whether somebody else may have its address. */
  readonly isStranger: (origin: string) => Promise<boolean>
  /** This computer's own, as its server tells it. */
  readonly ownEnvironmentId: () => Promise<string | undefined>
  /** Whether the way to a server behind SSH is open, or opens in time. */
  readonly tunnelReady: (id: string, ms: number) => Promise<boolean>
  readonly timeLimit?: () => AbortSignal
}

/** Finds out what a saved server's page would show, before the window goes there. */
export async function lookAtSavedServer(
  { id, origin, ssh }: Pick<RemoteEntry, 'id' | 'origin' | 'ssh'>,
  { fetch, isStranger, ownEnvironmentId, tunnelReady, timeLimit = () => AbortSignal.timeout(LOOK_MS) }: LookNeeds,
): Promise<ServerLook> {
  if (ssh && !(await tunnelReady(id, LOOK_MS))) return 'cut off'
  const signal = timeLimit()
  const timeIsUp = new Promise<undefined>((done) => {
    signal.addEventListener('abort', () => done(undefined), { once: true })
  })
  let isUntrusted = false
  const read = async (path: string, credentials: 'include' | 'omit') => {
    const told = await ask(origin + path, { fetch, credentials, signal, redirect: 'manual' })
    if (told.outcome === 'nothing') {
      isUntrusted ||= failureKind(told.error) === 'certificate'
      return undefined
    }
    return { status: told.status, ...v.parse(answer, told.outcome === 'answer' && told.json) }
  }
  const strange = isStranger(origin)
  const [server, session, ownId] = await Promise.all([
    read(DESCRIPTOR, 'omit'),
    read('/api/auth/session', 'include'),
    Promise.race([ownEnvironmentId().catch(() => undefined), timeIsUp]),
  ])

  if (isUntrusted) return 'untrusted'
  // A proxy answers in this way for a server that has stopped.
  if (!server || server.status >= 500 || (await strange)) return 'gone'
  if (ownId && [server.environmentId, session?.environmentId].includes(ownId)) return 'own'
  // Any other kind is let in for running on the server's own machine, which the page isn't.
  return session?.status === 200 && session.kind === 'session' ? 'in' : 'sign-in'
}
