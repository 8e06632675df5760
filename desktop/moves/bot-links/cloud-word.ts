import { type Clock, isWithin } from '../../ground/clock.ts'
import type { CloudNow } from '../../places/places-together/together-facts.ts'

/** Between two questions to the hosted service. */
const ASK_EVERY_MS = 60_000
/** So long, one answer serves whoever asks. */
const FRESH_MS = 5_000
const NEVER = Number.NEGATIVE_INFINITY

export type CloudWord = ReturnType<typeof createCloudWord>

/** What the hosted service says of My Cloud's sleep, with the time at which it was heard. Nothing here wakes My Cloud. */
export function createCloudWord({
  cloud,
  since,
  powerChecked,
  quietMs,
  clock,
}: {
  cloud: () => Pick<CloudNow, 'asleep'>
  /** Changes with each new word of the service. */
  since: () => number | undefined
  /** Asks the service anew. False when it doesn't answer. */
  powerChecked: () => Promise<boolean>
  /** How long a launch is left alone. */
  quietMs: number
  clock: Clock
}) {
  const quietUntil = clock.now() + quietMs
  let awakeAt = NEVER
  let askedAt = NEVER
  let asking: Promise<unknown> | undefined
  let asleep: { readonly since: number | undefined; readonly at: number } | undefined

  const isFresh = () => isWithin(FRESH_MS, awakeAt, clock.now())
  async function ask() {
    askedAt = clock.now()
    if ((await powerChecked().catch(() => false)) && !cloud().asleep) awakeAt = clock.now()
  }

  return {
    /** When the service said that My Cloud is awake: just now, and later than `after`. Nothing when it didn't. */
    async awakeNow(after = NEVER): Promise<number | undefined> {
      if (clock.now() < quietUntil || cloud().asleep) return undefined
      if (!isFresh()) {
        if (!asking && isWithin(ASK_EVERY_MS, askedAt, clock.now())) return undefined
        asking ??= ask().finally(() => {
          asking = undefined
        })
        await asking
      }
      return isFresh() && awakeAt > after ? awakeAt : undefined
    },
    /** When the app first heard that My Cloud sleeps, by the service's present word. Nothing while it is awake. */
    asleepSince(): number | undefined {
      if (!cloud().asleep) asleep = undefined
      else if (!asleep || asleep.since !== since()) asleep = { since: since(), at: clock.now() }
      return asleep?.at
    },
  }
}
