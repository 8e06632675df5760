import * as v from 'valibot'
import { listOf } from '../../cloud/clouds/forms.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import { ID } from './move-record.ts'

const KEPT_MS = 30_000
const LONGEST_MS = 600_000
const REST_MS = 120_000

const end = v.object({ id: v.string(), name: v.string() })
const yes = v.fallback(v.boolean(), false)
const listed = cleaner(
  v.object({
    bots: listOf(
      v.object({
        id: v.pipe(v.string(), v.regex(ID)),
        name: v.string(),
        hidden: yes,
        /** Whatever it says, the bot has left or is leaving. */
        movedTo: v.optional(
          v.nullable(
            v.fallback(v.object({ team: lenient(end), state: lenient(v.string()), back: yes }), { back: false }),
          ),
        ),
        defaultBot: yes,
        chiefOfStaff: yes,
        modelSelection: lenient(v.object({ instanceId: v.string() })),
        threadId: lenient(v.string()),
      }),
      Number.POSITIVE_INFINITY,
    ),
  }),
)

/** The bots of My Cloud, as it lists them. */
export const readCloudBots = (answer: unknown) => listed(answer)?.bots ?? []

/** A bot of My Cloud's that a team is offered, and why it can't go. */
interface BringableBot {
  readonly id: string
  readonly name: string
  readonly stays?: 'default' | 'chief' | 'last'
}

export function bringableBots(answer: unknown): readonly BringableBot[] {
  const there = readCloudBots(answer).filter(({ hidden, movedTo }) => !hidden && !movedTo)
  return there.map(({ id, name, defaultBot, chiefOfStaff }) => {
    const stays = defaultBot ? 'default' : chiefOfStaff ? 'chief' : there.length === 1 ? 'last' : undefined
    return { id, name, ...(stays && { stays }) }
  })
}

/**
 * Reads a list that costs a sign-in code each time, however often pages ask for it: once for all of them, kept for a
 * while, and not again soon after it failed. Who asks on and on gets it ever less often: the service gives ten codes in ten
 * minutes, and the person opens their Clouds by those.
 */
export function createKeptList<Entry>(read: () => Promise<readonly Entry[]>, clock: Clock = realClock) {
  let list: Promise<readonly Entry[]> | undefined
  let until = Number.NEGATIVE_INFINITY
  let keptMs = KEPT_MS

  return {
    get(): Promise<readonly Entry[]> {
      const now = clock.now()
      if (list && now < until) return list
      keptMs = now < until + LONGEST_MS ? Math.min(2 * keptMs, LONGEST_MS) : KEPT_MS
      const reading = read()
      const keep = (ms: number) => {
        if (list === reading) until = clock.now() + ms
      }
      list = reading
      until = Number.POSITIVE_INFINITY
      reading.then(
        () => keep(keptMs),
        () => keep(REST_MS),
      )
      return reading
    },
    drop() {
      list = undefined
    },
  }
}
