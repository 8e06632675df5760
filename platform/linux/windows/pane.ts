import { createEmitter } from '../../emitter.ts'
import type { On } from '../../events.ts'
import type { Box, Size } from '../../geometry.ts'
import type { Surface } from '../display/surface.ts'
import type { Body, EnginePage } from '../pages/engine-page.ts'

/**
 * A page's place in a native window. Its surface stands there while it is to be seen, and waits out of sight with the
 * same size otherwise. It is kept for whatever body the page has, now or later.
 */
export interface Pane {
  readonly page: EnginePage
  /** Whether there is something to see: until a page has painted, the window's own colour is better than a white flash. */
  ready(): boolean
  /** What stands in the window now. */
  surface(): Surface | undefined
  /** Puts it into this native window, right below another surface or on top. */
  enter(window: number, below?: Surface): void
  leave(): void
  /** In pixels, within the window's content. */
  place(box: Box): void
  /** Lays it over the whole content, of this size, whatever its own place is; without a size it goes back there. */
  cover(whole?: Size): void
  /** Tells the page whether it fills the screen. */
  fillsScreen(now: boolean): void
  /** Tells the page that it may not fill the screen, for which it has just asked. */
  refuseScreen(): void
  /** Tells the page whether its window is there to be seen. */
  inSight(now: boolean): void
  show(visible: boolean): void
  /** What shows through it looks different now. */
  lookThrough(): void
  readonly on: On<PaneEvents>
}

interface PaneEvents {
  /** It is now ready, or no longer. */
  ready: boolean
  painted: undefined
  /** The page, or the person, wants the keyboard there. */
  chosen: undefined
  /** The page asks to fill the screen, or no longer. */
  'full-screen': boolean
}

/** How long a loaded page may take to paint before it is shown as it is. */
const patience = 300
/** How long a pane must have kept its size to be sure of the page's, in milliseconds. */
const still = 150
/** A page that has only just asked can't leave yet. */
const exitFullScreen = `
  document.fullscreenElement
    ? document.exitFullscreen()
    : document.addEventListener('fullscreenchange', () => document.exitFullscreen(), { once: true })`
/** How often a page that may not fill the screen is told so, at most, and how many milliseconds apart. */
const refusals = { most: 40, apart: 50 }
/** By how many pixels a page's own measure can be off on scaled screens. */
const rounding = 4

export function createPane(page: EnginePage): Pane {
  const events = createEmitter<PaneEvents>()
  const { driven = false } = page.options
  let box: Box = { x: 0, y: 0, width: 1, height: 1 }
  let whole: Box | undefined
  let wantsScreen = false
  /** Counts how often the page asked for the screen. */
  let wishes = 0
  let check: NodeJS.Timeout | undefined
  let wanted = true
  let seen = true
  let painted = false
  let inside = false
  let body: Body | undefined

  page.onBody((now) => {
    body = now
    painted = false
    inside = false
    now.surface.place(box)
    now.surface.inSight(seen || driven)
    now.surface.onChosen(() => events.emit('chosen', undefined))
    if (wantsScreen) wantScreen(false)
    now.surface.onFullScreen(wantScreen)
    now.session.on('Page.lifecycleEvent', ({ frameId, name }) => {
      if (name === 'firstPaint' && frameId === now.target && page.alive() && page.url()) paint(now)
    })
    now.session.send('Page.setLifecycleEventsEnabled', { enabled: true })
    if (page.url() && !page.loading()) paintSoon()
  })
  page.on('finished', paintSoon)
  page.on('gone', () => {
    const off = page.on('navigated', () => {
      off()
      // The window still has the keyboard, but the engine gave it to nobody in the page's new process.
      if (page.focused()) body?.session.send('Page.bringToFront')
    })
  })

  return {
    page,
    ready,
    surface: () => (inside ? body?.surface : undefined),
    enter(window, below) {
      inside = true
      body?.surface.attach(window, whole ?? box, below)
    },
    leave() {
      inside = false
      body?.surface.park()
    },
    place(next) {
      box = next
      if (!whole) settle()
    },
    cover(size) {
      whole = size && { ...size, x: 0, y: 0 }
      settle()
    },
    fillsScreen(now) {
      body?.surface.fillsScreen(now)
      if (!now && wantsScreen) body?.session.send('Runtime.evaluate', { expression: exitFullScreen })
    },
    refuseScreen() {
      body?.surface.fillsScreen(false)
      void refuse(wishes)
    },
    inSight(now) {
      if (now === seen) return
      seen = now
      // One that would stand still there goes on where pages wait.
      if (!driven) body?.surface.inSight(now)
      else if (wanted && painted) events.emit('ready', now)
    },
    show(visible) {
      if (visible === wanted) return
      wanted = visible
      if (painted && (seen || !driven)) events.emit('ready', visible)
    },
    lookThrough() {},
    on: events.on,
  }

  function settle(checks = 3) {
    body?.surface.place(whole ?? box)
    clearTimeout(check)
    if (checks && inside) check = setTimeout(checkSize, still, checks - 1).unref()
  }

  /** When a window changes fast, the engine can pass over the last size. The next change it takes in again. */
  async function checkSize(checks: number) {
    const now = whole ?? box
    const far = (side: string, length: number) => `Math.abs(inner${side} * devicePixelRatio - ${length}) > ${rounding}`
    const expression = `${far('Width', now.width)} || ${far('Height', now.height)}`
    const missed = await body?.session.send('Runtime.evaluate', { expression }).catch(() => undefined)
    if (missed?.result.value !== true || now !== (whole ?? box)) return
    body?.surface.place({ ...now, height: now.height - 1 })
    settle(checks)
  }

  /** Until it has left: a busy engine passes over a word that comes as the page enters. */
  async function refuse(wish: number, before = false, left = refusals.most) {
    const expression = 'document.fullscreenElement !== null && (document.exitFullscreen().catch(() => {}), true)'
    const said = await body?.session.send('Runtime.evaluate', { expression }).catch(() => undefined)
    const fills = said?.result.value === true
    if (wish === wishes && left && (fills || !before)) setTimeout(refuse, refusals.apart, wish, fills, left - 1).unref()
  }

  function wantScreen(now: boolean) {
    wantsScreen = now
    if (now) wishes += 1
    events.emit('full-screen', now)
  }

  function ready() {
    return wanted && painted && (seen || !driven)
  }

  /** Some pages have nothing to paint. */
  function paintSoon() {
    const shown = body
    if (shown) setTimeout(() => paint(shown), patience).unref()
  }

  function paint(painter: Body) {
    if (painted || painter !== body || !page.alive()) return
    painted = true
    if (ready()) events.emit('ready', true)
    events.emit('painted', undefined)
  }
}
