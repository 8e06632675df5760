import { endGroup, endProcess, isStopped, processesOf, workOf } from '../processes.ts'
import { isHeld } from './held-pages.ts'
import type { Session } from './session.ts'
import { watchSilence } from './silence.ts'

/** How often it is looked at. A computer that sleeps, or stands still as a whole, loses one look. */
const everyMs = 10_000
/**
 * For how many looks in a row an engine may say nothing. Whatever it honestly waits for without a disk, such as another
 * program's answer, is there sooner. One that has never answered has nothing to lose.
 */
const most = { silent: 4, new: 2 }

/**
 * Ends an engine that stands still, or the one helper of it that does: each window would stay as it is until the person ends
 * the app. Another one comes by itself.
 */
export function endWhatStandsStill({
  engine,
  root,
  log,
}: {
  engine: number
  root: Pick<Session, 'send' | 'onEnd'>
  log: (line: string) => void
}) {
  const silentLooks = watchSilence(engine, findHelpers)
  /** The work that each process had done when it was last found stopped. */
  const stopped = new Map<number, number>()
  let zygotes: readonly number[] = []
  let helpers: readonly number[] = []

  const looks = setInterval(() => {
    if (!zygotes.length) zygotes = processesOf(engine, 'zygote')
    const silent = silentLooks()
    for (const one of [engine, ...zygotes, ...helpers]) if (staysStopped(one)) end(one)
    if (silent === (helpers.length ? most.silent : most.new)) end(engine)
  }, everyMs).unref()
  root.onEnd(() => clearInterval(looks))

  async function findHelpers() {
    const { processInfo } = await root.send('SystemInfo.getProcessInfo').catch(() => ({ processInfo: [] }))
    helpers = processInfo.filter(({ type }) => type !== 'browser').map(({ id }) => id)
  }

  /** Since the last look. One that worked meanwhile is only slowed down, as by a program that saves power. */
  function staysStopped(process: number): boolean {
    const before = stopped.get(process)
    stopped.delete(process)
    if (!isStopped(process) || isHeld(process)) return false
    const now = workOf(process)
    stopped.set(process, now)
    return now === before
  }

  function end(process: number) {
    log(`a process of the engine stands still and is ended: ${process}`)
    if (helpers.includes(process)) endProcess(process)
    // Without the process that makes those of its pages, it could show none any more.
    else endGroup(engine)
  }
}
