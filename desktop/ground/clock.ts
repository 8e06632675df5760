export interface Clock {
  /** Milliseconds, from whatever moment the clock counts. */
  now(): number
  /** Runs something later, unless it is called off. Never keeps the process alive. */
  after(ms: number, run: () => void): () => void
}

/** Only goes forward, whatever the person does to the computer's time. */
export const realClock: Clock = {
  now: () => performance.now(),
  after(ms, run) {
    const timer = setTimeout(run, ms).unref()
    return () => clearTimeout(timer)
  },
}

/** The time of day, which the person and the network can set back and forth. */
export const dayClock: Clock = { ...realClock, now: () => Date.now() }

/**
 * Whether something was less than so many milliseconds ago. What lies ahead of now was noted before somebody set the clock
 * back, and may be old: it counts no longer than if it lay as far behind.
 */
export const isWithin = (ms: number, at: number, now: number) => Math.abs(now - at) < ms

/** Starts to count milliseconds, those too that the computer sleeps, whatever somebody does to its time. */
export type StartWatch = () => () => number
export const startWatch: StartWatch = () => {
  const [steady, day] = [realClock.now(), dayClock.now()]
  return () => Math.max(realClock.now() - steady, dayClock.now() - day)
}

/** Settles after a time; the process may end meanwhile. */
export const wait = (clock: Clock, ms: number) => new Promise<void>((done) => clock.after(ms, done))

/** Runs something again and again, until it is called off. */
export function every(clock: Clock, ms: number, run: () => unknown): () => void {
  let callOff = clock.after(ms, again)
  return () => callOff()

  function again() {
    callOff = clock.after(ms, again)
    void run()
  }
}
