import type { Shell } from '../../platform/shell.ts'
import type { Launching } from '../app/launch/begin-launch.ts'
import type { CloudAccountClient } from '../cloud/cloud-account/cloud-account.ts'
import { succeeds } from '../ground/steps.ts'
import type { LaunchTimes } from '../presence/telemetry/launch-times.ts'
import { wireAccount } from './account.ts'
import { wireAccounts } from './accounts.ts'
import { wireAndroidPhone } from './android-phone.ts'
import { wireApp } from './app.ts'
import { wireAwake } from './awake.ts'
import { wireBackups } from './backups.ts'
import { wireComputerControl } from './computer-control.ts'
import { wireFiles } from './files.ts'
import { wireFilesSync } from './files-sync.ts'
import { type Tell, wireGround } from './ground.ts'
import { wireInboxWatch } from './inbox-watch.ts'
import { wireLending } from './lending.ts'
import { wireLentFolders } from './lent-folders.ts'
import { wireMoves } from './moves/moves.ts'
import { wireNotifications } from './notifications.ts'
import { wireObservation } from './observation.ts'
import { wireOrganization } from './organization.ts'
import { wireOtherDesktops } from './other-desktops.ts'
import { wirePhone } from './phone.ts'
import { wirePlacesTogether } from './places-together.ts'
import { wireRail } from './rail.ts'
import { wireRemoteClient } from './remote-client.ts'
import { wireSavedApps } from './saved-apps.ts'
import { wireSenders } from './senders.ts'
import { wireServerStatus } from './server-status.ts'
import { wireSshServers } from './ssh-servers.ts'
import { wireSwitching } from './switching.ts'
import { wireTalk } from './talk.ts'
import { wireTeams } from './teams.ts'
import { wireTelemetry } from './telemetry.ts'
import { wireThisComputer } from './this-computer.ts'
import { wireUpdateAll } from './update-all.ts'
import { wireUpdates } from './updates.ts'
import { wireViewers } from './viewers.ts'
import { wireWindow } from './window.ts'

export type Areas = ReturnType<typeof wireAreas>

/** Makes all areas. Each gets by name what it needs, and a question where that is made only later. Nothing here waits. */
export function wireAreas(given: {
  shell: Shell
  launching: Launching
  times: LaunchTimes
  env: NodeJS.ProcessEnv
  tell: Tell
}) {
  const { launching } = given
  const ground = wireGround({ ...given, tunnel: (id) => sshServers.tunnel(id) })
  const isAlwaysOn = () => awake.isAlwaysOn()
  const thisComputer = wireThisComputer({
    ...ground,
    phone: () => phone,
    organization: () => organization,
    isAlwaysOn,
    mainWindow: () => mainWindow,
    account: () => account.client(),
    viewers: () => viewers,
    computerDriver: () => computerControl.connection(),
  })
  const { localServer } = thisComputer

  const account = wireAccount({
    ...ground,
    localServer,
    mainWindow: () => mainWindow.current(),
    moving: () => moves.underWay(),
    wanted: () => lending.isAtWork() || filesSync.waits(),
  })

  const window = wireWindow({
    ...ground,
    isAlwaysOn,
    launching,
    home: () => switching.home,
    openThisComputer: () => void switching.comeBack(),
    openHome: () => void succeeds(switching.openHome()),
    showAsLeft: () => switching.home.showAsLeft(),
    openFirst: () => switching.openFirst(),
    unreachableCause: account.unreachableCause,
    openCloudLink: () => app.buying.openCloudLink(),
    openOrganizationLink: () => organization.openSettings(),
    joinTeam: (id) => teams.follow(id),
    openBehindSsh: (window, server) => void sshServers.openAtLaunch(window, server),
    openSavedApp: (id) => savedApps.launch(id),
    rail: () => rail,
    wearInTalk: (skin) => talk.wear(skin),
  })
  const { startupScreen, mainWindow, links } = window

  const senders = wireSenders({
    ...ground,
    mainWindow,
    account,
    home: () => switching.home,
    railPage: () => rail.page(),
    computerDriver: () => computerControl.connection(),
  })
  const computerControl = wireComputerControl({
    ...ground,
    localServer,
    senders,
    screenChanged: () => lending.screenChanged(),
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
    signOut,
    openCloudSettings: () => app.buying.settings.openCloudSettings(),
    teamReached: (team) => void teams.reached(team),
    ownHome: () => moves.ownHome,
    turnToAccount: (id) => accounts.turnTo(id),
    waitingAccounts: () => accounts.waiting(),
    accountHandedOver: () => accounts.handedOver(),
    newBotInPlace: (id) => together.newBotInPlace('computer', id),
    endLending: (place) => lending.forget(place),
    async dropMadeWith(origin) {
      together.dropSessions(origin)
      await moves.links.drop(origin)
    },
    letIn: (id, environmentId) => together.ownServers.letIn(id, environmentId),
    tunnelReady: (id, ms) => sshServers.ready(id, ms),
  })

  /** For whoever works with this computer, My Cloud and the window that shows either. */
  const everywhere = { ...ground, localServer, mainWindow, senders, account, switching }

  const sshServers = wireSshServers({
    ...everywhere,
    letIn: (id, environmentId) => together.ownServers.letIn(id, environmentId),
    serverChanged: (id) => serverStatus.recheck(id),
  })
  const serverStatus = wireServerStatus(everywhere)

  const moves = wireMoves({
    ...everywhere,
    accounts: () => accounts,
    together: () => together,
    lending: () => lending,
    phone: () => phone.forMoves,
  })

  const inbox = wireInboxWatch({ ...everywhere, together: () => together })
  const rail = wireRail({
    ...everywhere,
    accounts: () => accounts,
    ownHome: moves.ownHome,
    openServerSettings: () => app.buying.settings.openWorkspaceSettings(),
    showApp: () => links.reveal(),
    buying: () => app.buying,
    together: () => together.offered(),
    hasMessages: inbox.waiting,
    serverStatus: serverStatus.list,
    listsCircle: (id) => together.listsCircle(id),
  })
  const lentCommands = { commands: () => lending.commands(), turnedOn: () => void lending.turnedOn() }
  const together = wirePlacesTogether({
    ...everywhere,
    ...moves,
    rail,
    botLinks: moves.links,
    lending: lentCommands,
    appOpen: () => savedApps.isOpenHere(),
  })

  const accounts = wireAccounts({ ...everywhere, rail, moves, lending: () => lending })
  const openCloudSettings = () => app.buying.settings.openCloudSettings()
  const teams = wireTeams({ ...everywhere, launching, links, accounts, openCloudSettings })

  const viewers = wireViewers({ ...everywhere, isAlwaysOn })
  const otherDesktops = wireOtherDesktops(everywhere)
  wireAndroidPhone(ground)

  const talk = wireTalk({ ...everywhere, reveal: links.reveal, openChat: links.openChat })
  const telemetry = wireTelemetry({ ...everywhere, launching })
  const observation = wireObservation(everywhere)
  const app = wireApp({
    ...everywhere,
    ...thisComputer,
    ...window,
    rail,
    telemetry,
    lending: () => lending,
    talk,
    signInToOrganization: () => void organization.openSettings(),
  })

  const backups = wireBackups({ ...everywhere, organization: () => organization })
  const organization = wireOrganization({
    ...everywhere,
    ...thisComputer,
    settings: () => app.buying.settings,
    leaving: backups.organizationLeft,
  })

  const lending = wireLending({
    ...everywhere,
    ownHome: moves.ownHome,
    native: app.native,
    computerControl,
    commandsChanged: together.commandsChanged,
    lentChanged: () => filesSync.lentChanged(),
    openServerSettings: (id) => app.buying.settings.openWorkspaceSettings(id),
    showApp: links.reveal,
  })
  const filesSync = wireFilesSync({ ...everywhere, lending: wireLentFolders({ ...everywhere, lending }) })

  /** What an update of the app would cut off. */
  const works = { move: moves.busy, lending: lending.isInUse, talk: talk.busy, backup: backups.isBusy }
  const busy = () => Object.entries(works).find(([, isUnderWay]) => isUnderWay())?.[0]
  const updates = wireUpdates({ ...everywhere, busy })
  wireUpdateAll({
    ...everywhere,
    servers: serverStatus.saved,
    serverChanged: serverStatus.recheck,
    app: updates.open,
  })
  const awake = wireAwake({
    ...everywhere,
    native: app.native,
    lending,
    updates: updates.unattended,
    menuChanged: app.menu.refresh,
  })

  const phone = wirePhone({ ...everywhere, credentials: thisComputer.credentials, awake, organization })
  const remoteClient = wireRemoteClient({ ...everywhere, credentials: thisComputer.credentials })

  const notifications = wireNotifications({ ...everywhere, reveal: links.reveal })
  const savedApps = wireSavedApps({
    ...everywhere,
    openChat: links.openChat,
    isStarting: () => startupScreen.current() !== undefined,
    addContextMenu: app.native.addContextMenu,
  })
  const files = wireFiles({ ...ground, mainWindow: mainWindow.current, senders, media: app.native.media })

  return {
    ...everywhere,
    ...thisComputer,
    ...window,
    launching,
    computerControl,
    sshServers,
    serverStatus,
    moves,
    inbox,
    rail,
    together,
    accounts,
    teams,
    viewers,
    otherDesktops,
    talk,
    telemetry,
    observation,
    app,
    backups,
    organization,
    lending,
    filesSync,
    updates,
    awake,
    phone,
    remoteClient,
    notifications,
    savedApps,
    files,
  }
}
