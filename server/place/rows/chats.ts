import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Row } from '../../workspace/chats.ts'
import type { Place } from '../place.ts'

const message = v.object({
  text: v.pipe(v.string(), v.trim(), v.nonEmpty()),
  /** A conversation of its own; without one, the bot's own chat. */
  threadId: v.optional(v.pipe(v.string(), v.regex(/^[\w-]{1,200}$/))),
  /** The same one sent again is the same message. */
  sendId: v.optional(v.pipe(v.string(), v.regex(/^[\w-]{1,128}$/))),
  attachments: v.optional(v.array(v.string())),
})
const TITLE_LENGTH = 60

export const rows: Rows<Place> = ({ workspace: { bots, chats, store }, turns }) => {
  /** A message is kept together with the answer that it waits for. */
  const say = (threadId: string, write: () => Row | undefined) =>
    store.atOnce(() => {
      const message = write()
      if (!message) return refused(404, 'there is no such message')
      turns.answer({ threadId, to: message.id, text: message.text })
      return { message, threadId }
    })
  const noBot = () => refused(404, 'there is no such bot')

  return [
    row({
      at: 'POST /api/bots/:id/messages',
      who: ['owner', 'member'],
      body: message,
      answer({ path, body: { text, attachments, sendId, threadId } }) {
        const bot = bots.get(path.id ?? '')
        if (!bot) return noBot()
        const thread = chats.open({
          threadId: threadId ?? bot.threadId,
          title: text.slice(0, TITLE_LENGTH),
          bot: bot.id,
        })
        if (thread.bot !== bot.id) return refused(409, 'this conversation is another bot’s')
        const said = { id: sendId, kind: 'text', role: 'user', text, ...(attachments && { attachments }) } as const
        return say(thread.id, () => chats.write(thread.id, said))
      },
    }),
    row({
      at: 'POST /api/bots/:id/messages/:message/edit',
      who: ['owner', 'member'],
      body: message,
      answer({ path, body: { text, sendId, threadId } }) {
        const bot = bots.get(path.id ?? '')
        if (!bot) return noBot()
        const thread = threadId ?? bot.threadId
        if (chats.get(thread)?.bot !== bot.id) return refused(404, 'the bot has no such conversation')
        const said = { id: sendId, kind: 'text', role: 'user', text } as const
        return say(thread, () => chats.rewrite(thread, path.message ?? '', said))
      },
    }),
    row({
      at: 'GET /api/threads/:thread/messages',
      who: ['owner', 'member'],
      answer({ path: { thread = '' }, query }) {
        if (!chats.get(thread)) return refused(404, 'there is no such conversation')
        const count = Math.min(Number(query.get('count')) || 50, 200)
        return { busy: turns.isBusy(thread), messages: chats.shown(thread, count, query.get('before') ?? undefined) }
      },
    }),
    row({
      at: 'POST /api/threads/:thread/read',
      who: ['owner', 'member'],
      answer: ({ path: { thread = '' } }) => chats.mark(thread, { unread: false }),
    }),
  ]
}
