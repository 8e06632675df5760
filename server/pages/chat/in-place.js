import { h, own } from '../shared/elements.js'
import { ask, follow } from '../shared/server.js'
import { createConversation } from './conversation.js'

/**
 * Opens the conversation with a bot of another place on this computer's own page: its server forwards what is said, once
 * that place lets it in.
 */
export async function openInPlace(key, id) {
  const { placesTogether } = globalThis.fwb
  const { places = [] } = await placesTogether.state()
  const place = places.find((one) => one.key === key)
  const bot = place?.bots.find((one) => one.id === id)
  if (!bot) return note('This bot isn’t listed any more.')

  const name = place.name ?? 'My Cloud'
  const enter = (fresh) => placesTogether.openInPlace(id, fresh, key)
  if (!(await enter(false)).ok) {
    const there = h('button', { class: 'quiet', onclick: () => placesTogether.open(id, key) }, 'Open it there')
    return note(h('p', {}, own(name), ' doesn’t let this computer in now.'), there)
  }

  const { threadId: thread } = bot
  const at = `/api/in-place/${key}`
  const conversation = createConversation({ bot, thread, at })
  conversation.entitle(bot.name, name)
  let isNews = bot.unread
  async function markRead() {
    if (!isNews || !document.hasFocus()) return
    isNews = false
    await ask(`POST ${at}/api/threads/${thread}/read`)
  }
  const closed = new AbortController()
  follow({
    at,
    signal: closed.signal,
    heard({ thread: changed, writing }) {
      if (changed !== thread) return
      if (writing === undefined) return conversation.refresh().then(markRead)
      isNews = true
      conversation.write(writing)
    },
    connected: (yes) => yes && conversation.sendAll().then(markRead),
    // This computer's server has started anew, or the place has ended the session.
    refused: (status) => enter(status === 401),
  })
  return {
    ...conversation,
    close() {
      closed.abort()
      conversation.close()
    },
  }
}

const note = (...words) => ({ element: h('div', { class: 'welcome' }, words), focus() {}, sendAll() {}, close() {} })
