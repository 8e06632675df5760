import type { Child } from '../../../platform/children.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { pollServerIdentity } from './boot-probe.ts'

/** For each question. A computer that sleeps, or stands still as a whole, loses one of them. */
const ANSWER_MS = 10_000
/** In a row. No honest work takes so long without a disk. */
const MOST_UNANSWERED = 12

/**
 * Ends a server that stands still, which would keep the person from their bots until the app starts anew. It is asked only
 * once somebody has waited for it in vain; one that uses the disk is at work, however much it has to read.
 */
export function createSilentServer({
  server,
  port,
  end,
  log,
  clock = realClock,
  probe = pollServerIdentity,
}: {
  /** The one that serves. */
  server: () => Child | undefined
  port: () => number
  end: (server: Child) => Promise<unknown>
  log: (line: string) => void
  clock?: Clock
  probe?: typeof pollServerIdentity
}) {
  let asking = false

  return async function look() {
    const silent = server()
    if (asking || !silent) return
    asking = true
    try {
      if (!(await standsStill(silent))) return
      log(`server pid=${silent.pid} stands still; ending it`)
      await end(silent)
    } finally {
      asking = false
    }
  }

  async function standsStill(silent: Child): Promise<boolean> {
    for (let unanswered = 0; unanswered < MOST_UNANSWERED; ) {
      const { outcome } = await probe({
        port: port(),
        pid: () => silent.pid,
        bootTimeoutMs: ANSWER_MS,
        isExited: () => server() !== silent,
        clock,
      })
      if (outcome !== 'timeout') return false
      unanswered = silent.usesDisk() ? 0 : unanswered + 1
    }
    return true
  }
}
