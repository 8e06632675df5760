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
export const dayClock: Clock = { ...realClock, now: Date.now }

/** Starts to count milliseconds, those too that the computer sleeps, whatever somebody does to its time. */
export type StartWatch = () => () => number
export const startWatch: StartWatch = () => {
  const [steady, day] = [realClock.now(), dayClock.now()]
  return () => Math.max(realClock.now() - steady, dayClock.now() - day)
}

/** Settles after a time; the process may end meanwhile. */
export const wait = (clock: Clock, ms: number) => new Promise<void>((done) => clock.after(ms, done))
