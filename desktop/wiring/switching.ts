import * as v from 'valibot'
import type { MenuItem } from '../../platform/desk.ts'
import type { AppWindow } from '../../platform/windows.ts'
import { createMenuAction } from '../app/menus/menu-action.ts'
import type { CloudAccountClient } from '../cloud/cloud-account/cloud-account.ts'
import { realClock, wait } from '../ground/clock.ts'
import { jsonFile } from '../ground/json-file.ts'
import type { RemoteEntry } from '../ground/saved-places/environments.ts'
import { DESCRIPTOR } from '../ground/server-identity.ts'
import { reasonOf } from '../ground/steps.ts'
import { createTurns } from '../ground/turns.ts'
import type { OwnHome } from '../moves/own-home/own-home.ts'
import { serverAt } from '../places/environments/edits.ts'
import type { WaysToPlaces } from '../places/rail/rail-channels.ts'
import { createHomeAlone, installPageLines } from '../places/rows/page-lines.ts'
import { holdPageOnTheMove } from '../places/servers/page-on-the-move.ts'
import { createHomePlaces } from '../places/start/home-places.ts'
import { createCloudSessions } from '../places/switching/cloud-places.ts'
import { createFolderSwitch } from '../places/switching/folder-switch.ts'
import type { MadeHere } from '../places/switching/new-bot-there.ts'
import { createPlaceSwitch, pageSettled, type Stale } from '../places/switching/place-switch.ts'
import { createServerCheck } from '../places/switching/server-check.ts'
import { createSwitching, type PlaceBefore } from '../places/switching/switching.ts'
import { installSwitchingChannels } from '../places/switching/switching-channels.ts'
import { offerWayOut } from '../places/switching/way-out.ts'
import type { Account } from './account.ts'
import { wireClouds } from './clouds.ts'
import type { Ground } from './ground.ts'
import { wireHomeWindow } from './home-window.ts'
import type { wireLocalServer } from './local-server.ts'
import type { wireMainWindow } from './main-window.ts'
import { wireNewBotThere } from './new-bot-there.ts'
import { wireSaving } from './saving.ts'
import type { wireSenders } from './senders.ts'
import { wireStart } from './start.ts'
import type { wireStartupScreen } from './startup-screen.ts'
import { wireWorkspaces } from './workspaces.ts'

const OWN_SERVER_MS = 3_000
/** A click on a workspace can wait for hours, until a bot has done its work. */
const ON_THE_WAY_MS = 60_000
const ownServer = v.object({ environmentId: v.optional(v.string()) })

interface Needs extends Ground {
  readonly localServer: ReturnType<typeof wireLocalServer>
  readonly mainWindow: ReturnType<typeof wireMainWindow>
  readonly senders: ReturnType<typeof wireSenders>
  readonly account: Account
  readonly openCloudSettings: () => unknown
  /** A page of a team's Cloud stands in the window. */
  readonly teamReached: (team: { readonly id: string; readonly origin: string }) => void
  readonly ownHome: () => Pick<OwnHome, 'look' | 'home' | 'origin'>
  /** Those that are signed in here beside the one in use. */
  readonly waitingAccounts: () => readonly { readonly id: string }[]
  /** Settles once no account makes way for another. Answers whether one did. */
  readonly accountHandedOver: () => Promise<boolean>
  /** Whether this computer's page can make a bot on a saved server by itself. */
  readonly newBotInPlace: (id: string) => Promise<MadeHere | null>
  /** Takes back all that this computer lent to a place. */
  readonly endLending: (place: RemoteEntry) => Promise<unknown>
  /** Forgets with what this computer talks to bots at an address, and tells nobody there. */
  readonly dropMadeWith: (origin: string) => Promise<void>
  /** The person said yes to the server that answers at a saved place now. */
  readonly letIn: (id: string, environmentId: string) => void
  /** Takes the account in use off this computer. */
  readonly signOut: (account: CloudAccountClient) => Promise<unknown>
  /** Puts another account in use, beside this one. */
  readonly turnToAccount: (id: string | undefined) => Promise<unknown>
  readonly startupScreen: ReturnType<typeof wireStartupScreen>
  /** Whether the way to a server behind SSH is open, or opens in time. */
  readonly tunnelReady: (id: string, ms: number) => Promise<boolean>
}

/** Going from place to place. */
export function wireSwitching(needs: Needs) {
  const { shell, launch, places, cookieRequests, defaultDir, localServer, mainWindow, senders, account, t, log } = needs
  const { hub, desk, profiles, power, life } = shell
  const { packaged } = life.facts
  const { ownPage, localOrigin } = mainWindow
  const { server, supervisor, launcher, request } = localServer
  const window = mainWindow.current
  const homePlaces = createHomePlaces({ file: jsonFile(needs.path('home-place.json')), places, log })
  /** Ends with the click that began it. */
  let clicked = new AbortController()
  const clicks = createPlaceSwitch<PlaceBefore>({
    changed() {
      if (!clicks.target()) {
        workspaces.last.keep()
        home.clicksOver()
      }
      needs.tell.circlesChanged()
      mainWindow.placeClicked(clicks.target()?.id)
    },
    stop() {
      clicked.abort()
      clicked = new AbortController()
      home.stopOpening()
    },
    kept: () => ({ id: places.current().activeId, opens: homePlaces.remembered() }),
    pageSettled: () => pageSettled(window()),
    log,
  })
  const folders = createFolderSwitch({
    ...needs,
    hasOwnServer: () => packaged && !needs.isRemoteClient(),
    isQuitting: () => launch.quitting,
    serverPort: () => server.port,
    supervisor,
    launcher,
    turn: clicks.turn,
    localPage: ownPage,
  })
  const workspaces = wireWorkspaces({
    ...needs,
    homePlaces,
    folders,
    clicks,
    busy: localServer.busy,
    homeWindow: () => home,
  })
  const sessionAt = createCloudSessions(cookieRequests.fetch)
  const clouds = wireClouds({ ...needs, homePlaces })
  const home = wireHomeWindow({
    ...needs,
    server,
    clouds,
    homePlaces,
    marker: workspaces.clean.marker,
    workspaces: workspaces.behindWindow,
    sessionAt,
    waking: clicks.waking,
  })
  const { goTo, openPlace, toThisComputer, goHome, opensAgain, comeBack, followBots } = createSwitching({
    places,
    defaultDir,
    folders,
    clicks,
    mainWindow,
    localPage: ownPage,
    home,
    workspaces: workspaces.own,
    servers: {
      tunnelReady: needs.tunnelReady,
      opens: createServerCheck({
        fetch: profiles.get().fetch,
        online: power.online,
        desk: { ask: (question) => desk.ask(question, undefined, clicked.signal) },
        forget: (id) => saving.forget(id, { confirmed: true }),
        isTaken: profiles.isTaken,
        isStranger: needs.knownServers.isStranger,
        tunnelReady: needs.tunnelReady,
        connectAnew: (...server) => saving.connectAnew(...server),
        t,
      }),
    },
    signedIn: async (origin) => (await sessionAt(origin)) !== undefined,
    remember: homePlaces.remember,
    log,
  })
  installSwitchingChannels({ hub, guard: senders.localWorkspaceOnly, places, localOrigin, packaged, goTo })

  async function ownEnvironmentId() {
    const answer = await request(DESCRIPTOR, { signal: AbortSignal.timeout(OWN_SERVER_MS) })
    return v.parse(ownServer, await answer.json()).environmentId
  }
  const saving = wireSaving({
    ...needs,
    clicks,
    folders,
    ownEnvironmentId,
    lookAtHome: () => needs.ownHome().look(),
    toThisComputer: goHome,
    serverOpened: (entry) => homePlaces.remember(opensAgain(entry)),
  })

  const run = createMenuAction(needs)
  /** The work of a click on the rail. A failure is told, unless the person has chosen another place since. */
  const way = (open: (id: string, stale: Stale) => Promise<unknown>) => (id: string, stale: Stale) =>
    run(() =>
      open(id, stale).catch((error) => {
        if (!stale()) throw error
      }),
    )
  const ways: WaysToPlaces = {
    place: way(openPlace),
    workspace: way(async (id, stale) => {
      // Before that, nobody knows where the bots' home is.
      if (await needs.accountHandedOver()) await home.refresh()
      if (!(await workspaces.openNow(id, stale))) throw new Error(t('native.places.profileFailed'))
    }),
    home: way(() => home.show()),
    cloud: way(async (id) => {
      workspaces.own.cancel()
      const listed = account
        .client()
        ?.state()
        .clouds?.find((cloud) => cloud.id === id)
      await home.show({ cloud: id, name: listed?.name ?? '' })
    }),
  }

  const toMyCloud = way(() => home.openCloud())
  const savedCloudId = () => serverAt(places.current(), account.myCloud())?.id
  const connectCloud = (open?: 'phone') =>
    clicks.ask(savedCloudId() ?? 'cloud', () => {
      workspaces.own.cancel()
      return home.openCloud(open)
    })
  const signIns = createTurns()
  /**
   * Signs the window in at a Cloud for work that goes on behind it. Each sign-in takes a code, and there are few: the window
   * may be on its way there, which signs it in as well, and whoever asks next finds what the one before has done.
   */
  const reconnectCloud = (origin: string): Promise<boolean> =>
    signIns.inTurn(async () => {
      await Promise.race([clicks.idle().then(home.arrived), wait(realClock, ON_THE_WAY_MS)])
      return (await sessionAt(origin)) !== undefined || account.reconnectCloud(origin)
    })
  const there = wireNewBotThere({ ...needs, goTo, turn: clicks.turn })
  const start = wireStart({
    ...needs,
    homePlaces,
    home,
    workspaces,
    clicks,
    openPlace: (id) => clicks.ask(id, (stale) => ways.place(id, stale)),
    ownEnvironmentId,
  })

  const homeAlone = createHomeAlone({ places, cloudHome: home.cloudOrigin, workspaces: workspaces.listed.offered })
  installPageLines({
    hub,
    workspaceOnly: senders.workspaceOnly,
    places,
    homeAlone,
    isHomePage: senders.homePage,
    ownWorkspace() {
      const id = workspaces.own.profile()
      if (id) return { kind: 'profile', id, name: workspaces.name(id) ?? undefined }
      return workspaces.clean.stranded() ? { kind: 'clean' } : undefined
    },
    movedBotsWait: () => needs.waitingAccounts().some(({ id }) => id === home.movedAccount()),
    homeLine: homePlaces.line,
  })

  /** Needs neither the page on screen nor a disk that can be written. */
  function leave() {
    places.stayHere()
    toThisComputer().catch((error) => log(`way back to this computer: ${reasonOf(error)}`))
  }

  /** For menus that no page can take from the person: the way to their bots, while the window is neither here nor there. */
  function wayHome(): MenuItem[] {
    const shown = mainWindow.place.remote()?.origin
    const cloud = home.cloudOrigin()
    if (!shown || shown === (cloud ?? needs.ownHome().origin())) return []
    if (cloud) return [{ label: t('native.menu.backToMyCloud'), click: () => void run(connectCloud) }]
    return [{ label: t('native.dialog.hanging.leave'), click: leave }]
  }

  return {
    ...saving,
    ownEnvironmentId,
    wayHome,
    openFirst: start.openFirst,
    lookAhead: start.look,
    stop: start.stop,
    bootFolder: start.bootFolder,
    home,
    watch(window: AppWindow) {
      there.watch(window)
      home.watch(window)
      start.watch(window)
      holdPageOnTheMove(window.page, { power: shell.power, servers: needs.knownServers })
      offerWayOut(window, { places, desk, leave, t })
    },
    goTo,
    openPlace,
    ways,
    there,
    /** As a click on its circle does. It may not be saved yet. */
    openMyCloud() {
      const id = savedCloudId()
      return clicks.ask(id ?? 'cloud', (stale) => (id ? ways.place(id, stale) : toMyCloud('', stale)))
    },
    /** The same for whoever tells the person by themselves why it doesn't open. */
    connectCloud,
    reconnectCloud,
    /** To the page of the person's home, unless the window has nothing else to show. */
    async openHome() {
      if (home.cloudOrigin()) return connectCloud()
      if (mainWindow.place.remote() || home.standsIn()) return goHome()
    },
    /** The same for a team, as the account lists it. */
    openTeam({ id, name }: { readonly id: string; readonly name: string }) {
      const saved = places.current().environments.find((entry) => 'team' in entry && entry.team?.id === id)
      const show = way(async () => {
        workspaces.own.cancel()
        await home.show({ team: id, name })
      })
      return clicks.ask(saved?.id ?? id, (stale) => show(id, stale))
    },
    /** The next launch opens no place of an account that leaves. */
    accountLeaving() {
      homePlaces.remember(undefined)
      home.accountLeaving()
    },
    toThisComputer,
    /** The next launch opens this computer, while the window stays where it is. */
    hereNext() {
      homePlaces.remember(undefined)
      places.stayHere()
    },
    comeBack,
    followBots,
    workspaces: workspaces.listed,
    profiles: workspaces.profiles,
    clean: workspaces.clean,
    homeAlone,
    clicks,
  }
}
