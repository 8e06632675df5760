import * as v from 'valibot'
import { SHORTEST_MS } from './automations.ts'

/** Up to the latest that a date can be. Further off on either side, no page can draw it, nor anybody count from it. */
const time = v.pipe(v.number(), v.minValue(0), v.maxValue(8.64e15))

/** Pages ask for it by an address, which it could lead anywhere on this server: what is asked there is the owner's wish. */
const id = v.pipe(v.string(), v.regex(/^(?!\.\.?$)[^/\\?#%\s]+$/))

/** Pages draw it as it is, in many places. */
const drawn = v.pipe(v.string(), v.maxLength(2_000))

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
export const line = v.looseObject({
  id: v.string(),
  text: v.string(),
  at: time,
  parent: v.nullable(v.string()),
  attachments: v.optional(v.array(v.string())),
})
export const automation = v.looseObject({
  botId: v.string(),
  title: v.string(),
  prompt: v.string(),
  changedAt: v.number(),
  every: v.optional(v.pipe(v.number(), v.minValue(SHORTEST_MS))),
  from: v.optional(time),
})

const records: Readonly<Record<string, v.GenericSchema>> = {
  bot: v.looseObject({
    id,
    threadId: id,
    name: v.pipe(drawn, v.nonEmpty()),
    title: v.nullish(drawn),
    movedTo: v.optional(
      v.looseObject({
        team: v.looseObject({ id: v.string(), name: drawn }),
        held: v.array(v.string()),
        until: v.optional(time),
      }),
    ),
  }),
  conversation: v.looseObject({ id, task, leaf: v.nullish(v.string()) }),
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
}
const any = v.looseObject({ id: v.string() })

/** Whether the server can work with a thing that somebody else wrote into its store. */
export const isUsable = (kind: string, value: unknown) =>
  v.is(any, value) && v.is(kind.startsWith('chat:') ? line : (records[kind] ?? any), value)
