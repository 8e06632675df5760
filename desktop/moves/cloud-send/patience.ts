import type { CloudAnswer, OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { isSilence, unanswered } from '../../cloud/sessions/unanswered.ts'
import { stepAfter } from '../../ground/backoff.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'

/** What a check waits before it asks again; after the last of them, always as long. */
const WAITS_MS = [15_000, 30_000, 60_000, 120_000, 300_000] as const
/** The longest that a check goes on without an answer. */
const STALL_MS = 600_000
/** How soon a wait notices that the person stopped the move. */
const STOP_LOOK_MS = 5_000
/** A pass waits out a restart, and no more. */
const BLIPS_MS = [5_000, 15_000, 30_000, 60_000] as const

/** The answer, if it is a good one. What somebody in between said counts as no answer. */
export function answered(
  answer: CloudAnswer,
  message: string,
  refuse?: (answer: CloudAnswer, message: string) => Error,
): CloudAnswer {
  const { ok, status, own } = answer
  if (ok) return answer
  if (own && status < 500 && refuse) throw refuse(answer, message)
  throw Object.assign(new Error(message), { status, own })
}

export interface PatienceNeeds {
  /** Stands still while the computer sleeps: a night is no silence of the Cloud's. */
  readonly clock?: Clock
  readonly timeOfDay?: () => number
  /** Hears the time of day when a wait will end, and nothing once it has. */
  readonly onWait?: (until?: number) => void
  readonly stallMs?: number
  readonly waits?: readonly number[]
  /** Whether the person stopped the move. */
  readonly stopped?: () => boolean
}

/** Asks a slow Cloud again and again, for as long as it answers now and then. */
export function createPatience({
  clock = realClock,
  timeOfDay = Date.now,
  onWait = () => {},
  stallMs = STALL_MS,
  waits = WAITS_MS,
  stopped = () => false,
}: PatienceNeeds = {}) {
  let answeredAt = clock.now()
  let progressed = false
  let waited = 0

  const lookAtStop = () => {
    if (stopped()) throw Object.assign(new Error('The move stopped.'), { code: 'stopped' })
  }

  const patience = {
    /** Whether any of the work got done. */
    get progressed() {
      return progressed
    },
    /** An answer came. One that only prepares the work doesn't count as some of it. */
    moved({ counts = true }: { readonly counts?: boolean } = {}) {
      answeredAt = clock.now()
      waited = 0
      progressed ||= counts
      lookAtStop()
    },
    /** Fails when there should be no other try, or none after so long a wait. */
    mayGoOn(error: unknown, ms = 0) {
      if (!unanswered(error)) throw error
      lookAtStop()
      const silent = clock.now() - answeredAt
      if (silent + ms <= stallMs) return
      // How a connection broke says nothing to a person.
      const why = isSilence(error) ? '' : ` (${(error as Error).message || 'no answer'})`
      const minutes = Math.round(silent / 60_000)
      const stall = new Error(`My Cloud did not answer for ${minutes} min${why}.`, { cause: error })
      throw Object.assign(stall, { code: 'slow', progressed })
    },
    /** Waits before the next try, or fails when there should be none. */
    async wait(error: unknown) {
      const ms = stepAfter(waited + 1, waits)
      patience.mayGoOn(error, ms)
      waited += 1
      onWait(timeOfDay() + ms)
      for (let left = ms; left > 0; left -= STOP_LOOK_MS) {
        lookAtStop()
        await wait(clock, Math.min(left, STOP_LOOK_MS))
      }
      lookAtStop()
      onWait()
    },
    /** Repeats some work until it gives a value. */
    async run<Value>(work: () => Promise<Value>, how?: { readonly counts?: boolean }): Promise<Value> {
      for (;;) {
        let value: Value
        try {
          value = await work()
        } catch (error) {
          await patience.wait(error)
          continue
        }
        patience.moved(how)
        return value
      }
    },
  }
  return patience
}
export type Patience = ReturnType<typeof createPatience>

/** A gateway in front of a Cloud that starts. */
const isGateway = ({ status }: CloudAnswer) => [502, 503, 504].includes(status)
/** Conversations go by the ids of their rows, so that the same request twice changes nothing. */
const mayRepeat = (method: string, route: string) => method === 'GET' || /^\/api\/cloud-send\/chats([/?]|$)/.test(route)

/** The same session, where an outage of a minute doesn't end the pass. */
export function patientSession(
  session: OwnerSession,
  { clock = realClock, blips = BLIPS_MS }: { readonly clock?: Clock; readonly blips?: readonly number[] } = {},
): OwnerSession {
  let progressed = false
  return {
    ...session,
    async call(method, route, body, options) {
      if (!mayRepeat(method, route)) return session.call(method, route, body, options)
      const ask = async () => {
        try {
          const answer = await session.call(method, route, body, options)
          progressed ||= !isGateway(answer)
          return answer
        } catch (error) {
          throw error instanceof Error ? Object.assign(error, { progressed }) : error
        }
      }
      for (const blip of blips) {
        const answer = await ask().catch((error: unknown) => {
          if (!unanswered(error)) throw error
        })
        if (answer && !isGateway(answer)) return answer
        await wait(clock, blip)
      }
      return ask()
    },
  }
}
