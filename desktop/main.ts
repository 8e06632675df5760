import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Shell } from '../platform/shell.ts'
import { createAllWindowsClosedQuit } from './launch/all-windows-closed.ts'
import { createAppWindows } from './launch/app-windows.ts'
import type { Launching } from './launch/begin-launch.ts'
import { createBootFolder } from './launch/boot-folder.ts'
import { createHeldLease, desktopDataDir } from './launch/data-folders.ts'
import { createLaunchState } from './launch/launch-state.ts'
import { type ReadyStep, runReadySteps } from './launch/ready-steps.ts'
import { createSecondStart } from './launch/second-start.ts'
import { installShutdown, quitOnSignals } from './launch/shutdown.ts'
import { activateExistingWindow } from './launch/single-instance.ts'
import { createAppLaunches } from './links/app-links.ts'
import { createPendingLinks } from './links/pending-links.ts'
import { createStartupScreen, type StartupScreen } from './main-window/startup-screen.ts'
import { isHiddenStart } from './native/hidden-start.ts'
import { createEnvironmentsFile } from './places/environments/environments-file.ts'
import { createSavedPlaces } from './places/saved-places.ts'
import { createDesktopPrefs } from './preferences/desktop-prefs.ts'
import { jsonFile } from './preferences/json-file.ts'
import { setLocalOrigin } from './senders/local-origin.ts'
import { wireLocalServer } from './wiring/local-server.ts'
import { wireMainWindow } from './wiring/main-window.ts'
import { wireSenders } from './wiring/senders.ts'
import { englishText } from './words/native-text.ts'

/** One launch that has its place. Nothing here waits: what must wait is a step of `ready` below. */
export function startApp(shell: Shell, launching: Launching, env: NodeJS.ProcessEnv = process.env) {
  const { life, desk } = shell
  const appLaunches = createAppLaunches()
  appLaunches.fromArgs(life.args)

  const launch = createLaunchState()
  const { log, logPath } = launching
  const { t } = englishText
  const lang = 'en'
  const preferences = createDesktopPrefs(jsonFile(join(life.folder('data'), 'desktop-prefs.json')))
  const places = createSavedPlaces({
    file: createEnvironmentsFile({ path: join(life.folder('data'), 'environments.json'), log }),
    afterChange: [{ name: 'window title', run: () => mainWindow.renewTitle() }],
    log,
  })
  const appWindows = createAppWindows(shell.windows)
  const errorBox = (message: string, detail: string) =>
    desk.ask({ kind: 'error', message, detail, buttons: [t('native.common.ok')] })

  const defaultDir = desktopDataDir(env)
  const lease = createHeldLease({
    acquire: () => ({ release() {}, utilityServerLeaseEnvironment: () => ({}) }),
    defaultDir,
    legacyDir: join(life.folder('home'), '.ferrowyndle'),
    log,
  })
  const localServer = wireLocalServer({
    shell,
    launch,
    lease,
    preferences,
    errorBox,
    whenReady: [
      // A later start may land on another port than the first.
      { name: 'local origin', run: () => setLocalOrigin(mainWindow.localOrigin()) },
      { name: 'windows without a server', run: () => mainWindow.recover() },
    ],
    t,
    log,
    logPath,
  })
  let startupScreen: StartupScreen | undefined
  const mainWindow = wireMainWindow({
    shell,
    launch,
    places,
    server: localServer.server,
    appWindows,
    preferences,
    startupScreen: () => startupScreen,
    softwareRendering: launching.softwareRendering,
    pageStopped: () => links.deliver(),
    env,
    t,
    lang,
    log,
  })

  const senders = wireSenders({ shell, mainWindow })

  let openWindowForLink = () => {}
  const reveal = () => {
    const window = mainWindow.current()
    if (!activateExistingWindow(window ? [window] : appWindows.all())) openWindowForLink()
  }
  const links = createPendingLinks({ reveal, sendToPage: mainWindow.sendToPage })
  if (!launching.hasOrganizationLink) links.keepFrom(life.args)

  life.on(
    'second-start',
    createSecondStart({
      takers: [
        { name: 'saved apps', take: appLaunches.fromArgs },
        { name: 'hidden start', take: isHiddenStart },
      ],
      otherwise(commandLine) {
        links.keepFrom(commandLine)
        reveal()
        links.deliver()
      },
    }),
  )

  const bootFolder = createBootFolder({
    places,
    lease,
    defaultDir,
    startServer: localServer.start,
    hasStuckServer: () => localServer.server.stuck,
    isQuitting: () => launch.quitting,
    errorBox,
    quit: life.quit,
    t,
    log,
  })

  const openStartupScreen = () =>
    createStartupScreen({
      windows: shell.windows,
      icon: shell.pictures.read(fileURLToPath(new URL('resources/app-icon.png', import.meta.url))),
      isQuitting: () => launch.quitting,
      quit: life.quit,
      onFinished() {
        startupScreen = undefined
      },
      onReveal() {},
      t,
      lang,
    })

  const { packaged } = life.facts
  const ready: ReadyStep[] = [
    {
      name: 'startup screen',
      run() {
        launch.hiddenStart = launching.hidden
        if (!launch.hiddenStart) startupScreen = openStartupScreen()
      },
    },
    { name: 'data folder', run: async () => packaged && !(await bootFolder.lease()) && 'stop' },
    { name: 'server sessions', run: localServer.installSessions },
    { name: 'link scheme', run: () => packaged && void life.claimScheme('marlzelk') },
    {
      name: 'local server',
      async run() {
        if (!packaged || (await localServer.start()) || launch.quitting) return
        if (!(await bootFolder.fallBack())) return 'stop'
        if (!localServer.server.ready) localServer.supervisor.startLater(localServer.start)
      },
    },
    // The server comes up behind it, and the window may only follow it.
    { name: 'startup screen shows', run: () => startupScreen?.ready },
    { name: 'quit while starting', run: () => launch.quitting && 'stop' },
    { name: 'local origin', run: () => setLocalOrigin(mainWindow.localOrigin()) },
    { name: 'permissions', run: senders.installPermissions },
    { name: 'first window', run: () => void (launch.hiddenStart || mainWindow.create()) },
    {
      name: 'windows for links',
      run() {
        openWindowForLink = () => void mainWindow.create()
        life.on('activate', reveal)
      },
    },
  ]

  const lastWindow = createAllWindowsClosedQuit({
    life,
    platform: process.platform,
    allWindows: appWindows.all,
    stayOpen: () => launch.hiddenStart || launch.quitting,
  })
  installShutdown({
    life,
    begin() {
      launch.quitting = true
    },
    plan: {
      before: [],
      closers: [{ name: 'startup screen', run: () => startupScreen?.dispose() }],
      stops: [
        {
          name: 'local server',
          async run() {
            if (await localServer.supervisor.shutdown()) return
            log('server child did not stop before desktop exit; retaining the data-directory lease')
          },
        },
      ],
      lastStage: [{ name: 'data folder', run: () => lease.release('data-directory lease release failed') }],
    },
    log,
  })
  quitOnSignals(life)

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
