import type { Desk, MenuItem, Tray } from '../desk.ts'
import { createEmitter } from '../emitter.ts'
import type { Off } from '../events.ts'
import { createRoles } from '../menu-roles.ts'
import type { Page } from '../pages.ts'
import type { Picture } from '../pictures.ts'
import type { AppWindow } from '../windows.ts'
import { createAwaited } from './awaited.ts'
import { nextTurn, until } from './turns.ts'

type Rows = readonly MenuItem[]
/** What a row's role works on. */
type Place = { readonly window: AppWindow; readonly page: Page }

interface MenuNeeds {
  /** The page with the keyboard, and its window. */
  readonly focused: () => Place | undefined
  readonly quit: () => void
  readonly hasTray: boolean
  readonly hasShortcuts: boolean
}

/** The app's menu, pop-up menus, the tray and shortcuts, and the person who uses them. */
export function createMenus({ focused, quit, hasTray, hasShortcuts }: MenuNeeds) {
  const popUps = createAwaited<{ rows: Rows; over: AppWindow }, undefined>('menu')
  const shortcuts = new Map<string, () => void>()
  const trayEvents = createEmitter<{ click: undefined }>()
  const carryOut = createRoles({ quit, toggleTools() {} })
  let appMenu: Rows = []
  let tray: { icon: Picture; tooltip: string; items: Rows } | undefined

  const desk = {
    setAppMenu(items) {
      appMenu = items
    },
    popUpMenu: (rows, over) => popUps.open({ rows, over }, undefined, over),
    async addTray(icon, tooltip): Promise<Tray | undefined> {
      if (!hasTray) return undefined
      const own = { icon, tooltip, items: [] as Rows }
      tray = own
      return {
        alive: () => tray === own,
        isSeen: async () => tray === own,
        setTooltip(text) {
          own.tooltip = text
        },
        setTitle() {},
        setMenu(items) {
          own.items = items
        },
        onClick: (run) => trayEvents.on('click', run),
        remove() {
          if (tray === own) tray = undefined
        },
      }
    },
    claimShortcut(accelerator, run): Off | false {
      if (!hasShortcuts || shortcuts.has(accelerator)) return false
      shortcuts.set(accelerator, run)
      return () => void shortcuts.delete(accelerator)
    },
  } satisfies Partial<Desk>

  return {
    desk,
    seen: {
      /** The pop-up menu that stands open. */
      get menu() {
        return popUps.items().at(-1)?.rows
      },
      get appMenu() {
        return appMenu
      },
      get tray() {
        return tray
      },
    },
    person: {
      /** Chooses a row, by id or text, in the pop-up, the tray's or the app's menu; without one, closes the pop-up. */
      async choose(row?: string): Promise<void> {
        if (row === undefined) return (await popUps.next()).settle(undefined)
        const chosen = await until(`a menu row "${row}"`, () => {
          const popUp = popUps.items().at(-1)
          const inPopUp = find(popUp?.rows, row)
          if (popUp && inPopUp) return { item: inPopUp, over: popUp.over }
          const item = find(tray?.items, row) ?? find(appMenu, row)
          return item && { item, over: undefined }
        })
        const { item, over } = chosen
        if (item.enabled === false) throw new Error(`the menu row "${row}" is greyed out`)
        if (over) (await popUps.next()).settle(undefined)
        await nextTurn() // A row's work begins once its menu is closed.
        const at = focused()
        use(item, over && at?.window !== over ? { window: over, page: over.page } : at)
      },
      /** Presses a key chord, such as "CmdOrCtrl+N": a shortcut or the app menu takes it. */
      press(accelerator: string) {
        const shortcut = shortcuts.get(accelerator)
        if (shortcut) return shortcut()
        const item = appMenu.flatMap(flat).find((each) => each.accelerator === accelerator && each.enabled !== false)
        if (!item) throw new Error(`nothing listens to ${accelerator}`)
        use(item, focused())
      },
      clickTray() {
        if (!tray) throw new Error('there is no tray icon')
        trayEvents.emit('click', undefined)
      },
    },
  }

  function use({ click, role }: MenuItem, at: Place | undefined) {
    if (role === 'quit') quit()
    else if (!role) click?.()
    else if (at) carryOut(role, at)
  }
}

/** The row with this id or text among those that the person can see: below a hidden one nothing shows. */
function find(rows: Rows = [], row: string): MenuItem | undefined {
  for (const item of rows) {
    if (item.visible === false) continue
    const found = item.id === row || item.label === row ? item : find(item.items, row)
    if (found) return found
  }
  return undefined
}

/** An item and all below it. */
const flat = (item: MenuItem): MenuItem[] => [item, ...(item.items ?? []).flatMap(flat)]
