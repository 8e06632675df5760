import * as v from 'valibot'
import { SHORTEST_MS } from './automations.ts'

/** Up to the latest that a date can be. Further off on either side, no page can draw it, nor anybody count from it. */
const time = v.pipe(v.number(), v.minValue(0), v.maxValue(8.64e15))

/** Pages ask for it by an address, which it could lead anywhere on this server: what is asked there is the owner's wish. */
const id = v.pipe(v.string(), v.regex(/^(?!\.\.?$)[^/\\?#%\s\p{Surrogate}]+$/u))

/** Lists name things by it, and places ask each other for them in an address, which takes no longer one. */
export const name = v.pipe(v.string(), v.maxLength(600))

/** Pages draw it as it is, in many places. */
const drawn = v.pipe(v.string(), v.maxLength(2_000))
/** What lists of bots show of each beside its name. */
export const look = { title: v.nullish(drawn), avatarUrl: v.nullish(v.string()) }

/** Lists of bots have it whole. */
const fits = (given: object, letters: number) => JSON.stringify(given).length <= letters

/** What pages work with has its form, so that no other place can keep the person's own from being drawn. */
export const task = v.pipe(
  v.looseObject({ title: drawn, updatedAt: time }),
  v.check((given) => fits(given, 10_000)),
)
export const room = v.pipe(
  v.looseObject({ name: v.optional(drawn), threadId: v.optional(id), members: v.array(v.string()) }),
  v.check((given) => fits(given, 100_000)),
)
/** What a conversation has of its own. Lists of conversations have it whole, too. */
export const settings = v.pipe(
  v.looseObject({}),
  v.check((given) => fits(given, 100_000)),
)
export const line = v.looseObject({
  id: name,
  kind: v.nullish(name),
  role: v.nullish(name),
  text: v.string(),
  at: time,
  parent: v.nullable(name),
  attachments: v.optional(v.array(v.string())),
})
/** What a line of its own tells of: each run of an automation, or each day of a bot's. */
export const entry = v.looseObject({ id: name })
export const automation = v.looseObject({
  botId: v.string(),
  title: v.string(),
  prompt: v.string(),
  changedAt: v.number(),
  every: v.optional(v.pipe(v.number(), v.minValue(SHORTEST_MS))),
  from: v.optional(time),
  nextRunAt: v.optional(time),
})

const records: Readonly<Record<string, v.GenericSchema>> = {
  bot: v.looseObject({
    id,
    threadId: id,
    name: v.pipe(drawn, v.nonEmpty()),
    ...look,
    movedTo: v.optional(
      v.looseObject({
        team: v.looseObject({ id: v.string(), name: drawn }),
        held: v.array(v.string()),
        until: v.optional(time),
      }),
    ),
  }),
  conversation: v.looseObject({
    ...{ id, task, leaf: v.nullish(name) },
    ...{ bot: v.nullish(v.string()), room: v.nullish(v.string()), settings: v.nullish(settings) },
  }),
  ...{ chat: line, runs: entry, journal: entry },
  room: v.looseObject({ id, threadId: id, name: v.string(), members: v.array(v.string()) }),
  automation,
  /** An answer that is still being written. */
  turn: v.looseObject({
    threadId: v.string(),
    to: v.string(),
    says: v.string(),
    until: time,
    run: v.optional(v.looseObject({ automation: v.string(), id: v.string() })),
  }),
  note: v.looseObject({ text: v.string() }),
  skill: v.looseObject({ text: v.string() }),
  'team-notes': v.looseObject({ context: v.array(v.string()), memory: v.array(v.string()) }),
}
const any = v.looseObject({ id: v.string() })

/** Whether the server can work with a thing that somebody else wrote into its store. What is one bot's has it in its kind. */
export const isUsable = (kind: string, value: unknown): value is { readonly id: string } =>
  v.is(any, value) && v.is(records[kind.split(':')[0] ?? ''] ?? any, value)
