import type { Clock } from '../clock.ts'

/** Whoever holds it says so every second. One that was killed says nothing more. */
const HOLDS_MS = 10_000

const BUSY =
  'Another bot on this computer is using its screen right now, so this call was not performed. This is not a person. Try again in a moment.'

/** Lets one job at a time use this computer's screen, whether its bot lives here or elsewhere. */
export function createScreenLock({ now }: Pick<Clock, 'now'>) {
  let holder: { readonly job: string; readonly until: number } | undefined

  return {
    /** Takes it, or goes on holding it. Answers why it can't be had. */
    take(job: string): string | undefined {
      if (holder && holder.job !== job && holder.until > now()) return BUSY
      holder = { job, until: now() + HOLDS_MS }
      return undefined
    },
    give(job: string) {
      if (holder?.job === job) holder = undefined
    },
  }
}
