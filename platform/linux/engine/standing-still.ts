import { watchDiskUse } from '../children/disk-use.ts'
import { endGroup, endProcess, isStopped, processesOf, workOf } from '../processes.ts'
import { isHeld } from './held-pages.ts'
import type { Session } from './session.ts'

/** How often it is looked at. A computer that sleeps, or stands still as a whole, loses one look. */
const everyMs = 10_000
/**
 * For how many looks in a row a process may stand still, stopped or only silent. Whatever an engine honestly waits for without
 * a disk, such as another program's answer, is there sooner. One that has never answered has nothing to lose.
 */
const most = { stopped: 2, silent: 4, new: 2 }

/**
 * Ends an engine that stands still, or the one helper of it that does: each window would stay as it is until the person ends
 * the app. Another one comes by itself.
 */
export function endWhatStandsStill({
  engine,
  root,
  wasSilent,
  log,
}: {
  engine: number
  root: Pick<Session, 'send' | 'onEnd'>
  /** Nobody stopped the engine: it waited for something in vain. */
  wasSilent: () => void
  log: (line: string) => void
}) {
  const usesDisk = watchDiskUse(engine)
  const counts = new Map<number, number>()
  let zygotes: readonly number[] = []
  let helpers: readonly number[] = []
  let work = 0
  let answered = true

  const looks = setInterval(() => {
    if (!zygotes.length) zygotes = processesOf(engine, 'zygote')
    const before = work
    work = workOf(`${engine}/task/${engine}`)
    const atWork = usesDisk() || work !== before
    const isSilent = !answered && !atWork
    if (isStopped(engine)) count(engine, true, most.stopped)
    else if (count(engine, isSilent, helpers.length ? most.silent : most.new)) wasSilent()
    for (const helper of [...zygotes, ...helpers]) count(helper, isStopped(helper) && !isHeld(helper), most.stopped)
    if (answered) void ask()
  }, everyMs).unref()
  root.onEnd(() => clearInterval(looks))

  async function ask() {
    answered = false
    const { processInfo } = await root.send('SystemInfo.getProcessInfo').catch(() => ({ processInfo: [] }))
    helpers = processInfo.filter(({ type }) => type !== 'browser').map(({ id }) => id)
    answered = true
  }

  /** Whether it has ended the process. */
  function count(process: number, standsStill: boolean, limit: number): boolean {
    const looks = standsStill ? (counts.get(process) ?? 0) + 1 : 0
    if (looks) counts.set(process, looks)
    else counts.delete(process)
    if (looks < limit) return false
    counts.delete(process)
    log(`a process of the engine stands still and is ended: ${process}`)
    if (helpers.includes(process)) endProcess(process)
    // Without the process that makes those of its pages, it could show none any more.
    else endGroup(engine)
    return true
  }
}
