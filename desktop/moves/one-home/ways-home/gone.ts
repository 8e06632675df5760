import { reasonOf } from '../../../ground/steps.ts'
import { awayIn, type OneHomeJournal } from '../journal.ts'
import type { Move } from '../move.ts'
import { homeAgain, LOST, NO_WAY_HOME, openWithoutAutomations } from './ended.ts'
import { resume } from './rest.ts'
import { markWritten } from './written-here.ts'

/**
 * The Cloud that this computer stopped for is gone: its own copy opens again, and the bots stay here. What was done there
 * follows as long as the service still holds it. Should it be wrong in calling it deleted, that comes after all, and what is
 * written here from now on is added to it.
 */
export async function homeGone(move: Move, from: OneHomeJournal, gone: 'deleted' | 'ended') {
  const { needs, journal, keep, clock, log } = move
  if (from.phase === 'home-again') return void journal.change(LOST)
  if (gone === 'ended') {
    // Only this computer's own stop may know of that move.
    if (!awayIn(journal.read())) journal.begin(from)
    stayHere()
    return homeAgain(move, gone)
  }
  const mark = () => markWritten(move).catch((error) => log(`one home: ${reasonOf(error)}`))
  if (needs.ownCopy()) await mark()
  if (!(await openWithoutAutomations(move))) return
  await mark()
  await resume(move)
  stayHere()
  log('one home: the Cloud this computer moved to is deleted; its own copy is open again, with every automation off')
  const { endedAt = clock.now(), forgot } = from
  // Without a copy as it was at the move, there is nothing to tell of.
  journal.begin({ ...from, ...NO_WAY_HOME, phase: 'back', gone, endedAt, told: forgot })
  needs.openLocal()

  function stayHere() {
    try {
      keep.turn(true, { auto: true })
    } catch {
      // The person is asked again before anything moves.
    }
  }
}
