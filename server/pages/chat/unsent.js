import { AT_ONCE_MS, ask, oneAtATime } from '../shared/server.js'

/**
 * What a person wrote stays in the browser's storage until the server has it, so that neither a reload nor a server that
 * ends loses a word. A message sent twice under its own id is one message.
 */
const DRAFT = 'kiv-draft:'
const PICTURES = 'kiv-draft-pictures:'
const UNSENT = 'kiv-unsent:'

/**
 * Texts for which the storage has no room; it takes some five million letters. They last as long as the page. What was kept
 * of them before stays there.
 */
const inMemory = new Map()
const read = (key) => inMemory.get(key) ?? localStorage.getItem(key)
function remove(key) {
  inMemory.delete(key)
  localStorage.removeItem(key)
}
function keep(key, text) {
  try {
    localStorage.setItem(key, text)
    inMemory.delete(key)
  } catch {
    inMemory.set(key, text)
  }
}

/** Whose computer's window this is, if it isn't this computer's: the next one's pages find the same storage. */
let computer
export function writeTo(environmentId) {
  computer = environmentId
}

export const draft = (thread) => read(DRAFT + thread) ?? ''
export function keepDraft(thread, text) {
  if (text) keep(DRAFT + thread, text)
  else remove(DRAFT + thread)
}

/** The pictures that go with the draft, by their names on the server. */
export const draftPictures = (thread) => JSON.parse(read(PICTURES + thread) ?? '[]')
export function keepPictures(thread, names) {
  if (names.length) keep(PICTURES + thread, JSON.stringify(names))
  else remove(PICTURES + thread)
}

/** Named as drafts are, it goes along with them when the bots move. */
const OPEN = 'kiv-draft-open'
const OLD_MS = 24 * 60 * 60_000
const openLast = () => JSON.parse(read(OPEN) ?? '[]')
/** For the next page: the window shows other places in between, some of them at this very address. */
export function keepOpen({ bot, thread }) {
  const before = openLast().filter((one) => one.thread !== thread)
  keep(OPEN, JSON.stringify([{ bot, thread, at: Date.now() }, ...before].slice(0, 10)))
}
/** The conversation that was open last with one of these bots, unless they have long gone on elsewhere. */
export function wasOpen(bots) {
  const writtenAt = Math.max(...bots.flatMap(({ tasks }) => tasks.map(({ updatedAt }) => updatedAt)))
  return openLast().find(({ bot, thread, at }) => {
    const known = bots.find(({ id }) => id === bot)
    return (
      known && writtenAt - at < OLD_MS && (known.tasks.some(({ threadId }) => threadId === thread) || draft(thread))
    )
  })
}

/** The conversation for a bot's next task: one that has only a draft, and so is in no list, or a new one. */
export function nextTask({ id, tasks }) {
  const itsDraft = new RegExp(`^(?:${DRAFT}|${PICTURES})(task-${id}-\\d+)$`)
  // One that the server has yet to get is in no list either.
  const written = [...tasks.map(({ threadId }) => threadId), ...unsent().map(({ thread }) => thread)]
  const begun = [...Object.keys(localStorage), ...inMemory.keys()]
    .flatMap((key) => itsDraft.exec(key)?.[1] ?? [])
    .find((thread) => !written.includes(thread))
  return begun ?? `task-${id}-${crypto.getRandomValues(new Uint32Array(2)).join('')}`
}

/** Keeps a message for the next `deliver`, with the draft's pictures. */
export function write({ bot, thread, at, text }) {
  const names = draftPictures(thread)
  const attachments = names.length > 0 ? names : undefined
  const id = Array.from(crypto.getRandomValues(new Uint32Array(4)), (part) => part.toString(36)).join('')
  // First: there may be no room for both.
  keepDraft(thread, '')
  keepPictures(thread, [])
  keep(UNSENT + id, JSON.stringify({ id, computer, bot, thread, place: at, text, attachments, at: Date.now() }))
}

/** The messages that the server doesn't have yet, oldest first. */
export const unsent = () =>
  [...Object.keys(localStorage), ...inMemory.keys()]
    .filter((key) => key.startsWith(UNSENT))
    .map((key) => JSON.parse(read(key)))
    .sort((a, b) => a.at - b.at)

/** Who lives in another place now, by its address. */
const residents = {}
export function livesAt(at, bots) {
  residents[at] = bots.map(({ id }) => id)
}

/** What can be sent to a place now. My Cloud may be that of another account by then: what its bots are to get waits for it. */
export const waitingFor = (at) =>
  unsent().filter(
    ({ place = '', bot, computer: of }) => place === at && of === computer && residents[at]?.includes(bot) !== false,
  )

/** Those of one place never wait for another's. */
const deliveries = {}
export function deliver(at) {
  deliveries[at] ??= oneAtATime(() => deliverTo(at))
  return deliveries[at]()
}

/**
 * Sends them in their order. Fails at the first that doesn't get through. One that is refused becomes a draft again, with
 * all that follows it in its conversation.
 */
async function deliverTo(at) {
  const refusals = new Map()
  for (const { id, bot, thread, text, attachments } of waitingFor(at)) {
    if (refusals.has(thread)) continue
    try {
      const said = { text, attachments, threadId: thread, sendId: id }
      // A long text may be on its way for a while.
      const patienceMs = AT_ONCE_MS + text.length / 10
      await ask(`POST ${at}/api/bots/${encodeURIComponent(bot)}/messages`, said, undefined, patienceMs)
      remove(UNSENT + id)
    } catch (error) {
      // Another place lets this computer in again.
      const isAtTheDoor = at && error.status === 401
      if (isAtTheDoor || !(error.status >= 400 && error.status < 500)) throw error
      refusals.set(thread, error)
      const back = waitingFor(at).filter((one) => one.thread === thread)
      for (const one of back) remove(UNSENT + one.id)
      keepDraft(thread, [...back.map((one) => one.text), draft(thread)].filter(Boolean).join('\n'))
      keepPictures(thread, [...back.flatMap((one) => one.attachments ?? []), ...draftPictures(thread)])
    }
  }
  for (const refusal of refusals.values()) throw refusal
}
