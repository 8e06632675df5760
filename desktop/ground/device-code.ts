import * as v from 'valibot'
import { text, whole } from './forms.ts'

/** Each "slower" adds so much between two polls, up to the longest. */
const SLOWER_MS = 5_000
const SLOWEST_MS = 60_000

/** What a service is told of this computer before the person approves it there. */
export const deviceForm = v.object({ deviceName: text(100), platform: v.picklist(['darwin', 'win32', 'linux']) })

/** The code that the person compares, and with what this computer asks whether they approved. Good for so many seconds. */
export const deviceCodeFields = (longest: number) => ({
  deviceCode: v.pipe(v.string(), v.regex(/^[\w-]{43}$/)),
  userCode: v.pipe(v.string(), v.regex(/^[A-HJ-NP-Z2-9]{5}-[A-HJ-NP-Z2-9]{5}$/)),
  verificationUriComplete: v.string(),
  expiresIn: whole(1, longest),
  interval: whole(5, 60),
})

interface Polled {
  /** Milliseconds between two polls. */
  readonly interval: number
  readonly expiresAt: number
}

/** The same, asked less often: by as many seconds as the service says, if it does. */
export function slowed<Attempt extends Polled>(attempt: Attempt, seconds: unknown): Attempt {
  const asked = Number.isInteger(seconds) ? Number(seconds) * 1000 : 0
  return { ...attempt, interval: Math.min(SLOWEST_MS, Math.max(attempt.interval + SLOWER_MS, asked)) }
}

/** The last poll finds that the code has run out. */
export const untilPoll = ({ interval, expiresAt }: Polled, now: number) => Math.min(interval, expiresAt - now)
