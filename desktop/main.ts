import { late } from '../platform/late.ts'
import type { Shell } from '../platform/shell.ts'
import type { Launching } from './app/launch/begin-launch.ts'
import { type ReadyStep, runReadySteps } from './app/launch/ready-steps.ts'
import { outliveShortages } from './app/launch/shortages.ts'
import { setLocalOrigin } from './pages/senders/local-origin.ts'
import { createLaunchTimes, type LaunchTimes } from './presence/telemetry/launch-times.ts'
import { type Areas, wireAreas } from './wiring/areas.ts'
import { wireQuit } from './wiring/quit.ts'
import { whoHears } from './wiring/who-hears.ts'

/** One launch that has its place: its areas are made, then it goes step by step. */
export function startApp(
  shell: Shell,
  launching: Launching,
  { times = createLaunchTimes(), env = process.env }: { times?: LaunchTimes; env?: NodeJS.ProcessEnv } = {},
) {
  times.mark('mainImported')
  const made = late<Areas>()
  const areas = wireAreas({ shell, launching, times, env, tell: whoHears(made.get, launching.log) })
  made.set(areas)
  const lastWindow = wireQuit(areas)
  void runLaunch(areas).finally(lastWindow.settleStartup)
}

/** What a launch does once windows can be made, in this order: each step may wait. Settles at its end. */
async function runLaunch(areas: Areas) {
  const { shell, launch, launching, server, credentials, localServer, startupScreen, mainWindow, links } = areas
  const { senders, switching, account, accounts, sshServers, together, teams, moves } = areas
  const { app, lending, files, filesSync, telemetry, times, stages, remoteClient, isRemoteClient, t, log } = areas
  const { life, profiles } = shell
  const { facts } = life

  /** Left out where this app is another computer's window: it would take that one's bots for the person's here. */
  const ofOwnBots = (run: () => unknown) => () => (isRemoteClient() ? undefined : run())

  const ready: ReadyStep[] = [
    { name: 'tray', run: app.native.openTray },
    {
      name: 'startup screen',
      async run() {
        launch.hiddenStart = launching.hidden || (await areas.updates.reopenedOutOfSight())
        if (!launch.hiddenStart) startupScreen.open()
        credentials.startReading()
      },
    },
    // Nobody reads them before something is on the screen.
    { name: 'words', run: app.relabel },
    // They take their time, which the first window may wait for.
    { name: 'ssh tunnels', run: sshServers.start },
    {
      name: 'data folder',
      async run() {
        if (!facts.packaged) return
        const end = times.begin('lease')
        if (!(await switching.bootFolder.lease())) return 'stop'
        end()
        times.mark('leaseTaken')
      },
    },
    { name: 'server sessions', run: localServer.installSessions },
    { name: 'link scheme', run: () => facts.packaged && void life.claimScheme('marlzelk') },
    { name: 'saved keys', run: credentials.open },
    { name: 'another computer’s window', run: remoteClient.recall },
    { name: 'last place', run: ofOwnBots(() => void (launch.hiddenStart || switching.lookAhead())) },
    {
      name: 'local server',
      async run() {
        if (isRemoteClient()) return remoteClient.start()
        if (!facts.packaged || (await localServer.start()) || launch.quitting) return
        // The launch may end here.
        telemetry.start()
        // No other folder would find a free port either.
        if (!server.conflictOnly && !(await switching.bootFolder.fallBack())) return 'stop'
        if (!server.ready) localServer.supervisor.startLater(localServer.start)
      },
    },
    { name: 'quit while starting', run: () => launch.quitting && 'stop' },
    { name: 'organization', run: areas.organization.start },
    { name: 'local origin', run: () => setLocalOrigin(mainWindow.localOrigin()) },
    { name: 'what pages keep', run: ofOwnBots(localServer.bringPageStorage) },
    { name: 'permissions', run: () => senders.installPermissions(switching.microphone) },
    { name: 'downloads', run: files.installDownloads },
    { name: 'screen capture', run: () => app.native.capture.watch(profiles.get()) },
    {
      name: 'first window',
      async run() {
        // The link to the person's Clouds needs their sign-in, and shows a window of its own.
        if (launching.hasCloudLink) void account.start()
        const isShown = [await areas.organization.restore(), await links.openWaiting()].some(Boolean)
        if (!isShown && !launch.hiddenStart) await switching.openFirst()
      },
    },
    { name: 'usage', run: telemetry.start },
    // Until here, whoever sees no window can start the app again.
    { name: 'shortages', run: () => outliveShortages(log) },
    { name: 'workspace behind My Cloud', run: ofOwnBots(together.background.start) },
    // The first window readies itself behind it.
    { name: 'startup screen shows', run: () => startupScreen.current()?.ready },
    { name: 'awake', run: ofOwnBots(areas.awake.start) },
    { name: 'windows for links', run: links.openWindows },
    { name: 'talk', run: () => void areas.talk.start() },
    { name: 'account', run: account.start },
    { name: 'connected apps', run: () => void areas.connectedApps.start(account.restoring()) },
    { name: 'daily backups', run: areas.backups.start },
    { name: 'link to a team', run: () => void teams.ready() },
    { name: 'lending', run: ofOwnBots(lending.start) },
    { name: 'other accounts', run: ofOwnBots(accounts.start) },
    { name: 'phone link', run: ofOwnBots(() => void areas.phone.start()) },
    { name: 'links between bots', run: ofOwnBots(moves.links.start) },
    { name: 'shared folders', run: ofOwnBots(filesSync.start) },
    { name: 'Clouds on offer', run: ofOwnBots(app.buying.offers.readBrand) },
    { name: 'e-mails about updates', run: () => void app.updatesConsent.start() },
    { name: 'computer control', run: () => void areas.computerControl.start() },
    { name: 'launchers of saved apps', run: areas.savedApps.renewLaunchers },
    { name: 'updates', run: () => void areas.updates.start() },
    { name: 'routine observation', run: areas.observation.start },
  ]

  await life.ready()
  times.mark('ready')
  stages.reached('started', { hidden: launching.hidden })
  await runReadySteps(ready, {
    log,
    async failed() {
      await areas.errorBox(t('native.boot.trouble.title'), t('native.boot.trouble.body', { log: areas.logPath }))
      life.quit()
    },
  })
}
