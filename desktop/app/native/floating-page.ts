import type { Box } from '../../../platform/geometry.ts'
import { sized } from '../../../platform/sized.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'
import type { Clock } from '../../ground/clock.ts'

/** The page's fade, and a moment. */
const FADE_MS = 180

/** What the page is to show now. */
interface Drawing {
  /** Draws it in the page, and answers how high that is. */
  readonly script: string
  /** What is free on the screen where it shows. */
  readonly area: Box | Promise<Box>
  /** Where it stands there, at the size of its page. */
  place(area: Box, height: number): Box
  /** The person can see it. */
  shown?(): void
}

interface Floating {
  readonly window: AppWindow
  loaded: boolean
  shown: boolean
}

/**
 * A page of the app's own in a small window that floats over every app and never takes the keyboard. It is drawn, measured
 * and placed before anybody sees it, and no drawing takes the place of a newer one. The page has a function `fade()`. It is
 * as large as the person has the app's other pages, as far as the screen has room.
 */
export function createFloatingPage({
  windows,
  setAside,
  address,
  bridge,
  box,
  hears,
  drawing,
  unseen = () => {},
  clock,
}: {
  windows: Windows
  /** Keeps the window from counting as one of the app's. */
  setAside: (window: AppWindow) => void
  /** The page itself, as an address. Made once, when it is first needed. */
  address: () => string
  /** The script of the page's bridge. */
  bridge: string
  /** Where the window is made, out of sight. */
  box: () => Box
  /** What the page can tell, by channel. */
  hears: Readonly<Record<string, (...values: unknown[]) => void>>
  /** Nothing while the page is to be out of sight. */
  drawing: () => Drawing | undefined
  /** Nobody sees it any more. A hidden window isn't told when the pointer leaves it. */
  unseen?: () => void
  clock: Clock
}) {
  let now: Floating | undefined
  let drawings = 0
  /** The newest drawing that the window has followed. */
  let placed = 0
  let made: string | undefined

  return {
    /** Readies the window, unless there is one. */
    open() {
      if (!now) make()
    },
    /** Shows what is to be seen now. Before the page has loaded, that waits. */
    draw,
    /** Fades it out and ends it. The next one has nothing to do with it. */
    close() {
      const closing = now
      now = undefined
      if (!closing?.window.alive()) return
      if (!closing.loaded) return closing.window.destroy()
      closing.window.page.run('fade()').catch(() => {})
      clock.after(FADE_MS, () => closing.window.alive() && closing.window.destroy())
    },
    end: () => now?.window.destroy(),
    /** Where it is on the screen. */
    box: () => (now?.shown && now.window.alive() ? now.window.box() : undefined),
  }

  function make() {
    made ??= address()
    const window = windows.make({
      title: 'Marlzelk',
      box: box(),
      hidden: true,
      frameless: true,
      transparent: true,
      fixedSize: true,
      offTaskbar: true,
      floating: true,
      neverFocused: true,
      bridge: { script: bridge },
    })
    setAside(window)
    const own: Floating = { window, loaded: false, shown: false }
    now = own
    const { page } = window
    page.guard(() => false)
    window.on('closed', () => {
      if (now !== own) return
      now = undefined
      unseen()
    })
    // The next drawing gets a new one.
    page.on('gone', () => window.alive() && window.destroy())
    for (const [channel, run] of Object.entries(hears))
      page.hear(channel, (...values) => {
        if (now === own) run(...values)
      })
    page.load(made).then(
      () => {
        own.loaded = true
        if (now === own) draw()
      },
      () => window.alive() && window.destroy(),
    )
  }

  function draw() {
    if (!now?.loaded) return
    const wanted = drawing()
    drawings += 1
    if (wanted) void show(now, wanted, drawings).catch(() => {})
    else hide(now)
  }

  async function show(page: Floating, { script, area, place, shown }: Drawing, own: number) {
    const { window } = page
    const isWanted = () => now === page && drawing() !== undefined
    // Newer ones may be under way. On a busy computer, to wait for the last would keep the page from being seen.
    const counts = () => isWanted() && own > placed
    const height = await window.page.run(script)
    if (!counts() || typeof height !== 'number') return
    const free = await area
    if (!counts()) return
    placed = own
    const zoom = Math.min(windows.zoom(), free.width / place(free, height).width)
    if (zoom !== window.page.zoom()) window.page.setZoom(zoom)
    const bounds = scaled(place(scaled(free, 1 / zoom), height), zoom)
    window.place(bounds)
    if (!page.shown) {
      await sized(window, bounds).catch(() => {})
      if (!isWanted()) return
      if (!page.shown) window.show('quiet')
      page.shown = true
    }
    shown?.()
  }

  function hide(page: Floating) {
    if (!page.shown) return
    page.shown = false
    unseen()
    page.window.page.run('fade()').catch(() => {})
    clock.after(FADE_MS, () => {
      if (page.window.alive() && !page.shown) page.window.hide()
    })
  }
}

const scaled = ({ x, y, width, height }: Box, by: number): Box => ({
  x: Math.round(x * by),
  y: Math.round(y * by),
  width: Math.round(width * by),
  height: Math.round(height * by),
})
