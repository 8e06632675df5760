import type { Feature } from '../feature.ts'
import { runInOwnWorld } from './own-world.ts'

/**
 * The engine lets a frame take the keyboard for five seconds after a press in it. Once the person is in the page beside
 * it, it would get what they write there, so their first press in the page ends that.
 */
export const leftFrames = (): Feature => ({
  operations: {},
  prepare(session, kind) {
    if (kind === 'page')
      runInOwnWorld(session, 'leftFrames', leaving, (_, { id: uniqueContextId }) => {
        // That press still counts for the page itself, without a gap in which its own click would get nothing.
        for (const expression of ['endPresses()', '0'])
          session.send('Runtime.evaluate', { uniqueContextId, expression, userGesture: true })
      })
  },
})

// A frame can keep us from hearing of presses in it, so the page tells whether there may have been any.
const leaving = /* js */ `
if (self === top) {
  let wasInFrame = false
  /** Whether they ever were. A frame that is busy learns late of their press there, or that it is over. */
  let knowsFrames = false
  /** For how many milliseconds after a press the page keeps the keyboard. Nobody sees whether a finger is over a frame. */
  let patience = 5000
  let keepsUntil = 0
  /** Ends them where the app doesn't. */
  let late
  const isText = (element) => element.isContentEditable || typeof element.selectionStart === 'number'

  globalThis.endPresses = () => {
    clearTimeout(late)
    // There is nothing to pick, but asking uses up the person's presses in all frames.
    document.createElement('input').showPicker()
  }

  addEventListener('pointerover', ({ target }) => {
    if (target.contentWindow) wasInFrame = true
  }, true)

  const leave = () => {
    wasInFrame = false
    knowsFrames = true
    tell('')
    // The app may be busy. No frame keeps its own presses until the person writes.
    clearTimeout(late)
    late = setTimeout(endPresses, 200)
  }

  addEventListener('blur', ({ target, relatedTarget }) => {
    setTimeout(() => {
      const taker = document.activeElement
      if (!taker?.contentWindow) return
      wasInFrame = true
      // The page may lead them there, and who is over it may have pressed it.
      if (relatedTarget || performance.now() > keepsUntil || taker.matches(':hover') || !isText(target)) return
      target.focus({ preventScroll: true })
      leave()
    })
  }, true)

  for (const kind of ['pointerdown', 'keydown'])
    addEventListener(kind, ({ isTrusted, key, pointerType }) => {
      if (!isTrusted) return
      if (wasInFrame) leave()
      if (pointerType) patience = pointerType === 'mouse' ? 5000 : 1000
      // That key may lead them into a frame.
      keepsUntil = knowsFrames && key !== 'Tab' ? performance.now() + patience : 0
    }, true)
}`
