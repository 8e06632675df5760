import type { Launching } from '../app/launch/begin-launch.ts'
import { type ReadyStep, runReadySteps } from '../app/launch/ready-steps.ts'
import { outliveShortages } from '../app/launch/shortages.ts'
import { setLocalOrigin } from '../pages/senders/local-origin.ts'
import type { Account } from './account.ts'
import type { wireAccounts } from './accounts.ts'
import type { wireApp } from './app.ts'
import type { wireFiles } from './files.ts'
import type { Ground } from './ground.ts'
import type { wireMoves } from './moves.ts'
import type { wirePlacesTogether } from './places-together.ts'
import type { wireSenders } from './senders.ts'
import type { wireSwitching } from './switching.ts'
import type { wireTeams } from './teams.ts'
import type { wireThisComputer } from './this-computer.ts'
import type { wireWindow } from './window.ts'

type Needs = Ground &
  ReturnType<typeof wireThisComputer> &
  ReturnType<typeof wireWindow> & {
    launching: Launching
    senders: ReturnType<typeof wireSenders>
    switching: ReturnType<typeof wireSwitching>
    account: Account
    accounts: ReturnType<typeof wireAccounts>
    together: ReturnType<typeof wirePlacesTogether>
    teams: ReturnType<typeof wireTeams>
    moves: ReturnType<typeof wireMoves>
    app: ReturnType<typeof wireApp>
    files: ReturnType<typeof wireFiles>
  }

/** What a launch does once windows can be made, in this order: each step may wait. Settles at its end. */
export async function wireLaunch(needs: Needs) {
  const { shell, launch, launching, server, credentials, localServer, startupScreen, mainWindow, links } = needs
  const { senders, switching, account, accounts, together, teams, moves, app, files, t, log } = needs
  const { life, profiles } = shell
  const { facts } = life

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
    { name: 'data folder', run: async () => facts.packaged && !(await switching.bootFolder.lease()) && 'stop' },
    { name: 'server sessions', run: localServer.installSessions },
    { name: 'link scheme', run: () => facts.packaged && void life.claimScheme('marlzelk') },
    { name: 'saved keys', run: credentials.open },
    { name: 'last place', run: () => void (launch.hiddenStart || switching.lookAhead()) },
    {
      name: 'local server',
      async run() {
        if (!facts.packaged || (await localServer.start()) || launch.quitting) return
        // No other folder would find a free port either.
        if (!server.conflictOnly && !(await switching.bootFolder.fallBack())) return 'stop'
        if (!server.ready) localServer.supervisor.startLater(localServer.start)
      },
    },
    { name: 'quit while starting', run: () => launch.quitting && 'stop' },
    { name: 'local origin', run: () => setLocalOrigin(mainWindow.localOrigin()) },
    { name: 'what pages keep', run: localServer.bringPageStorage },
    { name: 'permissions', run: () => senders.installPermissions(switching.microphone) },
    { name: 'downloads', run: files.installDownloads },
    { name: 'screen capture', run: () => app.native.capture.watch(profiles.get()) },
    {
      name: 'first window',
      async run() {
        // The link to the person's Clouds needs their sign-in, and shows a window of its own.
        if (launching.hasCloudLink) void account.start()
        if (!(await links.cloudEntry.ready()) && !launch.hiddenStart) await switching.openFirst()
      },
    },
    // Until here, whoever sees no window can start the app again.
    { name: 'shortages', run: () => outliveShortages(log) },
    { name: 'workspace behind My Cloud', run: together.background.start },
    // The first window readies itself behind it.
    { name: 'startup screen shows', run: () => startupScreen.current()?.ready },
    { name: 'windows for links', run: links.openWindows },
    { name: 'account', run: account.start },
    { name: 'link to a team', run: () => void teams.ready() },
    { name: 'other accounts', run: accounts.start },
    { name: 'links between bots', run: moves.links.start },
    { name: 'Clouds on offer', run: app.buying.offers.readBrand },
  ]

  await life.ready()
  await runReadySteps(ready, {
    log,
    async failed() {
      await needs.errorBox(t('native.boot.trouble.title'), t('native.boot.trouble.body', { log: needs.logPath }))
      life.quit()
    },
  })
}
