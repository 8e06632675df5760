import { waitOfLimit } from '../../../cloud/cloud-account/code-allowance.ts'
import { isWithin } from '../../../ground/clock.ts'
import { reasonOf } from '../../../ground/steps.ts'
import { giveBack } from '../give-back.ts'
import { underWay } from '../journal.ts'
import type { Look, Move } from '../move.ts'
import { ABSENT_MS, ownCopyRuns, sinceInput } from '../own-copy.ts'
import { checkAgain } from './check-again.ts'
import { isBusyThere, QUIET_MS, quietHereIn, quietIn } from './questions.ts'
import { letRest, resume, waitHere } from './rest.ts'
import type { Stop, Try } from './try.ts'
import { canStopThere, decideSwitches } from './what-comes-back.ts'
import { forgetWritten, keepWritten, markWritten } from './written-here.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
/** My Cloud rests no longer than this only because something here has to be waited for. */
const REST_WAIT_MS = 5 * MINUTE
const RETRY_MAX_MS = 6 * HOUR
const DOUBLINGS_MAX = 8

interface Step {
  readonly name: string
  /** Nothing when the next one may follow. */
  run(move: Move, one: Try): Promise<Stop | undefined>
  /** How long a failure waits. */
  readonly failsFor?: number
}

/** The way home: nothing changes on either side before this computer opens. */
const STEPS: readonly Step[] = [
  { name: 'My Cloud has again what it lost', run: makeWhole },
  { name: 'it is known what My Cloud never heard of', run: markUnheard },
  { name: 'everybody is quiet', run: async (move) => soon(await quietIn(move)) },
  { name: 'My Cloud rests', run: rest },
  { name: 'its backup is here', run: stage },
  { name: 'the person still wants it', run: async (move) => (isWanted(move) ? undefined : { over: null }) },
  { name: 'it is known what goes on here', run: decideSwitches },
  { name: 'My Cloud can stop its part', run: canStopThere },
  { name: 'My Cloud only waits from now on', run: ready },
  { name: 'My Cloud lacks nothing', run: checkAgain },
  { name: 'nobody types', run: async (move) => soon(quietHereIn(move)) },
  { name: 'My Cloud rested all the time', run: hasRested },
  { name: 'this computer opens', run: open, failsFor: MINUTE },
  { name: 'the backup is in place', run: restore },
]

/** One try, or what a wait left of it. */
export async function comeHome(move: Move, look: Look) {
  const { needs, journal, clock, later } = move
  if (journal.read()?.phase !== 'keeping') enter(move)
  const { retryAt = 0 } = journal.read() ?? {}
  const waits = retryAt - clock.now()
  const isDue = waits <= 0 || waits > RETRY_MAX_MS
  const isHere = needs.ownCopy() || (isDue && (await comesBack(move, look)))
  if (!needs.keepHome || !look.cloud?.ready || !isHere) {
    // Meanwhile My Cloud must not rest for nothing. Whoever tells that it is ready looks at the move again.
    if (move.rest) await resume(move)
    // Whoever asked for them was promised that they come with the first quiet moment.
    if (!isHere) later((!beganByItself(move) && quietHereIn(move)) || MINUTE)
    return
  }
  if (!isDue) return later(waits)

  const one: Try = { home: needs.keepHome }
  for (const { run, failsFor = 5 * MINUTE } of STEPS) {
    const stop = await run(move, one).catch((error) => ({
      later: waitOfLimit(error) ?? (Object(error).status === 409 ? HOUR : failsFor),
      reason: reasonOf(error),
    }))
    if (move.closed) return
    if (stop) return end(move, stop)
  }
}

/** Takes nobody out of another workspace for a try that could only wait. */
async function comesBack(move: Move, look: Look): Promise<boolean> {
  // Whoever asked for their bots waits for them, and needn't leave the computer for that.
  const unusedMs = beganByItself(move) ? ABSENT_MS : QUIET_MS
  // Asked only then: My Cloud stays awake for it.
  if (!look.cloud?.ready || sinceInput(move) < unusedMs || (await isBusyThere(move).catch(() => true))) return false
  return ownCopyRuns(move, look, unusedMs)
}

function enter({ journal, clock }: Move) {
  journal.change({
    phase: 'keeping',
    keptFrom: journal.read()?.phase,
    keptAt: clock.now(),
    retryAt: undefined,
    error: undefined,
    failingSince: undefined,
    tries: undefined,
    failure: undefined,
    restoreId: undefined,
  })
}

/** Ends a try, whatever the cause. */
async function end(move: Move, stop: Stop): Promise<void> {
  const { journal, clock, log, later } = move
  if ('soon' in stop) {
    const readyAt = move.rest?.readyAt ?? clock.now()
    if (clock.now() - readyAt < REST_WAIT_MS) return later(stop.soon)
    return end(move, { later: 5 * MINUTE, reason: 'No quiet moment came while My Cloud waited.' })
  }
  await resume(move)
  const now = journal.read()
  if (!underWay(now) && ('over' in stop || !now?.rejoin)) forgetWritten(move)
  if ('over' in stop) return void (stop.over && journal.change(stop.over))

  const { reason, gains } = stop
  if (reason !== undefined) log(`one home: this computer's bots come home later (${reason})`)
  const { tries = 0 } = journal.read() ?? {}
  const backsOff = reason !== undefined && beganByItself(move)
  const wait = backsOff ? Math.min(stop.later * 2 ** Math.min(tries, DOUBLINGS_MAX), RETRY_MAX_MS) : stop.later
  journal.change({ ...gains, ...(backsOff && { tries: tries + 1 }), retryAt: clock.now() + wait })
  later(wait)
}

/** Nobody waits for such a way home. */
const beganByItself = ({ journal, keep }: Move) => Boolean(journal.read()?.rejoin) || keep.auto()
const soon = (ms: number): Stop | undefined => (ms > 0 ? { soon: ms } : undefined)
const isWanted = ({ journal, keep }: Move) => keep.on() || underWay(journal.read())

/** Its backup takes the place of the copy here. */
async function makeWhole(move: Move) {
  const { journal, clock } = move
  const { rejoin, forgot } = journal.read() ?? {}
  if (rejoin || forgot || underWay(journal.read()) || isWithin(HOUR, move.wholeAt, clock.now())) return undefined
  await giveBack(move)
  move.wholeAt = clock.now()
  return undefined
}

/**
 * My Cloud has everything by now, and the bots work on here while what it made is waited for. Should it end meanwhile,
 * its backup takes the place of what is here all the same.
 */
async function markUnheard(move: Move) {
  if (move.journal.read()?.rejoin) await markWritten(move)
  return undefined
}

async function rest(move: Move, one: Try) {
  one.rest = await letRest(move)
  return undefined
}

async function stage(_: Move, one: Try): Promise<Stop | undefined> {
  const staged = await one.home.stage()
  if (!('switches' in staged)) return notYet(staged)
  one.staged = staged
  return undefined
}

const notYet = (answer: { readonly later: number } | { readonly deleted: true }): Stop => ({
  later: 'later' in answer ? answer.later : HOUR,
})

async function ready({ clock }: Move, { rest }: Try) {
  if (rest) rest.readyAt ??= clock.now()
  return undefined
}

/** Else the backup may be older than what was done there since. */
async function hasRested(_: Move, { rest }: Try): Promise<Stop | undefined> {
  if (!rest || (rest.unbroken() && (await rest.confirm()) && rest.unbroken())) return undefined
  return { later: 5 * MINUTE, reason: 'My Cloud did not stay paused while its backup was taken.' }
}

async function open(move: Move) {
  const { needs, journal } = move
  if (journal.read()?.thawed) return undefined
  await waitHere(move)
  // Written first: from here on, also after a crash, there is no turning back.
  journal.change({ leaving: true })
  // The backup may be long in coming, and the person may go on here meanwhile.
  await markWritten(move)
  await needs.local.unfreeze({ automations: 'off' })
  journal.change({ thawed: true })
  return undefined
}

async function restore(move: Move, { home }: Try): Promise<Stop | undefined> {
  const { needs, journal } = move
  await needs.settled?.().catch(() => {})
  const brought = await home.bring((there) => keepWritten(move, there))
  if ('later' in brought && brought.later <= MINUTE) return { soon: brought.later }
  if (!('restored' in brought)) return notYet(brought)
  const { switchBack = {} } = journal.read() ?? {}
  journal.change({ ...LANDED, phase: 'back', kept: true, restoreId: brought.restored, switchBack })
  move.restarting = true
  // My Cloud rests on until this computer has opened again.
  move.rest?.leave()
  needs.restart()
  return undefined
}

const LANDED = {
  keptFrom: undefined,
  keptAt: undefined,
  offThere: undefined,
  thawed: undefined,
  leaving: undefined,
  updating: undefined,
  retryAt: undefined,
  tries: undefined,
  rejoin: undefined,
  rejoining: undefined,
  behind: undefined,
  told: undefined,
}
