import type { Desk, MenuItem } from '../../desk.ts'
import { type DeskTexts, englishTexts } from '../../desk-texts.ts'
import type { Folder } from '../../life.ts'
import { createRoles, type Focused } from '../../menu-roles.ts'
import type { AppWindow } from '../../windows.ts'
import type { EnginePages } from '../pages/engine-page.ts'
import type { ApartOptions, LinuxWindows } from '../windows/windows.ts'
import { createAppMenu } from './app-menu.ts'
import { createBoxes } from './boxes.ts'
import { watchKeys } from './keys.ts'
import { grabKeys } from './menu-keys.ts'
import { createMenus } from './menus.ts'
import { createPickers, type Pickers } from './pickers.ts'
import { watchPointer } from './pointer.ts'
import { createSheetOpener } from './sheet.ts'
import { createToolsToggle, type ToolsNeeds } from './tools.ts'

export interface Sheets extends Pickers, Pick<Desk, 'ask' | 'setAppMenu' | 'popUpMenu'> {
  /** The layer's own windows, hidden ones too. */
  all(): AppWindow[]
}

export interface SheetsNeeds extends ToolsNeeds {
  readonly windows: LinuxWindows
  readonly pages: EnginePages
  readonly folder: (name: Folder) => string
  readonly appName: string
  /** Read anew for each box. */
  readonly texts?: DeskTexts
  readonly quit: () => void
  readonly log: (line: string) => void
}

/** By then a start is over, and readying the first menu takes nothing from it. */
const settled = 3000

/** The questions, menus and pickers that the layer draws itself. Make it before the first page opens. */
export function createSheets(needs: SheetsNeeds): Sheets {
  const { windows, pages, folder, appName, texts = englishTexts, quit, log } = needs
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

  const openSheet = createSheetOpener({ windows: ownWindows })
  const ask = createBoxes({ openSheet, appName })
  const menus = createMenus({
    windows: ownWindows,
    takeKeys: (run) => grabKeys(needs.display, run),
    pointer: watchPointer({ ...needs, scale: () => windows.displays()[0]?.scale ?? 1 }),
  })
  const toggleTools = createToolsToggle(needs)
  const carryOut = createRoles({
    quit,
    toggleTools: (page) => toggleTools(page).catch((error) => log(`developer tools: ${error.message}`)),
  })
  const choose = (item: MenuItem, on: Focused) => (item.role ? carryOut(item.role, on) : item.click?.())
  const appMenu = createAppMenu({ windows, menus, choose })

  pages.prepare(
    watchKeys((page, chords) => {
      if (![...own].some((window) => window.page === page)) appMenu.press(page, chords)
    }),
  )

  return {
    ask,
    ...createPickers({ openSheet, ask, folder, texts }),
    setAppMenu(items) {
      appMenu.set(items)
      if (warmed) return
      warmed = true
      setTimeout(() => windows.all().length && menus.warm(), settled).unref()
    },
    popUpMenu(items, over, at) {
      const inside = pages.all().find((page) => page.alive() && page.focused() && windows.holding(page) === over)
      const on = { page: inside ?? over.page, window: over }
      return menus.open(items, { over, at, choose: (item) => choose(item, on) })
    },
    all: () => [...own],
  }
}
