import { jittered, stepAfter } from '../../ground/backoff.ts'
import type { Clock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { type ControlPlaneError, mayPass } from './control-plane-error.ts'

const STEPS_MS = [10, 20, 40, 80, 160, 320, 360].map((minutes) => minutes * 60_000)
const LONGEST_MS = 360 * 60_000

/** What failed and may pass is tried again by itself: ever more rarely, and one thing at a time. */
export function createRetries({
  clock,
  random,
  retry,
  log,
}: {
  readonly clock: Clock
  readonly random: () => number
  retry(): void
  readonly log: Log
}) {
  let attempts = 0
  let callOff: (() => void) | undefined

  return {
    isWaiting: () => callOff !== undefined,
    after(error: unknown) {
      if (mayPass(error)) wait(error)
    },
    /** All is well, or nobody wants it any more. */
    reset() {
      callOff?.()
      callOff = undefined
      attempts = 0
    },
  }

  function wait({ code, retryAfterMs }: ControlPlaneError) {
    callOff?.()
    attempts += 1
    const ms = Math.min(Math.max(jittered(stepAfter(attempts, STEPS_MS), random), retryAfterMs), LONGEST_MS)
    log(`companion account: retrying ${code} in ${Math.round(ms / 1000)}s (attempt ${attempts})`)
    callOff = clock.after(ms, () => {
      callOff = undefined
      retry()
    })
  }
}
export type Retries = ReturnType<typeof createRetries>
