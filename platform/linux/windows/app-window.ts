import { createEmitter } from '../../emitter.ts'
import type { Off } from '../../events.ts'
import type { AppWindow, View, WindowEvents } from '../../windows.ts'
import type { NativeWindow } from '../display/native-window.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { living } from './living.ts'
import { createPane, type Pane } from './pane.ts'
import type { Scale } from './scale.ts'

/** A window as the collection keeps it. */
export interface OpenWindow {
  readonly window: AppWindow
  readonly native: number
  shows(page: unknown): boolean
  /** Takes the pane off, if it stands here. */
  release(pane: Pane): void
}

/** Joins a native window and the pages that stand in it. */
export function createAppWindow({
  native,
  page,
  title: firstTitle,
  neverFocused = false,
  scale,
  managed,
  paneOf,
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
  /** The view's pane, free to stand here. */
  paneOf: (view: View) => Pane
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
  let chosen = main
  let title = firstTitle
  let alive = true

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
    attach: (view) => stand(paneOf(view)),
    detach: (view) => release(paneOf(view)),
    close() {
      if (agreed((refuse) => events.emit('close', { refuse }))) end()
    },
    destroy: end,
    on: events.on,
  })

  for (const name of ['show', 'hide', 'blur', 'minimise', 'maximise', 'restore'] as const) {
    native.on(name, () => events.emit(name, undefined))
  }
  native.on('placed', (box) => events.emit('placed', scale.toPoints(box)))
  native.on('focus', () => {
    events.emit('focus', undefined)
    onFocus(window)
  })
  native.on('keyboard', () => chosen.surface()?.takeKeyboard())
  native.on('size', (size) => main.place({ x: 0, y: 0, ...size }))
  native.on('close-asked', () => window.close())
  native.on('gone', end)
  page.on('destroyed', end)
  page.on('title', (text) => {
    if (agreed((refuse) => events.emit('page-title', { title: text, refuse }))) setTitle(text)
  })
  main.on('painted', () => events.emit('painted', undefined))
  main.place({ ...native.box(), x: 0, y: 0 })
  stand(main)

  return { window, native: native.id, shows: (shown) => [...panes.keys()].some((pane) => pane.page === shown), release }

  function setTitle(text: string) {
    title = text
    native.setTitle(text)
  }

  function stand(pane: Pane) {
    const offs = [
      pane.on('ready', (ready) => (ready ? enter(pane) : leave(pane))),
      pane.on('chosen', () => choose(pane)),
    ]
    panes.set(pane, () => {
      for (const off of offs) off()
    })
    if (pane.ready()) enter(pane)
  }

  function enter(pane: Pane) {
    const order = [...panes.keys()]
    const above = order.slice(order.indexOf(pane) + 1).map((each) => each.surface())
    pane.enter(native.id, above.find(Boolean))
    if (pane === chosen && native.state().focused) pane.surface()?.takeKeyboard()
  }

  function leave(pane: Pane) {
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
    onEnd(window)
    for (const [pane, off] of panes) {
      off()
      pane.leave()
      if (pane.page.alive()) pane.page.close()
    }
    native.destroy()
    heard.emit('closed', undefined)
    onClosed()
  }
}

/** Whether no listener refused. */
function agreed(ask: (refuse: () => void) => void): boolean {
  let refused = false
  ask(() => {
    refused = true
  })
  return !refused
}
