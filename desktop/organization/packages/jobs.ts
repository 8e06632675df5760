import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'

interface Job<Kind> {
  readonly kind: Kind
  /** Never gives way to a newer one. */
  readonly isDue?: boolean
  run(): unknown
}

/** Does one job at a time. A newer one takes the place of any of its kind that still waits. */
export function createJobs<Kind extends string>(log: Log) {
  let waiting: readonly Job<Kind>[] = []
  let working: Promise<void> | undefined

  async function work() {
    for (let job = waiting[0]; job; job = waiting[0]) {
      waiting = waiting.slice(1)
      try {
        await job.run()
      } catch (error) {
        log(`organization library: ${reasonOf(error)}`)
      }
    }
    working = undefined
  }

  return {
    /** Settles once nothing is left to do. */
    add(job: Job<Kind>): Promise<void> {
      waiting = [...waiting.filter(({ kind, isDue }) => isDue || kind !== job.kind), job]
      working ??= Promise.resolve().then(work)
      return working
    },
    /** What has begun goes on, and what is due is still done. */
    drop() {
      waiting = waiting.filter(({ isDue }) => isDue)
    },
  }
}
