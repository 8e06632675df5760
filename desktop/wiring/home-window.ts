import type { AppWindow } from '../../platform/windows.ts'
import { troubleOf } from '../app/main-window/load-failures.ts'
import type { CloudAccountClient } from '../cloud/cloud-account/cloud-account.ts'
import type { CloudAccountState } from '../cloud/clouds/account-state.ts'
import { surelyAwake } from '../cloud/clouds/power-gate.ts'
import { createDraftsAlong } from '../cloud/home-window/drafts-along.ts'
import { installHomeChannels } from '../cloud/home-window/home-channels.ts'
import type { HomeView } from '../cloud/home-window/home-view.ts'
import { createHomeWindow } from '../cloud/home-window/home-window.ts'
import { createLocalSignInRepair } from '../cloud/home-window/local-sign-in-repair.ts'
import { createMovedBots } from '../cloud/home-window/moved-bots.ts'
import { createNewerPage } from '../cloud/home-window/newer-page.ts'
import { createPageEvents } from '../cloud/home-window/page-events.ts'
import { createPageOperation } from '../cloud/home-window/page-operation.ts'
import { createReadyClock } from '../cloud/home-window/ready-clock.ts'
import { createScreenButtons } from '../cloud/home-window/screen-buttons.ts'
import type { PlaceToOpen } from '../cloud/home-window/window-plan.ts'
import { dayClock, realClock, wait } from '../ground/clock.ts'
import { jsonFile } from '../ground/json-file.ts'
import { activeRemote } from '../ground/saved-places/environments.ts'
import { succeeds } from '../ground/steps.ts'
import { createLastInput } from '../moves/one-home/last-input.ts'
import { isLocalSender } from '../pages/senders/local-origin.ts'
import { isHandSaved } from '../places/environments/hand-saved.ts'
import { dropOthersCookies } from '../places/servers/others-cookies.ts'
import type { HomePlaces } from '../places/start/home-places.ts'
import { createWayBack } from '../places/start/reopen-server.ts'
import type { CloudPlace, createCloudSessions } from '../places/switching/cloud-places.ts'
import { HOME_SCREEN_PATH, isSignInPage, showsThisComputer } from '../places/switching/shown-page.ts'
import type { Account } from './account.ts'
import type { Clouds } from './clouds.ts'
import type { Ground } from './ground.ts'
import type { wireMainWindow } from './main-window.ts'
import type { wireSenders } from './senders.ts'
import type { wireStartupScreen } from './startup-screen.ts'

const COMING = '?bots-coming'
/** The longest that the app stays for its window to say that it closes. */
const CLOSING_MS = 5_000
const DRAWN =
  'document.hidden || new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => done(0))))'

/** The window on the person's home: My Cloud, another Cloud, or this computer. */
export function wireHomeWindow({
  shell,
  isRemoteClient,
  path,
  places,
  server,
  account,
  clouds,
  homePlaces,
  mainWindow,
  startupScreen,
  senders,
  cookieRequests,
  knownServers,
  marker,
  workspaces,
  sessionAt,
  signOut,
  turnToAccount,
  waking,
  openCloudSettings,
  teamReached,
  tunnelReady,
  tell,
  t,
  log,
}: Pick<
  Ground,
  'shell' | 'isRemoteClient' | 'path' | 'places' | 'server' | 'cookieRequests' | 'knownServers' | 'tell' | 't' | 'log'
> & {
  account: Account
  clouds: Clouds
  homePlaces: HomePlaces
  mainWindow: ReturnType<typeof wireMainWindow>
  startupScreen: ReturnType<typeof wireStartupScreen>
  senders: ReturnType<typeof wireSenders>
  /** What this computer's usual folder says of bots that moved away. */
  marker: Parameters<typeof createMovedBots>[0]['marker']
  workspaces: Parameters<typeof createHomeWindow>[0]['workspaces']
  sessionAt: ReturnType<typeof createCloudSessions>
  signOut: (account: CloudAccountClient) => Promise<unknown>
  turnToAccount: (id: string | undefined) => Promise<unknown>
  /** My Cloud is being woken for the place that opens. */
  waking: (on: boolean) => void
  /** On this computer's own page. */
  openCloudSettings: () => unknown
  /** A page of a team's Cloud stands in the window. */
  teamReached: (team: { readonly id: string; readonly origin: string }) => void
  tunnelReady: (id: string, ms: number) => Promise<boolean>
}) {
  const { list, activateCloud, activatePlace } = clouds
  const file = (name: string) => jsonFile(path(name))
  const readMoved = createMovedBots({ journal: file('one-home.json'), toServer: file('own-home.json'), marker })
  const isInCloud = (moved: ReturnType<typeof readMoved>) => moved !== undefined && !('server' in moved)
  const load = (address: string) => mainWindow.navigate(address, { keepingRecovery: true })
  const address = () => mainWindow.current()?.page.url() ?? ''
  /** The window shows the screen that stands in for a place. */
  const standInShown = () => URL.parse(address())?.pathname === HOME_SCREEN_PATH

  /** My Cloud, when it was on screen last and no other place is to open. */
  function lastCloud() {
    const last = activeRemote(places.current())
    return last?.home && !homePlaces.remembered() ? last.origin : undefined
  }

  const drafts = createDraftsAlong({
    file: file('drafts-home.json'),
    profile: () => shell.profiles.get(),
    here: mainWindow.localOrigin,
    clock: realClock,
    log,
  })

  /** Those to the bots here stay out of another computer's page. */
  async function followDrafts(home?: string) {
    if (!isRemoteClient()) await drafts.follow(home)
  }

  function toThisComputer() {
    places.stayHere()
    return load(mainWindow.ownPage())
  }

  /** Settles once a page of the place itself stands: its sign-in page is none. */
  async function toPlace(to: string, place: PlaceToOpen, signal: AbortSignal) {
    const { kind, otherAccount } = home.current()
    if (place.kind === 'cloud' && kind === 'cloud' && !otherAccount) {
      await followDrafts(place.origin)
      signal.throwIfAborted()
    }
    if (place.kind === 'cloud') activateCloud(place.origin)
    else activatePlace(place as CloudPlace)
    const { promise, resolve } = Promise.withResolvers<void>()
    const page = mainWindow.current()?.page
    const off = page?.on('document-ready', async () => {
      const at = page.url()
      if (new URL(at).origin === place.origin && !isSignInPage(at) && !(await troubleOf(page))) resolve()
    })
    signal.addEventListener('abort', () => off?.())
    // To another fragment alone, the engine stays on its document, which looked for a code as it loaded.
    const isHere = withoutFragment(address()) === withoutFragment(to)
    void load(to).then((isThere) => {
      if (isHere && isThere && !signal.aborted) page?.reload()
    })
    return promise.finally(off).then(() => {
      if (place.kind === 'team') teamReached(place as CloudPlace)
    })
  }

  const lastInput = createLastInput({ page: () => mainWindow.current()?.page })
  const home = createHomeWindow({
    account: account.client,
    async moved() {
      // As another computer's window, the app leaves alone whatever became of the bots here.
      const moved = isRemoteClient() ? undefined : readMoved()
      if (isInCloud(moved)) await account.restoring()
      return moved
    },
    readyClock: createReadyClock({ file: file('cloud-ready.json') }),
    places: homePlaces,
    window: {
      there: () => mainWindow.current() !== undefined,
      ensure: mainWindow.ensure,
      address,
      here: () => !activeRemote(places.current()) && showsThisComputer(mainWindow.current()),
      lastInput,
      async toScreen() {
        const { page } = mainWindow.current() ?? {}
        // A load that was given up mustn't come, or fail, once the screen has said why.
        if (page && (page.loading() || !standInShown())) await toThisComputer()
      },
      async toComputer(leaving) {
        if (!isAway()) await followDrafts()
        const { page } = mainWindow.ensure()
        const last = activeRemote(places.current())
        const isEmpty = !page.url() && !page.loading()
        // A Cloud that can't open now has no page to show.
        if (leaving || standInShown() || (isEmpty && last && !isHandSaved(last))) await toThisComputer()
        else if (isEmpty) mainWindow.loadFirst()
      },
      toPlace,
      toServer: createWayBack({
        places,
        mainWindow: {
          async navigate(server, how) {
            await followDrafts(server)
            return mainWindow.navigate(server, how)
          },
        },
        fetch: cookieRequests.fetch,
        isStranger: knownServers.isStranger,
        tunnelReady,
        remember: homePlaces.remember,
      }),
    },
    workspaces,
    hosts: { resolves: shell.profiles.resolves, forget: shell.profiles.get().clearHostCache },
    say: (line) => startupScreen.current()?.status(line),
    publish(view: HomeView) {
      waking(view.screen === 'waking')
      const page = mainWindow.current()?.page
      if (page && isLocalSender({ page })) page.send('home:state-changed', view)
    },
    homeChanged: tell.homeChanged,
    fetch: cookieRequests.fetch,
    sessionAt,
    dropOthersCookies: (origin) => dropOthersCookies(shell.profiles.get().cookies, origin),
    gate: account.gate,
    clock: dayClock,
    t,
    log,
  })
  const newer = createNewerPage({
    isShown: (origin) => home.shown()?.origin === origin,
    isAwake(origin) {
      const client = account.client()
      const isHeld = home.shown()?.kind === 'cloud' && account.gate.asleep()
      const said = { verifiedAt: client?.state().verifiedAt, now: dayClock.now() }
      return !isHeld && surelyAwake(client?.powerOf(origin), said)
    },
    page: {
      reload: () => mainWindow.current()?.page.reload(),
      onInput: (run) => mainWindow.current()?.page.on('input', run) ?? (() => {}),
    },
    fetch: cookieRequests.fetch,
    clock: dayClock,
  })
  const events = createPageEvents({ home, newer, address, clock: dayClock })

  /** Whether a copy is all that this computer has left of its bots. */
  function isAway() {
    const { kind, clean, server } = home.current()
    return kind !== 'computer' || clean === true || server !== undefined
  }
  function movedAccount() {
    const moved = readMoved()
    return moved && 'account' in moved ? moved.account : undefined
  }
  installHomeChannels({
    hub: shell.hub,
    pages: senders,
    home,
    newer,
    buttons: createScreenButtons({
      account: account.client,
      home,
      signOut,
      turnToOwner: shell.life.facts.packaged ? () => turnToAccount(movedAccount()) : undefined,
      drop: (cloud) => homePlaces.drop(cloud, account.myCloud()),
    }),
    operation: createPageOperation({ account: account.client, home, clock: dayClock }),
    repairLocal: createLocalSignInRepair({
      ready: () => shell.life.facts.packaged && server.ready && !isRemoteClient(),
      origin: mainWindow.localOrigin,
      cookies: () => shell.profiles.get().cookies,
      window: mainWindow.current,
      log,
    }),
  })
  shell.power.on('resume', () => void home.awoke())

  return {
    ...home,
    close() {
      home.close()
      newer.stop()
    },
    /** Listens for answers only while a Cloud is on screen: each of the page's requests costs messages. */
    watch({ page }: AppWindow) {
      lastInput()
      let unhear = () => {}
      page.on('navigated', ({ url }) => {
        unhear()
        unhear = () => {}
        if (events.tell({ what: 'navigated', url }))
          unhear = shell.profiles.get().onAnswered('/api/', (answer) => {
            if (answer.page === page) events.tell({ what: 'answered', ...answer })
          })
      })
      page.on('destroyed', () => unhear())
    },
    /** Whether a page that didn't load is this one's to explain. */
    takesFailure: (failure: { url: string; code: number }) =>
      home.serverFailed(failure.url, failure.code) || events.tell({ what: 'failed', ...failure }),
    isMyCloud: (origin: string) => origin === account.myCloud(),
    away: isAway,
    /** The window has somewhere to go that is the person's own, or that they chose. */
    hasOwnPlace: () => home.cloudOrigin() !== undefined || homePlaces.remembered() !== undefined,
    /** Whose Cloud this computer's bots moved to. */
    movedAccount,
    openCloudSettings,
    /** The saved sign-in is read first where the place to open depends on it. */
    async first() {
      const last = homePlaces.remembered()
      if (isInCloud(readMoved()) || lastCloud() || (last && ('team' in last || 'cloud' in last))) {
        void account.start()
        await account.restoring()
      }
      return home.refresh()
    },
    /** For a new window: the bots' home, or My Cloud if the person was there last. */
    showAsLeft() {
      const last = home.current().kind === 'computer' && !isAway() && lastCloud()
      return last ? home.showLast(last) : home.show()
    },
    /**
     * Off a page that goes, such as that of a Cloud that an account takes along, to the screen on which the next place opens.
     * `comingHome`: it says that the bots are on their way to this computer.
     */
    async leave({ comingHome = false } = {}) {
      home.cancel()
      places.stayHere()
      const why = comingHome ? COMING : ''
      if (!standInShown()) await mainWindow.navigate(mainWindow.localOrigin() + HOME_SCREEN_PATH + why)
    },
    saysComing: () => standInShown() && URL.parse(address())?.search === COMING,
    /**
     * The app closes, and opens again with the bots that came home. Settles once the window says so: whatever it was just
     * opening would leave it blank until then.
     */
    async closing() {
      home.cancel()
      const said = mainWindow
        .navigate(`${mainWindow.localOrigin()}${HOME_SCREEN_PATH}?bots-home`)
        .then((isThere) => isThere && mainWindow.current()?.page.run(DRAWN))
      await Promise.race([succeeds(said), wait(realClock, CLOSING_MS)])
    },
    /** A click that led nowhere leaves the screen waiting for its place, or a page for its sign-in. */
    clicksOver: () => void ((standInShown() || home.isRefused()) && home.resume()),
    /** Follows each new state of the account. */
    async follow(state: CloudAccountState) {
      const before = activeRemote(places.current())?.origin
      await list(state)
      const now = activeRemote(places.current())?.origin
      // A page whose place moved away from under it may do nothing any more.
      const isLost = before !== now && !home.shown() && mainWindow.current()
      if (isLost && isAway()) return home.resume()
      if (isLost) void load(now ?? mainWindow.ownPage())
      await home.look()
    },
  }
}

const withoutFragment = (address: string) => address.replace(/#.*/s, '')
