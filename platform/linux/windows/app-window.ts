import { agreed, createEmitter } from '../../emitter.ts'
import type { Off } from '../../events.ts'
import type { AppWindow, View, WindowEvents } from '../../windows.ts'
import type { NativeWindow } from '../display/native-window.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { createFullScreen } from './full-screen.ts'
import { living } from './living.ts'
import { createPane, type Pane } from './pane.ts'
import type { Scale } from './scale.ts'

/** A window as the collection keeps it. */
export interface OpenWindow {
  readonly window: AppWindow
  readonly native: number
  shows(page: unknown): boolean
  /** Whether the person is in it, or in a box over it: that isn't leaving it. */
  active(): boolean
  /** To be told when the person left a box over it. */
  boxLeft(): void
  /** Takes the pane off, if it stands here. */
  release(pane: Pane): void
}

/** How long the keyboard may take from a window to a box over it, in milliseconds. */
const handOver = 100

/** Joins a native window and the pages that stand in it. */
export function createAppWindow({
  native,
  page,
  title: firstTitle,
  neverFocused = false,
  scale,
  managed,
  underBox,
  paneOf,
  leftStanding,
  onFocus,
  onEnd,
  onClosed,
}: {
  native: NativeWindow
  page: EnginePage
  title: string
  neverFocused?: boolean | undefined
  scale: Scale
  /** Whether a window manager passes the keyboard from window to window. */
  managed: () => boolean
  /** Whether the person is in a box over it. */
  underBox: () => boolean
  /** The view's pane, free to stand here. */
  paneOf: (view: View) => Pane
  /** Whether it is to be seen until the app has started again. */
  leftStanding: (window: AppWindow) => boolean
  onFocus: (window: AppWindow) => void
  /** Told when the window goes, and once everybody has heard that it is gone. */
  onEnd: (window: AppWindow) => void
  onClosed: () => void
}): OpenWindow {
  const heard = createEmitter<WindowEvents>()
  /** The native window has more to tell while it goes; the app has heard the last of it by then. */
  const events: typeof heard = { ...heard, emit: (name, detail) => alive && heard.emit(name, detail) }
  const main = createPane(page)
  /** The window's own page, then its views from the lowest up. */
  const panes = new Map<Pane, Off>()
  const fullScreen = createFullScreen({ native, panes: () => panes.keys() })
  let chosen = main
  let title = firstTitle
  let alive = true
  let active = false
  /** Unknown until it first shows. Pages draw before that; one that a program drives would open its lists on the desktop. */
  let seen: boolean | undefined = neverFocused || undefined

  const window = living<AppWindow>('window', {
    page,
    alive: () => alive,
    state: native.state,
    box: (which) => scale.toPoints(native.box(which)),
    place: (box) => native.place(scale.toPixelsFrom(native.box(), box)),
    show: native.show,
    hide: native.hide,
    focus: native.focus,
    set: native.set,
    title: () => title,
    setTitle,
    setColour: native.setColour,
    setOffTaskbar: native.setOffTaskbar,
    standUnder(launcher) {
      if ('entry' in launcher) native.standUnder(launcher)
    },
    // Window managers draw them in a frame of their own.
    placeButtons() {},
    attach: (view) => stand(paneOf(view)),
    detach: (view) => release(paneOf(view)),
    close() {
      if (agreed((refuse) => events.emit('close', { refuse }))) end()
    },
    destroy: end,
    on: events.on,
  })

  for (const name of ['show', 'hide', 'minimise', 'maximise', 'restore'] as const) {
    native.on(name, () => events.emit(name, undefined))
  }
  native.on('placed', (box) => events.emit('placed', scale.toPoints(box)))
  native.on('blur', leaveSoon)
  native.on('focus', () => {
    if (!active) events.emit('focus', undefined)
    active = true
    onFocus(window)
  })
  native.on('keyboard', () => chosen.surface()?.takeKeyboard())
  native.on('size', (size) => main.place({ x: 0, y: 0, ...size }))
  native.on('in-sight', (now) => {
    seen = now
    for (const pane of panes.keys()) pane.inSight(now)
  })
  native.on('close-asked', () => window.close())
  native.on('gone', end)
  page.on('destroyed', end)
  page.on('title', (text) => {
    if (agreed((refuse) => events.emit('page-title', { title: text, refuse }))) setTitle(text)
  })
  main.on('painted', () => events.emit('painted', undefined))
  main.place({ ...native.box(), x: 0, y: 0 })
  stand(main)

  return {
    window,
    native: native.id,
    shows: (shown) => [...panes.keys()].some((pane) => pane.page === shown),
    active: () => active,
    boxLeft: leaveSoon,
    release,
  }

  /** Between a window and a box over it, nobody has the keyboard for a moment. */
  function leaveSoon() {
    setTimeout(() => {
      if (!active || native.state().focused || underBox()) return
      active = false
      events.emit('blur', undefined)
    }, handOver).unref()
  }

  function setTitle(text: string) {
    title = text
    native.setTitle(text)
  }

  function stand(pane: Pane) {
    const offs = [
      pane.on('ready', (ready) => (ready ? enter(pane) : leave(pane))),
      pane.on('chosen', () => choose(pane)),
      pane.on('full-screen', (wanted) => {
        if (!wanted) return fullScreen.pane() === pane && fullScreen.end()
        // A window that fills the screen gets the keyboard, while the person may be typing into another program. Another
        // page of the window would go on hearing them, and be covered.
        if (native.state().focused && pane === chosen) fullScreen.begin(pane)
        else pane.refuseScreen()
      }),
    ]
    // What the app itself lays over its window stays above pages that a program drives.
    const above = pane.page.options.driven
      ? [...panes].filter(([{ page }]) => page !== main.page && !page.options.driven)
      : []
    panes.set(pane, () => {
      for (const off of offs) off()
    })
    for (const [one, off] of above) {
      panes.delete(one)
      panes.set(one, off)
    }
    pane.inSight(seen ?? !pane.page.options.driven)
    if (pane.ready()) enter(pane)
  }

  function enter(pane: Pane) {
    const order = [...panes.keys()]
    const above = [...order.slice(order.indexOf(pane) + 1), fullScreen.pane()].map((each) => each?.surface())
    pane.enter(native.id, above.find(Boolean))
    if (pane === chosen && native.state().focused) pane.surface()?.takeKeyboard()
  }

  function leave(pane: Pane) {
    if (fullScreen.pane() === pane) fullScreen.end()
    pane.leave()
    if (pane === chosen && pane !== main) choose(main)
  }

  /** The keyboard is the window's; this is the page in it that the keys go to. */
  function choose(pane: Pane) {
    chosen = pane
    if (neverFocused) return
    if (native.state().focused) pane.surface()?.takeKeyboard()
    else if (!managed()) native.focus()
  }

  function release(pane: Pane) {
    const off = panes.get(pane)
    if (!off) return
    off()
    panes.delete(pane)
    leave(pane)
  }

  function end() {
    if (!alive) return
    alive = false
    const stands = leftStanding(window)
    // While its pages are still in it.
    if (stands) native.leaveStanding()
    onEnd(window)
    for (const [pane, off] of panes) {
      off()
      pane.leave()
      if (pane.page.alive() && !pane.page.options.driven) pane.page.close()
    }
    if (!stands) native.destroy()
    heard.emit('closed', undefined)
    onClosed()
  }
}
