import type { Shell } from '../platform/shell.ts'
import type { Launching } from './app/launch/begin-launch.ts'
import type { CloudAccountClient } from './cloud/cloud-account/cloud-account.ts'
import { wireAccount } from './wiring/account.ts'
import { wireAccounts } from './wiring/accounts.ts'
import { wireApp } from './wiring/app.ts'
import { wireBotLinks } from './wiring/bot-links.ts'
import { wireFiles } from './wiring/files.ts'
import { wireGround } from './wiring/ground.ts'
import { wireInboxWatch } from './wiring/inbox-watch.ts'
import { wireLaunch } from './wiring/launch.ts'
import { wireOneHome } from './wiring/one-home.ts'
import { wireOwnHome } from './wiring/own-home.ts'
import { wirePlaceMoves } from './wiring/place-moves.ts'
import { wirePlaces } from './wiring/places.ts'
import { wirePlacesTogether } from './wiring/places-together.ts'
import { wireQuit } from './wiring/quit.ts'
import { wireRail } from './wiring/rail.ts'
import { wireSenders } from './wiring/senders.ts'
import { wireTeamMoves } from './wiring/team-moves.ts'
import { wireTeams } from './wiring/teams.ts'
import { wireThisComputer } from './wiring/this-computer.ts'
import { wireTwoPlaces } from './wiring/two-places.ts'
import { wireWindow } from './wiring/window.ts'

/** This computer's server has 9.5 s of its own, and My Cloud hears of its end afterwards. */
const SERVER_AND_CLOUD_MS = 14_000

/** One launch that has its place. Nothing here waits: what must wait is a step of the launch in `wiring/launch.ts`. */
export function startApp(shell: Shell, launching: Launching, env: NodeJS.ProcessEnv = process.env) {
  const ground = wireGround({
    shell,
    launching,
    env,
    placesChanged: [
      { name: 'menu', run: () => app.menu.refresh() },
      { name: 'window title', run: () => mainWindow.renewTitle() },
      { name: 'rail', run: () => rail.changed() },
      { name: 'bots between places', run: () => placeMoves.look() },
    ],
  })
  const railChanged = () => rail.changed()
  /** The one list of bots may now be another account's, Cloud's or workspace's. */
  const listLooksAgain = { name: 'bots of all places', run: () => together.scopeChanged() }

  const moveLooksAgain = { name: 'move to My Cloud', run: () => oneHome.look() }
  const ownHomeLooksAgain = { name: 'own home', run: () => ownHome.look() }

  const thisComputer = wireThisComputer({
    ...ground,
    mainWindow: () => mainWindow,
    account: () => account.client(),
    whenReady: [
      { name: 'rail', run: railChanged },
      listLooksAgain,
      { name: 'links between bots', run: () => botLinks.serverChanged() },
      { name: 'bots between places', run: () => placeMoves.look() },
      ownHomeLooksAgain,
    ],
  })
  const { credentials, localServer } = thisComputer
  const account = wireAccount({
    ...ground,
    localServer,
    mainWindow: () => mainWindow.current(),
    followClouds: (state) => placeSwitch.home.follow(state),
    moving: () => oneHome.underWay(),
    followers: [
      { name: 'bought Cloud', run: (state) => rail.announceAddedCloud(state) },
      { name: 'accounts', run: () => accounts.changed() },
      { name: 'menu', run: () => app.menu.cloudChanged() },
      { name: 'ready Cloud', run: (state) => app.buying.tellReady(state) },
      listLooksAgain,
      { name: 'bots into teams', run: () => teamMoves.look() },
      { name: 'bots between places', run: () => placeMoves.look() },
      { name: 'teams', run: (state) => teams.changed(state) },
      { name: 'links between bots', run: () => botLinks.lookAnew() },
      moveLooksAgain,
    ],
  })
  const window = wireWindow({
    ...ground,
    launching,
    home: () => placeSwitch.home,
    openThisComputer: () => void placeSwitch.comeBack(),
    pageStopped() {
      app.menu.pageChanged()
      together.arrived()
      together.background.settled()
      ownHome.arrived()
    },
    unreachableCause: account.unreachableCause,
    openCloudLink: () => app.buying.openCloudLink(),
    joinTeam: (id) => teams.follow(id),
    watch(window) {
      account.watch(window)
      app.native.watch(window)
      placeSwitch.watch(window)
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
    home: () => placeSwitch.home,
    railPage: () => rail.page(),
  })
  const signOut = (client: CloudAccountClient) => accounts.signOut(client)
  account.serve(senders.localWorkspaceOnly, { signOut })
  const placeSwitch = wirePlaces({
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
    afterSwap: [
      listLooksAgain,
      { name: 'behind My Cloud', run: () => together.background.changed() },
      moveLooksAgain,
      ownHomeLooksAgain,
    ],
    ownHome: () => ownHome,
    waitingAccounts: () => accounts.waiting(),
    newBotInPlace: (id) => together.newBotInPlace('computer', id),
  })
  const ownHome = wireOwnHome({
    ...ground,
    localServer,
    mainWindow,
    placeSwitch,
    changed: [
      { name: 'rail', run: railChanged },
      { name: 'line of the move', run: () => oneHome.tell() },
    ],
    isSharing: () => oneHome.isSharing(),
    chosen: [moveLooksAgain, { name: 'bots between places', run: () => placeMoves.look() }],
  })
  const inbox = wireInboxWatch({ ...ground, localServer, mainWindow, account, together: () => together, railChanged })
  const rail = wireRail({
    ...ground,
    mainWindow,
    senders,
    placeSwitch,
    account,
    accounts: () => accounts,
    ownHome,
    openServerSettings: () => app.buying.settings.openWorkspaceSettings(),
    showApp: () => links.reveal(),
    buying: () => app.buying,
    together: () => together.offered(),
    hasMessages: inbox.waiting,
    listsCircle: (id) => together.listsCircle(id),
  })
  /** For whoever works with this computer, My Cloud and the window that shows either. */
  const everywhere = { ...ground, localServer, mainWindow, senders, account, placeSwitch }
  const botLinks = wireBotLinks({ ...ground, localServer, account, together: () => together })
  const together = wirePlacesTogether({ ...everywhere, rail, botLinks, ownHome })
  const teamMoves = wireTeamMoves({
    ...ground,
    mainWindow,
    senders,
    account,
    openTeam: placeSwitch.openTeam,
    changed: () => oneHome.tell(),
  })
  const accounts = wireAccounts({
    ...ground,
    mainWindow,
    placeSwitch,
    account,
    rail,
    holding: () => oneHome.holding(),
    leaving: () => oneHome.leaving(),
  })
  const oneHome = wireOneHome({
    ...everywhere,
    accounts,
    ownHome,
    teamMove: teamMoves.line,
    botsMoving: () => teamMoves.underWay() || placeMoves.underWay(),
    cancelSingle: () => placeMoves.cancelAll(),
  })
  const backFromCloud = async (bot: string) => (await oneHome.open()).chosen.forget(bot)
  const placeMoves = wirePlaceMoves({ ...everywhere, together, backFromCloud })
  const teams = wireTeams({ ...ground, ...window, launching, localServer, account, accounts, placeSwitch })
  const twoPlaces = wireTwoPlaces({ ...everywhere, ownHome })
  const app = wireApp({ ...ground, ...thisComputer, ...window, senders, placeSwitch, account, rail })
  const files = wireFiles({ ...ground, mainWindow: mainWindow.current, senders, media: app.native.media })

  const releaseFolder = () => ground.lease.release('data-directory lease release failed')
  const lastWindow = wireQuit({
    ...ground,
    life: shell.life,
    plan: {
      before: [{ name: 'needs-you pill', run: app.native.needsYou.close }],
      closers: [
        { name: 'home window', run: placeSwitch.home.close },
        { name: 'other accounts', run: accounts.close },
        { name: 'move to My Cloud', run: oneHome.close },
        { name: 'own home', run: ownHome.close },
        { name: 'bots in two places', run: twoPlaces.close },
        { name: 'workspace behind My Cloud', run: together.background.close },
        { name: 'links between bots', run: botLinks.close },
        { name: 'startup screen', run: () => startupScreen.current()?.dispose() },
      ],
      stops: [
        { name: 'bots of all places', run: together.close, limitMs: 2_500 },
        teamMoves.stop,
        oneHome.stop,
        placeMoves.stop,
        credentials.stop,
        { name: 'local server', run: () => oneHome.endServer(localServer.stop), limitMs: SERVER_AND_CLOUD_MS },
        ...account.stops,
        accounts.stop,
      ],
      lastStage: [
        { name: 'data folder', run: releaseFolder },
        { name: 'tray', run: () => app.native.tray()?.destroy() },
      ],
    },
  })
  // An end that skips the last stage still gives the folder back.
  process.once('exit', releaseFolder)

  void wireLaunch({
    ...ground,
    ...thisComputer,
    ...window,
    launching,
    senders,
    placeSwitch,
    account,
    accounts,
    together,
    teams,
    botLinks,
    app,
    files,
  }).finally(lastWindow.settleStartup)
}
