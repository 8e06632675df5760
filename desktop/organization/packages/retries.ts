import { type Clock, isWithin } from '../../ground/clock.ts'

const FIRST_MS = 50_000

/** Leaves alone what failed: twice as long each time, up to the longest. */
export function createRetries(clock: Clock, longestMs: number) {
  const failed = new Map<string, { readonly times: number; readonly at: number; readonly forMs: number }>()
  return {
    isDue(what: string) {
      const last = failed.get(what)
      return !last || !isWithin(last.forMs, last.at, clock.now())
    },
    failed(what: string) {
      const times = (failed.get(what)?.times ?? 0) + 1
      failed.set(what, { times, at: clock.now(), forMs: Math.min(FIRST_MS * 2 ** (times - 1), longestMs) })
    },
    worked: (what: string) => void failed.delete(what),
    forget: () => failed.clear(),
  }
}
