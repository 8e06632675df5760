import { asleepAnswer, CloudAsleepError, type CloudPowerGate } from '../../cloud/clouds/power-gate.ts'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import type { Clock } from '../../ground/clock.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { allowedServerOrigin } from '../../places/servers/server-address.ts'

/** Servers hold a question for a job open for nearly as long. */
const HELD_MS = 35_000
const SHORT_MS = 10_000
const MOST_BYTES = 4_000_000

/** Why a place can't use this computer now, in one word. */
export type Problem = 'connect-first' | 'not-cloud' | 'not-own'
export type OwnServerRefusal = 'team' | 'cloud' | 'not-owner' | 'shared'

/** A server said no, or something else than it should. */
export class LendingFailure extends Error {
  readonly status: number | undefined
  readonly problem: Problem | undefined
  /** More of it than the problem says. */
  readonly why: OwnServerRefusal | 'off' | 'old' | undefined

  constructor(
    message: string,
    { status, problem, why, ...more }: Partial<Pick<LendingFailure, 'status' | 'problem' | 'why'>> & ErrorOptions = {},
  ) {
    super(message, more)
    this.status = status
    this.problem = problem
    this.why = why
  }
}

interface LendingAsk {
  readonly json?: unknown
  readonly secret?: string | undefined
  readonly signal?: AbortSignal
  readonly wholeMs?: number
}
export type LendingRequest = (place: RemoteEntry, route: string, about?: LendingAsk) => Promise<unknown>

/** All that lending ever says to a server: with the window's sign-in there, and never as the person's own use of it. */
export function createLendingRequest({
  fetch,
  gateOf,
  clock,
}: {
  /** With the window's cookies. */
  readonly fetch: Fetch
  /** Nothing for a place that never sleeps. */
  gateOf(place: RemoteEntry): CloudPowerGate | undefined
  readonly clock: Clock
}): LendingRequest {
  return async (place, route, { json, secret, signal, wholeMs = signal ? HELD_MS : SHORT_MS } = {}) => {
    const { origin } = place
    if (!allowedServerOrigin(origin))
      throw new LendingFailure("Computer sharing needs the server's HTTPS address, or one on your own network")
    const answer = await ask(`${origin}${route}`, {
      fetch,
      credentials: 'include',
      method: json === undefined ? 'GET' : 'POST',
      headers: { origin, ...BACKGROUND_HEADERS, ...(secret && { 'x-kiv-computer-secret': secret }) },
      json,
      signal: signal ?? null,
      silenceMs: wholeMs,
      wholeMs,
      maxBytes: MOST_BYTES,
      clock,
    })
    if (answer.outcome === 'nothing')
      throw new LendingFailure('This server doesn’t answer now.', { cause: answer.error })
    const { status } = answer
    if (asleepAnswer(answer)) {
      gateOf(place)?.hold()
      throw new CloudAsleepError()
    }
    if (answer.outcome === 'in-between')
      throw new LendingFailure(
        answer.why === 'too large'
          ? 'Server response exceeded limit'
          : 'This server does not support computer sharing. Update its Marlzelk installation.',
      )
    if (answer.ok) return answer.json
    throw isRefused(status)
      ? new LendingFailure('Pair this desktop again before sharing computer access.', { status })
      : new LendingFailure(`Server request failed (${status}). Update the server if needed.`, { status })
  }
}

/** The server doesn't know this desktop, or the grant, any more. */
export const isRefused = (status: number | undefined) => status === 401 || status === 403
