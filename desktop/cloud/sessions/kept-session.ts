import { type Clock, realClock } from '../../ground/clock.ts'
import { CODES_COUNT_MS } from '../cloud-account/code-allowance.ts'
import type { CloudTarget, OwnerSession } from './owner-session.ts'

/** Whoever comes back sooner would need one more of the few codes. */
const KEPT_MS = CODES_COUNT_MS
/** A session that took the place of a refused one is taken for good after this long. */
const TRUSTED_MS = 3_600_000

interface Held {
  readonly session: Promise<OwnerSession>
  /** When it took the place of one that the Cloud no longer knew. */
  readonly renewedAt?: number
}

/** One session at one Cloud, for all who work there. It is signed out some minutes after the last of them. */
export function createKeptSession({
  open,
  isAsleep,
  clock = realClock,
}: {
  readonly open: (target: CloudTarget) => Promise<OwnerSession>
  /** Signing out would wake it. */
  readonly isAsleep: () => boolean
  readonly clock?: Clock
}) {
  let held: Held | undefined
  let working = 0
  let stopWaiting = () => {}

  return {
    held: () => held !== undefined,
    /** Closing it keeps it for whoever comes next. */
    async at(target: CloudTarget): Promise<OwnerSession> {
      await use(() => take(target).session)
      return {
        origin: target.origin,
        call: (...asked) => over(target, (session) => session.call(...asked)),
        upload: (...asked) => over(target, (session) => session.upload(...asked)),
        fetch: (...asked) => over(target, (session) => session.fetch(...asked)),
        close: async () => {},
      }
    },
    /** Hands it over to whoever has still something to say there, and keeps it no longer. */
    async giveAway(): Promise<OwnerSession | undefined> {
      const last = held
      held = undefined
      return last?.session.catch(() => undefined)
    },
    end,
  }

  function take(target: CloudTarget, renewedAt?: number): Held {
    if (held) return held
    const session = open(target)
    const opening: Held = { session, ...(renewedAt !== undefined && { renewedAt }) }
    held = opening
    session.catch(() => {
      if (held === opening) held = undefined
    })
    return opening
  }

  async function use<Result>(work: () => Promise<Result>): Promise<Result> {
    stopWaiting()
    working += 1
    try {
      return await work()
    } finally {
      working -= 1
      if (working === 0) endLater()
    }
  }

  function endLater() {
    stopWaiting()
    if (held) stopWaiting = clock.after(KEPT_MS, () => (isAsleep() ? endLater() : end()))
  }

  /** Asks once more with a new session when the Cloud no longer knows this one. */
  function over<Answer extends { readonly status: number }>(
    target: CloudTarget,
    ask: (session: OwnerSession) => Promise<Answer>,
  ): Promise<Answer> {
    return use(async () => {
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
    })
  }

  async function end() {
    const last = held
    held = undefined
    await last?.session.then((session) => session.close()).catch(() => {})
  }
}
export type KeptSession = ReturnType<typeof createKeptSession>
