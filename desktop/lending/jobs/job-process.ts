import { fileURLToPath } from 'node:url'
import type { Child, StartChild } from '../../../platform/children.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { STOPPED } from './refusal.ts'
import { endGroup } from './terminal/process-groups.ts'
import type { Works } from './works.ts'

/** For the system's list of processes. */
export const JOB_PROCESS = 'marlzelk-lent-jobs'
/** After a stop, or the request to end. */
const SILENT_MS = 5_000
const QUIET_MS = 60_000

type Asked<Work extends keyof Works> = Parameters<Works[Work]>[0]
type Answer<Work extends keyof Works> = Awaited<ReturnType<Works[Work]>>

export type Ask = { id: number; work: keyof Works; asked: Asked<keyof Works> } | { stop: number }
export type Told =
  | { id: number; answer: unknown }
  | { id: number; error: { message: string; code?: string } }
  /** The process groups whose end is still to be seen to. */
  | { groups: readonly number[] }
  | { shellPath: string }
  /** Whether a later job goes on with something that it has, though nothing may run. */
  | { isKept: boolean }

interface Running {
  readonly child: Child
  readonly ended: Promise<void>
  /** What it owes an answer to. */
  readonly owed: Map<number, PromiseWithResolvers<unknown>>
  groups: readonly number[]
  isKept: boolean
  /** It has said something, and so hears what it is told. */
  readonly listens: PromiseWithResolvers<void>
  callOffEnd(): void
}

export type JobProcess = ReturnType<typeof createJobProcess>

/**
 * A process that does what could hold up the app for ever: one look at a disk that doesn't answer is enough to keep a
 * process from ending. This one can be killed. It starts with the first work, and ends after a quiet minute.
 */
export function createJobProcess({
  startChild,
  log,
  env = process.env,
  clock = realClock,
  killGroup = endGroup,
}: {
  startChild: StartChild
  log: Log
  env?: NodeJS.ProcessEnv
  clock?: Clock
  killGroup?: (group: number) => unknown
}) {
  let current: Running | undefined
  let count = 0
  let known: readonly string[] = []

  function start(): Running {
    const entry = fileURLToPath(new URL('./serve-jobs.ts', import.meta.url))
    const child = startChild(entry, { name: JOB_PROCESS, env: env as Record<string, string>, args: known })
    const end = Promise.withResolvers<void>()
    const running: Running = {
      child,
      ended: end.promise,
      owed: new Map(),
      groups: [],
      isKept: false,
      listens: Promise.withResolvers(),
      callOffEnd() {},
    }
    for (const output of [child.output, child.errors]) {
      output.setEncoding('utf8').on('data', (said: string) => log(`lent jobs: ${said.trimEnd()}`))
    }
    child.on('message', (told) => hear(running, told as Told))
    child.on('exit', () => {
      drop(running, 'The work was cut off on this computer. Inspect the result before retrying.')
      end.resolve()
    })
    return running
  }

  function hear(running: Running, told: Told) {
    running.listens.resolve()
    if ('groups' in told) running.groups = told.groups
    else if ('shellPath' in told) known = [told.shellPath]
    else if ('isKept' in told) running.isKept = told.isKept
    else {
      const owed = running.owed.get(told.id)
      running.owed.delete(told.id)
      if ('error' in told) owed?.reject(Object.assign(new Error(told.error.message), { code: told.error.code }))
      else owed?.resolve(told.answer)
    }
    running.callOffEnd()
    const isQuiet = running.owed.size === 0 && running.groups.length === 0 && !running.isKept
    if (isQuiet) running.callOffEnd = clock.after(QUIET_MS, () => drop(running))
  }

  /** Ends it by force, with all that it has started, and waits for nothing. */
  function drop(running: Running, why = STOPPED) {
    if (current === running) current = undefined
    running.callOffEnd()
    running.child.stop('at-once')
    for (const group of running.groups) killGroup(group)
    running.groups = []
    for (const owed of running.owed.values()) owed.reject(new Error(why))
    running.owed.clear()
  }

  return {
    /** Fails as the work does. Once it is stopped, it has five seconds to say how it ended. */
    async ask<Work extends keyof Works>(work: Work, asked: Asked<Work>, signal: AbortSignal): Promise<Answer<Work>> {
      if (signal.aborted) throw new Error(STOPPED)
      current ??= start()
      const running = current
      const id = ++count
      const owed = Promise.withResolvers<unknown>()
      running.owed.set(id, owed)
      running.callOffEnd()
      let callOff = () => {}
      function stop() {
        void post(running, { stop: id })
        callOff = clock.after(SILENT_MS, () => drop(running))
      }
      signal.addEventListener('abort', stop)
      void post(running, { id, work, asked })
      try {
        return (await owed.promise) as Answer<Work>
      } finally {
        signal.removeEventListener('abort', stop)
        callOff()
      }
    },
    isRunning: () => current !== undefined,
    /** With all that those before have left running. */
    endCommands() {
      // What began alone is no command, and goes by a number below zero.
      for (const group of current?.groups ?? []) if (group > 0) killGroup(group)
    },
    /** Settles once it has ended, or can't be waited for. */
    async close() {
      const running = current
      if (!running) return
      running.child.stop()
      await Promise.race([running.ended, wait(clock, SILENT_MS)])
      drop(running)
    },
  }
}

async function post({ child, listens }: Running, ask: Ask) {
  await listens.promise
  try {
    child.post(ask)
  } catch {
    // It is gone, and whoever waits for it hears that.
  }
}
