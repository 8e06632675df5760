import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'

const EVERY_MS = 15_000
const MISSES = 2

/** Notices a driver that no longer answers, though it has not ended. One that is started again gets a new watch. */
export function watchDriver({
  alive,
  restart,
  log,
  clock = realClock,
}: {
  alive(): Promise<boolean>
  restart(): unknown
  log: Log
  clock?: Clock
}) {
  let stopped = false
  let missed = 0
  let callOff = clock.after(EVERY_MS, look)

  async function look() {
    const answers = await Promise.try(alive).catch(() => false)
    if (stopped) return
    missed = answers ? 0 : missed + 1
    if (missed < MISSES) {
      callOff = clock.after(EVERY_MS, look)
      return
    }
    stopped = true
    log(`the driver stopped answering after ${missed} checks; starting it again`)
    await Promise.try(restart).catch((error) => log(`could not start the driver again: ${reasonOf(error)}`))
  }

  return {
    stop() {
      stopped = true
      callOff()
    },
  }
}
