import type { Child } from '../../../platform/children.ts'
import { type Clock, realClock } from '../../ground/clock.ts'

/** What became of one start. `abort`: nothing may be started beside what it left, or the app is quitting. */
export interface ServerStartResult {
  readonly proc: Child | null
  readonly reason?: string
  readonly abort?: boolean
}

export interface ServerSupervisorNeeds {
  /** Starts a replacement on the port and data folder in use, and waits until it answers. */
  restart(): Promise<ServerStartResult>
  /** True when the child has ended. */
  stop(child: Child): Promise<boolean>
  onReady(child: Child): void
  onUnavailable(): void
  onExhausted(): void
  log?(line: string): void
  /** Whether the first start found no port at all. Trying that again costs next to nothing. */
  portsTaken?(): boolean
  /** Quick tries after a crash, each with its wait. */
  readonly retryDelaysMs?: readonly number[]
  /** How long a server must have served for its crash to get all quick tries again. */
  readonly stableUptimeMs?: number
  /** Whether this computer never gives up: it then tries again after a long wait. */
  keepTrying?(): boolean
  readonly longRetryMs?: number
  readonly clock?: Clock
}

/** How soon the server is there once another program has let go of its port. */
const PORT_RETRY_MS = 2_000

export type ServerSupervisor = ReturnType<typeof createServerSupervisor>

/**
 * Owns the one local server child from its fork to its end, and brings it back when it fails. It forks nothing itself:
 * whoever starts a child hands it over at once with `watch`, so that there is never a second one.
 */
export function createServerSupervisor({
  restart,
  stop,
  onReady,
  onUnavailable,
  onExhausted,
  portsTaken = () => false,
  log = () => {},
  retryDelaysMs = [1_000, 2_000, 4_000],
  stableUptimeMs = 60_000,
  keepTrying = () => false,
  longRetryMs = 300_000,
  clock = realClock,
}: ServerSupervisorNeeds) {
  let owned: Child | undefined
  let replaced: Child | undefined
  let readySince: number | undefined
  let stopped = false
  let paused = false
  let attempts = 0
  let cancelQueued: (() => void) | undefined
  let stopping: Promise<boolean> | undefined

  const held = () => stopped || paused
  const isCurrent = (child: Child | null | undefined) => child != null && child === owned && !stopped

  return {
    watch(child: Child) {
      if (owned || stopped) throw new Error('Cannot replace an owned server child')
      owned = child
      const off = child.on('exit', () => {
        off()
        exited(child)
      })
    },
    /** The child that lives, ready or not. */
    child: () => owned,
    ready,
    isCurrent,
    pause() {
      if (stopped) return
      paused = true
      cancel()
    },
    /** Ends the hold; a retry that it cancelled stays cancelled. */
    resume() {
      paused = false
    },
    shutdown(): Promise<boolean> {
      if (stopping) return stopping
      stopped = true
      cancel()
      stopping = owned ? stop(owned) : Promise.resolve(true)
      return stopping
    },
    /** Ends a server for another to take its place at once. False when it didn't end. */
    replace(child: Child): Promise<boolean> {
      replaced = child
      return stop(child)
    },
    startLater,
  }

  function ready(child: Child): boolean {
    if (!isCurrent(child)) return false
    readySince = clock.now()
    onReady(child)
    return true
  }

  function exited(child: Child) {
    if (child !== owned) return
    const wasReady = readySince !== undefined
    if (readySince !== undefined && clock.now() - readySince >= stableUptimeMs) attempts = 0
    owned = readySince = undefined
    onUnavailable()
    // A child that never got ready is its starter's to report.
    if (!wasReady) return
    if (child === replaced && !held()) queue(0, recover)
    else retrySoon()
  }

  function retrySoon() {
    if (held()) return
    const delay = retryDelaysMs[attempts]
    if (delay === undefined) return retryMuchLater()
    attempts += 1
    log(`server recovery attempt ${attempts}/${retryDelaysMs.length} in ${delay}ms`)
    queue(delay, recover)
  }

  function retryMuchLater() {
    if (held()) return
    if (!keepTrying()) return onExhausted()
    attempts = 0
    log(`server recovery: always-on home, trying again in ${longRetryMs}ms`)
    queue(longRetryMs, recoverOnceGone)
  }

  /** After a child that wouldn't stop: nothing starts beside it. */
  function recoverOnceGone() {
    return owned ? retryMuchLater() : recover()
  }

  async function recover() {
    const { proc, abort } = await restart().catch((error): ServerStartResult => {
      log(`server recovery failed: ${error.message}`)
      return { proc: null, abort: owned !== undefined }
    })
    if (held()) return
    if (proc && ready(proc)) return
    if (abort) retryMuchLater()
    else retrySoon()
  }

  /** Tries a first start again that never got ready: where it lacked a port, or on a computer that never gives up. */
  function startLater(start: () => Promise<boolean>): boolean {
    const lacksPort = portsTaken()
    if (held() || cancelQueued || readySince !== undefined || !(lacksPort || keepTrying())) return false
    if (!lacksPort) log(`server start: always-on home, trying again in ${longRetryMs}ms`)
    queue(lacksPort ? PORT_RETRY_MS : longRetryMs, async () => {
      if (readySince !== undefined) return
      const started = !owned && (await start().catch(startFailed))
      if (!started) startLater(start)
    })
    return true
  }

  function startFailed(error: Error) {
    log(`server start failed: ${error.message}`)
    return false
  }

  /** One wait at a time. */
  function queue(delay: number, run: () => unknown) {
    cancelQueued = clock.after(delay, () => {
      cancelQueued = undefined
      if (!held()) run()
    })
  }

  function cancel() {
    cancelQueued?.()
    cancelQueued = undefined
  }
}
