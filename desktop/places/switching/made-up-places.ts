import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import type { Page } from '../../../platform/pages.ts'
import type { Shell } from '../../../platform/shell.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { createHeldLease } from '../../app/launch/data-folders.ts'
import { type EnvironmentsState, LOCAL_ID } from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { createLocalServer } from '../../this-computer/server-child/local-server.ts'
import { createServerLauncher } from '../../this-computer/server-child/server-launcher.ts'
import { createServerSupervisor, type ServerSupervisor } from '../../this-computer/server-child/server-supervisor.ts'
import { createSavedPlaces } from '../environments/saved-places.ts'
import type { RememberedPlace } from '../start/home-places.ts'
import { createFolderSwitch } from './folder-switch.ts'
import type { HomeWindow, OwnWorkspaces } from './neighbours.ts'
import { createPlaceSwitch } from './place-switch.ts'
import type { PlaceBefore } from './switching.ts'

export const LOCAL = 'http://127.0.0.1:8799'

/** Nobody is signed in. */
export const noHome: HomeWindow = {
  asking: () => false,
  standsIn: () => false,
  cloudOrigin: () => undefined,
  away: () => false,
  isMyCloud: () => false,
  show: async () => {},
  openCloud: async () => {},
  openCloudSettings() {},
  refresh: async () => {},
  look: async () => {},
  resume: async () => {},
  cancel() {},
  stay() {},
}

/** A computer without workspaces beside its usual folder. */
export const noWorkspaces: OwnWorkspaces = {
  active: () => false,
  profile: () => undefined,
  mode: () => 'local',
  open: async () => {},
  besideHome: async () => {},
  computer: async () => {},
  settling: () => undefined,
  cancel() {},
  settled: async () => {},
}

/**
 * A computer with its usual folder, "own", and two saved ones, "work" and "play", for tests. The server's supervisor and
 * launcher, the lease's keeper and the order of clicks are the app's; `did` lists what they do to the world.
 */
export async function createMadeUpPlaces(
  { shell, openPage }: { shell: Shell; openPage: (url: string) => Promise<Page> },
  environments: EnvironmentsState['environments'] = [],
) {
  const folder = mkdtempSync(join(tmpdir(), 'places-'))
  const dir = (name: string) => join(folder, name)
  for (const name of ['own', 'work', 'play']) mkdirSync(dir(name))
  const page = await openPage(`${LOCAL}/`)
  const window = shell.windows.holding(page)
  setLocalOrigin(LOCAL)

  const did: string[] = []
  const lines: string[] = []
  const log = (line: string) => void lines.push(line.replaceAll(`${folder}/`, ''))
  /** What fails for now, such as "lease work", "free own", "start work" or "save". */
  const broken = new Set<string>()
  const act = (what: string) => {
    did.push(what)
    if (broken.has(what)) throw new Error(`no ${what}`)
  }
  const held = new Map<string, Promise<unknown>>()
  const clock = createMadeUpClock()

  const places = createSavedPlaces({
    file: {
      isWhole: () => true,
      read: () => ({
        environments: [
          { id: 'w', kind: 'local', name: 'Work', dataDir: dir('work') },
          { id: 'p', kind: 'local', name: 'Play', dataDir: dir('play') },
          ...environments,
        ],
        activeId: LOCAL_ID,
      }),
      write: ({ activeId }) => act(`save ${activeId}`),
    },
    homeFolder: folder,
    afterChange: [],
    log,
  })
  const lease = createHeldLease({
    acquire(path) {
      act(`lease ${basename(path)}`)
      return { release: () => act(`free ${basename(path)}`), utilityServerLeaseEnvironment: () => ({ path }) }
    },
    defaultDir: dir('own'),
    legacyDir: dir('former'),
    log,
  })

  const server = createLocalServer({ packaged: true })
  const supervisor: ServerSupervisor = createServerSupervisor({
    restart: () => launcher.startServerAgain(),
    stop: (child) => launcher.stopUtilityServer(child),
    onReady() {},
    onUnavailable() {},
    onExhausted() {},
    clock,
  })
  const launcher = createServerLauncher({
    server,
    startChild(entry, options) {
      const child = shell.startChild(entry, options)
      child.output.push(`marlzelk server on ${LOCAL}`)
      return child
    },
    watch: supervisor.watch,
    isCurrent: supervisor.isCurrent,
    ready: supervisor.ready,
    isQuitting: () => false,
    entry: () => ({ entry: 'server', compileCacheDir: null }),
    environment({ dataDir, port }) {
      const { path } = lease.environment()
      act(`start ${basename(dataDir)} ${port}`)
      if (path !== dataDir) throw new Error('a server on a folder that is not held')
      return { dataDir }
    },
    dataDir: lease.dir,
    receive() {},
    atSpawn: [],
    atHealthReady: [],
    atExit: [{ name: 'test', run: () => did.push('stop') }],
    mark() {},
    analytics: { stage() {}, serverFailed() {} },
    proxyKnown: async () => {},
    log,
    clock,
    keepPort: shell.keepPort,
    async probe({ pid }) {
      await settle()
      const name = basename(lease.dir())
      await held.get(name)
      return pid() && !broken.has(`answer ${name}`) ? { outcome: 'ready', latencyMs: 1 } : { outcome: 'exited' }
    },
  })

  const mainWindow = {
    current: () => window,
    async navigate(url: string, { keepingRecovery = false } = {}) {
      did.push(`show ${url}${keepingRecovery ? ' beside' : ''}`)
      return page.load(url).then(
        () => true,
        () => false,
      )
    },
  }
  let remembered: RememberedPlace | undefined
  const clicks = createPlaceSwitch<PlaceBefore>({
    kept: () => ({ id: places.current().activeId, opens: remembered }),
    clock,
    log,
  })
  const boxes: string[] = []
  const folders = createFolderSwitch({
    hasOwnServer: () => true,
    isQuitting: () => false,
    serverPort: () => server.port,
    supervisor,
    launcher,
    lease,
    freeFromOther(path) {
      const question = `ask about ${basename(path)}`
      return held.get(question)?.then(() => !broken.has(question))
    },
    places,
    turn: clicks.turn,
    mainWindow,
    localPage: () => `${LOCAL}/`,
    errorBox: async (title) => void boxes.push(title),
    t: englishText.t,
    log,
    clock,
  })

  lease.take(dir('own'))
  const { proc } = await launcher.startServerAgain()
  if (proc) supervisor.ready(proc)
  did.length = 0

  return {
    dir,
    page,
    mainWindow,
    places,
    lease,
    supervisor,
    clicks,
    folders,
    clock,
    lines,
    log,
    boxes,
    broken,
    remember(place: RememberedPlace | undefined) {
      remembered = place
    },
    remembered: () => remembered,
    /** What was done since the last look. */
    did: () => did.splice(0),
    note: (what: string) => void did.push(what),
    /** Lets a server on this folder answer only once released, or the person, as in "ask about work". */
    hold(name: string) {
      const { promise, resolve } = Promise.withResolvers<void>()
      held.set(name, promise)
      return () => {
        held.delete(name)
        resolve()
      }
    },
  }
}
