import type { Box } from '../../../platform/geometry.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { pageAddress } from '../main-window/page-markup.ts'
import { createFloatingPage } from './floating-page.ts'
import { needsYouBridge, needsYouPillHtml } from './needs-you-page.ts'
import { NEEDS_YOU_ANSWERS, type NeedsYouAnswer, type NeedsYouView, needsYouView } from './needs-you-view.ts'

const WIDTH = { folded: 300, open: 400 }
const TOP = 8
const HEIGHT = { least: 36, most: 220 }
/** How long a card that dropped by itself stays open. */
const DROP_MS = 6_000
/** Without a press for so long, the person can have seen what is asked. */
const SEEN_MS = 500

/**
 * A small window at the top of the screen that says what waits on the person while they are in another app. The app's
 * page owns the list, and hears of the answers pressed here.
 */
export function createNeedsYouPill({
  windows,
  setAside,
  onAction,
  clock = realClock,
}: {
  windows: Windows
  /** Keeps the pill from counting as one of the app's windows. */
  setAside: (window: AppWindow) => void
  onAction: (id: string, action: NeedsYouAnswer) => void
  clock?: Clock
}) {
  let view: NeedsYouView | undefined
  let appFocused = true
  let open = false
  let hovered = false
  /** The last thing that opened the card by itself. */
  let dropped: string | undefined
  /** What the person sees, and when it came or they last pressed an answer. */
  let seen = { id: '', since: 0 }
  let callOffFold: (() => void) | undefined

  const pill = createFloatingPage({
    windows,
    setAside,
    address: () => pageAddress(needsYouPillHtml()),
    bridge: needsYouBridge,
    box: () => needsYouPillBounds(workArea(), false, HEIGHT.least),
    hears: {
      'needs-you-pill:toggle'() {
        open = !open
        dontFold()
        pill.draw()
      },
      'needs-you-pill:fold'() {
        fold()
        pill.draw()
      },
      'needs-you-pill:hover'(inside) {
        hovered = inside === true
        if (hovered) dontFold()
        else if (open && !callOffFold) foldLater()
      },
      'needs-you-pill:act'(id, action) {
        if (!view || id !== view.id || !isAnswer(action)) return
        // The next question stands where the last one was answered, and many people click twice.
        const isRead = id === seen.id && clock.now() - seen.since >= SEEN_MS
        seen.since = clock.now()
        if (!isRead) return
        // Not drawn again: the page's next view, or the app coming forward, says how it went on.
        fold()
        onAction(view.id, action)
      },
    },
    drawing() {
      if (!view || appFocused) return undefined
      const { id } = view
      const cardOpen = open
      return {
        script: `draw(${JSON.stringify(view)}, ${cardOpen})`,
        area: workArea(),
        place: (area, height) => needsYouPillBounds(area, cardOpen, height),
        shown() {
          if (id !== seen.id) seen = { id, since: clock.now() }
        },
      }
    },
    unseen() {
      seen.id = ''
      hovered = false
    },
    clock,
  })

  return {
    /** Takes what a page sends as its view; anything unfit means that nothing waits. */
    show(value: unknown) {
      view = needsYouView(value)
      if (!view) {
        dropped = undefined
        fold()
      } else if (view.id !== dropped) {
        dropped = view.id
        open = true
        foldLater()
      }
      if (view) pill.open()
      pill.draw()
    },
    setAppFocused(focused: boolean) {
      if (focused === appFocused) return
      appFocused = focused
      pill.draw()
    },
    close() {
      dontFold()
      pill.end()
    },
  }

  function foldLater() {
    dontFold()
    callOffFold = clock.after(DROP_MS, () => {
      callOffFold = undefined
      if (hovered) return
      open = false
      pill.draw()
    })
  }

  function dontFold() {
    callOffFold?.()
    callOffFold = undefined
  }

  function fold() {
    open = false
    dontFold()
  }

  function workArea(): Box {
    return windows.displays()[0]?.workArea ?? { x: 0, y: 0, width: WIDTH.open, height: HEIGHT.most }
  }
}

const isAnswer = (value: unknown): value is NeedsYouAnswer => NEEDS_YOU_ANSWERS.includes(value as NeedsYouAnswer)

/** At the top of the screen, in its middle. */
export function needsYouPillBounds(workArea: Box, open: boolean, height: number): Box {
  const width = open ? WIDTH.open : WIDTH.folded
  return {
    x: workArea.x + Math.round((workArea.width - width) / 2),
    y: workArea.y + TOP,
    width,
    height: Math.min(Math.max(Math.round(height), HEIGHT.least), HEIGHT.most),
  }
}
