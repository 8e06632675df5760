import { ask, oneAtATime } from '../shared/server.js'

/**
 * What a person wrote stays in the browser's storage until the server has it, so that neither a reload nor a server that
 * ends loses a word. A message sent twice under its own id is one message.
 */
const DRAFT = 'kiv-draft:'
const PICTURES = 'kiv-draft-pictures:'
const UNSENT = 'kiv-unsent:'

export const draft = (thread) => localStorage.getItem(DRAFT + thread) ?? ''
export function keepDraft(thread, text) {
  if (text) localStorage.setItem(DRAFT + thread, text)
  else localStorage.removeItem(DRAFT + thread)
}

/** The pictures that go with the draft, by their names on the server. */
export const draftPictures = (thread) => JSON.parse(localStorage.getItem(PICTURES + thread) ?? '[]')
export function keepPictures(thread, names) {
  if (names.length) localStorage.setItem(PICTURES + thread, JSON.stringify(names))
  else localStorage.removeItem(PICTURES + thread)
}

/** Keeps a message for the next `deliver`, with the draft's pictures. */
export function write({ bot, thread, at, text }) {
  const names = draftPictures(thread)
  const attachments = names.length > 0 ? names : undefined
  const id = Array.from(crypto.getRandomValues(new Uint32Array(4)), (part) => part.toString(36)).join('')
  localStorage.setItem(UNSENT + id, JSON.stringify({ id, bot, thread, place: at, text, attachments, at: Date.now() }))
  keepDraft(thread, '')
  keepPictures(thread, [])
}

/** The messages that the server doesn't have yet, oldest first. */
export const unsent = () =>
  Object.keys(localStorage)
    .filter((key) => key.startsWith(UNSENT))
    .map((key) => JSON.parse(localStorage.getItem(key)))
    .sort((a, b) => a.at - b.at)

/** Those of one place never wait for another's. */
const deliveries = {}
export function deliver(at) {
  deliveries[at] ??= oneAtATime(() => deliverTo(at))
  return deliveries[at]()
}

/** Sends them in their order. Fails at the first that doesn't get through; one that is refused becomes a draft again. */
async function deliverTo(at) {
  for (const { id, bot, thread, text, attachments } of unsent().filter(({ place = '' }) => place === at)) {
    try {
      await ask(`POST ${at}/api/bots/${bot}/messages`, { text, attachments, threadId: thread, sendId: id })
    } catch (error) {
      // Another place lets this computer in again.
      const isAtTheDoor = at && [401, 409].includes(error.status)
      if (isAtTheDoor || !(error.status >= 400 && error.status < 500)) throw error
      keepDraft(thread, [text, draft(thread)].filter(Boolean).join('\n'))
      keepPictures(thread, [...(attachments ?? []), ...draftPictures(thread)])
      localStorage.removeItem(UNSENT + id)
      throw error
    }
    localStorage.removeItem(UNSENT + id)
  }
}
