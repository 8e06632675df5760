import type { IncomingHttpHeaders } from 'node:http'
import { type Clock, wait } from '../clock.ts'
import { type Answer, refused } from '../http.ts'

/** A machine that is about to sleep turns away what nobody waits for. */
const DOZES_MS = 120_000
const WAKES_MS = 20_000

/** A Cloud's machine sleeps while nobody needs it. Whatever reaches it then starts it, and waits until it is up. */
export function createPower({
  clock,
  wakesMs = WAKES_MS,
  slept,
  woke,
}: {
  clock: Clock
  wakesMs?: number | undefined
  /** Nothing runs there from now on. */
  slept(): void
  woke(): void
}) {
  let state: 'awake' | 'dozing' | 'asleep' | 'waking' = 'awake'
  let since = clock.now()
  let isHalted = false
  let callOff = () => {}
  let up = Promise.resolve()
  const turn = (next: typeof state) => {
    callOff()
    state = next
    since = clock.now()
  }

  const power = {
    state: () => state,
    since: () => since,
    /** Goes to sleep soon, unless the person comes. */
    doze() {
      turn('dozing')
      callOff = clock.after(DOZES_MS, power.sleep)
    },
    sleep() {
      turn('asleep')
      slept()
    },
    /** From now on only the service starts it. */
    halt() {
      isHalted = true
      power.sleep()
    },
    /** It may be woken again by whoever asks it. Settles once it is up. */
    goOn(): Promise<void> {
      isHalted = false
      power.sleep()
      return power.wake()
    },
    /** Settles once it is up. */
    wake(): Promise<void> {
      if (state === 'dozing') turn('awake')
      if (state !== 'asleep') return up
      turn('waking')
      up = wait(clock, wakesMs).then(() => {
        turn('awake')
        woke()
      })
      return up
    },
    /** What a request meets before anybody reads it. */
    async meet(headers: IncomingHttpHeaders): Promise<Answer | undefined> {
      if (state === 'asleep' && isHalted) return refused(503, 'this Cloud has ended')
      if (state === 'dozing' && headers['x-kiv-background'] === '1')
        return refused(503, 'this Cloud is going to sleep', {}, { 'x-kiv-cloud-power': 'asleep' })
      await power.wake()
      return undefined
    },
  }
  return power
}
export type Power = ReturnType<typeof createPower>
