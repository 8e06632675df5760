export const TOKEN_RETRY_MS = [60_000, 120_000, 300_000]
const ASK_RETRY_MS = [60_000, 120_000, 300_000, 600_000, 1_800_000]
const RETRY_AFTER_MAX_MS = 3_600_000
const SPREAD = 0.2

type Random = () => number

/** Waits are spread, so that many desktops don't ask at the same moment. */
export const jittered = (ms: number, random: Random = Math.random) => spread(ms, random, (draw) => 2 * draw - 1)
/** Only sooner. */
export const jitteredBelow = (ms: number, random: Random = Math.random) =>
  spread(ms, random, (draw) => -Math.abs(2 * draw - 1))
/** Only later. */
const jitteredAbove = (ms: number, random: Random = Math.random) => spread(ms, random, (draw) => draw)

function spread(ms: number, random: Random, share: (draw: number) => number): number {
  const draw = random()
  if (!Number.isFinite(draw)) return ms
  return Math.max(1, Math.round(ms * (1 + SPREAD * share(Math.min(1, Math.max(0, draw))))))
}

export interface RetryOptions {
  readonly steps?: readonly number[]
  /** Seconds that the service itself asked for. */
  readonly retryAfter?: unknown
  /** The longest of those that are taken at their word. */
  readonly retryAfterMax?: number
  /** Spreads the step only sooner. */
  readonly below?: boolean
  readonly random?: Random
}

/** The step for so many failures in a row; the last repeats. */
export const stepAfter = (failures: number, steps: readonly number[]): number =>
  steps[Math.min(failures, steps.length) - 1] ?? 0

/** How long to wait after so many failures in a row; never less than the service asked for. */
export function retryWait(failures: number, options: RetryOptions = {}): number {
  const { steps = ASK_RETRY_MS, retryAfter, retryAfterMax = RETRY_AFTER_MAX_MS, below = false, random } = options
  const step = stepAfter(Math.max(1, Math.trunc(failures) || 1), steps)
  const asked = typeof retryAfter === 'number' && Number.isFinite(retryAfter) && retryAfter > 0 ? retryAfter : 0
  const floor = asked && jitteredAbove(Math.min(asked * 1000, retryAfterMax), random)
  return Math.max((below ? jitteredBelow : jittered)(step, random), floor)
}

/** Keeps count of one background ask's failures in a row, and until when to leave it alone. */
export function createBackoff({
  steps,
  now = Date.now,
  random,
}: {
  steps?: readonly number[]
  now?: () => number
  random?: Random
} = {}) {
  let failures = 0
  let until = 0

  return {
    failed(error?: unknown) {
      failures += 1
      const retryAfter = (error as { retryAfter?: unknown } | undefined)?.retryAfter
      until = now() + retryWait(failures, { steps, retryAfter, random })
      return until
    },
    ok() {
      failures = until = 0
    },
    waiting: () => until > now(),
    until: () => until,
  }
}
