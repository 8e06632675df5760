import type { Shell } from '../platform/shell.ts'
import type { Launching } from './app/launch/begin-launch.ts'
import { type ReadyStep, runReadySteps } from './app/launch/ready-steps.ts'
import { setLocalOrigin } from './pages/senders/local-origin.ts'
import { wireAccount } from './wiring/account.ts'
import { wireAccounts } from './wiring/accounts.ts'
import { wireApp } from './wiring/app.ts'
import { wireFiles } from './wiring/files.ts'
import { wireGround } from './wiring/ground.ts'
import { wirePlaces } from './wiring/places.ts'
import { wireQuit } from './wiring/quit.ts'
import { wireRail } from './wiring/rail.ts'
import { wireSenders } from './wiring/senders.ts'
import { wireThisComputer } from './wiring/this-computer.ts'
import { wireWindow } from './wiring/window.ts'

/** One launch that has its place. Nothing here waits: what must wait is a step of `ready` below. */
export function startApp(shell: Shell, launching: Launching, env: NodeJS.ProcessEnv = process.env) {
  const { life } = shell
  const { packaged } = life.facts
  const ground = wireGround({
    shell,
    launching,
    env,
    placesChanged: [
      { name: 'menu', run: () => app.menu.refresh() },
      { name: 'window title', run: () => mainWindow.renewTitle() },
      { name: 'rail', run: () => rail.changed() },
    ],
  })
  const { launch, server, lease, log, t } = ground

  const railChanged = () => rail.changed()

  const thisComputer = wireThisComputer({
    ...ground,
    mainWindow: () => mainWindow,
    account: () => account.client(),
    railChanged,
  })
  const { credentials, localServer } = thisComputer
  const account = wireAccount({
    ...ground,
    localServer,
    mainWindow: () => mainWindow.current(),
    followClouds: (state) => placeSwitch.home.follow(state),
    followers: [
      { name: 'bought Cloud', run: (state) => rail.announceAddedCloud(state) },
      { name: 'accounts', run: () => accounts.changed() },
      { name: 'menu', run: () => app.menu.cloudChanged() },
      { name: 'ready Cloud', run: (state) => app.buying.tellReady(state) },
    ],
  })
  const window = wireWindow({
    ...ground,
    launching,
    home: () => placeSwitch.home,
    openThisComputer: () => void placeSwitch.comeBack(),
    pageStopped: () => app.menu.pageChanged(),
    unreachableCause: account.unreachableCause,
    openCloudLink: () => app.buying.openCloudLink(),
    watch(window) {
      account.watch(window)
      app.native.watch(window)
      placeSwitch.watch(window)
      rail.attach(window)
    },
    rail: () => rail,
  })
  const { startupScreen, mainWindow, links } = window
  const senders = wireSenders({
    ...ground,
    mainWindow,
    account,
    home: () => placeSwitch.home,
    railPage: () => rail.page(),
  })
  account.serve(senders.localWorkspaceOnly, { signOut: (client) => accounts.signOut(client) })
  const placeSwitch = wirePlaces({
    ...ground,
    localServer,
    mainWindow,
    startupScreen,
    senders,
    account,
    railChanged,
    openCloudSettings: () => app.buying.settings.openCloudSettings(),
  })
  const rail = wireRail({
    ...ground,
    mainWindow,
    senders,
    placeSwitch,
    account,
    accounts: () => accounts,
    openServerSettings: () => app.buying.settings.openWorkspaceSettings(),
    showApp: () => links.reveal(),
    buying: () => app.buying,
  })
  const accounts = wireAccounts({ ...ground, mainWindow, placeSwitch, account, rail })
  const app = wireApp({ ...ground, ...thisComputer, ...window, senders, placeSwitch, account, rail })
  const files = wireFiles({ ...ground, mainWindow: mainWindow.current, senders, media: app.native.media })

  const ready: ReadyStep[] = [
    { name: 'tray', run: app.native.openTray },
    {
      name: 'startup screen',
      run() {
        launch.hiddenStart = launching.hidden
        if (!launch.hiddenStart) startupScreen.open()
        credentials.startReading()
      },
    },
    // Nobody reads them before something is on the screen.
    { name: 'words', run: app.relabel },
    { name: 'data folder', run: async () => packaged && !(await placeSwitch.bootFolder.lease()) && 'stop' },
    { name: 'server sessions', run: localServer.installSessions },
    { name: 'link scheme', run: () => packaged && void life.claimScheme('marlzelk') },
    { name: 'saved keys', run: credentials.open },
    {
      name: 'local server',
      async run() {
        if (!packaged || (await localServer.start()) || launch.quitting) return
        if (!(await placeSwitch.bootFolder.fallBack())) return 'stop'
        if (!server.ready) localServer.supervisor.startLater(localServer.start)
      },
    },
    { name: 'quit while starting', run: () => launch.quitting && 'stop' },
    { name: 'local origin', run: () => setLocalOrigin(mainWindow.localOrigin()) },
    { name: 'permissions', run: () => senders.installPermissions(placeSwitch.microphone) },
    { name: 'downloads', run: files.installDownloads },
    { name: 'screen capture', run: () => app.native.capture.watch(shell.profiles.get()) },
    {
      name: 'first window',
      async run() {
        // The link to the person's Clouds needs their sign-in, and shows a window of its own.
        if (launching.hasCloudLink) void account.start()
        if (!(await links.cloudEntry.ready()) && !launch.hiddenStart) await placeSwitch.openFirst()
      },
    },
    // The first window readies itself behind it.
    { name: 'startup screen shows', run: () => startupScreen.current()?.ready },
    { name: 'windows for links', run: links.openWindows },
    { name: 'account', run: account.start },
    { name: 'other accounts', run: accounts.start },
    { name: 'Clouds on offer', run: app.buying.offers.readBrand },
  ]

  const releaseFolder = () => lease.release('data-directory lease release failed')
  const lastWindow = wireQuit({
    ...ground,
    life,
    plan: {
      before: [{ name: 'needs-you pill', run: app.native.needsYou.close }],
      closers: [
        { name: 'other accounts', run: accounts.close },
        { name: 'startup screen', run: () => startupScreen.current()?.dispose() },
      ],
      stops: [credentials.stop, { name: 'local server', run: localServer.stop }, ...account.stops, accounts.stop],
      lastStage: [
        { name: 'data folder', run: releaseFolder },
        { name: 'tray', run: () => app.native.tray()?.destroy() },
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
          await ground.errorBox(t('native.boot.trouble.title'), t('native.boot.trouble.body', { log: ground.logPath }))
          life.quit()
        },
      }),
    )
    .finally(lastWindow.settleStartup)
}
