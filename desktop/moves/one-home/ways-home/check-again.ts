import { underWay } from '../journal.ts'
import { gapsForLog, holdsAll } from '../missing.ts'
import type { Move } from '../move.ts'
import { sinceInput } from '../own-copy.ts'
import { notJoined } from '../rejoin.ts'
import { QUIET_MS } from './questions.ts'
import { waitHere } from './rest.ts'
import type { Stop } from './try.ts'
import { markFrom, whatIsHere } from './written-here.ts'

const MINUTE = 60_000

/**
 * Coming home again replaces a workspace that was in use until now: My Cloud must have all of it. Nothing is done here
 * from before that is looked at.
 */
export async function checkAgain(move: Move): Promise<Stop | undefined> {
  const { needs, journal, clock, log } = move
  const before = journal.read()
  // Once there is no turning back, what My Cloud lacks is what was written here since, and that is kept.
  if (!before?.rejoin || underWay(before)) return undefined
  await waitHere(move)
  // Should My Cloud end before it has said that it has all this, what came since the last look is added again, too.
  const here = await whatIsHere(move)
  const begun = clock.now()
  const report = await needs.send.check({ stopped: () => move.closed, secrets: false })
  if (holdsAll(report)) {
    markFrom(move, here)
    return sinceInput(move) < clock.now() - begun ? { soon: QUIET_MS } : undefined
  }
  log(
    `one home: this computer does not come home again after all: My Cloud lacks ${gapsForLog(report)} of what it holds now`,
  )
  const behind = { tries: 1, retryAt: clock.now() + MINUTE }
  return { over: { ...TURNED_BACK, ...notJoined(before), phase: 'back', behind } }
}

/** The move is as it was before the way home began. */
export const TURNED_BACK = {
  keptFrom: undefined,
  keptAt: undefined,
  switchBack: undefined,
  webhooks: undefined,
  stopThere: undefined,
  updating: undefined,
  retryAt: undefined,
  rejoin: undefined,
  tries: undefined,
}
