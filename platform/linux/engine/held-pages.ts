import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'

const moment = 1000
/** Ticks of ten milliseconds in it that an engine works which a page keeps busy. */
const busy = 25

/** Whether the engine itself, and not only its pages, has much to do right now. */
export async function isKeptBusy(engine: number): Promise<boolean> {
  const before = workOf(engine)
  await sleep(moment)
  return workOf(engine) - before >= busy
}

/** Has all of an engine's pages stand still until this is done, so that it gets to what the app asks of it. */
export async function holdPages(engine: number, run: () => Promise<unknown>) {
  const pages = pagesOf(engine)
  signal(pages, 'SIGSTOP')
  await run().catch(() => {})
  signal(pages, 'SIGCONT')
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
