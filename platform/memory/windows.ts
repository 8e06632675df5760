import type { Emitter } from '../emitter.ts'
import type { Point } from '../geometry.ts'
import type { LifeEvents } from '../life.ts'
import type { Page } from '../pages.ts'
import type { AppWindow, Display, View, Windows } from '../windows.ts'
import type { createFocus } from './focus.ts'
import type { createPages } from './pages.ts'
import { createWindow, type Look, type MemoryView, type MemoryWindow } from './window.ts'

interface WindowsNeeds {
  readonly pages: ReturnType<typeof createPages>
  readonly focus: ReturnType<typeof createFocus>
  readonly life: Emitter<LifeEvents>
  /** The last window is gone. */
  readonly onEmpty: () => void
  /** The primary one first. */
  readonly displays: readonly [Display, ...Display[]]
}

export function createWindows({ pages, focus, life, onEmpty, displays }: WindowsNeeds) {
  const open = new Map<AppWindow, MemoryWindow>()
  const views = new Map<View, MemoryView>()
  let pointer: Point = { x: 0, y: 0 }

  const holding = (page: Page | undefined) =>
    [...open.values()].find(
      ({ window, views }) => window.page === page || [...views].some(({ view }) => view.page === page),
    )

  const windows: Windows = {
    make(options) {
      const made = createWindow({
        options,
        page: pages.open(options),
        screen: displays[0],
        focused: () => holding(focus.at()) === made,
        giveFocus: focus.give,
        take,
        onEnd() {
          open.delete(made.window)
          for (const { parent, window } of [...open.values()]) if (parent === made.window) window.destroy()
        },
        onClosed() {
          if (open.size === 0) onEmpty()
        },
      })
      const { window } = made
      open.set(window, made)
      life.emit('window', window)
      if (!options.hidden && window.alive()) window.show()
      return window
    },
    view(options) {
      const page = pages.open(options)
      const view: View = {
        page,
        place(box) {
          held.box = box
        },
        lookThrough() {},
        show(visible) {
          held.visible = visible
        },
        destroy() {
          if (page.alive()) page.close()
        },
      }
      const held: MemoryView = {
        view,
        driven: options.driven === true,
        box: { x: 0, y: 0, width: 0, height: 0 },
        visible: true,
      }
      views.set(view, held)
      page.on('destroyed', () => {
        free(held)
        views.delete(view)
      })
      return view
    },
    all: () => [...open.keys()],
    holding: (page) => holding(page)?.window,
    displays: () => [...displays],
    pointer: async () => pointer,
    dark: () => false,
    zoom: (over = [...open.values()].find(({ look }) => !look().floating)?.window) =>
      over?.alive() ? Math.max(1, over.page.zoom()) : 1,
  }

  focus.onMoved(({ from, to }) => {
    const [left, entered] = [holding(from), holding(to)]
    if (left === entered) return
    left?.events.emit('blur', undefined)
    if (!entered) return
    entered.events.emit('focus', undefined)
    life.emit('focus', entered.window)
  })

  return {
    windows,
    seen: {
      /** How the window looks now. */
      look(window: AppWindow): Look {
        const held = open.get(window)
        if (!held) throw new Error('the window is gone')
        return held.look()
      },
    },
    person: {
      point(at: Point) {
        pointer = at
      },
    },
  }

  function free(view: MemoryView) {
    for (const { views } of open.values()) views.delete(view)
  }

  function take(view: View): MemoryView {
    const held = views.get(view)
    if (!held) throw new Error('the view is gone')
    free(held)
    return held
  }
}
