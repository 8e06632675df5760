import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Shell } from '../platform/shell.ts'
import { createAppWindows } from './app/launch/app-windows.ts'
import type { Launching } from './app/launch/begin-launch.ts'
import { createBootFolder } from './app/launch/boot-folder.ts'
import { acquireDataDirLeaseFor, createHeldLease, desktopDataDir } from './app/launch/data-folders.ts'
import { createLaunchState } from './app/launch/launch-state.ts'
import { type ReadyStep, runReadySteps } from './app/launch/ready-steps.ts'
import { createDesktopPrefs } from './app/preferences/desktop-prefs.ts'
import { createDesktopText } from './app/preferences/desktop-text.ts'
import { jsonFile } from './ground/json-file.ts'
import { setLocalOrigin } from './pages/senders/local-origin.ts'
import { createEnvironmentsFile } from './places/environments/environments-file.ts'
import { createSavedPlaces } from './places/environments/saved-places.ts'
import { createLocalServer } from './this-computer/server-child/local-server.ts'
import { wireCredentials } from './wiring/credentials.ts'
import { wireFiles } from './wiring/files.ts'
import { wireLinks } from './wiring/links.ts'
import { wireLocalServer } from './wiring/local-server.ts'
import { wireMainWindow } from './wiring/main-window.ts'
import { wireMenus } from './wiring/menus.ts'
import { wireNative } from './wiring/native.ts'
import { wireNewBotThere } from './wiring/new-bot-there.ts'
import { wirePlaces } from './wiring/places.ts'
import { wirePreferences } from './wiring/preferences.ts'
import { wireQuit } from './wiring/quit.ts'
import { wireSenders } from './wiring/senders.ts'
import { wireStartupScreen } from './wiring/startup-screen.ts'

/** One launch that has its place. Nothing here waits: what must wait is a step of `ready` below. */
export function startApp(shell: Shell, launching: Launching, env: NodeJS.ProcessEnv = process.env) {
  const { life, desk } = shell
  const { packaged } = life.facts
  const { log, logPath } = launching
  const launch = createLaunchState()
  const preferences = createDesktopPrefs(jsonFile(join(life.folder('data'), 'desktop-prefs.json')))
  const words = createDesktopText(life, preferences)
  const { t } = words
  const icon = shell.pictures.read(fileURLToPath(new URL('app/resources/app-icon.png', import.meta.url)))
  const errorBox = (message: string, detail: string) =>
    desk.ask({ kind: 'error', message, detail, buttons: [t('native.common.ok')] })

  const places = createSavedPlaces({
    file: createEnvironmentsFile({ path: join(life.folder('data'), 'environments.json'), log }),
    afterChange: [
      { name: 'menu', run: () => menu.refresh() },
      { name: 'window title', run: () => mainWindow.renewTitle() },
    ],
    log,
  })
  const appWindows = createAppWindows(shell.windows)

  const defaultDir = desktopDataDir(env)
  const lease = createHeldLease({
    acquire: acquireDataDirLeaseFor({ defaultDir, t, log }),
    defaultDir,
    legacyDir: join(life.folder('home'), '.ferrowyndle'),
    log,
  })
  const server = createLocalServer({ packaged })
  /** What nearly every area needs. */
  const app = {
    shell,
    launch,
    places,
    appWindows,
    lease,
    defaultDir,
    server,
    preferences,
    errorBox,
    words,
    t,
    env,
    log,
  }

  const credentials = wireCredentials({ ...app, relaunch: () => mainWindow.relaunch() })
  const localServer = wireLocalServer({
    ...app,
    credentials,
    whenReady: [
      // A later start may land on another port than the first.
      { name: 'local origin', run: () => setLocalOrigin(mainWindow.localOrigin()) },
      { name: 'windows without a server', run: () => mainWindow.recover() },
    ],
    logPath,
  })

  const startupScreen = wireStartupScreen({ ...app, icon })
  const mainWindow = wireMainWindow({
    ...app,
    startupScreen: startupScreen.current,
    softwareRendering: launching.softwareRendering,
    pageStopped() {
      links.deliver()
      menu.pageChanged()
    },
    openThisComputer: () => void placeSwitch.comeBack(),
    watch(window) {
      native.watch(window)
      newBot.watch(window)
    },
  })
  const links = wireLinks({ ...app, launching, mainWindow })
  const senders = wireSenders({ ...app, mainWindow })
  const placeSwitch = wirePlaces({ ...app, localServer, mainWindow, senders })
  const bootFolder = createBootFolder({
    ...app,
    workspace: placeSwitch.lastWorkspace,
    startServer: localServer.start,
    hasStuckServer: () => server.stuck,
    isQuitting: () => launch.quitting,
    quit: life.quit,
  })
  const newBot = wireNewBotThere({ ...app, placeSwitch, mainWindow, senders })
  const native = wireNative({
    ...app,
    mainWindow: mainWindow.current,
    localOrHome: senders.localOrHome,
    reveal: links.reveal,
    windowForTray: () => startupScreen.current()?.window ?? mainWindow.current() ?? links.open(),
    icon,
    menuChanged: () => menu.refresh(),
  })
  const menu = wireMenus({ ...app, placeSwitch, localServer, mainWindow, senders, loginItem: native.loginItem })
  const { relabel } = wirePreferences({ ...app, mainWindow, senders, native, menu })
  const files = wireFiles({ ...app, mainWindow: mainWindow.current, senders, media: native.media })

  const ready: ReadyStep[] = [
    { name: 'tray', run: native.openTray },
    {
      name: 'startup screen',
      run() {
        launch.hiddenStart = launching.hidden
        if (!launch.hiddenStart) startupScreen.open()
        credentials.startReading()
      },
    },
    // Nobody reads them before something is on the screen.
    { name: 'words', run: relabel },
    { name: 'data folder', run: async () => packaged && !(await bootFolder.lease()) && 'stop' },
    { name: 'server sessions', run: localServer.installSessions },
    { name: 'link scheme', run: () => packaged && void life.claimScheme('marlzelk') },
    { name: 'saved keys', run: credentials.open },
    {
      name: 'local server',
      async run() {
        if (!packaged || (await localServer.start()) || launch.quitting) return
        if (!(await bootFolder.fallBack())) return 'stop'
        if (!server.ready) localServer.supervisor.startLater(localServer.start)
      },
    },
    // The server comes up behind it, and the window may only follow it.
    { name: 'startup screen shows', run: () => startupScreen.current()?.ready },
    { name: 'quit while starting', run: () => launch.quitting && 'stop' },
    { name: 'local origin', run: () => setLocalOrigin(mainWindow.localOrigin()) },
    { name: 'permissions', run: () => senders.installPermissions(placeSwitch.microphone) },
    { name: 'downloads', run: files.installDownloads },
    { name: 'screen capture', run: () => native.capture.watch(shell.profiles.get()) },
    { name: 'first window', run: () => (launch.hiddenStart ? undefined : placeSwitch.openFirst()) },
    { name: 'windows for links', run: links.openWindows },
  ]

  const releaseFolder = () => lease.release('data-directory lease release failed')
  const lastWindow = wireQuit({
    ...app,
    life,
    plan: {
      before: [{ name: 'needs-you pill', run: native.needsYou.close }],
      closers: [{ name: 'startup screen', run: () => startupScreen.current()?.dispose() }],
      stops: [credentials.stop, { name: 'local server', run: localServer.stop }],
      lastStage: [
        { name: 'data folder', run: releaseFolder },
        { name: 'tray', run: () => native.tray()?.destroy() },
      ],
    },
  })
  // An end that skips the last stage still gives the folder back.
  process.once('exit', releaseFolder)

  void life
    .ready()
    .then(() =>
      runReadySteps(ready, {
        log,
        async failed() {
          await errorBox(t('native.boot.trouble.title'), t('native.boot.trouble.body', { log: logPath }))
          life.quit()
        },
      }),
    )
    .finally(lastWindow.settleStartup)
}
