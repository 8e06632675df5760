import { readFileSync } from 'node:fs'
import type { Off } from '../../events.ts'
import type { Box, Size } from '../../geometry.ts'
import type { AppWindow, Windows } from '../../windows.ts'
import { displayAt } from '../display/screens.ts'
import type { Hurry } from '../engine/held-pages.ts'
import type { LinuxWindows } from '../windows/windows.ts'
import { background, blankPage, type Markup } from './look.ts'

/** A window of the layer's own that asks the person something: no page of the app can see or touch it. */
interface Sheet {
  readonly window: AppWindow
  send(channel: string, ...values: unknown[]): void
  hear(channel: string, run: (...values: unknown[]) => void): Off
  /** Settles once the window is closed, by whomever; fails when it couldn't be shown. */
  readonly gone: Promise<void>
  /** Safe to call twice. */
  close(): void
}

interface SheetOptions {
  readonly title: string
  readonly style: string
  readonly content: Markup
  readonly over?: AppWindow | undefined
  /** More for the page's bridge than drawing and pressing buttons. */
  readonly script?: string
  /** Lets the person resize the window, from this size on. Otherwise it is as large as its content. */
  readonly size?: Size & { readonly least: Size }
}

export type OpenSheet = (options: SheetOptions) => Sheet

/** The windows that boxes and menus need: like the app's own, but not counted among them. */
export type SheetWindows = Pick<Windows, 'displays' | 'pointer' | 'dark' | 'zoom'> & {
  inUse: LinuxWindows['inUse']
  make: LinuxWindows['makeApart']
}

/** Told of each window that opened, and over which. */
export type Shown = (window: AppWindow, over: AppWindow | undefined) => void

const bridge = readPageScript('sheet')

/** A script that runs in the bridge's world of one of the pages here. */
export function readPageScript(name: string): string {
  return readFileSync(new URL(`./${name}-page.js`, import.meta.url), 'utf8')
}

export function createSheetOpener({
  windows,
  hurry,
  shown,
  menuClosed,
  direction,
}: {
  windows: SheetWindows
  hurry: Hurry
  shown: Shown
  menuClosed: () => Promise<void>
  /** How the person's language is written. */
  direction: () => string
}): OpenSheet {
  return ({ title, style, content, over, script = '', size }) => {
    const window = windows.make({
      title,
      box: size ?? { width: 440, height: 180 },
      hidden: true,
      colour: background(windows.dark()),
      bridge: { script: bridge + script },
      ...(size ? { least: size.least } : { fixedSize: true }),
      ...(over?.alive() && { parent: over, offTaskbar: true }),
    })
    const { page } = window
    const zoom = windows.zoom(over)
    if (zoom !== 1) page.setZoom(zoom)
    const close = () => {
      if (window.alive()) window.destroy()
    }
    const gone = new Promise<void>((settle, fail) => {
      window.on('closed', () => settle())
      page.on('gone', close)
      page.hear('cancel', close)
      page.hear('drawn', (width, height) => {
        const wanted = size ?? { width: Number(width), height: Number(height) }
        show({ width: Math.ceil(wanted.width * zoom), height: Math.ceil(wanted.height * zoom) }).catch(fail)
      })
      // Each time: the page is loaded anew when the engine had to be started again.
      page.on('finished', () => {
        place().then(({ free: { width, height } }) => {
          if (window.alive()) page.send('draw', content.text, width / zoom, height / zoom)
        }, fail)
      })
      page.load(blankPage(title, style, direction())).catch(fail)
    })
    gone.catch(close)
    void hurry(new Promise<void>((settle) => [page.hear('drawn', () => settle()), window.on('closed', settle)]))
    return { window, gone, close, send: page.send, hear: page.hear }

    /** The box in whose middle it stands, and what is free there. */
    async function place() {
      const around = over?.alive() ? over.box() : undefined
      const { workArea } = displayAt(windows.displays(), around ? middle(around) : await windows.pointer())
      const free = { ...workArea, width: workArea.width - frame.width, height: workArea.height - frame.height }
      return { around: around ?? workArea, free }
    }

    async function show(wanted: Size) {
      // By asking for a file, a page could close the menu that leads away from it.
      if (over) await menuClosed()
      const { around, free } = await place()
      if (!window.alive()) return
      window.place(centred(wanted, around, free))
      if (over?.alive() && !windows.inUse(over)) waitFor(over)
      else window.show()
      // Window managers know only windows that are there: one that comes up later would hide the box over it.
      const off = over?.alive() && !over.state().visible ? over.on('show', again) : undefined
      shown(window, over)
      page.send('shown')

      /** The person is elsewhere, and what they type there is no answer: the box gets the keyboard once they come. */
      function waitFor(place: AppWindow) {
        window.show('quiet')
        const off = place.on('focus', () => {
          off()
          if (!window.alive()) return
          window.focus()
          page.send('shown')
        })
      }

      function again() {
        off?.()
        if (!window.alive()) return
        window.hide()
        show(wanted).catch(close)
      }
    }
  }
}

/** Room for the frame that a window manager will put around the window. */
const frame = { width: 12, height: 36 }

const middle = (box: Box) => ({ x: box.x + box.width / 2, y: box.y + box.height / 2 })

/** A box of this size in the middle of another, moved and shrunk as far as the screen's free area asks. */
function centred(size: Size, around: Box, free: Box): Box {
  const width = Math.min(size.width, free.width)
  const height = Math.min(size.height, free.height)
  const { x, y } = middle(around)
  return {
    x: Math.round(Math.min(Math.max(x - width / 2, free.x), free.x + free.width - width)),
    y: Math.round(Math.min(Math.max(y - height / 2, free.y), free.y + free.height - height)),
    width,
    height,
  }
}
