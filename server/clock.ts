/** The time of day and its timers. A test gives a whole world a clock of its own making. */
export interface Clock {
  /** Milliseconds since 1970. */
  now(): number
  /** Runs something later, unless it is called off. Never keeps the process alive. */
  after(ms: number, run: () => void): () => void
}

/** The longest that one timer of Node.js can wait. */
const LONGEST_MS = 2 ** 31 - 1

export const realClock: Clock = {
  now: Date.now,
  after(ms, run) {
    let timer = setTimeout(step, Math.min(ms, LONGEST_MS)).unref()
    let left = ms - LONGEST_MS
    return () => clearTimeout(timer)

    function step() {
      if (left <= 0) return run()
      timer = setTimeout(step, Math.min(left, LONGEST_MS)).unref()
      left -= LONGEST_MS
    }
  },
}

export const wait = (clock: Clock, ms: number) => new Promise<void>((done) => void clock.after(ms, done))
