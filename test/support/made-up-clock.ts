import type { Clock } from '../../desktop/ground/clock.ts'

/** A clock that stands still until a test lets time pass. */
export function createMadeUpClock() {
  let time = 0
  let waiting: { at: number; run(): void }[] = []

  const clock: Clock = {
    now: () => time,
    after(ms, run) {
      const entry = { at: time + ms, run }
      waiting.push(entry)
      return () => {
        waiting = waiting.filter((other) => other !== entry)
      }
    },
  }

  return {
    ...clock,
    /** Lets time pass, running what falls due in order and giving each run's promises time to settle. */
    async pass(ms: number) {
      const end = time + ms
      await settle()
      for (;;) {
        const next = waiting.toSorted((a, b) => a.at - b.at)[0]
        if (!next || next.at > end) break
        waiting = waiting.filter((other) => other !== next)
        time = Math.max(time, next.at)
        next.run()
        await settle()
      }
      time = end
    },
    /** The computer is asleep for as long: timers stand still. */
    sleep(ms: number) {
      time += ms
      for (const entry of waiting) entry.at += ms
    },
    waits: () => waiting.map(({ at }) => at - time).sort((a, b) => a - b),
  }
}

/** Lets everything run that waits on nothing but promises. */
export const settle = () => new Promise((done) => setImmediate(done))

/** An answer as whoever asked gets it: none comes once they have called the question off. */
export const unlessCalledOff = <T>(answer: T, signal: AbortSignal | null | undefined): Promise<Awaited<T>> =>
  Promise.race([answer, new Promise<never>((_, fail) => signal?.addEventListener('abort', () => fail(signal.reason)))])
