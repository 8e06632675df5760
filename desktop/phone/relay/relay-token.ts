import { jittered, stepAfter } from '../../ground/backoff.ts'
import { type Clock, dayClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { type RelayGrant, validRelayGrant } from './relay-grant.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
/** The longest wait: a clock that is weeks behind would have a token last for as long. */
const DAY_MS = 24 * HOUR_MS
const BACKOFF_MS = [1, 2, 4, 8, 16, 32, 60].map((minutes) => minutes * MINUTE_MS)

/** Why there is no new token. */
type RelayTokenProblem = 'unavailable' | 'sign_in' | 'busy' | 'unreachable' | 'failed'

/** What pages may know of it. With "ready", a problem is one of the next token alone. */
interface RelayTokenStatus {
  readonly state: 'off' | 'fetching' | 'ready' | 'waiting' | 'failed'
  readonly code?: RelayTokenProblem
}

interface Refusal {
  readonly code?: string
  readonly status?: number
  readonly retryAfterMs?: number
}

/** What each refusal means. `ends`: the token that is held counts no more, and how long to wait before another is asked for. */
const REFUSALS: readonly {
  readonly codes: readonly string[]
  readonly status?: number
  readonly means: RelayTokenProblem
  readonly endsFor?: number
}[] = [
  // The relay isn't open to this computer.
  { codes: ['relay_unavailable'], means: 'unavailable', endsFor: HOUR_MS / 2 },
  // A new sign-in asks anew. The hour is for a refusal that was the service's own mistake.
  { codes: ['signed_out'], status: 401, means: 'sign_in', endsFor: HOUR_MS },
  { codes: ['rate_limited'], status: 429, means: 'busy' },
  { codes: ['network_unavailable', 'control_plane_unavailable'], means: 'unreachable' },
]

/** Keeps a good token for the relay at hand, for as long as it runs. */
export function createRelayTokenService({
  fetchGrant,
  onGrant,
  clock = dayClock,
  random,
  log,
}: {
  /** Asks the control plane. */
  fetchGrant: () => Promise<unknown>
  /** Another token counts now, or none. */
  onGrant: (grant: RelayGrant | undefined) => void
  clock?: Clock
  random?: () => number
  log: Log
}) {
  let isRunning = false
  let grant: RelayGrant | undefined
  let problem: RelayTokenProblem | undefined
  let failures = 0
  let isAsking = false
  /** What is under way may carry an old credential. */
  let mustAskAgain = false
  /** When the relay last refused a token, and had another asked for. */
  let renewed = Number.NEGATIVE_INFINITY
  let callOff = () => {}

  function hold(next: RelayGrant | undefined) {
    if (next === grant) return
    grant = next
    onGrant(grant)
  }

  function later(ms: number, run: () => unknown) {
    callOff()
    callOff = clock.after(Math.min(ms, DAY_MS), run)
  }

  async function ask() {
    callOff()
    mustAskAgain = isAsking
    if (isAsking) return
    isAsking = true
    const wait = await fetchGrant().then(take, refused)
    isAsking = false
    if (mustAskAgain && isRunning) void ask()
    else if (isRunning) later(wait, ask)
  }

  function renew() {
    renewed = clock.now()
    void ask()
  }

  /** Both answer how long to wait before the next try. */
  function take(answer: unknown): number {
    const given = validRelayGrant(answer)
    if (!given) return refused({ code: 'invalid_response' })
    if (!isRunning) return 0
    failures = 0
    problem = undefined
    hold(given)
    return Math.max(MINUTE_MS, given.refreshAfter - clock.now())
  }
  function refused({ code, status, retryAfterMs = 0 }: Refusal): number {
    if (!isRunning) return 0
    const refusal = REFUSALS.find((one) => one.codes.includes(code ?? '') || (status && one.status === status))
    problem = refusal?.means ?? 'failed'
    if (refusal?.endsFor) {
      log(`relay token ${code ?? 'refused'}`)
      hold(undefined)
      return jittered(refusal.endsFor, random)
    }
    failures += 1
    log(`relay token failed: ${code ?? 'unknown'}`)
    if (grant && grant.expiresAt <= clock.now()) hold(undefined)
    return Math.max(retryAfterMs, jittered(stepAfter(failures, BACKOFF_MS), random))
  }

  return {
    isRunning: () => isRunning,
    grant: () => grant,

    status(): RelayTokenStatus {
      if (!isRunning) return { state: 'off' }
      const code = problem && { code: problem }
      if (grant) return { state: 'ready', ...code }
      if (problem === 'sign_in') return { state: 'waiting', ...code }
      return { state: problem ? 'failed' : 'fetching', ...code }
    },

    start() {
      if (isRunning) return
      isRunning = true
      void ask()
    },
    stop() {
      isRunning = false
      callOff()
      problem = undefined
      hold(undefined)
    },

    /** Something may have changed that a refusal was about, such as the person's sign-in. */
    refreshNow() {
      if (isRunning) void ask()
    },

    /** The relay takes this token no more. It may refuse every one, so others are asked for once a minute at most. */
    rejected() {
      if (!isRunning) return
      const early = Math.min(MINUTE_MS, renewed + MINUTE_MS - clock.now())
      if (early > 0) later(early, renew)
      else renew()
    },
  }
}
