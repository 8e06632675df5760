import { setTimeout as sleep } from 'node:timers/promises'
import type { MenuItem } from '../../desk.ts'
import type { Off } from '../../events.ts'
import type { Box, Point, Size } from '../../geometry.ts'
import { sized } from '../../sized.ts'
import type { AppWindow } from '../../windows.ts'
import { displayAt } from '../display/screens.ts'
import type { Surface } from '../display/surface.ts'
import type { Hurry } from '../engine/held-pages.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { background, blankPage } from './look.ts'
import type { MenuKey } from './menu-keys.ts'
import { drawRows, menuPlace, menuStyle, offers, rowAfter } from './menu-rows.ts'
import type { Pointer } from './pointer.ts'
import { readPageScript, type SheetWindows, type Shown } from './sheet.ts'

export interface Menus {
  /** Settles when the menu is closed. `choose` runs after that. */
  open(rows: readonly MenuItem[], options: MenuOptions): Promise<void>
  /** Readies the first menu's window, so that it opens at once. */
  warm(): void
  isOpen(): boolean
  /** Settles once none is open. */
  closed(): Promise<void>
}

interface MenuOptions {
  readonly over: AppWindow
  /** Within the window's content; the pointer without it. */
  readonly at?: Point | undefined
  /** Opened by a key: the first row is marked. */
  readonly byKey?: boolean
  choose(item: MenuItem): void
}

/** One level's window, kept for the next menu. */
interface Pane {
  readonly window: AppWindow
  readonly surface: Surface
  /** As large as that window's page. */
  draw(rows: readonly MenuItem[], room: Size, over: AppWindow): Promise<Size>
  /** The row that stands so far below its top, or -1. Nobody here knows how far a menu has scrolled. */
  rowAt(y: number): number
}

interface Level {
  readonly pane: Pane
  readonly rows: readonly MenuItem[]
  marked: number
}

/** What is open right now. Keys work in the last level. */
interface Open {
  readonly levels: Level[]
  readonly over: AppWindow
  close(chosen?: MenuItem): void
}

const hoverDelay = 140
/**
 * A menu that leaves a key unanswered for so long hangs: it mustn't keep the keyboard from the whole desktop. Beside a
 * page that keeps the engine busy, a further level can take seconds to be there.
 */
const patience = 5000
/**
 * For how many milliseconds a menu's page may know nothing of a press. Where another page keeps the engine busy, that can be
 * minutes, and the row can be the way off that page. The page can also hear of it a moment before we do.
 */
const pressPatience = 1500
const ahead = 500

export function createMenus({
  windows,
  hurry,
  pointer,
  takeKeys,
  asksToPrint,
  shown,
  name,
  direction,
  readAloud,
  pageIn,
}: {
  windows: SheetWindows
  hurry: Hurry
  pointer: Pointer
  /** Hands over every key until it is called off. */
  takeKeys: (run: (key: MenuKey) => void) => Off
  /** Whether the person is being asked how to print the window's page. */
  asksToPrint: (window: AppWindow) => Promise<boolean>
  shown: Shown
  /** What a menu's window is called. Without a name, the engine calls it by the whole address of its page. */
  name: string
  /** How the person's language is written. */
  direction: () => string
  /** Whether somebody has pages read out to them. */
  readAloud: () => boolean
  /** The page in which they are. */
  pageIn: (window: AppWindow) => EnginePage
}): Menus {
  const panes: (Promise<Pane> | undefined)[] = []
  let menu: Open | undefined
  let closing: Promise<unknown> | undefined
  let hovering: NodeJS.Timeout | undefined
  /** When a menu's page last told of one, whatever came of it: the person can still let go elsewhere. */
  let heardOfPress = Number.NEGATIVE_INFINITY
  /** The menu that is read out. */
  let heard: Surface | undefined
  const isLeftward = () => direction() === 'rtl'

  return {
    open(items, { over, at, byKey, choose }) {
      menu?.close()
      const closed = Promise.withResolvers<void>()
      const opened: Open = {
        levels: [],
        over,
        close(chosen) {
          if (menu !== opened) return
          menu = undefined
          clearTimeout(hovering)
          for (const off of offs) off()
          shut(opened, 0)
          closed.resolve()
          if (chosen) setImmediate(choose, chosen)
        },
      }
      menu = opened
      closing = closed.promise.catch(() => {})
      const leave = () => opened.close()
      // Keys pressed while a level is still opening wait for it.
      let turn = begin().catch((error) => {
        closed.reject(error)
        leave()
      })
      const offs = [
        takeKeys((name) => {
          const limit = setTimeout(leave, patience).unref()
          turn = turn
            .then(() => key(opened, name))
            .catch(leave)
            .finally(() => clearTimeout(limit))
        }),
        pointer.onPress((right) => pressed(opened, right).catch(leave)),
        over.state().focused ? pointer.withoutLists(over) : () => {},
        over.on('closed', leave),
        // By printing, a page could close the menu that leads away from it.
        over.on('blur', async () => {
          if (!(await asksToPrint(over))) leave()
        }),
      ]
      return closed.promise

      async function begin() {
        await hurry(addLevel(opened, items, at ? add(await pointer.corner(over), at) : await windows.pointer()))
        if (byKey) mark(opened, 0, rowAfter(items.filter(shows), -1, 'Home'))
      }
    },
    warm: () => void paneAt(0).catch(() => {}),
    isOpen: () => menu !== undefined,
    async closed() {
      while (menu) await closing
    },
  }

  async function addLevel(opened: Open, items: readonly MenuItem[], from: Point | Box) {
    const depth = opened.levels.length
    const rows = items.filter(shows)
    const pane = await paneAt(depth)
    const { box, workArea } = displayAt(windows.displays(), from)
    // Panels give way to a window that fills the screen.
    const free = opened.over.state().fullScreen ? box : workArea
    const size = await pane.draw(rows, free, opened.over)
    const isWanted = () => menu === opened && opened.levels.length === depth
    if (!isWanted()) return
    pane.window.place({ ...menuPlace(size, from, free, isLeftward()), ...size })
    await sized(pane.window, size)
    if (!isWanted()) return
    opened.levels.push({ pane, rows, marked: -1 })
    pane.window.show('quiet')
    readOut(opened)
    shown(pane.window, opened.over)
    if (rows.some(({ items }) => items)) paneAt(depth + 1).catch(() => {})
  }

  function shut(opened: Open, depth: number) {
    for (const { pane } of opened.levels.splice(depth)) if (pane.window.alive()) pane.window.hide()
    readOut(opened)
  }

  /** Only what has the keyboard is read out, and a menu never has it. So the engine believes so of the last one. */
  function readOut({ levels, over }: Open) {
    const last = levels.at(-1)?.pane.surface
    if (last === heard || (!heard && !readAloud())) return
    heard?.feelKeyboard(false)
    heard = last
    if (last) return last.feelKeyboard(true)
    if (!over.alive() || !over.state().focused) return
    // Nobody would read on in the page under them before it comes back to it.
    void pageIn(over)
      .surface()
      .then(({ feelKeyboard }) => [false, true].forEach(feelKeyboard))
  }

  function mark({ levels }: Open, depth: number, row: number) {
    const level = levels[depth]
    if (!level) return
    level.marked = row
    level.pane.window.page.send('mark', row)
  }

  async function openBeside(opened: Open, depth: number, byKey: boolean) {
    const level = opened.levels[depth]
    const item = level?.rows[level.marked]
    if (!level || !item?.items || !offers(item)) return
    shut(opened, depth + 1)
    const { page } = level.pane.window
    const top = await page.run(`document.querySelector('[data-row="${level.marked}"]').getBoundingClientRect().top`)
    const box = level.pane.window.box()
    const zoom = page.zoom()
    // The first row inside stands level with the row it belongs to.
    const from = { x: box.x + 3, y: box.y + (Number(top) - 6) * zoom, width: box.width - 6, height: 0 }
    await hurry(addLevel(opened, item.items, from))
    if (byKey) mark(opened, depth + 1, rowAfter(opened.levels[depth + 1]?.rows ?? [], -1, 'Home'))
  }

  async function choose(opened: Open, depth: number, row: number, byKey: boolean) {
    const item = opened.levels[depth]?.rows[row]
    if (!item || !offers(item)) return
    if (!item.items) return opened.close(item)
    mark(opened, depth, row)
    await openBeside(opened, depth, byKey).catch(() => opened.close())
  }

  function hover(opened: Open, depth: number, row: number) {
    const level = opened.levels[depth]
    if (!level) return
    clearTimeout(hovering)
    const inside = opened.levels.length > depth + 1
    if (row < 0 && inside) return
    const offered = offers(level.rows[row]) ? row : -1
    // The way into an open menu beside may cross other rows: the pointer has to rest on one to count.
    if (inside && offered === level.marked) return
    if (!inside) mark(opened, depth, offered)
    hovering = setTimeout(() => {
      if (menu !== opened) return
      mark(opened, depth, offered)
      shut(opened, depth + 1)
      openBeside(opened, depth, false).catch(() => opened.close())
    }, hoverDelay).unref()
  }

  async function key(opened: Open, name: MenuKey) {
    const depth = opened.levels.length - 1
    const level = opened.levels[depth]
    if (!level) return
    const [back, on] = isLeftward() ? ['ArrowRight', 'ArrowLeft'] : ['ArrowLeft', 'ArrowRight']
    if (name === 'Escape' || name === back) {
      if (depth) shut(opened, depth)
      else if (name === 'Escape') opened.close()
      return
    }
    if (name === 'Tab' || name === 'Alt' || name === 'F10') return opened.close()
    if (name === 'Enter' || name === ' ' || name === on) {
      if (name !== on || level.rows[level.marked]?.items) await choose(opened, depth, level.marked, true)
      return
    }
    const row = [name]
      .flat()
      .map((one) => rowAfter(level.rows, level.marked, one))
      .find((found) => found >= 0)
    if (row !== undefined) mark(opened, depth, row)
  }

  async function pressed(opened: Open, right: boolean) {
    // The press that opened the menu can be heard only now.
    if (!opened.levels.length) return
    const { x, y } = await windows.pointer()
    const level = opened.levels.findLast(({ pane }) => {
      const box = pane.window.box()
      return x >= box.x && y >= box.y && x < box.x + box.width && y < box.y + box.height
    })
    if (!level) return opened.close()
    const row = level.pane.rowAt(y - level.pane.window.box().y)
    if (right || row < 0 || level.rows[row]?.items) return
    const since = performance.now() - ahead
    await sleep(pressPatience, undefined, { ref: false })
    if (menu === opened && heardOfPress < since) await choose(opened, opened.levels.indexOf(level), row, false)
  }

  function paneAt(depth: number): Promise<Pane> {
    const forget = () => {
      panes[depth] = undefined
      menu?.close()
    }
    panes[depth] ??= makePane(depth, forget).catch((error) => {
      forget()
      throw error
    })
    return panes[depth]
  }

  async function makePane(depth: number, gone: () => void): Promise<Pane> {
    const window = windows.make({
      title: '',
      box: { width: 240, height: 200 },
      hidden: true,
      menu: true,
      colour: background(windows.dark()),
      bridge: { script: readPageScript('menu') },
    })
    const { page } = window
    const told = (channel: string, run: (opened: Open, value: never) => void) =>
      page.hear(channel, (value) => menu && run(menu, value as never))
    told('over', (opened, row) => hover(opened, depth, row))
    told('down', () => {
      heardOfPress = performance.now()
    })
    told('press', (opened, row) => choose(opened, depth, row, false))
    window.on('closed', gone)
    page.on('gone', () => window.destroy())
    let drawing = Promise.withResolvers<Size>()
    let turn = 0
    let drawAgain = () => {}
    let places: readonly (readonly [top: number, bottom: number])[] = []
    // Also where the engine had to be started again meanwhile.
    page.on('finished', () => drawAgain())
    page.hear('drawn', (of, width, height, rows) => {
      if (of !== turn) return
      places = rows as typeof places
      drawing.resolve({
        width: Math.ceil(Number(width) * page.zoom()),
        height: Math.ceil(Number(height) * page.zoom()),
      })
    })
    const painted = new Promise<void>((done) => window.on('painted', done))
    await page.load(blankPage(name, menuStyle, direction()))
    // Until then it would be an empty window that hears no click.
    await painted
    return {
      window,
      surface: await (page as EnginePage).surface(),
      draw(rows, room, over) {
        const zoom = windows.zoom(over)
        if (zoom !== page.zoom()) page.setZoom(zoom)
        drawing = Promise.withResolvers()
        turn += 1
        const { text } = drawRows(rows)
        drawAgain = () => page.send('draw', turn, text, room.width / zoom, room.height / zoom, direction())
        drawAgain()
        return drawing.promise
      },
      rowAt: (y) => places.findIndex(([top, bottom]) => y >= top * page.zoom() && y < bottom * page.zoom()),
    }
  }
}

const add = (a: Point, b: Point): Point => ({ x: a.x + b.x, y: a.y + b.y })
const shows = ({ visible }: MenuItem) => visible !== false
