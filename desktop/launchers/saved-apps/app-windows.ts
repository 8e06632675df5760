import type { Bridge, Page } from '../../../platform/pages.ts'
import type { Picture } from '../../../platform/pictures.ts'
import type { AppWindow, OwnLauncher, Windows } from '../../../platform/windows.ts'
import { validAppId } from '../../app/links/app-links.ts'
import { recoverPage } from '../../app/main-window/page-recovery.ts'
import { bringBack } from '../../app/native/bring-back.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { fenceAppPage } from './page-fence.ts'
import { LEAST, openingSize, type WindowSizes } from './window-sizes.ts'

/** A window that is being resized says so many times a second. */
const RESTS_MS = 250
/** Some compositors never paint a hidden window, so its first paint can't be waited for. */
const UNPAINTED_MS = 500

/** A server's address and nothing more. */
function isServer(origin: unknown): origin is string {
  const { protocol, origin: exact } = URL.parse(String(origin)) ?? {}
  return exact === origin && (protocol === 'http:' || protocol === 'https:')
}

/** A window for each saved app, which shows that app's page and nothing else. */
export function createSavedAppWindows({
  windows,
  bridge,
  icon,
  colour,
  sizes,
  made,
  launcherOf,
  openOutside,
  clock = realClock,
  log,
}: {
  windows: Windows
  bridge: Bridge
  icon: Picture
  /** What shows until the page has painted. */
  colour: () => string
  sizes: WindowSizes
  /** Told of each window before it shows. */
  made: (window: AppWindow) => void
  /** The launcher that the person has for the app. */
  launcherOf: (id: string) => Promise<OwnLauncher | undefined>
  /** In the person's browser, as far as an address may go there. */
  openOutside: (url: string) => void
  clock?: Clock
  log: Log
}) {
  /** By the address of the app's page: the same app of two servers is two. */
  const open = new Map<string, AppWindow>()
  /** Those without their page, as while the server was away. It comes back when the person wants the app again. */
  const empty = new WeakSet<AppWindow>()

  return {
    /** Brings the app's window forward, and makes it where there is none. Nothing for what is no app, or on no server. */
    open(origin: unknown, id: unknown): AppWindow | undefined {
      if (!isServer(origin) || !validAppId(id)) return undefined
      const address = `${origin}/local-app?id=${id}`
      const shown = open.get(address)
      if (!shown) return make(address, id)
      bringBack(shown)
      if (empty.has(shown)) load(shown, address)
      return shown
    },
    isOpenOn: (origin: string) => [...open.keys()].some((address) => address.startsWith(`${origin}/`)),
    holds: (page: Page) => [...open.values()].some((window) => window.page === page),
  }

  function make(address: string, id: string): AppWindow {
    const workAreas = windows.displays().map(({ workArea }) => workArea)
    const window = windows.make({
      title: 'Marlzelk',
      box: openingSize(sizes.get(id), workAreas),
      least: LEAST,
      hidden: true,
      icon,
      colour: colour(),
      bridge,
    })
    made(window)
    open.set(address, window)
    window.on('closed', () => open.delete(address))
    keepSize(window, id)
    showOncePainted(window)
    launcherOf(id).then(
      (launcher) => launcher && window.alive() && window.standUnder(launcher),
      (error) => log(`app window: its launcher is unknown: ${reasonOf(error)}`),
    )
    fenceAppPage(window.page, { address, openOutside, log })
    window.page.on('gone', () => void empty.add(window))
    window.page.on('failed', ({ main }) => void (main && empty.add(window)))
    recoverPage(window.page, { isLeft: () => true, openPlace: () => load(window, address), clock, log })
    load(window, address)
    return window
  }

  function load(window: AppWindow, address: string) {
    empty.delete(window)
    window.page.load(address).catch((error) => log(`app window failed to load: ${reasonOf(error)}`))
  }

  function keepSize(window: AppWindow, id: string) {
    let cancel = () => {}
    const save = () => {
      cancel()
      if (!window.alive()) return
      const { maximised, fullScreen, visible } = window.state()
      if (visible && !maximised && !fullScreen) sizes.set(id, window.box('normal'))
    }
    window.on('placed', () => {
      cancel()
      cancel = clock.after(RESTS_MS, save)
    })
    window.on('close', save)
  }

  function showOncePainted(window: AppWindow) {
    let isShown = false
    const show = () => {
      if (isShown || !window.alive()) return
      isShown = true
      window.show()
    }
    window.on('painted', show)
    window.page.on('finished', () => void clock.after(UNPAINTED_MS, show))
    window.page.on('failed', show)
  }
}
