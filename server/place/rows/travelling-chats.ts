import * as v from 'valibot'
import { type Rows, refused, row, sentBytes } from '../../http.ts'
import { id } from '../../id.ts'
import type { Room } from '../../workspace/chat-travel.ts'
import type { Row, Task } from '../../workspace/chats.ts'
import { line, name, room, task } from '../../workspace/usable.ts'
import type { Place } from '../place.ts'

const thread = v.pipe(v.string(), v.regex(/^[\w-]{1,200}$/))
const arriving = v.object({
  conversations: v.array(
    v.object({
      threadId: thread,
      bot: v.optional(id),
      room: v.optional(id),
      roomInfo: v.optional(v.custom<Partial<Room>>((value) => v.is(room, value))),
      task: v.nullable(v.custom<Task>((value) => v.is(task, value))),
      rows: v.array(v.custom<Row>((value) => v.is(line, value))),
      leaf: v.nullable(name),
      sent: v.boolean(),
    }),
  ),
})
const owned = v.object({ conversations: v.array(v.object({ threadId: thread, ids: v.array(v.string()) })) })

/** Conversations on their way from one place to another. */
export const rows: Rows<Place> = ({ dataDir, turns, choices, workspace: { attachments, travel } }) => [
  row({
    at: 'GET /api/cloud-send/chats',
    who: ['owner'],
    async answer({ query }) {
      const some = choices.of(query)
      const heads = travel.heads().filter(({ bot = '' }) => !some || some.has(bot))
      if (query.get('attachments')) {
        const names = await travel.attachmentsOf(heads.map(({ threadId }) => threadId))
        const sizes = names.map((name) => ({ name, size: attachments.size(name) }))
        return { attachments: sizes.filter(({ size }) => size !== undefined) }
      }
      return {
        dataDir,
        conversations: heads.map((head) => ({ ...head, busy: turns.isBusy(head.threadId) })),
        rooms: some ? [] : travel.emptyRooms(),
      }
    },
  }),
  row({
    at: 'GET /api/cloud-send/chats/rows',
    who: ['owner'],
    answer: ({ query }) => travel.page(query.get('thread') ?? '', Number(query.get('after')), query.get('id') ?? ''),
  }),
  row({
    at: 'GET /api/cloud-send/chats/ids',
    who: ['owner'],
    answer: ({ query }) => travel.ids(query.get('thread') ?? '', Number(query.get('from'))),
  }),
  row({
    at: 'GET /api/cloud-send/chats/attachment/:name',
    who: ['owner'],
    answer({ path: { name = '' } }) {
      const bytes = attachments.shown(name)
      return bytes ? sentBytes(bytes, 'application/octet-stream') : refused(404, 'there is no such attachment')
    },
  }),
  row({
    at: 'POST /api/cloud-send/chats/attachments',
    who: ['owner'],
    body: v.object({ names: v.pipe(v.array(v.string()), v.maxLength(2_000)) }),
    answer: ({ body }) => ({ missing: body.names.filter((name) => attachments.size(name) === undefined) }),
  }),
  row({
    at: 'POST /api/cloud-send/chats/attachment/:name',
    who: ['owner'],
    body: 'bytes',
    answer: ({ path: { name = '' }, body }) => ({ name: attachments.save(body, '', name) }),
  }),
  row({
    at: 'POST /api/cloud-send/chats',
    who: ['owner'],
    body: arriving,
    answer({ body: { conversations } }) {
      // Rows that come in under an answer would cut it off from its question.
      const waiting = conversations.map(({ threadId }) => threadId).filter(turns.isBusy)
      return { ...travel.take(conversations.filter(({ threadId }) => !waiting.includes(threadId))), waiting }
    },
  }),
  row({
    at: 'POST /api/cloud-send/chats/owner',
    who: ['owner'],
    body: owned,
    answer({ body }) {
      for (const { threadId, ids } of body.conversations) travel.own(threadId, ids)
      return { ok: true }
    },
  }),
]
