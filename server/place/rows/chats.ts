import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import { id } from '../../id.ts'
import type { Bot } from '../../workspace/bots.ts'
import type { Row } from '../../workspace/chats.ts'
import type { Place } from '../place.ts'

const message = v.object({
  text: v.pipe(v.string(), v.trim(), v.nonEmpty()),
  /** A conversation of its own; without one, the bot's own chat. */
  threadId: v.optional(v.pipe(v.string(), v.regex(/^[\w-]{1,200}$/))),
  /** The same one sent again is the same message. */
  sendId: v.optional(id),
  attachments: v.optional(v.array(v.string())),
})
const TITLE_LENGTH = 60
/** Messages of many megabytes would keep all others from an answer, and the page may open with them. */
const LETTERS_AT_ONCE = 2 ** 23

export const rows: Rows<Place> = ({
  workspace: { bots, chats, rooms, store },
  turns,
  homeInbox,
  homeLease,
  travellers,
  computerAsks,
  random,
}) => {
  /** A message is kept together with the answer that it waits for. */
  const say = (
    threadId: string,
    asked: { readonly path: string; readonly body: object },
    write: () => Row | undefined,
  ) =>
    store.atOnce(() => {
      const message = write()
      if (!message) return refused(404, 'there is no such message')
      turns.answer({ threadId, to: message.id, text: message.text })
      const body = { ...asked.body, sendId: message.id }
      homeInbox.add({ path: asked.path, body, threadId, to: message.id })
      return { message, threadId }
    })
  const noBot = () => refused(404, 'there is no such bot')
  const left = ({ id, name }: Bot) => {
    const to = travellers.movedTo(id)?.team.name
    return to && refused(409, `${name} moves to ${to}`)
  }

  return [
    row({
      at: 'POST /api/bots/:id/messages',
      who: ['owner', 'member'],
      body: message,
      answer({ path, body }) {
        const { text, attachments, sendId, threadId } = body
        const bot = bots.get(path.id ?? '')
        if (!bot) return noBot()
        const gone = left(bot)
        if (gone) return gone
        const thread = chats.open({
          threadId: threadId ?? bot.threadId,
          title: text.slice(0, TITLE_LENGTH),
          bot: bot.id,
        })
        if (thread.bot !== bot.id) return refused(409, 'this conversation is another bot’s')
        const said = { id: sendId, kind: 'text', role: 'user', text, ...(attachments && { attachments }) } as const
        return say(thread.id, { path: `/api/bots/${bot.id}/messages`, body }, () => chats.write(thread.id, said))
      },
    }),
    row({
      at: 'POST /api/bots/:id/tasks',
      who: ['owner'],
      body: v.object({ title: v.pipe(v.string(), v.trim(), v.nonEmpty(), v.maxLength(TITLE_LENGTH)) }),
      answer({ path, body: { title } }) {
        const bot = bots.get(path.id ?? '')
        if (!bot) return noBot()
        const gone = left(bot)
        if (gone) return gone
        const { id: threadId } = chats.open({ threadId: random.id(), title, bot: bot.id })
        return { task: { threadId, title } }
      },
    }),
    row({
      at: 'POST /api/bots/:id/messages/:message/edit',
      who: ['owner', 'member'],
      body: message,
      answer({ path, body }) {
        const { text, sendId, threadId } = body
        const bot = bots.get(path.id ?? '')
        if (!bot) return noBot()
        const gone = left(bot)
        if (gone) return gone
        const thread = threadId ?? bot.threadId
        if (chats.get(thread)?.bot !== bot.id) return refused(404, 'the bot has no such conversation')
        const said = { id: sendId, kind: 'text', role: 'user', text } as const
        return say(thread, { path: `/api/bots/${bot.id}/messages/${path.message}/edit`, body }, () =>
          chats.rewrite(thread, path.message ?? '', said),
        )
      },
    }),
    row({
      at: 'POST /api/groups',
      who: ['owner'],
      body: v.object({ id: v.optional(id), name: v.pipe(v.string(), v.nonEmpty()), members: v.array(id) }),
      answer({ body }) {
        const known = body.id && rooms.get(body.id)
        const room = known || rooms.put({ ...body, id: body.id ?? random.id(), threadId: random.id() })
        chats.open({ threadId: room.threadId, title: room.name, room: room.id })
        return { group: room }
      },
    }),
    row({
      at: 'POST /api/groups/:id/messages',
      who: ['owner', 'member'],
      body: message,
      answer({ path, body }) {
        const { text, attachments, sendId } = body
        const room = rooms.get(path.id ?? '')
        if (!room) return refused(404, 'there is no such room')
        const said = { id: sendId, kind: 'text', role: 'user', text, ...(attachments && { attachments }) } as const
        return say(room.threadId, { path: `/api/groups/${room.id}/messages`, body }, () =>
          chats.write(room.threadId, said),
        )
      },
    }),
    row({
      at: 'GET /api/threads/:thread/messages',
      who: ['owner', 'member'],
      answer({ path: { thread = '' }, query, caller }) {
        if (!chats.get(thread)) return refused(404, 'there is no such conversation')
        const count = Math.min(Number(query.get('count')) || 50, 200)
        const messages = chats.shown(thread, count, query.get('before') ?? undefined, LETTERS_AT_ONCE)
        return {
          busy: turns.isBusy(thread),
          waitsFor: turns.owes(thread) ? homeLease.waitsFor() : undefined,
          // Nobody else can turn anything on there.
          computerAsk: caller.role === 'owner' ? computerAsks.in(thread) : undefined,
          messages,
          more: messages.length < count && Boolean(messages[0]?.parent),
        }
      },
    }),
    row({
      at: 'DELETE /api/threads/:thread',
      who: ['owner'],
      answer({ path: { thread = '' } }) {
        if (turns.isBusy(thread)) return refused(409, 'a bot is answering in this conversation')
        return chats.remove(thread) ? { ok: true } : refused(404, 'there is no such conversation')
      },
    }),
    row({
      at: 'POST /api/threads/:thread/read',
      who: ['owner', 'member'],
      answer: ({ path: { thread = '' } }) => chats.mark(thread, { unread: false }),
    }),
  ]
}
