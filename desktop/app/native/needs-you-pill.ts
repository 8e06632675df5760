import type { Box } from '../../../platform/geometry.ts'
import { sized } from '../../../platform/sized.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { pageAddress } from '../main-window/page-markup.ts'
import { needsYouBridge, needsYouPillHtml } from './needs-you-page.ts'
import { NEEDS_YOU_ANSWERS, type NeedsYouAnswer, type NeedsYouView, needsYouView } from './needs-you-view.ts'

const WIDTH = { folded: 300, open: 400 }
const TOP = 8
const HEIGHT = { least: 36, most: 220 }
/** How long a card that dropped by itself stays open. */
const DROP_MS = 6_000
/** The page's fade, and a moment. */
const FADE_MS = 180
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
  const address = pageAddress(needsYouPillHtml())
  let pill: { readonly window: AppWindow; loaded: boolean; shown: boolean } | undefined
  let view: NeedsYouView | undefined
  let appFocused = true
  let open = false
  let hovered = false
  /** The last thing that opened the card by itself. */
  let dropped: string | undefined
  /** What the person sees, and when it came or they last pressed an answer. */
  let seen = { id: '', since: 0 }
  let paints = 0
  let callOffFold: (() => void) | undefined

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
      if (view && !pill) make()
      else paint()
    },
    setAppFocused(focused: boolean) {
      if (focused === appFocused) return
      appFocused = focused
      paint()
    },
    close() {
      dontFold()
      pill?.window.destroy()
    },
  }

  function make() {
    const window = windows.make({
      title: 'Marlzelk',
      box: needsYouPillBounds(workArea(), false, HEIGHT.least),
      hidden: true,
      frameless: true,
      transparent: true,
      fixedSize: true,
      offTaskbar: true,
      floating: true,
      neverFocused: true,
      bridge: { script: needsYouBridge },
    })
    setAside(window)
    const made = { window, loaded: false, shown: false }
    pill = made
    const { page } = window
    page.guard(() => false)
    window.on('closed', () => {
      if (pill !== made) return
      pill = undefined
      hovered = false
    })
    // The next view gets a new one.
    page.on('gone', () => window.alive() && window.destroy())

    page.hear('needs-you-pill:toggle', () => {
      open = !open
      dontFold()
      paint()
    })
    page.hear('needs-you-pill:fold', () => {
      fold()
      paint()
    })
    page.hear('needs-you-pill:hover', (inside) => {
      hovered = inside === true
      if (hovered) dontFold()
      else if (open && !callOffFold) foldLater()
    })
    page.hear('needs-you-pill:act', (id, action) => {
      if (!view || id !== view.id || !isAnswer(action)) return
      // The next question stands where the last one was answered, and many people click twice.
      const isRead = id === seen.id && clock.now() - seen.since >= SEEN_MS
      seen.since = clock.now()
      if (!isRead) return
      // Not drawn again: the page's next view, or the app coming forward, says how it went on.
      fold()
      onAction(view.id, action)
    })

    page.load(address).then(
      () => {
        made.loaded = true
        paint()
      },
      () => window.alive() && window.destroy(),
    )
  }

  async function paint() {
    // Also what is hidden counts, or a drawing still under way would show the pill again.
    paints += 1
    const own = paints
    if (!pill?.loaded) return
    const { window } = pill
    if (!view || appFocused) return hide()

    const cardOpen = open
    const height = await window.page.run(`draw(${JSON.stringify(view)}, ${cardOpen})`).catch(() => undefined)
    const isWanted = () => own === paints && pill?.window === window
    if (!isWanted() || typeof height !== 'number') return
    const bounds = needsYouPillBounds(workArea(), cardOpen, height)
    window.place(bounds)
    if (!pill.shown) {
      await sized(window, bounds).catch(() => {})
      if (!isWanted()) return
      pill.shown = true
      window.show('quiet')
    }
    if (view.id !== seen.id) seen = { id: view.id, since: clock.now() }
  }

  function hide() {
    if (!pill?.shown) return
    const hiding = pill
    hiding.shown = false
    seen.id = ''
    // A hidden window isn't told when the pointer leaves it.
    hovered = false
    hiding.window.page.run('fade()').catch(() => {})
    clock.after(FADE_MS, () => {
      if (hiding.window.alive() && !hiding.shown) hiding.window.hide()
    })
  }

  function foldLater() {
    dontFold()
    callOffFold = clock.after(DROP_MS, () => {
      callOffFold = undefined
      if (hovered) return
      open = false
      paint()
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
