import { watchDiskUse } from '../children/disk-use.ts'
import { isStopped, workOf } from '../processes.ts'

/**
 * Each call is a look at an engine, and says for how many in a row it has neither answered nor done anything, though nobody has
 * stopped it.
 */
export function watchSilence(engine: number, ask: () => Promise<unknown>): () => number {
  const usesDisk = watchDiskUse(engine)
  let work = 0
  let answered = true
  let looks = 0
  const settled = () => {
    answered = true
  }

  return () => {
    const before = work
    work = workOf(`${engine}/task/${engine}`)
    const atWork = usesDisk() || work !== before
    looks = answered || atWork || isStopped(engine) ? 0 : looks + 1
    if (answered) {
      answered = false
      ask().then(settled, settled)
    }
    return looks
  }
}
