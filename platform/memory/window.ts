import { agreed, createEmitter, type Emitter } from '../emitter.ts'
import type { Box } from '../geometry.ts'
import { living } from '../linux/windows/living.ts'
import type { Page } from '../pages.ts'
import type { AppWindow, Display, OwnLauncher, View, WindowEvents, WindowOptions } from '../windows.ts'
import { nextTurn } from './turns.ts'

/** How a window was made, with what changed since. */
export interface Look extends Omit<WindowOptions, 'hidden' | 'box'> {
  /** The one that it stands under in the taskbar, where that isn't the app's. */
  readonly launcher?: OwnLauncher
  /** The views in it, from the lowest up. */
  readonly views: readonly { readonly page: Page; readonly box: Box; readonly visible: boolean }[]
}

export interface MemoryView {
  readonly view: View
  /** Outlives its window. */
  readonly driven: boolean
  box: Box
  visible: boolean
}

/** A window as the collection keeps it. */
export interface MemoryWindow {
  readonly window: AppWindow
  readonly events: Emitter<WindowEvents>
  readonly parent: AppWindow | undefined
  readonly views: Set<MemoryView>
  look(): Look
}

interface WindowNeeds {
  readonly options: WindowOptions
  readonly page: Page
  readonly screen: Display
  /** Whether the keyboard is with one of the window's pages. */
  readonly focused: () => boolean
  readonly giveFocus: (page: Page | undefined) => void
  /** The view, free to stand here. */
  readonly take: (view: View) => MemoryView
  /** Told when the window is no more, before its own listeners. */
  readonly onEnd: () => void
  readonly onClosed: () => void
}

export function createWindow(needs: WindowNeeds): MemoryWindow {
  const { options, page, screen, focused, giveFocus } = needs
  const { hidden: _, box: first, parent, ...looks } = options
  const events = createEmitter<WindowEvents>()
  const state = { visible: false, minimised: false, maximised: false, fullScreen: false }
  const views = new Set<MemoryView>()
  const changed: Partial<Look> = {}
  let title = options.title
  let alive = true
  let box: Box = { x: 0, y: 0, ...first }

  const window: AppWindow = living<AppWindow>('window', {
    page,
    alive: () => alive,
    state: () => ({ ...state, focused: focused() }),
    box(which = 'now') {
      if (which === 'now' && state.fullScreen) return screen.box
      return which === 'now' && state.maximised ? screen.workArea : box
    },
    place(next) {
      box = { ...box, ...next }
      tell('placed', box)
    },
    show(how = 'focus') {
      if (!state.visible) tell('show', undefined)
      state.visible = true
      if (how === 'focus') window.focus()
    },
    hide() {
      if (!state.visible) return
      if (focused()) giveFocus(undefined)
      state.visible = false
      tell('hide', undefined)
    },
    focus() {
      if (!focused() && !options.neverFocused) giveFocus(page)
    },
    set(next) {
      const wasNormal = !state.minimised && !state.maximised && !state.fullScreen
      if (next === 'minimised') {
        state.minimised = true
        return tell('minimise', undefined)
      }
      Object.assign(state, { minimised: false, maximised: next === 'maximised', fullScreen: next === 'full-screen' })
      if (next === 'maximised') tell('maximise', undefined)
      if (next === 'normal' && !wasNormal) tell('restore', undefined)
    },
    title: () => title,
    setTitle(text) {
      title = text
    },
    setColour(colour) {
      Object.assign(changed, { colour })
    },
    setOffTaskbar(offTaskbar) {
      Object.assign(changed, { offTaskbar })
    },
    standUnder(launcher) {
      Object.assign(changed, { launcher })
    },
    placeButtons(buttonsAt) {
      Object.assign(changed, { buttonsAt })
    },
    attach: (view) => void views.add(needs.take(view)),
    detach(view) {
      for (const held of views) if (held.view === view) views.delete(held)
    },
    close() {
      if (agreed((refuse) => events.emit('close', { refuse }))) end()
    },
    destroy: end,
    on: events.on,
  })

  page.on('destroyed', end)
  page.on('title', (text) => {
    if (agreed((refuse) => events.emit('page-title', { title: text, refuse }))) title = text
  })
  const off = page.on('navigated', () => {
    off()
    tell('painted', undefined)
  })

  return {
    window,
    events,
    parent,
    views,
    look: () => ({
      ...looks,
      ...changed,
      title,
      ...(parent && { parent }),
      views: [...views].map(({ view, box, visible }) => ({ page: view.page, box, visible })),
    }),
  }

  function end() {
    if (!alive) return
    alive = false
    needs.onEnd()
    for (const { view, driven } of views) if (!driven) view.destroy()
    if (page.alive() && !options.driven) page.close()
    events.emit('closed', undefined)
    needs.onClosed()
  }

  /** What a window system tells comes later than the call that caused it. */
  function tell<Name extends keyof WindowEvents>(name: Name, detail: WindowEvents[Name]) {
    void nextTurn().then(() => {
      if (alive) events.emit(name, detail)
    })
  }
}
