import * as v from 'valibot'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import { askServer, type Fetch } from '../servers/descriptor.ts'

const LOOK_MS = 3_000

const text = v.fallback(v.optional(v.string()), undefined)
const answer = v.fallback(v.object({ kind: text, environmentId: text }), {})

/** "in": its page would open ready. "own": it is this computer's own server. "gone": nothing answers. */
export type ServerLook = 'in' | 'own' | 'sign-in' | 'gone'

export interface LookNeeds {
  /** With the main window's cookies. */
  readonly fetch: Fetch
  /** This computer's own, as its server tells it. */
  readonly ownEnvironmentId: () => Promise<string | undefined>
  readonly timeLimit?: () => AbortSignal
}

/** Finds out what a saved server's page would show, before the window goes there. */
export async function lookAtSavedServer(
  origin: string,
  { fetch, ownEnvironmentId, timeLimit = () => AbortSignal.timeout(LOOK_MS) }: LookNeeds,
): Promise<ServerLook> {
  const signal = timeLimit()
  const timeIsUp = new Promise<undefined>((done) => {
    signal.addEventListener('abort', () => done(undefined), { once: true })
  })
  const inTime = <Answer>(asked: Promise<Answer>) => Promise.race([asked.catch(() => undefined), timeIsUp])
  const ask = async (path: string, credentials: 'include' | 'omit') => {
    const response = await askServer(fetch, origin + path, { credentials, signal, redirect: 'manual' })
    const body = await response.json().catch(() => undefined)
    return { status: response.status, ...v.parse(answer, body) }
  }
  const [server, session, ownId] = await Promise.all([
    inTime(ask(DESCRIPTOR, 'omit')),
    inTime(ask('/api/auth/session', 'include')),
    inTime(ownEnvironmentId()),
  ])

  // A proxy answers in this way for a server that has stopped.
  if (!server || server.status >= 500) return 'gone'
  if (ownId && [server.environmentId, session?.environmentId].includes(ownId)) return 'own'
  // Any other kind is let in for running on the server's own machine, which the page isn't.
  return session?.status === 200 && session.kind === 'session' ? 'in' : 'sign-in'
}
