import type { AwakeHold, Power } from '../../../platform/power.ts'
import type { Log } from '../../ground/log.ts'

/** What the system tells whoever asks why the computer stays awake. */
const REASON = 'Keep this computer awake'

export type OwnHold = ReturnType<typeof createAwakeHold>

/**
 * Keeps the computer from falling asleep for one owner, who says at each look whether it should. A hold that died is
 * replaced; one that the system refuses is asked for again at the next look.
 */
export function createAwakeHold({
  owner,
  keepAwake,
  log,
}: {
  /** For the log. */
  owner: string
  keepAwake: Power['keepAwake']
  log: Log
}) {
  let hold: AwakeHold | undefined
  /** Told once, and again when it is over: a system that refuses every hold would fill the log. */
  let isRefused = false
  /** Once between two looks: each new one might be ended as soon as it is there. */
  let mayReplace = true

  return {
    /** `why` goes into the log with a change. */
    follow(wanted: boolean, why: string) {
      mayReplace = true
      if (wanted === (hold !== undefined)) return
      if (!isRefused) log(why)
      if (wanted) take()
      else end()
    },
  }

  function take() {
    const taken = keepAwake(REASON, () => {
      if (hold !== taken) return
      log(`keep awake: the hold for ${owner} ended by itself`)
      end()
      if (mayReplace) take()
      mayReplace = false
    })
    hold = taken
    void taken.held().then((isHeld) => {
      if (hold !== taken) return
      if (isHeld === isRefused) log(`keep awake: the system ${isHeld ? 'grants' : 'refuses'} a hold for ${owner}`)
      isRefused = !isHeld
      if (!isHeld) end()
    })
  }

  function end() {
    hold?.end()
    hold = undefined
  }
}
