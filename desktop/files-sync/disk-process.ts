import type { Child, StartChild } from '../../platform/children.ts'
import { realClock, wait } from '../ground/clock.ts'
import type { Log } from '../ground/log.ts'
import type { Fetch } from '../ground/requests.ts'
import type { AppWork, DiskWork } from './disk/disk.ts'
import type { TrashItem } from './landing.ts'
import { type Ask, createLine } from './process-line.ts'
import { sendForOther } from './requests-between.ts'
import { NoAnswerError } from './sync-client.ts'

/** For the system's list of processes. */
export const DISK_PROCESS = 'marlzelk-files'
const GONE_MS = 5_000
const gone = () => new NoAnswerError('the process for files has ended')
/** What a name with a date in it and the system's tools go by. */
const HANDED_ON = ['HOME', 'PATH', 'TZ', 'LANG', 'LC_ALL', 'TMPDIR', 'SystemRoot', 'USERPROFILE']

export type DiskProcess = ReturnType<typeof createDiskProcess>

/** Starts the disk's own process when something is asked of it, and as often as it ends before its time. */
export function createDiskProcess({
  startChild,
  diskProgram,
  stateFile,
  fetch,
  trashItem,
  mayLand,
  changed,
  progress,
  over,
  env = process.env,
  log,
}: Pick<AppWork, 'mayLand' | 'changed' | 'progress'> & {
  startChild: StartChild
  diskProgram: string
  stateFile: string
  fetch: Fetch
  trashItem: TrashItem
  /** From then on none is started. */
  over: AbortSignal
  env?: NodeJS.ProcessEnv
  log: Log
}) {
  let running: ReturnType<typeof begin> | undefined
  let asked = 0
  let ending: Promise<unknown> = Promise.resolve()

  return {
    ask: (async (name, ...values) => {
      // Two of them would write into one file.
      await ending
      over.throwIfAborted()
      running ??= begin()
      const { ready, line } = running
      asked += 1
      try {
        await ready
        return await line.ask(name, ...values)
      } finally {
        asked -= 1
      }
    }) as Ask<DiskWork>,
    /** Nothing has to be watched. */
    rest() {
      if (asked === 0) void end()
    },
    end,
  }

  /** Settles once it is gone, whatever it was doing: it is made for that. */
  function end(): Promise<unknown> {
    if (running) {
      const { child, line, ended } = running
      running = undefined
      child.stop('at-once')
      line.end(gone())
      // One that a dead disk holds does nothing more once that lets go of it.
      ending = Promise.race([ended, wait(realClock, GONE_MS)])
    }
    return ending
  }

  function begin() {
    const started = Promise.withResolvers<void>()
    const ended = Promise.withResolvers<void>()
    started.promise.catch(() => {})
    const requests = sendForOther(fetch)
    const environment = HANDED_ON.flatMap((name) => (env[name] === undefined ? [] : [[name, env[name]]]))
    const child: Child = startChild(diskProgram, {
      name: DISK_PROCESS,
      args: [stateFile],
      env: Object.fromEntries(environment),
    })
    const mine: AppWork = {
      ...requests,
      async trash(path, as) {
        await trashItem(path, as)
      },
      mayLand,
      changed,
      progress,
      log,
    }
    const line = createLine<DiskWork>({
      post(message) {
        try {
          child.post(message)
        } catch {
          // It is gone, which is told below.
        }
      },
      mine,
    })
    child.errors.on('data', (text) => log(`files: ${String(text).trim()}`))
    child.output.resume()
    child.on('message', (message) => {
      if (message === 'ready') started.resolve()
      else line.hear(message)
    })
    child.on('exit', (code) => {
      if (running?.child === child) {
        log(`files: their process ended with ${code}`)
        running = undefined
      }
      requests.end()
      line.end(gone())
      started.reject(gone())
      ended.resolve()
    })
    return { child, line, ready: started.promise, ended: ended.promise }
  }
}
