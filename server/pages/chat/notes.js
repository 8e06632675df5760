import { go } from '../shared/route.js'
import { ask } from '../shared/server.js'
import { pictureOf } from './avatar.js'
import { toldApart } from './told-apart.js'

/** Tells the person on their desktop what bots say, except in what they have before them: `sees` knows that of a conversation. */
export function createNotes({ bots: first, sees }) {
  /** When each conversation was last written in, as far as the page knew. */
  const known = new Map()
  /** One that comes later, as with a bot that moves in, may have been unread for long. */
  const since = Date.now()
  const isNews = ({ threadId, updatedAt, unread }) =>
    unread && updatedAt > (known.get(threadId) ?? since) && !sees(threadId)
  function know(bots) {
    for (const { threadId, updatedAt } of bots.flatMap(({ tasks }) => tasks)) known.set(threadId, updatedAt)
  }
  know(first)

  async function show(bot, threadId, title) {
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
    for (const bot of bots) for (const { threadId } of bot.tasks.filter(isNews)) show(bot, threadId, names[bot.id])
    know(bots)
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
