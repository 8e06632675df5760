import { reasonOf } from '../../../ground/steps.ts'
import { type OneHomeJournal, underWay } from '../journal.ts'
import type { Look, Move } from '../move.ts'
import { notJoined } from '../rejoin.ts'
import { TURNED_BACK } from './check-again.ts'
import { comeHome } from './come-home.ts'
import { resume } from './rest.ts'
import { forgetWritten } from './written-here.ts'

/** The person keeps the bots here, or has just stopped doing so. */
export async function keepHere(move: Move, look: Look) {
  const before = move.journal.read()
  if (before?.phase === 'back') return tellKept(move, before)
  if (before?.phase === 'keeping' && !move.keep.on() && !underWay(before)) return turnBack(move, before)
  await comeHome(move, look)
}

/** Nothing has changed on either side yet. */
async function turnBack(move: Move, before: OneHomeJournal) {
  const { keptFrom } = before
  await resume(move)
  forgetWritten(move)
  move.journal.change({
    ...TURNED_BACK,
    ...notJoined(before),
    phase: keptFrom === 'switch' || keptFrom === 'back' ? keptFrom : 'done',
  })
  // The move goes on from there.
  move.onTime()
}

/** The hosted service hears once that this computer's bots live here again, if it knows that they had moved. */
async function tellKept({ needs, journal, log, onceAnHour }: Move, { kept, reported, keptTold }: OneHomeJournal) {
  if (!needs.reportKept || !kept || reported === undefined || keptTold || !onceAnHour.may('kept')) return
  const heard = await needs.reportKept().catch((error) => {
    log(`one home: the Admin is told this computer keeps its bots later (${reasonOf(error)})`)
    return false
  })
  if (heard) journal.change({ keptTold: true })
  else onceAnHour.failed('kept')
}
