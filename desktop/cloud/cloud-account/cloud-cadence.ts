import { type RetryOptions, retryWait } from '../../ground/backoff.ts'

/** The steady pace while somebody looks at the app, and the age from which what was read is read again. */
export const REFRESH_MS = 60_000
/** While the person pays for something in their browser. */
export const PAYING_REFRESH_MS = 3_000
export const IDLE_REFRESH_MS = 300_000
const IDLE_RETRY_MS = [15_000, 30_000, 60_000, 120_000, 240_000, 300_000]
const ATTENDED_RETRY_MS = [15_000, 30_000, 60_000]
const WAKE_RETRY_MS = [15_000]
const RETRY_AFTER_MAX_MS = 300_000
/** The last try comes so long before the service's last word stops counting. */
const LAST_TRY_MS = 20_000

/** How long to wait after so many failed reads of the session in a row. */
export function sessionRetryWait(
  failures: number,
  {
    expiresIn = Number.POSITIVE_INFINITY,
    verifiedIn = 0,
    attended = false,
    waking = false,
    ...answer
  }: Pick<RetryOptions, 'retryAfter' | 'random'> & {
    /** What is left until the sign-in's own end. */
    readonly expiresIn?: number
    /** What is left until the service's last word stops counting. */
    readonly verifiedIn?: number
    readonly attended?: boolean
    /** Background work waits for a Cloud that sleeps. */
    readonly waking?: boolean
  } = {},
): number {
  const steps = waking ? WAKE_RETRY_MS : attended ? ATTENDED_RETRY_MS : IDLE_RETRY_MS
  const wait = retryWait(failures, { ...answer, steps, retryAfterMax: RETRY_AFTER_MAX_MS, below: waking || attended })
  const left = verifiedIn - LAST_TRY_MS
  return Math.min(
    wait,
    expiresIn,
    attended ? REFRESH_MS : Number.POSITIVE_INFINITY,
    left > 0 ? left : Number.POSITIVE_INFINITY,
  )
}
