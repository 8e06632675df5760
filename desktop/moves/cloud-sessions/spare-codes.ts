import { type Clock, realClock } from '../../ground/clock.ts'
import type { Fetch } from '../../ground/requests.ts'
import { whoAnswers } from '../../places/places-together/who-answers.ts'
import type { CloudTarget, OwnerSession } from './owner-session.ts'

/** After a code that let nobody in. */
const WAIT_MS = 120_000
/** The longest that the service's own limit is taken at its word: this computer's bots may wait for it. */
const LIMIT_MS = 600_000

/**
 * Opens sessions for work that asks again and again. The hosted service gives only ten codes in ten minutes, and a Cloud
 * that refuses them all would leave none for the person's own way in.
 */
export function sparingCodes(
  open: (target: CloudTarget) => Promise<OwnerSession>,
  { fetch, clock = realClock }: { readonly fetch: Fetch; readonly clock?: Clock },
) {
  let refused:
    | { readonly origin: string; readonly until: number; readonly error: unknown; readonly isDown: boolean }
    | undefined
  /** Once in a run of failures. */
  let wasEarly = false

  return async ({ grant, ...target }: CloudTarget): Promise<OwnerSession> => {
    const { origin } = target
    if (refused?.origin === origin && clock.now() < refused.until) {
      const { error, isDown } = refused
      // One that was only starting again lets this computer's bots go on as soon as it answers.
      if (!isDown || wasEarly || !(await whoAnswers(origin, { fetch, clock }))) throw error
      wasEarly = true
    }
    let isSpent = false
    try {
      const session = await open({
        ...target,
        async grant() {
          const code = await grant()
          isSpent = true
          return code
        },
      })
      refused = undefined
      wasEarly = false
      return session
    } catch (error) {
      const { status, retryAfter } = Object(Object(error).cause)
      const wait = status === 429 && retryAfter > 0 ? Math.min(retryAfter * 1_000, LIMIT_MS) : WAIT_MS
      const isDown = isSpent && (Object(error).status ?? 500) >= 500
      if (isSpent || status === 429) refused = { origin, until: clock.now() + wait, error, isDown }
      throw error
    }
  }
}
