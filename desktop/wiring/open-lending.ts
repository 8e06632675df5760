import type { Note } from '../../platform/desk.ts'
import { createColorDots } from '../app/menus/color-dot.ts'
import { isRemote, type RemoteEntry } from '../ground/saved-places/environments.ts'
import { reasonOf, runSteps, type Step } from '../ground/steps.ts'
import { startFiles } from '../launchers/installer/installed-apps.ts'
import { createAskBox } from '../lending/asks/ask-box.ts'
import { createLentFolders } from '../lending/away/lent-folders.ts'
import { createLentScreen } from '../lending/computer-control/lent/lent-screen.ts'
import { createScreenLease } from '../lending/computer-control/lent/screen-lease.ts'
import type { createScreenControl } from '../lending/computer-control/screen/screen-control.ts'
import { deviceWord, screenFixLabel, screenLine } from '../lending/computer-control/screen/screen-words.ts'
import { createComputerSharing } from '../lending/computer-sharing.ts'
import { createLentBrowsing } from '../lending/device-link/lent-browsing.ts'
import { createFolderLook, createFolders } from '../lending/grants/folders.ts'
import { createLendingTarget } from '../lending/grants/lending-target.ts'
import type { LendingSummary } from '../lending/grants/summary.ts'
import { createJobProcess } from '../lending/jobs/job-process.ts'
import { ownEnvironmentIds } from '../lending/jobs/mcp/own-environments.ts'
import { createSharedJobs, protectedPaths } from '../lending/jobs/shared-jobs.ts'
import { createServerLending } from '../lending/own-servers/server-lending.ts'
import type { Wish } from '../lending/own-servers/wish.ts'
import { createActivityLog } from '../lending/shown/activity-log.ts'
import { createActivityWindow } from '../lending/shown/activity-window.ts'
import { createLendingBoxes } from '../lending/shown/boxes.ts'
import { createFirstSight } from '../lending/shown/first-sight.ts'
import { createLendingIndicator } from '../lending/shown/indicator.ts'
import { jobActivity, visitActivity } from '../lending/shown/job-activity.ts'
import type { OwnHome } from '../moves/own-home/own-home.ts'
import { DESKTOP_PORTS } from '../this-computer/server-child/local-server.ts'
import { ownListeners } from '../this-computer/server-child/own-listeners.ts'
import type { Everywhere } from './everywhere.ts'
import type { wireNative } from './native.ts'
import { openDeviceLink } from './open-device-link.ts'

const SHOWN_ACTIVITY = 200

export interface OpenLendingNeeds extends Everywhere {
  readonly ownHome: Pick<OwnHome, 'home'>
  readonly native: ReturnType<typeof wireNative>
  /** Whether the person's Clouds may run commands here now. */
  readonly commandsChanged: (on: boolean) => void
  /** What My Cloud may use here can be something else now. */
  readonly lentChanged: () => void
  /** Brings the app forward. */
  readonly showApp: () => unknown
  /** Settings, at what one server may use. */
  readonly openServerSettings: (id: string) => Promise<unknown>
  /** The server on screen. */
  readonly shown: () => RemoteEntry | undefined
  /** Whether the person saved a server by hand, and no Cloud's rule lends to it. */
  readonly isHandLent: (place: RemoteEntry) => boolean
  readonly othersAllowed: () => Promise<boolean>
  readonly wish: Wish
  readonly screen: ReturnType<typeof createScreenControl>
  /** Of the grants. */
  readonly file: string
  /** Settles with the launch's first window. */
  readonly windowMade: Promise<unknown>
}

/** Makes all of lending: who may use this computer, what runs here for them, and what the person sees of it. */
export async function openLending({
  shell,
  env,
  path,
  file,
  launch,
  places,
  account,
  ownHome,
  ownFolders,
  defaultDir,
  lease,
  cookieRequests,
  openSocket,
  localServer,
  mainWindow,
  switching,
  native,
  commandsChanged,
  lentChanged,
  openServerSettings,
  shown,
  isHandLent,
  othersAllowed,
  wish,
  screen,
  windowMade,
  showApp,
  icon,
  words,
  t,
  log,
}: OpenLendingNeeds) {
  const { life, secrets, desk, windows, pictures, power, startChild, isAnothers } = shell
  const home = life.folder('home')
  const saved = () => places.current().environments.filter(isRemote)
  const target = createLendingTarget({
    client: account.client,
    places: saved,
    ownHome: ownHome.home,
    isStranded: switching.clean.stranded,
  })

  const jobs = createJobProcess({ startChild, log })
  const lookAtFolder = createFolderLook({ jobs, home })
  const protectedNow = () => protectedPaths(life, [...ownFolders(), ...startFiles(path('app-install'), env, log)])

  const ownPorts = () => [...DESKTOP_PORTS, localServer.server.port, ...ownListeners()]
  const { link, browsers } = await openDeviceLink({ shell, openSocket, env, path, log }, ownPorts)
  const screenStatus = async () => screen.now()
  const takeScreen = createScreenLease({
    fetch: (path, init) => localServer.request(String(path), init),
    url: () => '/api/desktop/shared-computer-control',
  })

  const activity = createActivityLog({ path: path('lending-activity.jsonl') })
  const activityWindow = createActivityWindow({ windows, icon, entries: () => activity.list(SHOWN_ACTIVITY), words })
  const boxes = createLendingBoxes({ desk, window: mainWindow.current, lookAtFolder, t })
  const firstSight = createFirstSight({
    desk,
    isTraySeen: native.isTraySeen,
    isHidden: () => launch.hiddenStart,
    windowMade,
    showApp,
  })
  /** One that nobody keeps hears no click. */
  const notes: Note[] = []
  const indicator = createLendingIndicator({
    show: native.lending,
    tell: firstSight.tell,
    async note(text) {
      const note = await desk.note(text)
      note?.on('click', showApp)
      if (note) notes.push(note)
    },
    dot: createColorDots(pictures),
    pause: () => sharing.pause(),
    resume: () => logged('resume', sharing.resume()),
    lendTerminal: (on) => logged('terminal', lendTerminal(on)),
    seeActivity: activityWindow.show,
    screen: {
      line: (status) => screenLine(status ?? undefined, deviceWord(), t),
      fix: (status) => screenFixLabel(status ?? undefined, t),
      start: () => void screen.start(),
    },
    t,
  })

  /** Who follows what is lent, in this order. */
  const followers: readonly Step<[LendingSummary]>[] = [
    { name: 'lending indicator', run: indicator.update },
    // Each look at the login item is one at a disk.
    { name: 'login item', run: onChange(({ lending }) => lending.length > 0, native.loginItem.follow) },
    { name: 'link commands', run: localServer.facts.linkCommands.observe },
    { name: 'bots of all places', run: ({ terminal }) => commandsChanged(terminal) },
    { name: 'copies of lent folders', run: lentChanged },
  ]

  const sharing = createComputerSharing({
    path: file,
    secrets,
    fetch: cookieRequests.fetch,
    home,
    places: saved,
    ...target,
    gate: account.gate,
    powerOf: (origin) => account.client()?.powerOf(origin),
    reconnect: switching.reconnectCloud,
    othersAllowed,
    execute: createSharedJobs({ jobs, home, protectedPaths: protectedNow, ownPorts, isAnothers, screen, t }),
    commandsOver: jobs.endCommands,
    lookAtFolder,
    protectedPaths: protectedNow,
    screen: {
      ...createLentScreen({ isLocked: power.screenLocked, idleSeconds: power.idle, lease: takeScreen }),
      status: screenStatus,
      start: screen.start,
    },
    askPerson: createAskBox({ desk, window: mainWindow.current, idle: power.idle, t }),
    allowTerminal: () => lendTerminal(true),
    link: { ...link, record: (visit) => activity.record(visitActivity(visit)) },
    botBrowsers: browsers,
    localEnvironments: () => ownEnvironmentIds([defaultDir, lease.dir()]),
    record: (done) => activity.record(jobActivity(done)),
    onChange: (summary) => runSteps(followers, log, summary),
    t,
    log,
  })
  const folders = createFolders(lookAtFolder)
  let hasBegun = false

  /** Asks the person before it turns on. */
  const lendTerminal = (on: boolean) => boxes.lendTerminal(on, () => sharing.lendTerminal(on))
  const servers = createServerLending({
    sharing,
    boxes,
    folders,
    activity,
    desk,
    window: mainWindow.current,
    places: saved,
    isCandidate: isHandLent,
    othersAllowed,
    shown,
    openSettings: openServerSettings,
    wish,
    screen: { status: screenStatus, allow: screen.start },
    t,
    log,
  })
  const logged = (what: string, work: Promise<unknown>) =>
    void work.catch((error) => log(`lending ${what}: ${reasonOf(error)}`))

  return {
    sharing,
    target,
    jobs,
    lentFolders: createLentFolders({ sharing, folders }),
    servers,
    browsing: createLentBrowsing({
      sharing,
      boxes,
      lendTerminal,
      // It is lent to on as before also while the hosted service doesn't say whose it is. A server where the person's
      // bots live may use as much.
      myCloud: () => {
        const home = ownHome.home()?.origin
        return target.myCloud() ?? saved().find((place) => place.home || place.origin === home)
      },
      hasBrowsers: browsers !== undefined,
    }),
    indicator,
    lendTerminal,
    async begin() {
      await firstSight.possible()
      hasBegun = true
      await sharing.start({ others: await othersAllowed().catch(() => false) })
    },
    async lendProjects(folders: readonly string[], place?: RemoteEntry) {
      if (!hasBegun) throw new Error(t('native.lend.moveWaiting'))
      await sharing.lendProjects(folders, place)
    },
    close() {
      sharing.close()
      indicator.close()
      activityWindow.close()
    },
    /** Settles once no job runs here, and no browser. */
    end: () => Promise.all([jobs.close(), browsers?.close()]),
  }
}

/** Hears only of what became another. */
function onChange<Given, Seen>(see: (given: Given) => Seen, run: (seen: Seen) => unknown) {
  let last: Seen | undefined
  return (given: Given) => {
    const now = see(given)
    if (now === last) return
    last = now
    run(now)
  }
}
