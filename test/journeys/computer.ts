import './stage.ts'
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { runCompanion } from '../../companion/companion.ts'
import { beginLaunch } from '../../desktop/app/launch/begin-launch.ts'
import { openDisk } from '../../desktop/files-sync/disk/disk.ts'
import { DISK_PROCESS } from '../../desktop/files-sync/disk-process.ts'
import { landChanges } from '../../desktop/lending/away/land-changes.ts'
import { repositoryIn } from '../../desktop/lending/away/repository.ts'
import { checkFolder } from '../../desktop/lending/grants/folder-check.ts'
import { JOB_PROCESS } from '../../desktop/lending/jobs/job-process.ts'
import { type AskedJob, doSharedOperation } from '../../desktop/lending/jobs/shared-computer-access.ts'
import { startApp } from '../../desktop/main.ts'
import { COMPANION_PROCESS } from '../../desktop/phone/companion/companion.ts'
import { PORTS } from '../../desktop/phone/companion/ports.ts'
import { RAIL_PATH } from '../../desktop/places/rail/window-rail.ts'
import { createEmitter } from '../../platform/emitter.ts'
import type { MemoryChild } from '../../platform/memory/children.ts'
import type { Inside } from '../../platform/memory/inside.ts'
import { createMemoryShell } from '../../platform/memory/shell.ts'
import type { Cookie } from '../../platform/profiles.ts'
import type { UpdateClient, UpdateEvents, UpdateNeeds } from '../../platform/updates.ts'
import { realClock } from '../../server/clock.ts'
import { CONTROL_FILE, createControl } from '../../server/control.ts'
import { Answer, type Handler } from '../../server/http.ts'
import { fetchFrom } from '../../server/network.ts'
import { createOwner } from '../../server/place/owner.ts'
import { openPlace } from '../../server/place/place.ts'
import { privateReply } from '../../server/place/private-answers.ts'
import { createSessionsElsewhere } from '../../server/place/sessions-elsewhere.ts'
import { realRandom } from '../../server/random.ts'
import type { World } from '../../server/world.ts'
import { fallAsleep, forgetTimersOf, pass, passUntil, settled } from './made-up-time.ts'
import { mayChange, never, type Program, program, runAs } from './programs.ts'

/** By its name in the system's list of processes. */
export const SERVER = 'marlzelk-server'

type Shell = ReturnType<typeof createMemoryShell>

/** The app may end in the middle of whatever the person does with it. */
export class IsOff extends Error {}

type Keyring = Parameters<Shell['system']['setKeyring']>[0]

interface Running {
  readonly own: Program
  readonly desktop: Shell
  /** The page of the person's places and accounts, once one has asked for it. */
  sheet?: Inside
  /** The app's server, once it runs. */
  server?: Program
}

/** One of the person's computers, with the app on it and its server, in this process. */
export function openComputer({ name, folder, world, hosted, worked }: Needs) {
  const dataDir = join(folder, 'data')
  mkdirSync(dataDir, { recursive: true })
  /** Who listens on which port of this computer. */
  const ports = new Map<string, Handler>()
  /** The same of its companion, which lets phones in. */
  const doors = new Map<string, Program['reach']>()
  const toServers = fetchFrom((origin) => ports.get(origin))
  const local = (request: Request) => (doors.get(new URL(request.url).origin) ?? toServers)(request)
  let running: Running | undefined
  let online = true
  /** What the window is signed in with, from launch to launch. */
  let cookies: Promise<readonly Cookie[]> = Promise.resolve([])
  /** How many changes the app still makes before it dies. */
  let changesLeft = Number.POSITIVE_INFINITY
  /** The same for its server, which the app starts again. */
  let serverChangesLeft = Number.POSITIVE_INFINITY
  /** What the person does right before one of the next changes that the app makes to files. */
  let meanwhile: { left: number; readonly run: () => void } | undefined
  let keyring: Keyring = 'open'
  let clockOff = 0
  let diskFull = false
  let serverPid: number | undefined
  let served = dataDir
  let version = 0

  const computer = {
    name,
    dataDir,
    /** The person has paused all lending here. */
    isPaused: false,
    /** In the app's own folder. */
    file: (file: string) => join(folder, 'app/data', file),
    /** One of the person's. */
    folder: (path: string) => join(folder, 'app', path),
    log: join(folder, 'app/logs/server.log'),
    isOn: () => running !== undefined,
    /** Not another workspace beside it, such as the empty one while nobody is signed in and the bots live elsewhere. */
    runsOwnCopy: () => served === dataDir,
    /** The app ends in the middle of its work, right after it has changed so many things more outside of itself. */
    dieAt(changes: number) {
      changesLeft = changes
    },
    serverDiesAt(changes: number) {
      serverChangesLeft = changes
    },
    meanwhile(left: number, run: () => void) {
      meanwhile = { left, run }
    },
    setOnline(value: boolean) {
      online = value
      running?.desktop.system.setOnline(value)
    },
    setKeyring(state: Keyring) {
      keyring = state
      const { own, desktop } = running ?? {}
      runAs(own, () => desktop?.system.setKeyring(state))
    },
    /** The app goes by a wrong clock. When routines fall due is its server's matter, whose clock stays right. */
    setClockOff(ms: number) {
      clockOff = ms
    },
    setDiskFull(value: boolean) {
      diskFull = value
      tellServer()
    },

    /** The person opens the app. */
    async start(args: readonly string[] = []) {
      await launch(args)
      await pass(3_000)
    },
    /** They quit it, and it ends by itself. */
    async quit() {
      const { own, desktop } = its()
      runAs(own, desktop.shell.life.quit)
      for (let second = 0; second < 30 && running?.own === own; second += 1) await pass(1_000)
      if (running?.own === own) throw new Error('the app doesn’t end')
    },
    /** It ends in the middle of whatever it does. */
    async kill() {
      end()
      await settled()
    },
    /** The lid is closed for a while. */
    async sleep(ms: number) {
      const { own, desktop, server } = its()
      runAs(own, () => desktop.system.power('suspend'))
      await settled()
      const wakes = [own, ...(server ? [server] : [])].map(fallAsleep)
      await pass(ms)
      for (const wake of wakes) wake()
      runAs(own, () => desktop.system.power('resume'))
      await settled()
    },
    /** They click on a link to the app somewhere else. */
    openLink(url: string) {
      const { own, desktop } = its()
      runAs(own, () => desktop.system.secondStart(url))
    },
    /** They click on the app's icon beside the clock. */
    clickTray() {
      const { own, desktop } = its()
      runAs(own, desktop.person.clickTray)
    },
    idle: (seconds: number) => its().desktop.system.setIdle(seconds),
    /** Nobody sits there any more, and the app has less to look after. */
    leave() {
      const { own, desktop } = its()
      computer.idle(3_600)
      for (const window of desktop.shell.windows.all()) runAs(own, () => window.set('minimised'))
    },
    /** The person types. */
    touch() {
      if (!running) return
      const { own, desktop } = running
      const [window] = desktop.shell.windows.all()
      desktop.system.setIdle(0)
      if (window) runAs(own, () => desktop.person.type(window.page, 'a'))
    },

    /** The main window's page, from within. */
    page() {
      const { desktop } = its()
      const [window] = desktop.shell.windows.all().filter((one) => one.state().visible)
      if (!window) throw new Error('the app shows no window')
      return desktop.inside(window.page)
    },
    /** A request of that page's, of whose answer the app may hear. */
    fetch: (url: string, init?: RequestInit) => runAs(its().own, () => computer.page().fetch(url, init)),
    /** What a page's script calls in the app. */
    call: async (channel: string, ...values: unknown[]) =>
      runAs(its().own, () => computer.page().call(channel, ...values)),
    /** The same, once it has its answer. */
    async ask(channel: string, ...values: unknown[]) {
      const { desktop } = its()
      // A box stands before the page. The servers that they add are their own.
      if (desktop.seen.boxes.at(-1)?.message.startsWith('Let the bots on')) await desktop.person.answer('Allow')
      return passUntil(computer.call(channel, ...values))
    },
    /** And where nobody waits for it. */
    askAside: (channel: string, ...values: unknown[]) => void computer.call(channel, ...values).catch(() => {}),
    /** What the sheet of the person's places and accounts calls, which they open first: a server's page has no way to it. */
    async askOnSheet(channel: string, ...values: unknown[]) {
      const open = () => computer.ask('accounts:open')
      await open().catch(() => computer.ask('workspaces:this-computer').then(open))
      await pass(1_000)
      const { own, sheet } = its()
      return passUntil(runAs(own, async () => sheet?.call(channel, ...values)))
    },
    /** They click on one of their places there, and don't wait for it. */
    clickOnSheet(id: string) {
      const { own, sheet } = its()
      runAs(own, () => void sheet?.call('workspaces:open', id).catch(() => {}))
    },
    shown: () => computer.page().frame.url(),
    /** What one of the person's phones asks of this computer. */
    byPhone: (route: string, init?: RequestInit) =>
      runAs(undefined, () => local(new Request(`http://127.0.0.1:${PORTS.devices}${route}`, init))),
    /** What its window is signed in with at other places. */
    async sessions() {
      const cookies = await its().desktop.shell.profiles.get().cookies.list()
      return cookies.filter(({ domain }) => domain !== '127.0.0.1')
    },
    /** What an address shows to this computer's window, with all that it is signed in to. */
    see: (url: string) =>
      passUntil(runAs(its().own, () => its().desktop.shell.profiles.get().fetch(url, { credentials: 'include' }))),
    desktop: () => its().desktop,
  }
  return computer

  async function launch(args: readonly string[]) {
    changesLeft = Number.POSITIVE_INFINITY
    const own: Program = {
      alive: true,
      slept: 0,
      changes() {
        changesLeft -= 1
        if (changesLeft < 0) runAs(undefined, end)
      },
      reach,
      clockOff: () => clockOff,
      diskFull: () => diskFull,
    }
    const env = {
      ...{ HOME: folder, KIV_DATA_DIR: dataDir, KIV_CLOUD_ORIGIN: hosted },
      KIV_COMPANION_DIR: join(folder, 'companion'),
    }
    const desktop = runAs(own, () =>
      createMemoryShell({
        folder: join(folder, 'app'),
        args,
        version: `1.0.${version}`,
        updates: async (needs) => releases(needs),
        network: reach,
        runs(child) {
          const { name } = child.options
          if (own.alive && name === SERVER) void serve(child, own)
          if (own.alive && name === DISK_PROCESS) serveDisk(child, own)
          if (own.alive && name === JOB_PROCESS) serveJobs(child, own)
          if (own.alive && name === COMPANION_PROCESS) serveCompanion(child, own)
        },
        scripts(page) {
          if (running?.own === own && new URL(page.frame.url()).pathname === RAIL_PATH) running.sheet = page
          void scripts(page).catch(() => {})
        },
        ended: (again) => void ended(own, again),
      }),
    )
    const companion = join(desktop.shell.life.folder('resources'), 'companion')
    mkdirSync(companion, { recursive: true })
    writeFileSync(join(companion, 'main.ts'), '')
    // They saved a key of a provider long ago.
    const keys = computer.file('credentials.bin')
    if (!existsSync(keys)) {
      mkdirSync(computer.file(''), { recursive: true })
      writeFileSync(keys, await desktop.shell.secrets.encrypt('{"groqApiKey":"mine"}'))
    }
    desktop.system.setKeyring(keyring)
    for (const { expires, ...cookie } of await cookies)
      if (expires !== undefined)
        await desktop.shell.profiles.get().cookies.set(`https://${cookie.domain}`, { ...cookie, expires })
    running = { own, desktop }
    await runAs(own, async () => {
      const launching = await beginLaunch(desktop.shell)
      if (launching) startApp(desktop.shell, launching, { env })
    })
  }

  /** There is always a newer one. */
  function releases({ restart }: UpdateNeeds): UpdateClient {
    const events = createEmitter<UpdateEvents>()
    const next = { version: `1.0.${version + 1}` }
    return {
      ...{ packageType: 'AppImage', portable: '', pkexec: '' },
      installOnQuit() {},
      checkForUpdates: async () => events.emit('update-available', next),
      async downloadUpdate() {},
      downloaded: () => undefined,
      quitAndInstall() {
        version += 1
        restart()
      },
      on: events.on,
    }
  }

  function its(): Running {
    if (!running) throw new IsOff(`${name} is off`)
    return running
  }

  /** It ended by itself, perhaps to start anew. */
  async function ended(own: Program, again?: readonly string[]) {
    if (running?.own !== own) return
    await runAs(undefined, async () => {
      end()
      if (again) await launch(again)
    })
  }

  function end() {
    const { own, desktop } = its()
    own.alive = false
    running = undefined
    cookies = desktop.shell.profiles.get().cookies.list()
    for (const child of desktop.seen.children) {
      try {
        runAs(own, () => child.exit(137))
      } catch {
        // The app is dead already, and can't even write that down.
      }
    }
    forgetTimersOf(own)
    // The process that held them is gone.
    for (const folder of new Set([dataDir, served]))
      for (const file of readdirSync(folder)) if (/lease/.test(file)) rmSync(join(folder, file), { recursive: true })
  }

  /** All requests of this computer: its own server's answer here, everybody else's come over the network. */
  async function reach(request: Request): Promise<Response> {
    const { hostname, pathname } = new URL(request.url)
    const isHere = hostname === '127.0.0.1' || hostname === 'localhost'
    if (request.method !== 'GET' && !mayChange(`${request.method} ${pathname}`)) return never()
    if (!isHere && !online) throw new TypeError('fetch failed', { cause: { code: 'ENETUNREACH' } })
    const asker = program()
    const asked = request.method === 'PUT' ? await withLength(request) : request
    const answer = await runAs(undefined, () => (isHere ? local : world.fetch)(asked))
    return asker?.alive === false ? never() : answer
  }

  /** How the disk is under it. */
  function tellServer(folder = dataDir) {
    writeFileSync(join(folder, CONTROL_FILE), JSON.stringify({ pid: serverPid, fullDisk: diskFull }))
  }

  /** What the app has do its work on shared files. It dies with the app, also at one of its own changes. */
  function serveDisk(child: MemoryChild, own: Program) {
    const disk: Program = {
      ...own,
      changes(what) {
        const { run, left = 1 } = meanwhile ?? {}
        meanwhile = run && left > 0 ? { run, left: left - 1 } : undefined
        if (!meanwhile) runAs(undefined, () => run?.())
        own.changes(what)
      },
    }
    const toApp = (message: unknown) => own.alive && child.running && runAs(own, () => child.post(message))
    runAs(disk, () => {
      try {
        const stateFile = child.options.args?.[0] ?? ''
        // A life goes the same way each time: nobody is told of changes, and all are seen at the next full pass.
        const lent = { landChanges, repositoryIn }
        const { hear, close } = openDisk({ post: toApp, stateFile, lent, watch: () => () => {} })
        child.listen((message) => runAs(disk, () => hear(message)))
        child.atEnd(() => {
          disk.alive = false
          close()
          forgetTimersOf(disk)
        })
        toApp('ready')
      } catch {
        if (own.alive) runAs(own, () => child.exit(1))
      }
    })
  }

  /** What bots do on this computer that live elsewhere: they look at folders, and work on files. */
  function serveJobs(child: MemoryChild, own: Program) {
    const toApp = (message: unknown) => own.alive && child.running && runAs(own, () => child.post(message))
    const stops = new Map<number, AbortController>()
    const works: Readonly<Record<string, (asked: never, signal: AbortSignal) => unknown>> = {
      'folder to lend': checkFolder,
      async 'shared operation'(asked: AskedJob, signal) {
        const { isPaused } = computer
        const result = await doSharedOperation(asked, { signal, programs: { endScreen() {} } } as never)
        const { cloud } = Object(asked.grant)
        if (!Object(result).isError)
          worked({ at: name, whose: cloud?.accountId, isPaused, what: asked.operation.action })
        return result
      },
    }
    child.listen(async (message) => {
      const { id, work, asked, stop } = Object(message)
      if (stop) return stops.get(stop)?.abort()
      const stopping = new AbortController()
      stops.set(id, stopping)
      const answer = await runAs(own, async () => works[work]?.(asked as never, stopping.signal))
      stops.delete(id)
      toApp({ id, answer })
    })
    toApp({ groups: [] })
  }

  /** The phones' way in. It dies with the app, also at one of its own changes. */
  function serveCompanion(child: MemoryChild, own: Program) {
    const { env = {} } = child.options
    const companion: Program = { ...own, doors }
    runAs(companion, () =>
      runCompanion({
        env,
        onMessage: (hear) => child.listen((message) => runAs(companion, () => hear(message))),
        post: (message) => own.alive && runAs(own, () => child.post(message)),
      }),
    )
    child.atEnd(() => {
      companion.alive = false
      doors.clear()
      forgetTimersOf(companion)
      const socket = env.KIV_COMPANION_INTERNAL_ORIGIN
      if (socket) runAs(undefined, () => rmSync(dirname(socket), { recursive: true, force: true }))
    })
    if (own.alive) runAs(own, () => child.post({ type: 'marlzelk:companion-hears' }))
  }

  /** The app's server, as a program of its own. */
  async function serve(child: MemoryChild, own: Program) {
    // What it tells the app, the app hears as itself.
    const toApp = (tell: () => void) => own.alive && runAs(own, tell)
    const { env = {} } = child.options
    const origin = `http://127.0.0.1:${env.KIV_PORT}`
    const folder = env.KIV_DATA_DIR ?? dataDir
    const server: Program = {
      alive: true,
      slept: 0,
      changes() {
        serverChangesLeft -= 1
        if (serverChangesLeft >= 0) return
        serverChangesLeft = Number.POSITIVE_INFINITY
        server.alive = false
        // Its database is in the middle of something.
        setImmediate(() => toApp(() => child.exit(137)))
      },
      reach,
    }
    if (running?.own === own) running.server = server
    await runAs(server, async () => {
      serverPid = child.pid
      served = folder
      tellServer(folder)
      const owner = createOwner({ byHand: false })
      const elsewhere = createSessionsElsewhere()
      const place = await openPlace({
        kind: 'computer',
        name,
        dataDir: folder,
        version: env.KIV_APP_VERSION,
        launchId: env.KIV_DESKTOP_LAUNCH_ID,
        owner,
        elsewhere,
        control: createControl({ dataDir: folder, now: realClock.now }),
        clock: realClock,
        random: realRandom,
        runsFile: join(world.home, 'world/runs.log'),
        environment: env,
        origin: () => origin,
        fetch: (input, init) => reach(new Request(input, init)),
        restart: () => toApp(() => child.exit(1)),
      })
      const hear = (message: unknown) => {
        owner.learn(message)
        elsewhere.learn(message)
        const reply = runAs(server, () => privateReply(place, message) ?? place.organization?.learn(message))
        if (reply) toApp(() => child.post(reply))
      }
      for (const message of child.heard) hear(message)
      child.listen(hear)
      child.atEnd(() =>
        runAs(server, () => {
          ports.delete(origin)
          place.close()
          server.alive = false
          forgetTimersOf(server)
        }),
      )
      ports.set(origin, async (incoming) => {
        const answer = await runAs(server, () => place.handle(incoming))
        return server.alive ? answer : new Answer({ fate: 'lost' })
      })
      toApp(() => child.write(`marlzelk server on ${origin}\n`))
      // The app may have died of hearing it.
      if (server.alive) place.begin()
    })
  }
}
/** Whoever sends a whole file says how long it is. */
async function withLength(request: Request) {
  const body = await request.arrayBuffer()
  const headers = { ...Object.fromEntries(request.headers), 'content-length': String(body.byteLength) }
  return new Request(request.url, { method: request.method, headers, body, signal: request.signal })
}

/** What the places' own pages do by themselves, as far as the app waits for it. */
async function scripts(page: Inside) {
  const url = new URL(page.frame.url())
  const code = new URLSearchParams(url.hash.slice(1)).get('code')
  if (url.pathname !== '/pair' || !code) return
  const body = JSON.stringify({ code, label: 'Marlzelk app', cookie: true })
  const headers = { 'content-type': 'application/json' }
  const { ok } = await page.fetch(`${url.origin}/api/auth/pair`, { method: 'POST', headers, body })
  if (ok) await page.follow(new URL(url.searchParams.get('next') ?? '/', url.origin).href)
}

export type Computer = ReturnType<typeof openComputer>

/** What a bot did here that lives elsewhere. */
export interface Job {
  /** The computer's name. */
  readonly at: string
  /** The account's id. */
  readonly whose: string | undefined
  /** The person had paused all lending when it came. */
  readonly isPaused: boolean
  readonly what: string
}

interface Needs {
  readonly name: string
  /** Its whole disk. */
  readonly folder: string
  readonly world: World
  /** The hosted service's address. */
  readonly hosted: string
  readonly worked: (job: Job) => unknown
}
