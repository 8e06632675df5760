import type { Point } from '../../../platform/geometry.ts'
import type { Picture } from '../../../platform/pictures.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { asText, languageAttributes, pageAddress } from './page-markup.ts'
import { centredIn } from './window-state.ts'

const SIZE = { width: 440, height: 300 }
/** Also before the page has painted, which takes a slow computer a while. */
const COLOUR = '#161616'
/** The longest that a splash which never shows holds up the launch, and an empty page the window. */
const PATIENCE_MS = 10_000
/** Some compositors never paint a hidden window, so its first paint can't be waited for. */
const UNPAINTED_MS = 500
/** How long the launch leaves the processor to the main window as that comes up, which then draws for the first time. */
const DRAWING_MS = 100

/** What brought the main window up. */
type Reveal = 'painted' | 'shown' | 'crashed' | 'timeout' | 'hidden'

/** A tray that the app can be closed into, to go on out of sight. */
interface HidingTray {
  hide(window: AppWindow): void
  isHidden(): boolean
  windowShown(window: AppWindow): void
}

export type StartupScreen = ReturnType<typeof createStartupScreen>

/** The small window that a launch shows at once, and that stays until the main window has something to show. */
export function createStartupScreen({
  windows,
  icon,
  tray,
  asking = () => undefined,
  isQuitting,
  quit,
  onFinished,
  onReveal,
  t,
  lang,
  clock = realClock,
}: {
  windows: Windows
  icon: Picture
  /** Without one, closing the splash quits the app. */
  tray?: HidingTray | undefined
  /** Settles once the person has answered the box that is open, if any, as one that says why the app can't start. */
  asking?: () => Promise<unknown> | undefined
  isQuitting: () => boolean
  quit: () => void
  /** The splash is over. Told once. */
  onFinished: () => void
  onReveal: (via: Reveal) => void
  t: NativeText
  lang: string
  clock?: Clock
}) {
  const screen = windows.displays()[0]
  const window = windows.make({
    title: 'Marlzelk',
    box: screen ? centredIn(screen.workArea, SIZE) : SIZE,
    hidden: true,
    frameless: true,
    transparent: true,
    colour: COLOUR,
    fixedSize: true,
    // Where the main window comes at once, nobody needs to see this one.
    givesWay: true,
    bridge: { script: bridge },
  })
  const { page } = window
  const { promise: ready, resolve: settle } = Promise.withResolvers<void>()
  let shown = false
  let revealed = false
  let disposed = false
  let line: string | undefined
  let grabbed: Point = { x: 0, y: 0 }
  let stopWaiting = () => {}

  // Whatever goes wrong only ends the wait: while it is the one window there is, its end would be the app's.
  clock.after(PATIENCE_MS, settle)
  const giveUp = () => disposed || settle()
  window.on('closed', giveUp)
  page.on('gone', giveUp)
  window.on('painted', show)
  page.on('finished', () => {
    clock.after(UNPAINTED_MS, show)
    writeLine()
  })
  window.on('show', () => tray?.windowShown(window))
  window.on('close', ({ refuse }) => {
    if (disposed || isQuitting()) return
    refuse()
    if (tray) tray.hide(window)
    else quit()
  })
  page.hear('startup-screen:close', () => {
    if (!disposed) window.close()
  })
  page.hear('startup-screen:grab', () => {
    grabbed = window.box()
  })
  page.hear('startup-screen:drag', (x, y) => window.place({ x: grabbed.x + Number(x), y: grabbed.y + Number(y) }))
  page.load(pageAddress(startupScreenHtml({ icon, t, lang }))).catch(giveUp)

  return {
    window,
    /** Settles once the splash is shown or given up, or a moment after the main window came up. Never fails. */
    ready,
    /** Hands over the main window, made hidden: it comes up as soon as its page shows something. */
    attach(main: AppWindow, { maximized = false } = {}) {
      const reveal = (via: Reveal) => {
        if (revealed || !main.alive() || isQuitting()) return
        revealed = true
        const hidden = tray?.isHidden() ?? false
        const minimised = window.alive() && window.state().minimised
        onReveal(hidden ? 'hidden' : via)
        if (hidden) main.setOffTaskbar(true)
        else comeUp(main, { maximized, minimised })
        dispose()
      }
      const offShow = main.on('show', () => {
        offShow()
        // The tray or a link may have brought it up, now or after a hidden start.
        if (maximized && !main.state().maximised) main.set('maximised')
        if (revealed) return
        revealed = true
        onReveal('shown')
        dispose()
      })
      main.on('closed', dispose)
      main.page.on('gone', () => reveal('crashed'))
      main.page.on('finished', () => {
        if (revealed) return
        main.page.run(firstContent).then(
          () => reveal('painted'),
          () => reveal('shown'),
        )
      })
      stopWaiting = clock.after(PATIENCE_MS, () => reveal('timeout'))
    },
    /** Says what the launch waits for. */
    status(text: string) {
      line = text
      writeLine()
    },
    dispose,
  }

  function show() {
    if (shown || disposed || isQuitting()) return
    settle()
    // It would cover the box, and nobody would know what the app waits for.
    const answered = asking()
    // Whoever asked goes on first: they may quit.
    if (answered) return void answered.then(() => clock.after(0, show))
    shown = true
    window.show()
  }

  function writeLine() {
    if (line === undefined || disposed || !window.alive()) return
    page.run(`document.querySelector('[role=status]').lastChild.textContent = ${JSON.stringify(line)}`).catch(() => {})
  }

  function dispose() {
    if (disposed) return
    disposed = true
    stopWaiting()
    clock.after(DRAWING_MS, settle)
    if (window.alive()) window.destroy()
    onFinished()
  }
}

/** Takes the splash's place: where that was minimised, the person is busy elsewhere. */
function comeUp(main: AppWindow, { maximized, minimised }: { maximized: boolean; minimised: boolean }) {
  if (maximized) main.set('maximised')
  main.show(minimised ? 'quiet' : 'focus')
  if (minimised) main.set('minimised')
}

/** Settles once the page's own root holds something; at once for a page without one. */
const firstContent = `new Promise((done) => {
  const root = document.getElementById('root')
  if (!root || root.firstElementChild) return done()
  new MutationObserver((_, watch) => {
    if (!root.firstElementChild) return
    watch.disconnect()
    done()
  }).observe(root, { childList: true })
})`

/** A window without a frame is moved by its card. */
const bridge = `
  shell.expose('startupScreen', { close: () => shell.tell('startup-screen:close') })
  addEventListener('pointerdown', ({ button, target, pointerId, screenX, screenY }) => {
    if (button !== 0 || target.closest('button')) return
    target.setPointerCapture(pointerId)
    shell.tell('startup-screen:grab')
    const drag = (event) => shell.tell('startup-screen:drag', event.screenX - screenX, event.screenY - screenY)
    addEventListener('pointermove', drag)
    addEventListener('lostpointercapture', () => removeEventListener('pointermove', drag), { once: true })
  })`

export function startupScreenHtml({ icon, t, lang }: { icon: Picture; t: NativeText; lang: string }): string {
  return `<!doctype html>
<html ${languageAttributes(lang)}>
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'; script-src 'unsafe-inline'">
    <title>Marlzelk</title>
    <style>${style}</style>
  </head>
  <body>
    <main>
      <img src="${icon.dataUrl()}" alt="" width="74" height="74" draggable="false">
      <h1>Marlzelk</h1>
      <p role="status"><span class="spinner" aria-hidden="true"></span>${asText(t('native.splash.openingWorkspace'))}</p>
    </main>
    <button type="button" aria-label="${asText(t('native.common.close'))}" onclick="startupScreen.close()">
      <svg viewBox="0 0 10 10" width="10" height="10" aria-hidden="true"><path d="M1 1l8 8M9 1l-8 8"/></svg>
    </button>
  </body>
</html>`
}

const style = `
      :root { color-scheme: dark; background: transparent; }
      * { box-sizing: border-box; margin: 0; }
      html, body { height: 100%; overflow: hidden; }
      body { font: 14px/1.45 system-ui, sans-serif; cursor: default; user-select: none; }
      main {
        display: flex; flex-direction: column; align-items: center; justify-content: center;
        height: 100%; padding: 32px; border: 1px solid #ffffff1f; border-radius: 20px;
        background: ${COLOUR}; color: #fcfcfc; text-align: center;
      }
      img { flex: none; }
      h1 { margin: 18px 0 6px; font-size: 22px; font-weight: 600; line-height: 1.3; letter-spacing: -.01em; }
      p { max-width: 100%; color: #a1a1aa; text-wrap: balance; overflow-wrap: anywhere; }
      .spinner {
        display: inline-block; width: 13px; height: 13px; margin-inline-end: 8px; vertical-align: -2px;
        border: 2px solid #ffffff2e; border-top-color: #fcfcfc; border-radius: 50%;
        animation: turn .9s linear infinite;
      }
      @keyframes turn { to { rotate: 1turn; } }
      @media (prefers-reduced-motion: reduce) { .spinner { animation: none; } }
      button {
        position: fixed; top: 13px; right: 13px; display: grid; place-items: center; width: 30px; height: 30px;
        padding: 0; border: 0; border-radius: 8px; background: none; color: #a1a1aa;
      }
      button:hover { background: #ffffff14; color: #fcfcfc; }
      button:active { background: #ffffff24; }
      button:focus-visible { outline: 2px solid #7da2f0; }
      path { stroke: currentColor; stroke-width: 1.4; stroke-linecap: round; }
    `
