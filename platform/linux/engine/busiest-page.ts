import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'

const moment = 1000
/** Ticks of ten milliseconds in it that an engine works which a page keeps busy, and the page. It waits for the engine. */
const busy = { engine: 25, page: 10 }

/**
 * Ends the page process that works most right now, without the help of the engine that it keeps busy. While the engine
 * has little to do itself, no page is in anybody's way: the busiest may then be one that just does its work.
 */
export async function endBusiestPage(engine: number | undefined) {
  const before = workOfAll(engine)
  await sleep(moment)
  const grown = [...workOfAll(engine)].map(([pid, work]) => ({ pid, work: work - (before.get(pid) ?? work) }))
  const [busiest] = grown.filter(({ pid }) => pid !== engine).sort((one, other) => other.work - one.work)
  const isKeptBusy = grown.some(({ pid, work }) => pid === engine && work >= busy.engine)
  if (isKeptBusy && busiest && busiest.work >= busy.page) process.kill(busiest.pid, 'SIGKILL')
}

/** The time that the processor has spent on an engine and on each of its page processes. */
function workOfAll(engine: number | undefined): Map<number, number> {
  const found = new Map<number, number>()
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    try {
      // Its name comes first, and may hold anything.
      const facts = readFileSync(`/proc/${pid}/stat`, 'latin1').split(') ').at(-1)?.split(' ') ?? []
      const [group, user, system] = [facts[2], facts[11], facts[12]].map(Number)
      if (group !== engine) continue
      const isPage = readFileSync(`/proc/${pid}/cmdline`, 'latin1').includes('--type=renderer')
      if (!isPage && Number(pid) !== engine) continue
      found.set(Number(pid), Number(user) + Number(system))
    } catch {
      // It has just ended.
    }
  }
  return found
}
