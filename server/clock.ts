import { startWatch } from '../desktop/ground/clock.ts'

/** The time of day and its timers. A test gives a whole world a clock of its own making. */
export interface Clock {
  /** Milliseconds since 1970. */
  now(): number
  /** Runs something later, unless it is called off. Never keeps the process alive. */
  after(ms: number, run: () => void): () => void
}

/** Timers stand still while the computer sleeps. So long after it wakes, at most, what fell due meanwhile begins. */
const LOOK_MS = 30_000

export const realClock: Clock = {
  now: Date.now,
  after(ms, run) {
    const passed = startWatch()
    let timer = setTimeout(look, Math.min(ms, LOOK_MS)).unref()
    return () => clearTimeout(timer)

    function look() {
      const left = ms - passed()
      if (left <= 0) return run()
      timer = setTimeout(look, Math.min(left, LOOK_MS)).unref()
    }
  },
}

export const wait = (clock: Clock, ms: number) => new Promise<void>((done) => void clock.after(ms, done))
