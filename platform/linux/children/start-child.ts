import type { ChildProcess } from 'node:child_process'
import { constants } from 'node:os'
import { Readable } from 'node:stream'
import type { StartChild } from '../../children.ts'
import { createEmitter } from '../../emitter.ts'
import { type ChildAhead, spawnChild, startEnvironment } from './child-ahead.ts'
import { watchDiskUse } from './disk-use.ts'
import { watchListeningSocket } from './listening-socket.ts'

interface Events {
  spawn: undefined
  message: unknown
  exit: number
}

/**
 * Starts programs of the app's own on this very Node.js. The port is Node's channel between the two processes:
 * `process.on('message', …)` and `process.send(…)` in the child.
 *
 * The channel also closes when this process is killed, which is how a child learns that it must end:
 *
 *     process.on('disconnect', () => process.exit())
 *     process.on('message', (message) => …)
 */
export function createStartChild({
  ahead,
  log,
}: {
  /** For the first child. */
  ahead?: ChildAhead
  log: (line: string) => void
}): StartChild {
  return (entry, { name, env, args = [], port: kept }) => {
    const { on, emit } = createEmitter<Events>()
    const program = { entry, args, env }
    const begun = ahead?.take({ name, env, port: kept }, program)
    const child = begun ?? start()
    const listening = new Map<number, () => boolean>()
    let usedDisk: (() => boolean) | undefined

    if (begun) setImmediate(emit, 'spawn', undefined)
    else child?.on('spawn', () => emit('spawn', undefined))
    child?.on('message', (message) => emit('message', message))
    child?.on('exit', (code, signal) => emit('exit', code ?? 128 + (signal ? constants.signals[signal] : 0)))
    child?.on('error', (error) => {
      if (!child.pid) failed(error)
    })

    return {
      get pid() {
        return child?.pid
      },
      output: child?.stdout ?? Readable.from([]),
      errors: child?.stderr ?? Readable.from([]),
      post(message) {
        if (!child?.connected) throw new Error(`${name} is gone`)
        // Whether it arrived shows in the child's end, not here.
        child.send(message as object, () => {})
      },
      stop: (how) => child?.kill(how ? 'SIGKILL' : 'SIGTERM') ?? false,
      listensOn(port) {
        if (!child?.pid) return false
        const listens =
          listening.get(port) ?? watchListeningSocket(child.pid, port, kept?.number === port ? kept : undefined)
        listening.set(port, listens)
        return listens()
      },
      usesDisk() {
        if (!child?.pid) return false
        usedDisk ??= watchDiskUse(child.pid)
        return usedDisk()
      },
      on,
    }

    function start(): ChildProcess | undefined {
      try {
        const started = spawnChild({ name, env: startEnvironment(env), port: kept })
        // Where no file can be opened for it, it has nothing but an error, which comes soon.
        started.send?.(program, () => {})
        return started
      } catch (error) {
        setImmediate(failed, error)
      }
    }

    function failed(error: unknown) {
      log(`${name} did not start: ${error instanceof Error ? error.message : error}`)
      emit('exit', -1)
    }
  }
}
