import type { Shell } from '../platform/shell.ts'
import type { Launching } from './app/launch/begin-launch.ts'
import type { CloudAccountClient } from './cloud/cloud-account/cloud-account.ts'
import { succeeds } from './ground/steps.ts'
import { wireAccount } from './wiring/account.ts'
import { wireAccounts } from './wiring/accounts.ts'
import { wireApp } from './wiring/app.ts'
import { wireFiles } from './wiring/files.ts'
import { wireGround } from './wiring/ground.ts'
import { wireInboxWatch } from './wiring/inbox-watch.ts'
import { wireLaunch } from './wiring/launch.ts'
import { wireMoves } from './wiring/moves.ts'
import { wirePlacesTogether } from './wiring/places-together.ts'
import { wireQuit } from './wiring/quit.ts'
import { wireRail } from './wiring/rail.ts'
import { wireSenders } from './wiring/senders.ts'
import { wireSwitching } from './wiring/switching.ts'
import { wireTeams } from './wiring/teams.ts'
import { wireThisComputer } from './wiring/this-computer.ts'
import { wireWindow } from './wiring/window.ts'

/** One launch that has its place. Nothing here waits: what must wait is a step of the launch in `wiring/launch.ts`. */
export function startApp(shell: Shell, launching: Launching, env: NodeJS.ProcessEnv = process.env) {
  /** What names the person's places, and the one that is their home. */
  const drawnPlaces = [
    { name: 'menu', run: () => app.menu.refresh() },
    { name: 'tray', run: () => app.native.tray()?.relabel() },
    { name: 'window title', run: () => mainWindow.renewTitle() },
    { name: 'rail', run: () => rail.changed() },
  ]
  const ground = wireGround({
    shell,
    launching,
    env,
    placesChanged: [...drawnPlaces, { name: 'moves', run: () => moves.placesChanged() }],
  })
  const railChanged = () => rail.changed()
  /** The one list of bots may now be another account's, Cloud's or workspace's. */
  const listLooksAgain = { name: 'bots of all places', run: () => together.scopeChanged() }

  const thisComputer = wireThisComputer({
    ...ground,
    mainWindow: () => mainWindow,
    account: () => account.client(),
    whenReady: [
      { name: 'rail', run: railChanged },
      listLooksAgain,
      { name: 'moves', run: () => moves.serverReady() },
      { name: 'Clouds on offer', run: () => app.buying.offers.serverStarted() },
    ],
  })
  const { localServer } = thisComputer
  const account = wireAccount({
    ...ground,
    localServer,
    mainWindow: () => mainWindow.current(),
    followClouds: (state) => switching.home.follow(state),
    moving: () => moves.underWay(),
    followers: [
      { name: 'bought Cloud', run: (state) => rail.announceAddedCloud(state) },
      { name: 'accounts', run: () => accounts.changed() },
      { name: 'menu', run: () => app.menu.cloudChanged() },
      { name: 'ready Cloud', run: (state) => app.buying.tellReady(state) },
      listLooksAgain,
      { name: 'teams', run: (state) => teams.changed(state) },
      { name: 'moves', run: () => moves.accountChanged() },
    ],
  })
  const window = wireWindow({
    ...ground,
    launching,
    home: () => switching.home,
    openThisComputer: () => void switching.comeBack(),
    openHome: () => void succeeds(switching.openHome()),
    showAsLeft: () => switching.home.showAsLeft(),
    openFirst: () => switching.openFirst(),
    pageStopped() {
      app.menu.pageChanged()
      together.arrived()
      together.background.settled()
      moves.ownHome.arrived()
    },
    unreachableCause: account.unreachableCause,
    openCloudLink: () => app.buying.openCloudLink(),
    joinTeam: (id) => teams.follow(id),
    watch(window) {
      account.watch(window)
      app.native.watch(window)
      switching.watch(window)
      rail.attach(window)
      inbox.watch(window)
    },
    rail: () => rail,
  })
  const { startupScreen, mainWindow, links } = window
  const senders = wireSenders({
    ...ground,
    mainWindow,
    account,
    home: () => switching.home,
    railPage: () => rail.page(),
  })
  const signOut = (client: CloudAccountClient) => accounts.signOut(client)
  account.serve(senders.localWorkspaceOnly, { signOut })
  const switching = wireSwitching({
    ...ground,
    localServer,
    mainWindow,
    startupScreen,
    senders,
    account,
    railChanged,
    signOut,
    openCloudSettings: () => app.buying.settings.openCloudSettings(),
    teamReached: (team) => void teams.reached(team),
    homeChanged: drawnPlaces,
    afterSwap: [
      listLooksAgain,
      { name: 'behind My Cloud', run: () => together.background.changed() },
      { name: 'moves', run: () => moves.workspaceChanged() },
    ],
    ownHome: () => moves.ownHome,
    waitingAccounts: () => accounts.waiting(),
    accountHandedOver: () => accounts.handedOver(),
    newBotInPlace: (id) => together.newBotInPlace('computer', id),
    async dropMadeWith(origin) {
      together.dropSessions(origin)
      await moves.links.drop(origin)
    },
    letIn: (id, environmentId) => together.ownServers.letIn(id, environmentId),
  })
  /** For whoever works with this computer, My Cloud and the window that shows either. */
  const everywhere = { ...ground, localServer, mainWindow, senders, account, switching }
  const moves = wireMoves({ ...everywhere, accounts: () => accounts, together: () => together, railChanged })
  const inbox = wireInboxWatch({ ...ground, localServer, mainWindow, account, together: () => together, railChanged })
  const rail = wireRail({
    ...ground,
    mainWindow,
    senders,
    switching,
    account,
    accounts: () => accounts,
    ownHome: moves.ownHome,
    openServerSettings: () => app.buying.settings.openWorkspaceSettings(),
    showApp: () => links.reveal(),
    buying: () => app.buying,
    together: () => together.offered(),
    hasMessages: inbox.waiting,
    listsCircle: (id) => together.listsCircle(id),
  })
  const together = wirePlacesTogether({ ...everywhere, ...moves, rail, botLinks: moves.links })
  const accounts = wireAccounts({ ...ground, mainWindow, switching, account, rail, moves })
  const teams = wireTeams({ ...ground, ...window, launching, localServer, account, accounts, switching })
  const app = wireApp({ ...ground, ...thisComputer, ...window, senders, switching, account, rail })
  const files = wireFiles({ ...ground, mainWindow: mainWindow.current, senders, media: app.native.media })

  const wings = { ...ground, ...thisComputer, ...window, senders, switching, account, accounts, together, moves, app }
  const lastWindow = wireQuit(wings)
  void wireLaunch({ ...wings, launching, teams, files }).finally(lastWindow.settleStartup)
}
