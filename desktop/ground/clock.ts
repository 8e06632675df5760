export interface Clock {
  /** Milliseconds that only go forward, whatever the person does to the computer's time. */
  now(): number
  /** Runs something later, unless it is called off. Never keeps the process alive. */
  after(ms: number, run: () => void): () => void
}

export const realClock: Clock = {
  now: () => performance.now(),
  after(ms, run) {
    const timer = setTimeout(run, ms).unref()
    return () => clearTimeout(timer)
  },
}

/** Settles after a time; the process may end meanwhile. */
export const wait = (clock: Clock, ms: number) => new Promise<void>((done) => clock.after(ms, done))
