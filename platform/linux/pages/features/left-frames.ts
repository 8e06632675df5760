import type { Surface } from '../../display/surface.ts'
import type { Session } from '../../engine/session.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { scriptWorlds } from '../script-worlds.ts'
import { ownWorld, runInOwnWorld } from './own-world.ts'

/** We hear of a press up to so many milliseconds after the page. */
const lag = 300

interface Taken {
  /** Whoever presses something after that doesn't press the page itself. */
  readonly since: number
  /** Whether their mouse is over the frame. */
  readonly isOver: boolean
}

/**
 * The engine lets a frame take the keyboard for five seconds after a press in it. Once the person is in the page beside
 * it, it would get what they write there, so their first press in the page ends that.
 */
export const leftFrames = ({ page }: FeatureHost): Feature => {
  let surface: Surface | undefined
  let pressed: number | undefined
  page.onBody((body) => {
    surface = body.surface
    surface.onPress(() => {
      pressed = Date.now()
    })
  })

  /** Whether a frame has the keyboard by the person's own press. */
  async function isPressed({ since, isOver }: Taken) {
    await surface?.pressesTold().catch(() => {})
    // Not every display tells of presses.
    return pressed === undefined ? isOver : pressed > since
  }

  function warnPage(session: Session) {
    for (const { id: uniqueContextId, frame, name } of scriptWorlds(session).values())
      if (name === ownWorld && page.frame(frame)?.main)
        session.send('Runtime.evaluate', { uniqueContextId, expression: 'together = true' })
  }

  return {
    operations: {},
    prepare(session, kind) {
      if (kind === 'page')
        runInOwnWorld(session, 'leftFrames', leaving, async (taken, { id: uniqueContextId }) => {
          const run = (expression: string) =>
            session.send('Runtime.evaluate', { uniqueContextId, expression, userGesture: true })
          if (taken === 'together') return warnPage(session)
          if (taken) return (await isPressed(taken as Taken)) || run('takeBack()')
          run('endPresses()')
          // Each run lends the page a press, so this leaves it the person's: its own click may need that.
          run('0')
        })
    },
  }
}

// A frame can keep us from hearing of presses in it, so the page tells whether there may have been any.
const leaving = /* js */ `
if (self !== top) {
  // Each frame begins there as a blank one.
  if (location.href !== 'about:blank' && origin !== [...location.ancestorOrigins].at(-1)) tell('together')
} else {
  /**
   * Whether a frame of somebody else's shares the page's process. It can take the keyboard and then keep the page from
   * hearing of it until all is written.
   */
  globalThis.together = false
  /** Whether the person may have pressed something in a frame since they last did so beside it. */
  let wasInFrame = false
  /** Whether a frame has the keyboard. */
  let isInFrame = false
  /** Whether the person was ever in one. A frame that is busy learns late of their press there, or that it is over. */
  let knowsFrames = false
  /** For so many milliseconds after a press, the page keeps the keyboard. */
  const patience = 5000
  let keepsUntil = 0
  let since = 0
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
    wasInFrame = isInFrame = false
    knowsFrames = true
    tell(null)
    // The app may be busy. No frame keeps its own presses until the person writes.
    clearTimeout(late)
    late = setTimeout(endPresses, 200)
  }

  addEventListener('blur', ({ target, relatedTarget }) => {
    setTimeout(() => {
      const taker = document.activeElement
      if (!taker?.contentWindow) return
      wasInFrame = isInFrame = true
      // The page may lead them there.
      if (relatedTarget || performance.now() > keepsUntil || !isText(target)) return
      globalThis.takeBack = () => {
        if (document.activeElement !== taker) return
        isInFrame = false
        target.focus({ preventScroll: true })
        leave()
      }
      tell({ since, isOver: taker.matches(':hover') })
    })
  }, true)

  // A key can lead them out of a frame, too, which alone has heard it.
  addEventListener('focus', ({ target }) => {
    if (!isInFrame || target === window || target.contentWindow) return
    wasInFrame = isInFrame = false
    since = Date.now()
    keepsUntil = performance.now() + patience
    endPresses()
  }, true)

  for (const kind of ['pointerdown', 'keydown'])
    addEventListener(kind, ({ isTrusted, key, pointerType, timeStamp }) => {
      if (!isTrusted) return
      const leaves = wasInFrame
      if (leaves) leave()
      const at = Date.now() - performance.now() + timeStamp
      since = pointerType ? at + ${lag} : Math.max(since, at)
      // That key may lead them into a frame.
      keepsUntil = knowsFrames && key !== 'Tab' ? performance.now() + patience : 0
      // The app gives the page its press back, long before the button is let go. What a key does can't wait for that.
      if (leaves && together && pointerType === 'mouse') endPresses()
    }, true)
}`
