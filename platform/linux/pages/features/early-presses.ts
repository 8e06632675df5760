import type { Feature, FeatureHost } from '../feature.ts'
import { runInOwnWorld } from './own-world.ts'

/** For as many milliseconds after a press, a page may still do what takes one. */
const counts = 5000

/**
 * A page can have the person click or type quickly, and lead to another site's page as they do. Until they pause,
 * nothing that they press answers that one: it would be sent what they pasted for the page before.
 */
export const earlyPresses = ({ page }: FeatureHost): Feature => {
  let pressed = { site: '', at: Number.NEGATIVE_INFINITY, unheard: false }
  return {
    operations: {},
    prepare(session) {
      // A program knows where it is, and each of its clicks counts.
      if (page.options.driven) return
      runInOwnWorld(session, 'presses', presses, (message, { id: uniqueContextId }) => {
        const { what, site } = message as { what: 'begun' | 'pressed' | 'unheard'; site: string }
        const now = performance.now()
        if (what !== 'begun') {
          const unheard = pressed.unheard || what === 'unheard'
          pressed = { site: URL.parse(page.url())?.origin ?? '', at: now, unheard }
          return
        }
        const at = pressed.unheard ? now : pressed.at
        pressed = { ...pressed, at, unheard: false }
        if (site !== pressed.site && now - at < counts)
          session.send('Runtime.evaluate', { uniqueContextId, expression: 'holdPresses()' })
      })
    },
  }
}

/** Tells of a document that begins, and of presses at most once a second. */
const presses = /* js */ `
/** Milliseconds without a press in which the person can have seen where they are. */
const seen = 500
/**
 * After so many, who goes on writing by themselves is heard. Whoever clicks, pastes or presses Enter all the while isn't:
 * a page can have them go on with that for long.
 */
const seenInWriting = 1000
/** The page's way into the window takes no longer. A focus that comes later is the person's, who was elsewhere. */
const showing = 1000
let told = -1000
let shown
let last
/** A press counts from its beginning, however long it is held. */
let pressing = false

const isText = ([field]) => field.isContentEditable || typeof field.selectionStart === 'number'
/** A space in a text presses nothing. */
const writes = ({ key, repeat }, path, now) =>
  key && isText(path) && (key === ' ' || (!repeat && wrote && !brought && now - shown >= seenInWriting))
/** Whether they have typed something since it shows, and whether something else has come into the page's texts. */
let [wrote, brought] = [false, false]
for (const kind of ['paste', 'drop'])
  addEventListener(kind, () => {
    brought = true
  }, true)
const isTyped = ({ key = '', ctrlKey, altKey, metaKey }) =>
  key !== ' ' && (key.length === 1 || key === 'Process') && !ctrlKey && !altKey && !metaKey

const hold = (event) => {
  if (!event.isTrusted) return
  const now = performance.now()
  const down = event.type.endsWith('down')
  const begins = !event.repeat && (down || !pressing)
  pressing = down || (pressing && !['keyup', 'click'].includes(event.type))
  if (down && now - told >= 1000) {
    told = now
    tell({ what: 'pressed' })
  }
  if (last === undefined) return
  wrote ||= isTyped(event)
  const read = begins && now - last >= seen
  last = read ? undefined : now
  if (read || (event.type.startsWith('key') && !['Enter', ' '].includes(event.key))) return
  if (writes(event, event.composedPath(), now)) return
  event.preventDefault()
  event.stopImmediatePropagation()
}
for (const kind of ['keydown', 'keyup', 'pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click'])
  addEventListener(kind, hold, true)

// A page that opens its document anew can hear presses before us then, and keep them from us.
const opened = new MutationObserver((changes) => {
  if (changes.every(({ removedNodes }) => !removedNodes.length)) return
  opened.disconnect()
  tell({ what: 'unheard' })
})
opened.observe(document, { childList: true })

if (self === top) {
  const begin = () => {
    if (last !== undefined) last = performance.now()
  }
  const beginShowing = () => {
    begin()
    shown = performance.now()
    addEventListener('focus', begin, { once: true })
    setTimeout(() => removeEventListener('focus', begin), showing)
  }
  globalThis.holdPresses = () => {
    last = shown = performance.now()
    wrote = brought = false
    // It shows a moment after it has begun.
    requestAnimationFrame(() => requestAnimationFrame(beginShowing))
  }
  tell({ what: 'begun', site: origin })
}`
