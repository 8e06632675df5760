import type { Shell } from '../../platform/shell.ts'
import type { AppWindow, WindowOptions } from '../../platform/windows.ts'
import type { AppWindows } from '../app/launch/app-windows.ts'
import type { HeldLease } from '../app/launch/data-folders.ts'
import type { LaunchState } from '../app/launch/launch-state.ts'
import { appFrameNavigationAllowed } from '../app/main-window/app-frame-guard.ts'
import { buildErrorPage } from '../app/main-window/error-pages.ts'
import { keepZoom } from '../app/main-window/kept-zoom.ts'
import { handleLoadFailures } from '../app/main-window/load-failures.ts'
import { createMainWindow } from '../app/main-window/main-window.ts'
import { fenceNavigation } from '../app/main-window/navigation-fences.ts'
import { openLinksOutside } from '../app/main-window/new-windows.ts'
import { createSendToPage } from '../app/main-window/page-messages.ts'
import { recoverPage } from '../app/main-window/page-recovery.ts'
import type { PlaceOnScreen } from '../app/main-window/place-on-screen.ts'
import { createRelaunch } from '../app/main-window/relaunch.ts'
import { runSelfCheck } from '../app/main-window/self-check.ts'
import { installSkins, type SkinId } from '../app/main-window/skins.ts'
import type { StartupScreen } from '../app/main-window/startup-screen.ts'
import { createUnavailableWindows } from '../app/main-window/unavailable-windows.ts'
import { installUnreadBadge } from '../app/main-window/unread-badge.ts'
import { windowBackground, windowChromeOptions } from '../app/main-window/window-chrome.ts'
import { installWindowControls } from '../app/main-window/window-controls.ts'
import { createWindowStateFile, leastSize, resolveWindowState } from '../app/main-window/window-state.ts'
import type { DesktopPrefs } from '../app/preferences/desktop-prefs.ts'
import { cloudOnThisComputer } from '../cloud/cloud-account/cloud-target.ts'
import type { HomeWindow } from '../cloud/home-window/home-window.ts'
import { isFull } from '../ground/full-disk.ts'
import { jsonFile } from '../ground/json-file.ts'
import type { Log } from '../ground/log.ts'
import { activeRemote, type RemoteEntry } from '../ground/saved-places/environments.ts'
import { webOrigin } from '../ground/web-origin.ts'
import type { NativeWords } from '../ground/words/native-text.ts'
import { createPageBridges } from '../pages/page-bridge/page-bridges.ts'
import { getLocalOrigin, isLocalSender, setLocalOrigin } from '../pages/senders/local-origin.ts'
import { hasNeighbour } from '../places/environments/neighbours.ts'
import type { SavedPlaces } from '../places/environments/saved-places.ts'
import type { WindowRail } from '../places/rail/window-rail.ts'
import { createPlaceTitle } from '../places/rows/place-title.ts'
import { dropOthersCookies } from '../places/servers/others-cookies.ts'
import { createPlaceOnScreen } from '../places/switching/place-on-screen.ts'
import { HOME_SCREEN_PATH } from '../places/switching/shown-page.ts'
import type { LaunchStages } from '../presence/telemetry/launch-stages.ts'
import type { LocalServer } from '../this-computer/server-child/local-server.ts'
import type { Ground, Tell } from './ground.ts'

interface Needs {
  readonly shell: Shell
  readonly path: Ground['path']
  readonly otherComputer: Ground['otherComputer']
  readonly isRemoteClient: () => boolean
  readonly launch: LaunchState
  readonly stages: LaunchStages
  readonly places: SavedPlaces
  readonly server: LocalServer
  readonly lease: Pick<HeldLease, 'dir'>
  readonly appWindows: AppWindows
  readonly preferences: DesktopPrefs
  readonly startupScreen: () => StartupScreen | undefined
  readonly softwareRendering: boolean
  readonly home: () => HomeWindow & Pick<PlaceOnScreen, 'takesFailure'>
  /** Takes the window back to this computer. */
  readonly openThisComputer: () => void
  /** Takes it to the bots' home, as a click does. */
  readonly openHome: () => void
  /** What the hosted service says of a Cloud that doesn't answer. */
  readonly unreachableCause: (origin: string) => string | undefined
  /** Takes a new window to a server behind SSH, to which the way may only just open. */
  readonly openBehindSsh: (window: AppWindow, server: RemoteEntry) => void
  /** Whether this computer never gives up on its server. */
  readonly isAlwaysOn: () => boolean
  /** The rail beside it. */
  readonly rail: () => Pick<WindowRail, 'page' | 'wearSkin'>
  /** A page wears another skin, which the box of talk follows. */
  readonly wearInTalk: (skin: SkinId) => void
  readonly env: NodeJS.ProcessEnv
  readonly tell: Tell
  readonly words: NativeWords
  readonly log: Log
}

/** The main window with everything that watches over it. */
export function wireMainWindow(needs: Needs) {
  const { shell, launch, server, lease, appWindows, preferences, startupScreen, softwareRendering, env, words, log } =
    needs
  const { isRemoteClient } = needs
  const { t } = words
  const { life, windows, hub, desk } = shell
  const { packaged, version } = life.facts
  const developmentPage = env.KIV_DEVELOPMENT_PAGE || 'http://127.0.0.1:5199'
  /** In development somebody else serves it, unless it is another computer's. */
  const isServed = () => packaged || isRemoteClient()
  const localOrigin = () => (isServed() ? `http://127.0.0.1:${server.port}` : new URL(developmentPage).origin)
  /** This computer's page, or its screen while that stands in for another place. */
  const localPage = () => {
    const page = isServed() ? `${localOrigin()}/` : developmentPage
    return needs.home().standsIn() ? new URL(HOME_SCREEN_PATH, page).href : page
  }
  function ownPage() {
    if (server.ready) return localPage()
    const window = main.current()
    if (window) unavailable.add(window)
    return errorPage()
  }
  const place = createPlaceOnScreen({
    places: needs.places,
    takesFailure: (failure) => needs.home().takesFailure(failure),
    openLocalPage: needs.openThisComputer,
  })
  const { profiles, power } = shell
  profiles.keepApart((origin) => hasNeighbour(needs.places.current(), origin, localOrigin(), profiles.isHere))
  const title = createPlaceTitle({
    places: needs.places,
    companion: needs.otherComputer.get,
    cloudHome: () => needs.home().cloudOrigin(),
    mainWindow: () => main.current(),
    t,
  })
  const sendToPage = createSendToPage({
    isHome(url) {
      const { origin, pathname } = URL.parse(url) ?? {}
      const cloud = needs.home().cloudOrigin()
      return cloud ? origin === cloud : origin === localOrigin() && pathname !== HOME_SCREEN_PATH
    },
    openHome: needs.openHome,
  })
  const stateFile = createWindowStateFile({ file: jsonFile(needs.path('window-state.json')), log })
  const unavailable = createUnavailableWindows({
    appWindows: appWindows.all,
    remoteShown: () => place.remote() !== undefined,
    localPage,
    errorPage: () => errorPage(),
    serverReady: () => server.ready,
    log,
  })

  /** The choice that the window was made with, which Windows can't change later. */
  let frameMade: boolean | undefined
  const options = (): Omit<WindowOptions, 'bridge'> & { readonly maximized: boolean } => {
    frameMade = preferences.windowFrame()
    const areas = windows.displays().map(({ workArea }) => workArea)
    const { bounds, maximized } = resolveWindowState(stateFile.read(), areas)
    return {
      title: title.text(),
      box: bounds,
      least: leastSize(bounds),
      colour: windowBackground(windows.dark()),
      // The startup screen shows the window once it has something to show.
      hidden: process.platform === 'win32' || startupScreen() !== undefined,
      ...windowChromeOptions(process.platform, frameMade),
      maximized,
    }
  }

  const errorPage = () =>
    buildErrorPage(
      {
        diskFull: isFull(lease.dir()),
        allPortsOccupied: server.conflictOnly,
        logDir: life.folder('logs'),
        keepTrying: needs.isAlwaysOn() && !isRemoteClient(),
      },
      { t, lang: words.language() },
    )

  const bridges = createPageBridges({
    localOrigin,
    screenScale: () => windows.displays()[0]?.scale ?? 1,
    packaged,
    version,
    softwareRendering,
    isRemoteClient,
    cloudHere: () => cloudOnThisComputer({ packaged, isRemoteClient, env }),
  })

  function loadFirst() {
    const window = main.current()
    const server = activeRemote(needs.places.current())
    if (window && server?.ssh) return needs.openBehindSsh(window, server)
    void main.navigate(place.remote()?.origin ?? ownPage(), { keepingRecovery: true })
  }
  const main = createMainWindow({
    windows,
    options,
    bridge: bridges.mainWindow,
    wire(window, { maximized }) {
      launch.hiddenStart = false
      const splash = startupScreen()
      if (splash) splash.attach(window, { maximized })
      else if (maximized) window.set('maximised')
      stateFile.install(window)
      keepZoom(window, { file: jsonFile(needs.path('zoom.json')), log })
      badge.apply()
      title.install(window)
      openLinksOutside(window.page, { desk, logsFolder: life.folder('logs') })
      const failed = handleLoadFailures(window, {
        place,
        localOrigin,
        localPageFailed() {
          needs.stages.reached('page_load_failed')
          unavailable.failed(window)
        },
        unreachableCause: needs.unreachableCause,
        isTaken: profiles.isTaken,
        dropOthersCookies: (origin) => dropOthersCookies(profiles.get().cookies, origin),
        online: power.online,
        desk,
        t,
        log,
      })
      fenceNavigation(window.page, { place, localOrigin, frameAllowed: appFrameNavigationAllowed, failed, log })
      const isLeft = (url: string) => ![undefined, localOrigin(), place.remote()?.origin].includes(webOrigin(url))
      recoverPage(window.page, { isLeft, openPlace: loadFirst, log })
      window.page.on('stopped', needs.tell.pageStopped)
      needs.tell.windowMade(window)
      if (env.KIV_SMOKE_TEST === '1')
        runSelfCheck(window, {
          localPage,
          keepOpen: env.KIV_SMOKE_KEEP_OPEN === '1',
          hardwareAcceleration: !softwareRendering,
        })
    },
    load: loadFirst,
    cancelOpening: () => needs.home().cancel(),
  })
  const badge = installUnreadBadge({ hub, desk, mainWindow: main.current })
  installWindowControls({ hub, windows, mainWindow: main.current })
  installSkins({
    hub,
    windows,
    mainWindow: main.current,
    isRail: (page) => page === needs.rail().page(),
    wearInTalk: needs.wearInTalk,
    wearInRail: (skin) => needs.rail().wearSkin(skin),
    log,
  })

  return {
    ...main,
    /** There is a window from here on; whoever needs it says what it loads. */
    ensure: () => main.current() ?? main.create({ deferNavigation: true }),
    loadFirst,
    place,
    ownPage,
    localOrigin,
    railBridge: bridges.rail,
    savedAppBridge: bridges.savedApp,
    sendToPage: (channel: string, value: unknown, mayOpen: () => boolean) =>
      sendToPage(main.current(), channel, value, mayOpen),
    /** A server is ready. On a new port it has a new page, too. */
    followServer() {
      const moved = getLocalOrigin() !== localOrigin() && isLocalSender(main.current())
      setLocalOrigin(localOrigin())
      void unavailable.recover()
      if (moved) void main.navigate(localPage(), { keepingRecovery: true })
    },
    renewTitle: title.renew,
    placeClicked: title.clicked,
    renewBadge: badge.apply,
    frameMade: () => frameMade,
    frameNow: () => (process.platform === 'win32' ? frameMade : undefined) ?? preferences.windowFrame(),
    relaunch: createRelaunch({ life, launch }),
  }
}
