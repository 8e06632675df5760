import { uptime } from 'node:os'

/** The time of day and its timers. A test gives a whole world a clock of its own making. */
export interface Clock {
  /** Milliseconds since 1970. */
  now(): number
  /** Milliseconds that nobody can set, with those that the computer sleeps. Without it, nobody ever sets the time of day. */
  steady?(): number
  /** Runs something later, unless it is called off. Never keeps the process alive. */
  after(ms: number, run: () => void): () => void
}

/** Timers stand still while the computer sleeps. So long after it wakes, at most, what fell due meanwhile begins. */
const LOOK_MS = 30_000

const steady = () => Math.round(uptime() * 1000)

export const realClock: Clock = {
  now: Date.now,
  steady,
  after(ms, run) {
    const end = steady() + ms
    let timer = setTimeout(look, Math.min(ms, LOOK_MS)).unref()
    return () => clearTimeout(timer)

    function look() {
      const left = end - steady()
      if (left <= 0) return run()
      timer = setTimeout(look, Math.min(left, LOOK_MS)).unref()
    }
  },
}

export const wait = (clock: Clock, ms: number) => new Promise<void>((done) => void clock.after(ms, done))

/**
 * The time of day that leaps ahead counts once it has stood for as long. Whoever goes by it looks as often, and so notices
 * the leap before something falls due.
 */
export const DOUBTED_MS = 10 * 60_000
const DRIFT_MS = 60_000

/**
 * The time of day for what happens by itself. Somebody may have set it wrong for a moment, and what ran by that can't be
 * taken back.
 */
export function createTrustedTime({ now, steady = now }: Pick<Clock, 'now' | 'steady'>) {
  let ahead = now() - steady()
  let doubtedAt: number | undefined

  return {
    now(): number {
      const [today, at] = [now(), steady()]
      if (today - at - ahead > DRIFT_MS) doubtedAt ??= at
      else doubtedAt = undefined
      if (doubtedAt !== undefined && at - doubtedAt < DOUBTED_MS) return at + ahead
      doubtedAt = undefined
      ahead = today - at
      return today
    },
  }
}
