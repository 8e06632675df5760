import type { Desk, MenuItem } from '../../desk.ts'
import { type DeskTexts, englishTexts } from '../../desk-texts.ts'
import type { Folder } from '../../life.ts'
import { createRoles, type Focused } from '../../menu-roles.ts'
import type { AppWindow } from '../../windows.ts'
import type { Engine } from '../engine/engine.ts'
import { createHurry } from '../engine/held-pages.ts'
import { endStuckDrawing } from '../engine/stuck-drawing.ts'
import type { EnginePage, EnginePages } from '../pages/engine-page.ts'
import type { ApartOptions, LinuxWindows } from '../windows/windows.ts'
import { createAppMenu } from './app-menu.ts'
import { createBoxes } from './boxes.ts'
import { watchKeys } from './keys.ts'
import { grabKeys } from './menu-keys.ts'
import { createMenus } from './menus.ts'
import { watchOpeningKeys } from './opening-keys.ts'
import { createPickers, type Pickers } from './pickers.ts'
import { watchPointer } from './pointer.ts'
import { createSheetOpener, type Shown } from './sheet.ts'
import { createToolsToggle, type ToolsNeeds } from './tools.ts'

export interface Sheets extends Pickers, Pick<Desk, 'ask' | 'asking' | 'setAppMenu' | 'popUpMenu'> {
  /** The layer's own windows, hidden ones too. */
  all(): AppWindow[]
  /** The person is in this window of the app's now: the keys that open the menu are listened for until they leave it. */
  entered(window: AppWindow): void
}

interface SheetsNeeds extends ToolsNeeds {
  readonly engine: Pick<Engine, 'root' | 'pid'>
  readonly windows: LinuxWindows
  readonly pages: EnginePages
  readonly folder: (name: Folder) => string
  readonly appName: string
  /** Read anew for each box. */
  readonly texts?: DeskTexts
  readonly quit: () => void
  /** Whether somebody has pages read out to them. */
  readonly readAloud?: () => boolean
  readonly log: (line: string) => void
}

/** By then a start is over, in milliseconds, and readying the first menu takes nothing from it. */
const start = 3000
/** On a slow computer it takes longer, and twice the time that it has already taken is enough. */
const settled = () => Math.max(start, 2 * performance.now())
/** For so many milliseconds F10 is the page's, which may have a use for it. */
const pagePatience = 500
/** How long a window may take to have the keyboard once the person has pressed something in it, in milliseconds. */
const coming = 500

/** The questions, menus and pickers that the layer draws itself. Make it before the first page opens. */
export function createSheets(needs: SheetsNeeds): Sheets {
  const { windows, pages, folder, appName, texts = englishTexts, quit, readAloud = () => false, log } = needs
  const own = new Set<AppWindow>()
  let warmed = false
  const ownWindows = {
    ...windows,
    make(options: ApartOptions) {
      const window = windows.makeApart(options)
      own.add(window)
      window.on('closed', () => own.delete(window))
      return window
    },
  }

  const hurry = createHurry(needs.engine)
  const shown: Shown = ({ page }, over) =>
    void endStuckDrawing(
      needs.engine,
      page,
      pages.all().find((one) => one === over?.page),
    )
  const direction = () => texts.direction
  const menuClosed = () => menus.closed()
  const openSheet = createSheetOpener({ windows: ownWindows, hurry, shown, menuClosed, direction })
  const boxes = createBoxes({ openSheet, appName })
  const menus = createMenus({
    windows: ownWindows,
    hurry,
    shown,
    name: appName,
    direction,
    readAloud,
    pageIn: (window) => focusedPage(window) as EnginePage,
    takeKeys: (run) => grabKeys(needs.display, run),
    async asksToPrint({ page }) {
      const surface = await pages
        .all()
        .find((one) => one === page)
        ?.surface()
      return surface?.dialog() !== undefined
    },
    pointer: watchPointer({ ...needs, scale: () => windows.displays()[0]?.scale ?? 1 }),
  })
  const toggleTools = createToolsToggle(needs)
  const carryOut = createRoles({
    quit,
    toggleTools: (page) => toggleTools(page).catch((error) => log(`developer tools: ${error.message}`)),
  })
  const choose = (item: MenuItem, on: Focused) => (item.role ? carryOut(item.role, on) : item.click?.())
  const appMenu = createAppMenu({ windows, menus, choose })

  /** When a page last said what became of F10. */
  let answered = Number.NEGATIVE_INFINITY
  pages.prepare(
    watchKeys((page, { chords, used }) => {
      if (chords[0] === 'f10') answered = performance.now()
      if (!used && ![...own].some((window) => window.page === page)) appMenu.press(page, chords)
    }),
  )

  let inside: AppWindow | undefined
  const listenForKeys = watchOpeningKeys({
    display: needs.display,
    busy: menus.isOpen,
    async run(key) {
      const window = inside
      if (!window) return
      const on = { page: focusedPage(window), window }
      if (key === 'F10' && (await pageAnswers())) return
      if (window === inside && !menus.isOpen()) appMenu.open(on)
    },
  })

  return {
    ...boxes,
    ...createPickers({ openSheet, ask: boxes.ask, folder, texts }),
    setAppMenu(items) {
      appMenu.set(items)
      if (warmed) return
      warmed = true
      setTimeout(() => windows.all().length && menus.warm(), settled()).unref()
    },
    popUpMenu(items, over, at) {
      const open = () => {
        const on = { page: focusedPage(over), window: over }
        return menus.open(items, { over, at, choose: (item) => choose(item, on) })
      }
      // A menu has every key, and what the person types elsewhere chooses nothing.
      return windows.inUse(over) ? open() : comes(over).then((there) => (there ? open() : undefined))
    },
    all: () => [...own],
    entered(window) {
      if (inside === window) return
      inside = window
      void listenForKeys(true)
      const left = () => {
        for (const off of offs) off()
        if (inside !== window) return
        inside = undefined
        void listenForKeys(false)
      }
      const offs = [window.on('blur', left), window.on('closed', left)]
    },
  }

  /** A press that opens a menu can be heard before it has brought the person to the window. */
  function comes(window: AppWindow) {
    return new Promise<boolean>((settle) => {
      const off = window.on('focus', () => settle(true))
      setTimeout(() => {
        off()
        settle(false)
      }, coming).unref()
    })
  }

  function focusedPage(window: AppWindow) {
    return pages.all().find((page) => page.alive() && page.focused() && windows.holding(page) === window) ?? window.page
  }

  /** A page that hangs, or that replaces its document over and over, never does. */
  async function pageAnswers(): Promise<boolean> {
    const pressed = performance.now()
    await new Promise((settle) => setTimeout(settle, pagePatience).unref())
    // The page's word can be here before the keyboard's.
    return answered > pressed - pagePatience
  }
}
