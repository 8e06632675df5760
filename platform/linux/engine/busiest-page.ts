import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'

/** Milliseconds, and the ticks of ten milliseconds in it that a page which is to be ended has worked at least. */
const [moment, busy] = [200, 5]

/** Ends the page process that works most right now, without the engine's help: such a page may keep that busy, too. */
export async function endBusiestPage(engine: number | undefined) {
  const before = workOfPages(engine)
  await sleep(moment)
  const grown = [...workOfPages(engine)].map(([pid, work]) => ({ pid, work: work - (before.get(pid) ?? work) }))
  const busiest = grown.sort((one, other) => other.work - one.work)[0]
  if (busiest && busiest.work >= busy) process.kill(busiest.pid, 'SIGKILL')
}

/** The time that the processor has spent on each page process of an engine. */
function workOfPages(engine: number | undefined): Map<number, number> {
  const found = new Map<number, number>()
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    try {
      // Its name comes first, and may hold anything.
      const facts = readFileSync(`/proc/${pid}/stat`, 'latin1').split(') ').at(-1)?.split(' ') ?? []
      const [group, user, system] = [facts[2], facts[11], facts[12]].map(Number)
      if (group !== engine || !readFileSync(`/proc/${pid}/cmdline`, 'latin1').includes('--type=renderer')) continue
      found.set(Number(pid), Number(user) + Number(system))
    } catch {
      // It has just ended.
    }
  }
  return found
}
