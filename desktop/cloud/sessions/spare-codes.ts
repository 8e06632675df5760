import type { Clock } from '../../ground/clock.ts'
import type { Fetch } from '../../ground/requests.ts'
import { whoAnswers } from '../../places/places-together/who-answers.ts'
import type { CloudTarget, OwnerSession } from './owner-session.ts'

/** After a code that let nobody in. */
const WAIT_MS = 120_000

/** Opens sessions at one Cloud for work that asks again and again: where none is let in, each try would cost a code. */
export function sparingCodes(
  open: (target: CloudTarget) => Promise<OwnerSession>,
  { fetch, clock }: { readonly fetch: Fetch; readonly clock: Clock },
) {
  let refused: { readonly until: number; readonly error: unknown; readonly isDown: boolean } | undefined
  /** Once in a run of failures. */
  let wasEarly = false

  return async ({ grant, ...target }: CloudTarget): Promise<OwnerSession> => {
    if (refused && clock.now() < refused.until) {
      const { error, isDown } = refused
      // One that was only starting again lets this computer's bots go on as soon as it answers.
      if (!isDown || wasEarly || !(await whoAnswers(target.origin, { fetch, clock }))) throw error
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
      const isDown = (Object(error).status ?? 500) >= 500
      if (isSpent) refused = { until: clock.now() + WAIT_MS, error, isDown }
      throw error
    }
  }
}
