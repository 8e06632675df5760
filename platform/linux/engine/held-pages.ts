import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { endGroup } from './earlier-engine.ts'
import type { Engine } from './engine.ts'
import type { Session } from './session.ts'

const moment = 1000
/** Milliseconds that the engine may take to get to the next page, and moments of work in a row that are no mere loading. */
const jam = 3000
const long = 3
/** Ticks of ten milliseconds in it that an engine works which a page keeps busy. */
const busy = 25

/**
 * Ends a page while the engine itself, and not only its pages, has much to do. All of them stand still meanwhile, so that
 * the engine gets to the order.
 */
export async function endBusyPage(engine: Pick<Engine, 'pid'>, page: Session) {
  const pid = engine.pid()
  if (!pid || !(await isKeptBusy(pid))) return
  const pages = pagesOf(pid)
  signal(pages, 'SIGSTOP')
  page.send('Page.stopLoading')
  page.send('Page.crash')
  // Answered by the engine alone, once the order is on its way.
  await page.send('Target.getTargetInfo').catch(() => {})
  signal(pages, 'SIGCONT')
}

/**
 * Ends the engine while what a page had asked for before it was left still keeps it from the next one, as thousands of
 * cookies do for minutes. A new engine has forgotten all that, and loads what is `awaited`.
 */
export async function endJammedEngine(engine: Pick<Engine, 'pid'>, awaited: () => boolean) {
  await sleep(jam, undefined, { ref: false })
  const pid = engine.pid()
  for (let looks = 0; looks < long; looks += 1) if (!pid || !awaited() || !(await isKeptBusy(pid))) return
  // Asked to close, it would end the pages for good.
  if (awaited()) endGroup(pid)
}

async function isKeptBusy(engine: number): Promise<boolean> {
  const before = workOf(engine)
  await sleep(moment)
  return workOf(engine) - before >= busy
}

function signal(processes: readonly number[], name: NodeJS.Signals) {
  for (const pid of processes) {
    try {
      process.kill(pid, name)
    } catch {
      // It has just ended.
    }
  }
}

function pagesOf(engine: number): number[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map(Number)
    .filter((pid) => Number(factsOf(pid)[2]) === engine && read(pid, 'cmdline').includes('--type=renderer'))
}

/** The time that the processor has spent on it. */
const workOf = (pid: number) => Number(factsOf(pid)[11]) + Number(factsOf(pid)[12])

/** Its name comes first, and may hold anything. */
const factsOf = (pid: number) => read(pid, 'stat').split(') ').at(-1)?.split(' ') ?? []

/** Empty for a process that has ended. */
function read(pid: number, name: string): string {
  try {
    return readFileSync(`/proc/${pid}/${name}`, 'latin1')
  } catch {
    return ''
  }
}
