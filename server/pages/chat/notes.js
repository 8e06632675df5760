import { go } from '../shared/route.js'
import { ask } from '../shared/server.js'
import { pictureOf } from './avatar.js'
import { toldApart } from './told-apart.js'

/** Tells the person on their desktop what bots say, except in what they have before them: `sees` knows that of a conversation. */
export function createNotes({ bots: first, sees }) {
  /** When each conversation was last written in, as far as the person was told. */
  const told = new Map()
  const isNews = ({ threadId, updatedAt, unread }) => {
    const before = told.get(threadId) ?? 0
    told.set(threadId, updatedAt)
    return unread && updatedAt > before && !sees(threadId)
  }
  const newsOf = (bots) => bots.flatMap((bot) => bot.tasks.filter(isNews).map(({ threadId }) => ({ bot, threadId })))
  // What was there before the page may be from long ago.
  newsOf(first)

  async function show({ bot, threadId }, title) {
    const { messages } =
      threadId === bot.threadId
        ? bot
        : await ask(`GET /api/threads/${encodeURIComponent(threadId)}/messages?count=1`).catch(() => ({}))
    const { role, text: body } = messages?.at(-1) ?? {}
    if (role !== 'bot') return
    const note = { title, body, picture: pictureOf(bot), botId: bot.id, threadId }
    if (!(await globalThis.fwb?.desktopNotifications?.show(note))) showOwn(note)
  }

  return (bots) => {
    const names = toldApart(bots)
    for (const news of newsOf(bots)) show(news, names[news.bot.id])
  }
}

/** In a browser, and where the desktop shows none. */
function showOwn({ title, body, picture: icon, botId, threadId }) {
  if (globalThis.Notification?.permission !== 'granted') return
  new Notification(title, { body, icon, tag: threadId }).onclick = () => {
    focus()
    go(`/chats/${botId}/${threadId}`)
  }
}
