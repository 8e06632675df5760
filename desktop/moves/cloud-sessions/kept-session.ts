import { type Clock, realClock } from '../../ground/clock.ts'
import type { CloudTarget, OwnerSession } from './owner-session.ts'
import { createSharedUse } from './shared-use.ts'

/** A session that took the place of a refused one is taken for good after this long. */
const TRUSTED_MS = 3_600_000

interface Held {
  readonly origin: string
  readonly session: Promise<OwnerSession>
  /** When it took the place of one that the Cloud no longer knew. */
  readonly renewedAt?: number
}

/**
 * One owner session for all that a move does at a Cloud. Each new one costs a sign-in code, and the hosted service gives
 * only ten in ten minutes, the person's own way into their Cloud included.
 */
export function createKeptSession({
  open,
  clock = realClock,
}: {
  readonly open: (target: CloudTarget) => Promise<OwnerSession>
  readonly clock?: Clock
}) {
  const use = createSharedUse()
  let held: Held | undefined

  const kept = {
    held: () => held !== undefined,
    /** The session at this Cloud. Closing it keeps it for whoever comes next. */
    async at(target: CloudTarget): Promise<OwnerSession> {
      await take(target).session
      return {
        origin: target.origin,
        call: (...asked) => over(target, (session) => session.call(...asked)),
        upload: (...asked) => over(target, (session) => session.upload(...asked)),
        fetch: (...asked) => over(target, (session) => session.fetch(...asked)),
        close: async () => {},
      }
    },
    /** One of those who need it: it is signed out once the last of them has let go. */
    user() {
      const mine = use.join()
      return {
        open(target: CloudTarget): Promise<OwnerSession> {
          mine.begin()
          return kept.at(target)
        },
        async release() {
          if (mine.end()) await signOut()
        },
      }
    },
    /** Hands it over to whoever has still something to say there, and keeps it no longer. */
    async giveAway(): Promise<OwnerSession | undefined> {
      const last = held
      held = undefined
      return last?.session.catch(() => undefined)
    },
    /** Whoever still uses it: the app ends. */
    async end() {
      use.stop()
      await signOut()
    },
  }
  return kept

  function take({ origin, ...target }: CloudTarget, renewedAt?: number): Held {
    if (held && held.origin !== origin) void signOut()
    if (held) return held
    const session = open({ origin, ...target })
    const opening: Held = { origin, session, ...(renewedAt !== undefined && { renewedAt }) }
    held = opening
    session.catch(() => {
      if (held === opening) held = undefined
    })
    return opening
  }

  /** Asks once more with a new session when the Cloud no longer knows this one. */
  async function over<Answer extends { readonly status: number }>(
    target: CloudTarget,
    ask: (session: OwnerSession) => Promise<Answer>,
  ): Promise<Answer> {
    const mine = take(target)
    const answer = await ask(await mine.session)
    if (answer.status !== 401) return answer
    if (held === mine) {
      // Where no session sticks, another code would be spent for nothing.
      if (mine.renewedAt !== undefined && clock.now() - mine.renewedAt < TRUSTED_MS) return answer
      held = undefined
      take(target, clock.now())
    }
    if (answer instanceof Response) await answer.body?.cancel()
    return ask(await take(target).session)
  }

  async function signOut() {
    const last = held
    held = undefined
    await last?.session.then((session) => session.close()).catch(() => {})
  }
}
export type KeptSession = ReturnType<typeof createKeptSession>
