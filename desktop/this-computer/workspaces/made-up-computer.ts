import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { createCleanWorkspace, type SwapAnswer } from './clean-workspace.ts'

/** For tests: a computer whose one server moves between real folders, as told. */
export function createMadeUpComputer() {
  const home = mkdtempSync(join(tmpdir(), 'workspaces-'))
  const dataDir = join(home, 'data')
  mkdirSync(dataDir)
  const clock = createMadeUpClock()
  const lines: string[] = []
  const swaps: string[] = []
  const facts = {
    running: dataDir as string | undefined,
    allowed: true,
    /** The person's clicks on places. */
    clicks: 0,
    /** How the next swaps end; those after them succeed. */
    answers: [] as (SwapAnswer | Error | Promise<unknown>)[],
    /** A switch to a saved folder. */
    otherSwitch: Promise.resolve<unknown>(undefined),
  }
  const log = (line: string) => void lines.push(line.replaceAll(`${home}/`, ''))

  const clean = createCleanWorkspace({
    dataDir: () => dataDir,
    running: () => facts.running,
    async swap(dir, how) {
      swaps.push(`${relative(home, dir)}${how?.background ? ' behind' : ''}`)
      const answer = await facts.answers.shift()
      if (answer instanceof Error) throw answer
      if (answer) return answer as SwapAnswer
      facts.running = dir
      return { ok: true }
    },
    switchSettled: () => facts.otherSwitch,
    allowed: () => facts.allowed,
    turn: () => facts.clicks,
    isElsewhere: () => false,
    afterSwap: [],
    clock,
    t: englishText.t,
    log,
  })
  return { home, dataDir, clean, clock, facts, swaps, lines, log }
}
