import type { CloudPowerGate } from '../../cloud/clouds/power-gate.ts'
import { type Clock, isWithin } from '../../ground/clock.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { LendingRequest } from '../loop/lending-request.ts'
import { pause } from '../loop/pause.ts'
import { readAsks } from './computer-ask.ts'
import type { OpenAsks } from './open-asks.ts'

const AGAIN_MS = [5_000, 15_000, 60_000]
/** A Cloud that knows no asks may be updated. */
const TOO_OLD_MS = 30 * 60_000
/** One that answers at once, whatever it was told, would be asked without end. */
const BETWEEN_MS = 1_000

interface Poll {
  readonly place: RemoteEntry
  readonly signal: AbortSignal
  stop(): void
  /** Ends the question that is open, for one that says how this computer is now. */
  wake(): void
}

/** Keeps a question open at each Cloud of the person's own: what its bots need here, while this computer says how it is. */
export function createAskPolls({
  request,
  takesAsks,
  gateOf,
  isAsleep,
  clouds,
  report,
  asks,
  clock,
}: {
  readonly request: LendingRequest
  takesAsks(place: RemoteEntry): Promise<boolean>
  gateOf(place: RemoteEntry): CloudPowerGate | undefined
  isAsleep(place: RemoteEntry): boolean
  /** Those of the person's own whose sign-in counts now. */
  clouds(): readonly RemoteEntry[]
  /** How this computer is. */
  report(place: RemoteEntry): Promise<object>
  readonly asks: Pick<OpenAsks, 'waiting' | 'sent' | 'heard' | 'leave'>
  readonly clock: Clock
}) {
  const polls = new Map<string, Poll>()
  const tooOldAt = new Map<string, number>()
  let closed = false

  function begin(place: RemoteEntry) {
    const ending = new AbortController()
    const poll: Poll = { place, signal: ending.signal, stop: () => ending.abort(), wake() {} }
    polls.set(place.id, poll)
    void keep(poll).finally(() => {
      if (polls.get(place.id) === poll) polls.delete(place.id)
    })
  }

  /** Settles once the Cloud turned out to know no asks, or nobody wants to hear of them. */
  async function keep(poll: Poll) {
    const { place, signal } = poll
    let heard = -1
    let failures = 0
    let isKnown = false
    while (!signal.aborted) {
      const gate = gateOf(place)
      if (isAsleep(place)) {
        await gate?.wait(signal)
        continue
      }
      const waking = new AbortController()
      poll.wake = () => waking.abort()
      const ends = AbortSignal.any([signal, waking.signal])
      const answers = asks.waiting(place.id)
      const asked = clock.now()
      try {
        isKnown ||= await takesAsks(place)
        if (!isKnown) return void tooOldAt.set(place.id, clock.now())
        const answer = await request(place, '/api/shared-computers/asks', {
          json: { ...(await report(place)), heard, answers },
          signal: gate ? AbortSignal.any([ends, gate.signal()]) : ends,
        })
        asks.sent(place.id, answers)
        if (signal.aborted) return
        failures = 0
        const said = readAsks(answer)
        heard = said.version ?? heard
        asks.heard(place, said.asks)
        if (asks.waiting(place.id).length === 0) await pause(clock, asked + BETWEEN_MS - clock.now(), ends)
      } catch (error) {
        if (waking.signal.aborted || isAsleep(place)) continue
        if (Object(error).status === 404) return void tooOldAt.set(place.id, clock.now())
        await pause(clock, AGAIN_MS[failures] ?? 0, signal)
        failures = Math.min(failures + 1, AGAIN_MS.length - 1)
      }
    }
  }

  function end(isOver: (place: RemoteEntry) => boolean) {
    for (const [id, { place, stop }] of polls) {
      if (!isOver(place)) continue
      stop()
      polls.delete(id)
      asks.leave(place)
    }
  }

  return {
    /** The person's Clouds may be others now. */
    follow() {
      const wanted = closed ? [] : clouds()
      end((place) => !wanted.some(({ id, origin }) => id === place.id && origin === place.origin))
      for (const place of wanted) {
        const tooOld = tooOldAt.get(place.id) ?? Number.NEGATIVE_INFINITY
        if (!polls.has(place.id) && !isWithin(TOO_OLD_MS, tooOld, clock.now())) begin(place)
      }
    },
    /** This computer is different now, or has something to say to one Cloud. */
    wake(place?: string) {
      for (const [id, poll] of polls) if (place === undefined || place === id) poll.wake()
    },
    /** Another account takes over from the one whose Clouds these are. */
    leave: (places: readonly RemoteEntry[]) => end((place) => places.some(({ id }) => id === place.id)),
    close() {
      closed = true
      end(() => true)
    },
  }
}
