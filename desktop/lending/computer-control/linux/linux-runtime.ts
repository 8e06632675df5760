import { randomUUID } from 'node:crypto'
import { type Clock, realClock } from '../../../ground/clock.ts'
import { succeeds } from '../../../ground/steps.ts'
import type { ConnectionStore } from '../connection-store.ts'
import { askDaemon } from './ask-daemon.ts'
import { isSameFile } from './file-identity.ts'
import { probeDaemon } from './handshake.ts'
import { type Inspection, inspectDriver } from './inspect-driver.ts'
import type { OptIn } from './opt-in.ts'
import { type OwnedDaemon, type StartDaemon, startDaemon } from './owned-daemon.ts'
import { privatePrimaryGroup, proofFor, thisPerson } from './private-group.ts'
import { type Reason, Trouble, type Why, why } from './reasons.ts'
import { type DaemonFiles, daemonRoot, makeDaemonFiles, removeDaemonFiles } from './runtime-folders.ts'
import { type LinuxConnection, notReady, readyRecord } from './runtime-records.ts'
import { type Refusal, validateDriver } from './validate-driver.ts'
import { probeHealth } from './wayland-health.ts'

const HEALTH_EVERY_MS = 30_000

interface Running {
  readonly generation: string
  readonly inspection: Inspection
  readonly files: DaemonFiles
  readonly process: OwnedDaemon
  /** Aborted once it is forgotten, by whomever. */
  readonly gone: AbortController
  isReady: boolean
}

/** Turns screen control on and off here, and keeps a driver of the app's own while it is on. */
export interface LinuxRuntime {
  initialize(): Promise<LinuxConnection>
  enable(): Promise<LinuxConnection>
  retry(): Promise<LinuxConnection>
  disable(): Promise<LinuxConnection>
  shutdown(): Promise<LinuxConnection>
  connection(): LinuxConnection
}

export function createLinuxRuntime({
  store,
  optIn,
  changed,
  env,
  bundled,
  clock = realClock,
  inspect = inspectDriver,
  start = startDaemon,
  probe = probeDaemon,
  checkHealth = probeHealth,
  validate = validateAgain,
}: {
  store: Pick<ConnectionStore, 'persist' | 'persistEnd'>
  optIn: OptIn
  /** Told of each new record. */
  changed(record: LinuxConnection): void
  env: NodeJS.ProcessEnv
  /** The driver that comes with the app. */
  bundled?: string | undefined
  clock?: Clock
  inspect?: typeof inspectDriver
  start?: StartDaemon
  probe?: typeof probeDaemon
  checkHealth?: typeof probeHealth
  validate?: typeof validateAgain
}): LinuxRuntime {
  let enabled = false
  let isClosed = false
  let running: Running | undefined
  /** Each turn on or off begins a new one. What an earlier one still does is for nobody. */
  let turn = 0
  let starting: { readonly turn: number; readonly done: Promise<LinuxConnection> } | undefined
  let current = describe('disabled', why('off'))

  function describe(status: LinuxConnection['status'], { reasonCode, message }: Why, more: object = {}) {
    const session = env.XDG_SESSION_TYPE?.toLowerCase() || 'unknown'
    return notReady({ session, enabled, status, reasonCode, message, ...more }) as LinuxConnection
  }
  function publish(record: LinuxConnection, persist = store.persist): LinuxConnection {
    persist(record)
    current = record
    changed(record)
    return record
  }
  const tell = (status: LinuxConnection['status'], reason: Reason, more?: object) =>
    publish(describe(status, why(reason), more))

  function begin(): Promise<LinuxConnection> {
    if (running?.isReady || isClosed) return Promise.resolve(current)
    if (starting?.turn === turn) return starting.done
    const own = { turn, done: bringUp(turn) }
    starting = own
    return own.done.finally(() => {
      if (starting === own) starting = undefined
    })
  }

  async function bringUp(own: number): Promise<LinuxConnection> {
    const isOver = () => own !== turn
    try {
      tell('checking', 'checking')
      const inspection = await inspect({ env, bundled }).catch((error) => {
        throw Object.assign(new Trouble('inspection'), codeOf(error))
      })
      if (isOver()) return current
      if (inspection.status !== 'ready') return publish(describe('error', inspection, refusalDetails(inspection)))
      const generation = randomUUID()
      const files = makeDaemonFiles(daemonRoot(env), generation)
      if (!files) throw new Trouble('longPath')
      const launched = await launch(inspection, files, generation, isOver)
      return launched ? await follow(launched, isOver) : current
    } catch (error) {
      if (isOver()) return current
      const { code } = codeOf(error)
      const told = error instanceof Trouble ? error.message : why('start').message
      return publish(describe('error', { reasonCode: code ?? why('start').reasonCode, message: told }))
    }
  }

  /** Nothing may come between the last look at the driver's file and its start. */
  async function launch(inspection: Inspection, files: DaemonFiles, generation: string, isOver: () => boolean) {
    try {
      const isUnchanged = await validate(inspection)
      if (isOver()) {
        removeDaemonFiles(files)
        return undefined
      }
      if (!isUnchanged()) throw new Trouble('changedAfter')
      const process = start(inspection, files)
      const own = { generation, inspection, files, process, gone: new AbortController(), isReady: false }
      running = own
      void process.ended.then((how) => endedByItself(own, how))
      return own
    } catch (error) {
      removeDaemonFiles(files)
      throw error
    }
  }

  /** Waits until a daemon that was just started can be used. */
  async function follow(own: Running, isOver: () => boolean): Promise<LinuxConnection> {
    const { generation, inspection, files, process, gone } = own
    const { path, driverVersion, session, compositor } = inspection
    const about = { generation, driver: { path, version: driverVersion } }
    try {
      tell('starting', 'starting', about)
      const { socketPath } = files
      const { pid } = process
      const handshake = await probe({ socketPath, pid, session, driverVersion, compositor, signal: gone.signal })
      if (running !== own) return current
      publish(readyRecord({ inspection, files, generation, handshake }))
      own.isReady = true
    } catch (error) {
      if (running !== own) return current
      await end(own)
      if (isOver()) return current
      const { code = why('daemonStart').reasonCode } = codeOf(error)
      // The system's own words for a socket that isn't there say nothing to the person.
      const { message } = error instanceof Trouble ? error : why('daemonSilent')
      return publish(describe('error', { reasonCode: code, message }, about))
    }
    if (session === 'wayland') watchHealth(own)
    return current
  }

  /** Forgets a daemon at once, and settles when it has ended. */
  async function end(own: Running) {
    if (running === own) running = undefined
    own.gone.abort()
    await own.process.stop()
    removeDaemonFiles(own.files)
  }

  function endedByItself(own: Running, { exitCode, exitSignal }: Awaited<OwnedDaemon['ended']>) {
    if (running !== own) return
    void end(own)
    const how = { generation: own.generation, exitCode, exitSignal }
    publish(describe('error', why('exited'), how), store.persistEnd)
  }

  function watchHealth(own: Running) {
    const { files, inspection, generation } = own
    const { driverVersion, compositor } = inspection
    clock.after(HEALTH_EVERY_MS, async () => {
      if (running !== own) return
      try {
        await checkHealth({ socketPath: files.socketPath, driverVersion, compositor, ask: askDaemon })
        watchHealth(own)
      } catch (error) {
        if (running !== own) return
        const lost = why(compositor === 'hyprland' ? 'hyprlandLost' : 'gnomeLost')
        void end(own)
        const { code = lost.reasonCode } = codeOf(error)
        const message = (error as Error).message || lost.message
        publish(describe('error', { reasonCode: code, message }, { generation }), store.persistEnd)
      }
    })
  }

  return {
    connection: () => current,
    async initialize() {
      enabled = optIn.read()
      return enabled ? begin() : tell('disabled', 'off')
    },
    async enable() {
      optIn.turnOn()
      enabled = true
      return begin()
    },
    async retry() {
      if (starting) await succeeds(starting.done)
      if (!enabled) return current
      turn += 1
      const last = running
      tell('stopped', 'restarts', last && { generation: last.generation })
      if (last) await end(last)
      return enabled ? begin() : current
    },
    async disable() {
      enabled = false
      let trouble: unknown
      try {
        optIn.turnOff()
      } catch (error) {
        trouble = error
      }
      await stop('disabled', 'turnedOff')
      if (trouble) throw trouble
      return current
    },
    shutdown() {
      isClosed = true
      return stop('stopped', 'appStopped')
    },
  }

  /** The bots stop at once, whatever the disk says. */
  async function stop(status: LinuxConnection['status'], reason: Reason) {
    turn += 1
    const last = running
    publish(describe(status, why(reason), last && { generation: last.generation }), store.persistEnd)
    if (last) await end(last)
    return current
  }
}

const codeOf = (error: unknown): { code?: string } => {
  const { code } = Object(error)
  return typeof code === 'string' ? { code } : {}
}

function refusalDetails({ path, driverVersion, compositor, probes }: Refusal) {
  return {
    ...(path !== undefined && { driver: { path, version: driverVersion } }),
    ...(compositor !== undefined && { compositor }),
    doctorProbes: probes ?? [],
  }
}

/** Fetches all that takes time. The answer then looks at the file once more, without a pause. */
async function validateAgain({ path, fileIdentity }: Inspection): Promise<() => boolean> {
  const person = thisPerson()
  const look = (proof: Parameters<typeof validateDriver>[1]['proof']) => validateDriver(path, { person, proof })
  const proof = await proofFor(look, () => privatePrimaryGroup(person))
  return () => {
    const found = look(proof)
    return found.status === 'found' && found.path === path && isSameFile(found.fileIdentity, fileIdentity)
  }
}
