import { reasonOf } from '../../ground/steps.ts'
import { refuseWithoutFiles } from './failure.ts'
import type { OneHomeJournal } from './journal.ts'
import type { Move } from './move.ts'
import { copyWait } from './pauses.ts'
import { turnTheirLines } from './their-lines.ts'

/** Nobody typed or clicked in the window for as long before this computer stops. */
const QUIET_MS = 30_000
const BUSY_POLL_MS = 5_000

/** Everything goes while the person works on. */
export async function copy(move: Move, journal: OneHomeJournal): Promise<boolean> {
  const { needs } = move
  move.heldBy = null
  if (await move.isQueued()) return false
  try {
    await turnTheirLines(move, 'returning')
    if (journal.nothingSent) move.journal.change({ nothingSent: undefined })
    refuseWithoutFiles(await needs.send.move({}))
  } catch (error) {
    if (Object(error).code !== 'outdated') return move.failed(error)
    await move.endTurn()
    return waitForUpdate(move, journal, error)
  }
  await checkAhead(move)
  await move.endTurn()
  move.journal.change({ phase: 'wait', retryAt: undefined, hourly: undefined, updating: undefined })
  return true
}

/** What is found whole now isn't asked about again while this computer stands still. */
async function checkAhead(move: Move) {
  try {
    await move.needs.send.check({ secrets: false, stopped: () => move.closed || move.keep.on() })
  } catch (error) {
    move.log(`one home: what has arrived is checked later (${reasonOf(error)})`)
  }
}

/** A Cloud that is too old updates by itself, which is no failure. */
function waitForUpdate({ journal, clock, log, later }: Move, { tries = 0 }: OneHomeJournal, error: unknown) {
  log(`one home: the move waits for My Cloud to update (${reasonOf(error)})`)
  const wait = copyWait(tries + 1)
  journal.change({ phase: 'copy', updating: true, tries: tries + 1, retryAt: clock.now() + wait })
  later(wait)
  return false
}

/** For a quiet moment and this computer's turn. */
export async function wait(move: Move): Promise<boolean> {
  const typedAt = move.needs.lastInput()
  const quiet = move.clock.now() - typedAt
  // One that lies ahead comes from a wrong clock.
  if (quiet >= 0 && quiet < QUIET_MS) {
    move.noted = 'waiting_quiet'
    move.later(QUIET_MS - quiet)
    return false
  }
  if (await move.isQueued()) return false
  // Written before the server is asked: if the app ends in between, this computer counts as stopped.
  return freeze(move, move.journal.change({ phase: 'freeze' }))
}

/** This computer stops, unless some work holds it. */
export async function freeze(move: Move, { cloud }: OneHomeJournal): Promise<boolean> {
  const { needs, journal, clock } = move
  let answer: Awaited<ReturnType<typeof needs.local.freeze>>
  try {
    answer = await needs.local.freeze(cloud.origin, cloud.name)
  } catch (error) {
    return move.failed(error)
  }
  if ('busy' in answer) {
    move.heldBy = { name: answer.busy, ...(answer.what !== undefined && { what: answer.what }) }
    await move.endTurn()
    journal.change({ phase: 'wait' })
    move.later(BUSY_POLL_MS)
    return false
  }
  move.heldBy = null
  journal.change({ phase: 'final', frozenAt: clock.now() })
  return true
}
