import { sameCloud } from '../../cloud/clouds/same-cloud.ts'
import { settle, steady } from './done.ts'
import { MoveError } from './failure.ts'
import { leftFor } from './following.ts'
import { awayIn, type OneHomeJournal } from './journal.ts'
import type { Look, Move } from './move.ts'
import type { OneHomeCloud } from './needs.ts'
import { ownCopyRuns } from './own-copy.ts'
import { aboutPhase } from './phases.ts'
import { forgetWritten, isMarked } from './ways-home/written-here.ts'
import { leaveWhoWentOn } from './went-on.ts'

const MINUTE = 60_000

/** What can end a look at the move before any of its steps runs, by what then holds. The first that says so ends it. */
interface Guard {
  readonly name: string
  ends(move: Move, look: Look): boolean | Promise<boolean>
}

/** The order decides: whoever adds a guard, think of a computer that stands still. */
export const GUARDS: readonly Guard[] = [
  { name: 'the app opens again', ends: ({ restarting }) => restarting },
  { name: 'another workspace runs here', ends: ownCopyWaits },
  { name: 'this computer could not go on yet', ends: thawWaits },
  { name: 'another account is signed in', ends: anotherAccount },
  { name: 'the app knows of no home', ends: homeUnknown },
  { name: 'the home is gone', ends: homeGone },
  { name: 'automations go on here', ends: switchingBack },
  { name: 'this computer stands still again', ends: standsStillAgain },
  { name: 'bots that live in teams work here again', ends: workHereAgain },
  { name: 'the home goes on after all', ends: livesAgain },
  { name: 'the person keeps the bots here', ends: keptHere },
  { name: 'no move may begin', ends: mayNotBegin },
  { name: 'the move is done', ends: isDone },
  { name: 'the home ended', ends: homeEnded },
  {
    name: 'the switch waits',
    ends: ({ journal, later }, { waits }) => phaseOf(journal.read()) === 'switch' && waitFor(later, waits),
  },
  { name: 'the move may not go on', ends: mayNotGoOn },
]

const phaseOf = (journal: OneHomeJournal | null) => journal?.phase
/** Before the switch, the bots' home is here. */
const isBeforeSwitch = (journal: OneHomeJournal | null): journal is OneHomeJournal =>
  journal !== null && aboutPhase(journal.phase).moving === true && !awayIn(journal)
const isOthers = (journal: OneHomeJournal | null, { said }: Look): journal is OneHomeJournal =>
  journal !== null && said !== null && said.account !== journal.cloud.account

function waitFor(later: Move['later'], ms: number) {
  if (ms > 0) later(ms)
  return ms > 0
}

/** All that a move asks of this computer would fail, and letting it go on would take the person's window away. */
async function ownCopyWaits(move: Move, look: Look) {
  const journal = move.journal.read()
  if (!journal || move.needs.ownCopy()) return false
  const { moving, frozen, away } = aboutPhase(journal.phase)
  if (!journal.thaw && !frozen && (!moving || isOthers(journal, look))) return false
  // Until the last step is done, nothing runs by itself in either place.
  if (away && ((await homeLost(move, look)) || (await ownCopyRuns(move, look)))) return false
  return waitForOwnCopy(move)
}

/** There is no last step any more, and the way home begins in any workspace. */
const homeLost = async (move: Move, { said, cloud }: Look) =>
  cloud?.ended === true || (await leftFor(move, said)) !== null

function waitForOwnCopy(move: Move): true {
  if (move.noted !== 'local_unavailable' && !move.heldOff) {
    move.log("one home: the move waits until this computer's own copy runs")
  }
  move.heldOff = true
  move.noted = 'local_unavailable'
  move.later(MINUTE)
  return true
}

/** Whoever is signed in: nobody's bots may stand still for a move that failed. */
async function thawWaits(move: Move) {
  return move.journal.read()?.thaw === true && !(await move.thaw())
}

/**
 * A move belongs to the account that it began with. Once that has left this computer, it keeps bots that are here from no other
 * Cloud. They may still be somebody else's: none goes to the next account's before the person says so.
 */
async function anotherAccount(move: Move, look: Look) {
  const { journal, keep, needs } = move
  const { ready, moves } = look.said ?? {}
  const before = journal.read()
  if (!isOthers(before, look)) return false
  if (aboutPhase(before.phase).frozen) await move.failed(otherAccount(move))
  if (!ready || !moves || !needs.isOnlyAccount?.() || !areHere(journal.read())) return true
  keep.turn(true)
  journal.drop()
  return false
}

/** All of them, with nothing left to do before they work as they did. */
function areHere(journal: OneHomeJournal | null): boolean {
  if (journal?.phase === 'back') return !journal.thaw && !journal.switchBack && !journal.behind
  return isBeforeSwitch(journal) && !journal.thaw
}

export const otherAccount = ({ t }: Move) => new MoveError(t('native.cloud.otherAccount'), { code: 'other_account' })

/**
 * This computer's folder alone may know where its bots live, as where nothing else was copied to a new one. What they did there
 * comes here by the journal.
 */
async function homeUnknown({ journal, keep, needs, clock }: Move, { cloud }: Look) {
  const before = journal.read()
  const isWanted = before === null && cloud?.ready && keep.on()
  if (!(cloud?.ended || isWanted) || !cloud.origin) return false
  if (before && (before.phase !== 'back' || before.endedAt !== undefined)) return false
  const marker = await needs.local.marker().catch(() => undefined)
  if (!marker?.frozen || marker.place || !sameCloud({ origin: marker.cloud }, cloud)) return false
  journal.begin({ phase: 'done', cloud: homeAt(cloud, cloud.origin), startedAt: clock.now() })
  return false
}

/** As the journal keeps it. */
const homeAt = ({ account, machine, id, name }: OneHomeCloud, origin: string) => ({
  ...{ origin, account, machine },
  ...(id !== undefined && { id }),
  ...(name !== undefined && { name }),
})

/** The service is asked only about a Cloud that isn't My Cloud any more. */
async function homeGone(move: Move, { said }: Look) {
  const { ways, needs } = move
  if (!ways.gone || !needs.gone) return false
  const left = await leftFor(move, said)
  const word = left && (await needs.gone(left.cloud.origin).catch(() => null))
  // Until it is deleted, what one that ended still holds is on its way.
  if (!word || (word === 'ended' && left.phase === 'home-again')) return false
  await ways.gone(move, left, word)
  return true
}

async function switchingBack(move: Move) {
  const journal = move.journal.read()
  return journal?.phase === 'back' && journal.switchBack !== undefined && ((await move.ways.switchBack?.(move)) ?? true)
}

/**
 * Its folder was put back to a day on which the bots lived on a Cloud that has ended since. Nobody else has them by now, and
 * they would stand still for good.
 */
async function standsStillAgain({ journal, needs, log }: Move) {
  const { phase, cloud, endedAt, gone, elsewhere } = journal.read() ?? {}
  if (phase !== 'back' || endedAt === undefined) return false
  const marker = await needs.local.marker().catch(() => undefined)
  if (!marker?.frozen || marker.place || marker.cloud !== cloud?.origin) return false
  await needs.local.unfreeze(gone || elsewhere ? { automations: 'off' } : { moved: true })
  log('one home: this computer stood still for a home that has ended, and goes on')
  needs.openLocal()
  return false
}

/** After their home ended, its folder was put back to a day on which they were here. */
async function workHereAgain(move: Move) {
  const { phase, endedAt } = move.journal.read() ?? {}
  if (phase === 'back' && endedAt !== undefined && move.needs.ownCopy()) await leaveWhoWentOn(move)
  return false
}

async function livesAgain(move: Move, look: Look) {
  await move.ways.lives?.(move, look)
  return false
}

async function keptHere(move: Move, look: Look) {
  const { ways, keep, journal } = move
  await ways.byThemselves?.(move, look)
  const now = journal.read()
  // Whoever has no home any more comes home in any case.
  if (now?.phase === 'home-again' || (awayIn(now) && look.cloud?.ended)) return false
  if (now?.phase !== 'keeping' && !keep.on()) return false
  if (isBeforeSwitch(now)) await giveUp(move, look, now)
  else if (now) await ways.keepHere?.(move, look)
  return true
}

/** My Cloud may have taken what only one place can use: this computer goes on with it, and My Cloud stops. */
async function giveUp(move: Move, { cloud }: Look, before: OneHomeJournal) {
  const { journal, needs, later } = move
  if (!(await move.goOnHere(before))) return
  journal.change({ phase: 'copy', paused: true })
  if (!cloud?.ended && !needs.send.tookNothing(before.cloud.origin)) {
    // It is tried again when My Cloud comes back.
    if (!cloud?.ready) return
    if (!(await needs.send.takeBack().catch(() => false))) return later(15 * MINUTE)
  }
  journal.drop()
}

/** Where there is no move yet, this begins one, or ends the look. */
async function mayNotBegin(move: Move, { cloud }: Look) {
  const { needs, journal, log, clock } = move
  const before = journal.read()
  if (before && before.phase !== 'back') return false
  if (!cloud?.ready || !cloud.moves || cloud.ended || !cloud.origin) {
    ask(move, false)
    return true
  }
  if (!needs.ownCopy()) return waitForOwnCopy(move)
  const frozen = await needs.local.frozen().catch(() => null)
  if (frozen !== false) {
    move.noted = frozen ? 'frozen_without_move' : 'local_unavailable'
    log(
      frozen
        ? 'one home: this computer is frozen with no move under way'
        : "one home: this computer's server did not say whether it is frozen",
    )
    if (frozen === null) move.later(MINUTE)
    return true
  }
  move.heldOff = false
  ask(move, (await needs.choosing?.().catch(() => false)) ?? false)
  if (move.choosing) return true
  // What was done there may never have come here, and still does should that Cloud end before the bots live there again.
  const lives = before?.lives && sameCloud(before.cloud, cloud) && isMarked(move)
  if (!lives) forgetWritten(move)
  journal.begin({
    phase: 'copy',
    ...(lives ? { lives } : { nothingSent: true }),
    cloud: homeAt(cloud, cloud.origin),
    startedAt: clock.now(),
  })
  return false
}

/** Which bots go, for as long as a move would begin. */
function ask(move: Move, choosing: boolean) {
  if (choosing === move.choosing) return
  move.choosing = choosing
  move.publish()
}

async function isDone(move: Move, look: Look) {
  if (phaseOf(move.journal.read()) !== 'done') return false
  // Also when the home ended: only computers that are known to have moved are named to come home.
  await settle(move)
  if (look.cloud?.ended) return false
  await steady(move, look)
  return true
}

async function homeEnded(move: Move, look: Look) {
  const journal = move.journal.read()
  const isOver = journal?.phase === 'home-again' || (awayIn(journal) && look.cloud?.ended === true)
  if (!isOver) return false
  if (journal?.phase === 'home-again' && waitFor(move.later, look.waits)) return true
  await move.ways.ended?.(move, look)
  return true
}

async function mayNotGoOn(move: Move, { said, cloud, waits }: Look) {
  const { journal, later } = move
  const before = journal.read()
  if (!isBeforeSwitch(before)) return false
  // Without its word of now, nobody knows whether the service lets this account move.
  const isOff = said?.verified === true && !said.moves
  if (cloud?.ended || isOff) {
    if (!(await move.goOnHere(before))) return true
    if (cloud?.ended) journal.drop()
    else if (!before.paused) journal.change({ phase: 'copy', paused: true })
    return true
  }
  if (!cloud?.ready) {
    if (aboutPhase(before.phase).frozen) {
      await move.failed(new MoveError('My Cloud is not ready.', { code: 'not_ready' }))
    }
    return true
  }
  if (before.paused) journal.change({ paused: undefined })
  return before.phase === 'copy' && waitFor(later, waits)
}
