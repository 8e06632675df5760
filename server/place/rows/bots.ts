import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import { id } from '../../id.ts'
import { type Bot, MOST_BOTS } from '../../workspace/bots.ts'
import type { Conversation, Row } from '../../workspace/chats.ts'
import { look } from '../../workspace/usable.ts'
import type { Place } from '../place.ts'
import { hasModel } from './identity.ts'

const model = v.looseObject({ instanceId: v.string(), model: v.optional(v.string()) })
/** What only this request says; all else is the bot's. Where it went is no page's to say. */
const asked = {
  movedTo: v.optional(v.never()),
  /** It is on its way here from another place, and begins once it has come whole. */
  arriving: v.optional(v.object({ team: v.object({ id, name: v.string() }) })),
  useDefaults: v.optional(v.boolean()),
  requireAvailableModel: v.optional(v.boolean()),
  modelSelection: v.nullish(model),
  ...look,
}
const name = v.pipe(v.string(), v.trim(), v.nonEmpty(), v.maxLength(80))

/** Lists show a line of it, and one message can have megabytes. */
const PREVIEW = 1_000
/** All else that it has, in letters. More is somebody's who is out to keep the person from the list. */
const ABOUT = 2 ** 16
function begun(row: Row): Row {
  const { id, kind, role, at, parent } = row
  const text = row.text.slice(0, PREVIEW)
  const whole = { ...row, text }
  return JSON.stringify(whole).length > ABOUT ? { id, kind, role, at, parent, text } : whole
}

/** Of a bot's conversations or of all rooms, in letters: tens of thousands. Another place may have made up any number more. */
const LISTED = 2 ** 22
const lengths = new WeakMap<object, number>()
function lengthOf(one: object): number {
  const length = lengths.get(one) ?? JSON.stringify(one).length
  lengths.set(one, length)
  return length
}

/** All of them, or the latest alone where the list would keep the person from every bot. */
function listable<One extends object>(
  all: readonly One[],
  listed: (one: One) => object,
  at: (one: One) => number = () => 0,
): readonly One[] {
  if (all.reduce((sum, one) => sum + lengthOf(listed(one)), 0) <= LISTED) return all
  let left = LISTED
  return all
    .toSorted((one, other) => at(other) - at(one))
    .filter((one) => {
      left -= lengthOf(listed(one))
      return left >= 0
    })
}

export const rows: Rows<Place> = (place) => {
  const { automations, turns, browsers, travellers } = place
  const { bots, chats, rooms } = place.workspace
  const lacksModel = (given: {
    modelSelection?: v.InferOutput<typeof model> | null
    requireAvailableModel?: boolean
  }) => given.requireAvailableModel && given.modelSelection && !hasModel(place, given.modelSelection)
  /** Each place has a first bot of its own, beside which all those of another place find room until somebody talks to it. */
  const isUnused = ({ id, defaultBot }: Bot) =>
    defaultBot === true && !chats.all().some(({ bot, leaf }) => bot === id && leaf)
  const noModel = () => refused(400, 'this place doesn’t have that model')
  /** By conversation, which is another one once it changes: a message of 60 MB takes seconds to be read anew. */
  const newest = new WeakMap<Conversation, { readonly count: number; readonly rows: readonly Row[] }>()
  function newestOf(threadId: string, count: number): readonly Row[] {
    const conversation = chats.get(threadId)
    if (!conversation) return []
    const known = newest.get(conversation)
    if (known && known.count >= count) return known.rows.slice(-count)
    const rows = chats.shown(threadId, count).map(begun)
    newest.set(conversation, { count, rows })
    return rows
  }

  return [
    row({
      at: 'GET /api/bots',
      who: ['owner', 'member'],
      answer({ query }) {
        const messages = Math.min(Number(query.get('messages')) || 0, 50)
        const threads = Map.groupBy(chats.all(), ({ bot }) => bot)
        const listed = (bot: Bot) => {
          const own = threads.get(bot.id) ?? []
          const latest = listable(
            own,
            ({ task }) => task,
            ({ task }) => task.updatedAt,
          )
          const tasks = latest.map(({ id, task }) => ({
            ...task,
            // Last: what another place said of a conversation can't pass it off as something else.
            threadId: id,
            busy: turns.isBusy(id),
          }))
          return {
            ...bot,
            busy: tasks.some(({ busy }) => busy),
            ...(browsers?.opened()?.tab(bot.id) && { browses: true }),
            unread: tasks.some(({ unread }) => unread),
            tasks,
            ...(messages > 0 && { messages: newestOf(bot.threadId, messages) }),
          }
        }
        const sections = new Set(bots.all().flatMap(({ section }) => (typeof section === 'string' ? section : [])))
        return {
          bots: bots.all().map(listed),
          groups: listable(rooms.all(), (room) => room).map((room) => ({
            ...room,
            busyBotId: turns.isBusy(room.threadId) ? room.members[0] : undefined,
          })),
          sections: [...sections],
          together: { newBot: true },
        }
      },
    }),
    row({
      at: 'POST /api/bots',
      who: ['owner'],
      body: v.looseObject({ ...asked, id: v.optional(id), threadId: v.optional(id), name }),
      answer({ body: { useDefaults: _, requireAvailableModel, arriving, ...fields } }) {
        if (lacksModel({ ...fields, requireAvailableModel })) return noModel()
        if (!(fields.id && bots.get(fields.id)) && bots.full(isUnused))
          return refused(409, `this workspace is limited to ${MOST_BOTS} bots`)
        const known = fields.threadId && chats.get(fields.threadId)
        if (known && known.bot !== fields.id) return refused(409, 'this conversation is another bot’s')
        const bot = bots.add({ ...fields, ...travellers.madeWith(fields.id, arriving?.team) })
        chats.open({ threadId: bot.threadId, title: bot.name, bot: bot.id })
        return { bot }
      },
    }),
    row({
      at: 'PATCH /api/bots/:id',
      who: ['owner'],
      body: v.looseObject({
        ...asked,
        name: v.optional(name),
        id: v.optional(v.never()),
        threadId: v.optional(v.never()),
      }),
      answer({ path, body: { useDefaults: _, requireAvailableModel, ...fields } }) {
        if (lacksModel({ ...fields, requireAvailableModel })) return noModel()
        const bot = bots.change(path.id ?? '', fields)
        return bot ? { bot } : refused(404, 'there is no such bot')
      },
    }),
    row({
      at: 'DELETE /api/bots/:id',
      who: ['owner'],
      answer({ path: { id = '' } }) {
        for (const one of automations.all()) if (one.botId === id) automations.remove(one.id)
        return bots.remove(id) ? { ok: true } : refused(404, 'there is no such bot')
      },
    }),
  ]
}
