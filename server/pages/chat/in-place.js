import { h, own } from '../shared/elements.js'
import { ask, follow } from '../shared/server.js'
import { avatar } from './avatar.js'
import { createConversation } from './conversation.js'
import { learnFaces, withFaces } from './faces.js'
import { hear, leave, listAnew } from './heard-there.js'
import { toldApart } from './told-apart.js'
import { livesAt, unsent, waitingFor } from './unsent.js'

const ASK_AGAIN_MS = 30_000
/** How long a place is left alone that doesn't let this computer in: My Cloud does so only ten times in ten minutes. */
const NEXT_TRY_MS = 5 * 60_000
const addressOf = (key) => `/api/in-place/${key}`
/** The places that are listened to, each as often as it has conversations that are open or still have something to send. */
const listenedTo = []
const earliest = {}
/** By place, what ends the conversation that was left last. The next one there sends what it still had. */
const left = {}

/** What the person wrote goes to its bot also once they have gone on to another one, or the app was started anew. */
export async function sendWaiting(places) {
  for (const { key, bots } of places) {
    const at = addressOf(key)
    const waiting = unsent().find(({ place, bot }) => place === at && bots.some(({ id }) => id === bot))
    if (!waiting || listenedTo.includes(at) || performance.now() < earliest[key]) continue
    earliest[key] = performance.now() + NEXT_TRY_MS
    const conversation = await openInPlace(key, waiting.bot)
    conversation.close()
  }
}

/**
 * Opens the conversation with a bot of another place on this computer's own page: its server forwards what is said, once
 * that place lets it in.
 */
export async function openInPlace(key, id) {
  const { placesTogether } = globalThis.fwb
  const { places = [] } = await placesTogether.state()
  const place = places.find((one) => one.key === key)
  const itself = () => withFaces(key, place?.bots ?? []).find((one) => one.id === id)
  const bot = itself()
  if (!bot) return note('This bot isn’t listed any more.')

  const name = place.name ?? 'My Cloud'
  const there = h('button', { class: 'quiet', onclick: () => placesTogether.open(id, key) }, 'Open it there')
  // Any request would wake My Cloud, and a page that loads again is no click.
  const isAwake = async () => key !== 'cloud' || placesTogether.cloudAwake()
  if (!navigator.userActivation.isActive && !(await isAwake())) return note(h('p', {}, own(name), ' sleeps.'), there)
  const enter = (fresh) => placesTogether.openInPlace(id, fresh, key)
  if (!(await enter(false)).ok) return note(h('p', {}, own(name), ' doesn’t let this computer in now.'), there)

  const { threadId: thread } = bot
  const called = toldApart(place.bots)[id]
  const at = addressOf(key)
  livesAt(at, place.bots)
  left[at]?.abort()
  let answered = () => {}
  const closed = new AbortController()
  let isLeft = false
  const endOnceSent = () => {
    if (isLeft && !waitingFor(at).length) closed.abort()
  }
  const conversation = createConversation({
    bot,
    thread,
    at,
    sent() {
      answered()
      endOnceSent()
    },
    stands: (now) => isLeft || hear(`${key}:${id}`, now),
  })
  conversation.entitle(called, name)
  /** Settles once the place is awake: it says so by taking a message, or the hosted service does. */
  async function mayAsk() {
    const taken = new Promise((done) => {
      answered = () => done(true)
    })
    const later = () => new Promise((done) => setTimeout(done, ASK_AGAIN_MS))
    while (!closed.signal.aborted && !(await isAwake())) {
      conversation.entitle(called, `${name} sleeps. It wakes when you write.`)
      if (await Promise.race([taken, later()])) break
    }
    conversation.entitle(called, name)
  }
  async function showFaces() {
    await learnFaces(key, at)
    for (const old of conversation.element.querySelectorAll('.avatar')) old.replaceWith(avatar(itself()))
    listAnew()
  }
  let isNews = bot.unread
  async function markRead() {
    if (!isNews || isLeft || !document.hasFocus()) return
    isNews = false
    await ask(`POST ${at}/api/threads/${thread}/read`)
  }
  listenedTo.push(at)
  closed.signal.addEventListener('abort', () => listenedTo.splice(listenedTo.indexOf(at), 1))
  follow({
    at,
    signal: closed.signal,
    heard({ thread: changed, writing }) {
      if (changed !== thread) return
      if (writing === undefined) return conversation.refresh().then(markRead)
      isNews = true
      conversation.write(writing)
    },
    connected(yes) {
      if (!yes) return
      conversation.sendAll().then(markRead)
      showFaces().catch(() => {})
    },
    // This computer's server has started anew, or the place has ended the session.
    refused: (status) => enter(status === 401),
    mayAsk,
  })
  return {
    ...conversation,
    close() {
      isLeft = true
      left[at] = closed
      leave(`${key}:${id}`)
      endOnceSent()
      conversation.close()
    },
  }
}

const note = (...words) => ({ element: h('div', { class: 'welcome' }, words), focus() {}, sendAll() {}, close() {} })
