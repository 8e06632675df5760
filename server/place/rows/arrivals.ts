import * as v from 'valibot'
import { type Rows, row } from '../../http.ts'
import { createBotFiles } from '../../workspace/bot-files.ts'
import { listItems } from '../listed/items.ts'
import { hashOf } from '../listed/listed.ts'
import type { Place } from '../place.ts'

const JOURNAL_ROWS = 500
const RUNS = 1_000
const texts = v.array(v.string())
const asked = v.object({
  conversations: v.array(
    v.object({
      threadId: v.string(),
      ids: texts,
      path: v.optional(v.object({ after: v.optional(v.string()), ids: texts, last: v.boolean() })),
    }),
  ),
})

const arrived = v.looseObject({
  v: v.literal(1),
  computer: v.string(),
  environmentId: v.optional(v.string()),
  webhooks: texts,
})

/** All that is here of what a move carries, so that two places can be compared. */
export const rows: Rows<Place> = (place) => {
  const { dataDir, automations, control, movers, workspace } = place
  const { bots, chats, rooms, notes, journal, learned, teamNotes, travel, connections } = workspace
  const files = createBotFiles({ dataDir, diskFull: () => control.state().fullDisk })

  return [
    row({
      at: 'GET /api/cloud-send/manifest',
      who: ['owner'],
      async answer({ query }) {
        const some = place.choices.of(query)
        const leaveOut = (name: string) => query.get(name) === '0'
        const isAsked = (bot = '') => !some || some.has(bot)
        const asked = () => chats.all().filter(({ id, bot }) => isAsked(bot) && chats.rows(id).end() > 0)
        // First, since all the rest is of one moment.
        const listed = {
          ...(!leaveOut('files') && { files: await files.list(some) }),
          ...(!leaveOut('attachments') && { attachments: await travel.attachmentsOf(asked().map(({ id }) => id)) }),
        }
        const mine = bots.all().filter(({ id }) => isAsked(id))
        const facts = Map.groupBy(some ? [] : learned.all(), ({ removed }) => removed === true)
        return {
          v: 1,
          appVersion: place.version,
          vault: 1,
          items: listItems(place, { move: true, bots: some }),
          memory: mine.flatMap(({ id }) =>
            notes(id)
              .all()
              .map(({ id: path, text }) => ({ bot: id, path, hash: hashOf(text), lines: text.split('\n') })),
          ),
          journal: mine.map(({ id }) => ({
            bot: id,
            ids: journal(id)
              .newest(JOURNAL_ROWS)
              .map((entry) => entry.id),
          })),
          learned: (facts.get(false) ?? []).map(({ id }) => id),
          forgotten: (facts.get(true) ?? []).map(({ id }) => id),
          teams: some ? [] : teamNotes.all().map(({ id: section, ...lines }) => ({ section, ...lines })),
          rooms: some ? [] : rooms.all().map(({ threadId, ...room }) => ({ ...room, threads: [threadId] })),
          connections: some ? [] : connections.all().map(({ id }) => id),
          conversations: asked().map(({ id: threadId, bot, room, settings, leaf }) => ({
            threadId,
            bot,
            room,
            settings,
            leaf,
            rows: chats.rows(threadId).count(),
            newest: chats.rows(threadId).newest(1)[0]?.id,
          })),
          runs: automations
            .all()
            .filter(({ id }) => id.startsWith('routine:'))
            .flatMap(({ id }) =>
              automations.pastRuns(id, RUNS).map((run) => ({ id: run.id, routine: id.slice('routine:'.length) })),
            ),
          automations: automations
            .all()
            .map(({ id: key, enabled, nextRunAt }) => ({ key, on: key.startsWith('call:') ? !!nextRunAt : enabled })),
          ...listed,
        }
      },
    }),
    // From now on the person finds their bots here.
    row({
      at: 'POST /api/cloud-send/arrived',
      who: ['owner'],
      body: arrived,
      answer({ body: { environmentId: id, computer } }) {
        if (id) movers.put({ id, computer })
        return { ok: true }
      },
    }),
    // They are back where they came from, and so are the addresses of their webhooks.
    row({
      at: 'POST /api/cloud-send/home',
      who: ['owner'],
      body: v.object({ v: v.literal(1), webhooks: v.optional(texts) }),
      answer: () => ({ ok: true }),
    }),
    row({
      at: 'POST /api/cloud-send/automations-off',
      who: ['owner'],
      body: v.object({ v: v.literal(1), keys: texts }),
      answer({ body: { keys } }) {
        const off = keys.filter((key) => automations.get(key)?.enabled)
        for (const key of off) automations.turn(key, false)
        return { v: 1, off }
      },
    }),
    row({
      at: 'POST /api/cloud-send/chats/verify',
      who: ['owner'],
      body: asked,
      answer: ({ body }) => ({
        v: 1,
        conversations: body.conversations.map(({ threadId, ids, path }) => {
          // A damaged disk can have lost the conversation alone, and it comes again with its rows.
          const held = ids.map((id) => chats.get(threadId) && chats.rows(threadId).get(id))
          return {
            threadId,
            missing: ids.filter((_, at) => !held[at]),
            unstamped: held.filter((row) => row?.role === 'user' && !row.owned).length,
            ...(path && { path: follow(chats.path(threadId), path) }),
          }
        }),
      }),
    }),
  ]
}

/** Whether a path holds these rows in their order, after the one that was found last. */
function follow(
  shown: readonly string[],
  { after, ids, last }: { after?: string; ids: readonly string[]; last: boolean },
) {
  let at = after === undefined ? -1 : shown.indexOf(after)
  let holds = after === undefined || at >= 0
  for (const id of ids) {
    at = shown.indexOf(id, at + 1)
    holds &&= at >= 0
  }
  return {
    holds,
    at: ids.at(-1) ?? after,
    ...(last && { leaf: shown.at(-1), length: shown.length }),
  }
}
