import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'

const WAITS_MS = [1_000, 5_000, 15_000]
/** One that worked for so long has a fresh start when it dies. */
const STABLE_MS = 120_000

export const HELPER_RESTARTING = 'Computer control stopped because its helper crashed. Marlzelk is restarting it.'
export const HELPER_KEEPS_CRASHING =
  "Computer control's helper keeps crashing, so Marlzelk stopped restarting it. Quit and reopen Marlzelk to try again."

/** Starts the driver again after it died while it worked: three times, with longer and longer waits. */
export function createHelperRestarts({
  restart,
  report,
  log = () => {},
  clock = realClock,
}: {
  /** Whether it works again. "needs-person" when only they can mend it, which they know by then. */
  restart(): Promise<boolean | 'needs-person'>
  report(reason: string): void
  log?: Log
  clock?: Clock
}) {
  let begun = 0
  let workedSince: number | undefined
  /** Tells whether what came of a restart is still wanted. */
  let turn = 0
  let callOff = () => {}

  function tryAgain() {
    callOff()
    const waitMs = WAITS_MS[begun]
    if (waitMs === undefined) {
      log(`helper kept crashing; stopped after ${begun} restarts`)
      return report(HELPER_KEEPS_CRASHING)
    }
    begun += 1
    const own = ++turn
    report(HELPER_RESTARTING)
    callOff = clock.after(waitMs, async () => {
      const came = await Promise.try(restart).catch((error) => {
        log(`helper restart failed: ${reasonOf(error)}`)
        return false
      })
      if (own !== turn || came === 'needs-person') return
      if (came) workedSince = clock.now()
      else tryAgain()
    })
  }

  return {
    /** It works, whoever started it. */
    started() {
      workedSince = clock.now()
    },
    /** It died while it worked. */
    exited(how: string) {
      if (workedSince !== undefined && clock.now() - workedSince >= STABLE_MS) begun = 0
      workedSince = undefined
      log(`helper exited: ${how}`)
      tryAgain()
    },
    /** The person or the app took it in hand. */
    reset() {
      callOff()
      turn += 1
      begun = 0
      workedSince = undefined
    },
  }
}
