import type { Life } from '../../../platform/life.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { LaunchState } from '../launch/launch-state.ts'
import { HIDDEN_START } from '../native/hidden-start.ts'

const RELAUNCH_DELAY_MS = 250

/**
 * Quits and starts the app again with its present arguments, from which the links it has acted on are gone. Whoever has its
 * window open gets it back, also where the app had started out of sight.
 */
export function createRelaunch({
  life,
  launch,
  clock = realClock,
}: {
  life: Life
  launch: LaunchState
  clock?: Clock
}) {
  return () => {
    if (launch.quitting) return
    launch.quitting = true
    // The page that asked still gets its answer.
    clock.after(RELAUNCH_DELAY_MS, () => {
      life.restart(life.args.filter((arg) => launch.hiddenStart || arg !== HIDDEN_START))
      life.quit()
    })
  }
}
