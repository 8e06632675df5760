import type { Clock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'

/** Whoever stops to think for so long writes on at this computer's page. */
const QUIET_MS = 30_000

/** Takes the window from My Cloud's page to this computer's once the bots run here, but never under somebody's hands. */
export function createShowHere({
  isRunning,
  showingCloud,
  lastInput,
  openLocal,
  clock,
  log,
}: {
  readonly isRunning: () => boolean
  readonly showingCloud: () => boolean
  /** When the person last typed or clicked in the window. */
  readonly lastInput: () => number
  readonly openLocal: () => void
  readonly clock: Clock
  readonly log: Log
}) {
  let callOff = () => {}

  return function showHere() {
    callOff()
    if (!isRunning() || !showingCloud()) return
    const quiet = clock.now() - lastInput()
    if (quiet >= 0 && quiet < QUIET_MS) {
      callOff = clock.after(QUIET_MS - quiet, showHere)
      return
    }
    log('one home: this computer runs the bots, so the window shows this computer')
    openLocal()
  }
}
