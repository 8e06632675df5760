import type { Size } from '../../geometry.ts'
import type { PageOptions } from '../../pages.ts'
import type { Picture } from '../../pictures.ts'
import type { AppWindow, View, ViewOptions, WindowOptions, Windows } from '../../windows.ts'
import type { Display } from '../display/display.ts'
import { standingWindow } from '../display/left-standing.ts'
import { createNativeWindow } from '../display/native-window.ts'
import { displayAt, type Screens } from '../display/screens.ts'
import type { WindowManager } from '../display/window-manager.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { createAppWindow, type OpenWindow } from './app-window.ts'
import { fit } from './fit.ts'
import { createPane, type Pane } from './pane.ts'
import { createScale } from './scale.ts'
import { createSeeThroughPane } from './see-through.ts'

interface WindowsNeeds {
  readonly display: Display
  readonly manager: WindowManager
  readonly screens: Screens
  readonly openPage: (options: PageOptions) => EnginePage
  readonly dark: () => boolean
  /** For windows that bring no icon of their own. */
  readonly icon?: Picture
  /** A window was made and has not been shown yet. */
  readonly onMade: (window: AppWindow) => void
  readonly onFocus: (window: AppWindow) => void
  /** The last window is gone. */
  readonly onEmpty: () => void
}

export interface LinuxWindows extends Windows {
  /** Makes a window of the layer's own: the app neither hears of it nor finds it in `all`. */
  makeApart(options: ApartOptions): AppWindow
  /** Whether the person is in it, or in a box over it. */
  inUse(window: AppWindow): boolean
  /** The app starts again: the window in front is to be seen until it has. */
  leaveStanding(): void
}

export interface ApartOptions extends WindowOptions {
  /** For a menu: at once, over everything, and never with the keyboard. */
  readonly menu?: boolean
}

/** How long a window that shows takes to draw its pages. */
const DRAWING_MS = 250

/** The app's windows. */
export function createWindows(needs: WindowsNeeds): LinuxWindows {
  const { display, manager, screens, openPage } = needs
  const scale = createScale(screens.scale)
  const open = new Map<
    AppWindow,
    OpenWindow & { readonly parent: AppWindow | undefined; readonly apart: boolean; readonly floating: boolean }
  >()
  const views = new Map<View, Pane>()
  const former = standingWindow(display)
  let standing: AppWindow | undefined

  return {
    make(options) {
      const window = make(options, false)
      needs.onMade(window)
      if (!options.hidden && window.alive()) window.show()
      return window
    },
    makeApart(options) {
      const window = make(options, true)
      if (!options.hidden) window.show()
      return window
    },
    inUse: (window) => open.get(window)?.active() === true,
    leaveStanding() {
      const seen = counted().filter((window) => window.state().visible && !window.state().minimised)
      standing = seen.find((window) => window.state().focused) ?? seen[0]
    },
    view,
    all: () => counted().filter((window) => window.alive()),
    holding: (page) => [...open.values()].find(({ shows }) => shows(page))?.window,
    displays: screens.all,
    pointer: screens.pointer,
    dark: needs.dark,
    zoom(over = counted().find((window) => !open.get(window)?.floating)) {
      return over?.alive() && over.page.alive() ? Math.max(1, over.page.zoom()) : 1
    },
  }

  function counted() {
    return [...open.values()].filter(({ apart }) => !apart).map(({ window }) => window)
  }

  /** The first to show takes the place of the one that stood there while the app started again. */
  function takeOver(window: AppWindow) {
    if (!former.isThere()) return
    window.on('show', () => {
      former.raise()
      setTimeout(former.remove, DRAWING_MS).unref()
    })
  }

  function view({ seeThrough, ...options }: ViewOptions): View {
    const page = openPage(options)
    const plain = createPane(page)
    const holder = () => [...open.values()].find(({ shows }) => shows(page))?.window.page as EnginePage | undefined
    const pane = seeThrough ? createSeeThroughPane(plain, holder) : plain
    const made: View = {
      page,
      place: (box) => pane.place(scale.toPixels(box)),
      show: pane.show,
      lookThrough: pane.lookThrough,
      destroy() {
        if (page.alive()) page.close()
      },
    }
    views.set(made, pane)
    page.on('destroyed', () => {
      views.delete(made)
      free(pane)
    })
    return made
  }

  function free(pane: Pane) {
    for (const { release } of open.values()) release(pane)
  }

  /** In pixels. */
  function boxFor({ box, frameless }: WindowOptions) {
    const wanted = scale.toPixels(box)
    if (frameless) return wanted
    const { workArea } = displayAt(screens.all(), { ...nowhere, ...box })
    return fit(wanted, scale.toPixels(workArea), manager.frame())
  }

  function make(options: ApartOptions, apart: boolean): AppWindow {
    const { parent, least, icon = needs.icon, title, neverFocused = options.menu, ...looks } = options
    const above = parent && open.get(parent)?.native
    // The engine starts with its first page, so that comes before all else.
    const page = openPage(options)
    const box = boxFor(options)
    const native = createNativeWindow({
      display,
      manager,
      options: {
        ...looks,
        title,
        box,
        enlarged: () => screens.scale * (page.alive() ? page.zoom() : 1),
        ...(neverFocused && { neverFocused }),
        ...(icon && { icon }),
        ...(above && { parent: above }),
        ...(least && { least: smaller(scale.toPixels(least), box) }),
      },
    })
    const made = createAppWindow({
      native,
      page,
      title,
      neverFocused,
      scale,
      managed: manager.there,
      underBox: () => [...open.values()].some((box) => box.apart && box.parent === made.window && box.active()),
      paneOf(view) {
        const pane = views.get(view)
        if (!pane) throw new Error('The view is gone.')
        free(pane)
        return pane
      },
      leftStanding: (window) => window === standing,
      onFocus(window) {
        if (!apart) needs.onFocus(window)
      },
      onEnd(window) {
        for (const child of [...open.values()]) if (child.parent === window) child.window.destroy()
        open.delete(window)
      },
      onClosed() {
        if (!apart && !counted().length) needs.onEmpty()
      },
    })
    open.set(made.window, { ...made, parent, apart, floating: options.floating === true })
    if (!options.givesWay) takeOver(made.window)
    if (apart && parent)
      for (const end of ['blur', 'closed'] as const) made.window.on(end, () => open.get(parent)?.boxLeft())
    return made.window
  }
}

/** On no display, so that the primary one counts. */
const nowhere = { x: Number.NaN, y: Number.NaN }

const smaller = (a: Size, b: Size): Size => ({
  width: Math.min(a.width, b.width),
  height: Math.min(a.height, b.height),
})
