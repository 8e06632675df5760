import type { Child, KeepPort, KeptPort, StartChild } from '../../../platform/children.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import { runSteps, type Step } from '../../ground/steps.ts'
import {
  bootFailureMessage,
  pollServerIdentity,
  SERVER_BOOT_TIMEOUT_MS,
  SERVER_LISTENING_GRACE_MS,
  type ServerIdentityOutcome,
} from './boot-probe.ts'
import type { ServerStart } from './environment.ts'
import { listeningSignal } from './listening-signal.ts'
import { DESKTOP_PORTS, type LocalServer, SPARE_PORTS } from './local-server.ts'
import type { ServerChildLaunch } from './server-child-entry.ts'
import type { ServerStartResult } from './server-supervisor.ts'

/** The server's own limit is 8 s, plus 1 s to flush its log. */
export const UTILITY_SERVER_STOP_TIMEOUT_MS = 9_500
const PORTS = [...DESKTOP_PORTS, ...SPARE_PORTS]
const PAUSE_AFTER_PASS_MS = 2_500
/** A child that found its port taken ends at once; whoever has the port gets this long to say so. */
const LAST_WORD_MS = 1_000

/** Moments of a start that the launch record keeps. */
type ServerMark = 'serverForked' | 'serverSpawned' | 'serverListening'

export interface ServerLauncherNeeds {
  readonly server: LocalServer
  readonly startChild: StartChild
  readonly keepPort: KeepPort
  /** The supervisor's: takes a child over right after its fork. */
  watch(child: Child): void
  isCurrent(child: Child): boolean
  /** The supervisor's: a child answered as itself. False when it no longer counts. */
  ready(child: Child): boolean
  isQuitting(): boolean
  entry(): ServerChildLaunch
  environment(start: ServerStart & { readonly compileCacheDir: string | null }): Record<string, string>
  dataDir(): string
  receive(child: Child, message: unknown): void
  /** What a new child is told at once, and again when it answers: it may not have listened yet. */
  readonly atSpawn: readonly Step<[Child]>[]
  readonly atHealthReady: readonly Step<[Child]>[]
  readonly atExit: readonly Step<[Child]>[]
  mark(moment: ServerMark): void
  readonly analytics: {
    stage(name: 'server_spawned' | 'server_ready'): void
    serverFailed(reason: string): void
  }
  /** Settles once the system's proxy is known, since the child's environment carries it. */
  proxyKnown(): Promise<unknown>
  log(line: string): void
  readonly clock?: Clock
  readonly probe?: typeof pollServerIdentity
}

/** Starts and stops the local server, one child at a time. */
export function createServerLauncher(needs: ServerLauncherNeeds) {
  const { server, isCurrent, isQuitting, mark, analytics, log } = needs
  const { clock = realClock, probe = pollServerIdentity } = needs
  const exits = new WeakMap<Child, Promise<void>>()
  let kept: KeptPort | undefined
  let served = false

  return { startServerAgain, startServerPackaged, stopUtilityServer, endServer }

  async function startServerOn(socket: KeptPort, dataDir = needs.dataDir()): Promise<ServerStartResult> {
    // From here to the fork nothing waits, so that two starts can never both fork a child.
    if (isQuitting()) return { proc: null, abort: true }
    const { entry, compileCacheDir } = needs.entry()
    const port = socket.number
    const env = needs.environment({ port, dataDir, compileCacheDir })
    log(`fork ${entry} port=${port}`)
    mark('serverForked')
    const child = needs.startChild(entry, { name: 'marlzelk-server', env, port: socket })
    const { signal, hasExited, exit } = wire(child)
    try {
      needs.watch(child)
    } catch (error) {
      await stopUtilityServer(child) // Nobody owns it, so nobody else would.
      throw error
    }

    const answer = probe({
      port,
      pid: () => child.pid,
      bootTimeoutMs: SERVER_BOOT_TIMEOUT_MS,
      isExited: () => hasExited() || isQuitting(),
      isListening: signal.heard,
      listeningGraceMs: SERVER_LISTENING_GRACE_MS,
      listened: signal.announced,
    })
    const end = exit.then(() => wait(clock, LAST_WORD_MS)).then(() => ({ outcome: 'exited' }) as const)
    // Any program can take the port first and answer in the child's name: only the child itself can say that it listens.
    const confirmed = answer.then(async (identity) => {
      if (identity.outcome !== 'ready') return identity
      await Promise.race([signal.announced, wait(clock, SERVER_BOOT_TIMEOUT_MS)])
      return signal.heard() ? identity : ({ outcome: 'foreign-owner' } as const)
    })
    const identity = await Promise.race([confirmed, end])
    if (identity.outcome === 'ready' && isCurrent(child)) {
      served = true
      runSteps(needs.atHealthReady, log, child)
      return { proc: child }
    }
    return giveUp(child, port, identity)
  }

  async function giveUp(child: Child, port: number, identity: ServerIdentityOutcome): Promise<ServerStartResult> {
    log(bootFailureMessage(port, identity))
    const stopped = await endServer(child)
    if (!stopped) log(`child on port ${port} did not exit after termination; refusing to start a sibling server`)
    server.stuck = !stopped
    if (!served) {
      // Another program may have been quicker there, and no page has anything to lose yet.
      kept?.release()
      kept = undefined
    }
    const reason = stopped ? identity.outcome : 'stuck-child'
    analytics.serverFailed(reason)
    return { proc: null, reason, abort: !stopped }
  }

  function wire(child: Child) {
    const signal = listeningSignal()
    const { promise: exit, resolve: settleExit } = Promise.withResolvers<void>()
    let exited = false
    exits.set(child, exit)

    child.output.setEncoding('utf8').on('data', (chunk: string) => {
      const heardBefore = signal.heard()
      signal.hear(chunk)
      if (!heardBefore && signal.heard()) mark('serverListening')
      log(`[out] ${chunk.trimEnd()}`)
    })
    child.errors.setEncoding('utf8').on('data', (chunk: string) => log(`[err] ${chunk.trimEnd()}`))
    child.on('message', (message) => {
      if (!isCurrent(child)) return
      needs.receive(child, message)
    })
    child.on('spawn', () => {
      log(`spawned pid=${child.pid}`)
      analytics.stage('server_spawned')
      mark('serverSpawned')
      if (isCurrent(child)) runSteps(needs.atSpawn, log, child)
    })
    child.on('exit', (code) => {
      exited = true
      runSteps(needs.atExit, log, child)
      settleExit()
      log(`exited code=${code}`)
    })
    return { signal, hasExited: () => exited, exit }
  }

  /** In the middle of a launch: on the port of its last server, so that pages keep their origin. */
  async function startServerAgain(dataDir?: string): Promise<ServerStartResult> {
    const port = keepPort(PORTS)
    return port ? startServerOn(port, dataDir) : { proc: null, reason: 'foreign-owner' }
  }

  /**
   * The start of a launch: each port in turn and then any that is free, twice over. Another user's program can lie in wait at
   * those that it knows, and listen there before our server does.
   */
  async function startServerPackaged(): Promise<boolean> {
    await needs.proxyKnown()
    for (let pass = 0; pass < 2; pass += 1) {
      for (const ports of [...DESKTOP_PORTS.map((_, first) => PORTS.slice(first)), PORTS.slice(-1)]) {
        if (isQuitting()) return false
        const port = keepPort(ports)
        if (!port) return false
        const { proc, abort } = await startServerOn(port)
        if (proc && needs.ready(proc)) {
          analytics.stage('server_ready')
          return true
        }
        if (abort) return false
      }
      await wait(clock, PAUSE_AFTER_PASS_MS)
    }
    return false
  }

  /**
   * The port on which a server has answered in this launch. Until then the first of these that is to be had, or a spare one:
   * whoever holds them all keeps nobody out.
   */
  function keepPort(ports: readonly number[]): KeptPort | undefined {
    for (const port of ports) kept ??= needs.keepPort(port)
    if (kept) server.port = kept.number
    else if (!server.conflictOnly) log('other programs have every port; waiting for one of them to let go')
    server.conflictOnly = !kept
    return kept
  }

  /**
   * True once the child is gone. A child that was not started here is never said to be. From now on nobody asks it
   * anything: it lets go of its port long before it has ended.
   */
  async function stopUtilityServer(child: Child | undefined, timeoutMs = UTILITY_SERVER_STOP_TIMEOUT_MS) {
    if (!child) return true
    const exit = exits.get(child)
    if (!exit) return false
    const served = server.proc === child
    if (served) Object.assign(server, { proc: undefined, ready: false })
    try {
      child.stop()
    } catch {
      // It may be ending by itself.
    }
    let callOff = () => {}
    const tooLate = new Promise<boolean>((done) => {
      callOff = clock.after(timeoutMs, () => done(false))
    })
    const gone = await Promise.race([exit.then(() => true), tooLate])
    callOff()
    // One that would not end is still the only server there is.
    if (!gone && served) Object.assign(server, { proc: child, ready: true })
    return gone
  }
  /**
   * As `stopUtilityServer`, and by force where the child stands still, since nothing may start beside it. One that uses the
   * disk may be bringing old data up to date, and would have to begin again each time.
   */
  async function endServer(child: Child): Promise<boolean> {
    child.usesDisk() // What it has done so far doesn't count.
    if (await stopUtilityServer(child)) return true
    if (child.usesDisk()) return false
    child.stop('at-once')
    return stopUtilityServer(child)
  }
}
