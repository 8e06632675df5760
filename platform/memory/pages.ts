import { type ContextMenu, emptySpot, type InputReport, type Page, type PageOptions } from '../pages.ts'
import type { createHub } from './hub.ts'
import { createInside, type Inside, type InsideNeeds } from './inside.ts'
import { createPage, type PageNeeds } from './page.ts'
import { createPageState, type PageState } from './page-state.ts'
import type { MemorySession } from './profiles.ts'

interface PagesNeeds extends PageNeeds, Pick<InsideNeeds, 'onGone'> {
  readonly hub: ReturnType<typeof createHub>
  readonly session: (partition?: string) => MemorySession
  /** Runs in each new document. */
  readonly scripts?: ((page: Inside) => void) | undefined
}

export function createPages({ hub, session, onGone, scripts, ...needs }: PagesNeeds) {
  const known = new Map<Page, { state: PageState; inside: ReturnType<typeof createInside> }>()

  const openNew = (options: PageOptions): Page => {
    const state = createPageState(known.size + 1, options, {
      hub,
      session: session(options.partition),
      page: () => page,
    })
    const page = createPage(state, needs)
    const inside = createInside(state, page, { openAnother: openNew, onGone })
    known.set(page, { state, inside })
    if (scripts) state.events.on('document-ready', () => scripts(inside))
    return page
  }
  const of = (page: Page) => {
    const found = known.get(page)
    if (!found) throw new Error('this page is not one of this shell')
    return found
  }
  const input = (page: Page, report: InputReport) => {
    const { bridge, events } = of(page).state
    if (report.type === 'keyDown' || report.type === 'mouseDown') bridge.acted()
    events.emit('input', report)
  }

  return {
    /** The page that was handed over, or a new one. */
    open({ adopt, ...options }: PageOptions): Page {
      if (!adopt) return openNew(options)
      of(adopt).state.adopt(options)
      return adopt
    },
    inside: (page: Page) => of(page).inside,
    person: {
      click(page: Page, at = { x: 0, y: 0 }) {
        page.focus()
        input(page, { type: 'mouseDown', ...at })
        input(page, { type: 'mouseUp', ...at })
      },
      type(page: Page, text: string) {
        for (const _ of text) {
          input(page, { type: 'keyDown', x: 0, y: 0 })
          input(page, { type: 'keyUp', x: 0, y: 0 })
        }
      },
      /** Any other input, such as a turn of the wheel. */
      input,
      rightClick(page: Page, on: Partial<ContextMenu> = {}) {
        const { events, main } = of(page).state
        events.emit('context-menu', { ...emptySpot, frame: main, ...on })
      },
    },
  }
}
