import * as v from 'valibot'
import { cleaner, lenient } from '../../ground/forms.ts'
import { reasonOf } from '../../ground/steps.ts'
import { movedBots } from './final-and-check.ts'
import { giveBack, lookForLoss } from './give-back.ts'
import type { OneHomeJournal } from './journal.ts'
import type { Look, Move } from './move.ts'
import { ownCopyRuns } from './own-copy.ts'

const [MINUTE, HOUR] = [60_000, 3_600_000]
/** The copy that a move leaves on this computer stays for as long, and until My Cloud is paid for. */
const KEPT_MS = 30 * 24 * HOUR
const botList = cleaner(v.object({ bots: v.array(v.object({ cwd: lenient(v.string()) })) }))

/** Once it is settled, there is still something to do here now and then. */
export async function steady(move: Move, look: Look): Promise<void> {
  const { needs, clock, later } = move
  const { cloud, waits } = look
  if (cloud?.ready) await standStill(move, look)
  if (cloud?.ready && needs.ownCopy()) await lookForLoss(move)
  if (cloud?.ready && needs.ownCopy() && waits === 0) await topUp(move, current(move))
  if (cloud?.paid && needs.ownCopy()) await forget(move, current(move))

  const { retryAt = 0 } = current(move)
  const looks = [keptUntil(current(move)) - today(move), retryAt - clock.now(), move.ways.nextLook?.() ?? 0]
  const next = Math.min(...looks.filter((ms) => ms > 0))
  if (Number.isFinite(next)) later(next)

  function keptUntil({ doneAt = 0, forgot, left }: OneHomeJournal) {
    return forgot || left ? 0 : doneAt + KEPT_MS
  }
}

export const today = ({ needs, clock }: Move) => needs.today?.() ?? clock.now()

const current = ({ journal }: Move) => journal.read() as OneHomeJournal

/** Put back to a day before the move, this computer would go on with all that its bots do at their home. */
async function standStill(move: Move, look: Look) {
  const { needs, log, later } = move
  if (await needs.local.frozen().catch(() => true)) return
  // While it waits, no bot can leave both this computer and its home.
  if (!(await ownCopyRuns(move, look))) return later(MINUTE)
  const { cloud } = current(move)
  const answer = await needs.local.freeze(cloud.origin, cloud.name)
  if ('busy' in answer) throw new Error(`this computer stops once ${answer.busy || 'its work'} is done`)
  log('one home: this computer ran its bots although they live elsewhere, and stopped')
}

/** What follows the switch, and is tried again at each look until it is done. */
export async function settle(move: Move): Promise<void> {
  const { needs } = move
  await report(move, current(move))
  if (!needs.ownCopy()) return
  await lend(move, current(move))
  if (needs.cloud()?.ready) await letGo(move).catch(() => {})
}

/** The hosted service hears once from each sign-in that this computer's bots moved. */
async function report({ needs, journal, log, onceAnHour }: Move, { reported }: OneHomeJournal) {
  const signIn = needs.cloud()?.signIn
  if (!needs.reportMove || signIn === undefined || reported === signIn || !onceAnHour.may('report')) return
  const heard = await needs.reportMove().catch((error) => {
    log(`one home: the Admin is told this computer moved later (${reasonOf(error)})`)
    return false
  })
  if (heard) journal.change({ reported: signIn })
  else onceAnHour.failed('report')
}

/** The folders that the bots work in stay on this computer. */
async function lend({ needs, journal, log }: Move, { lent }: OneHomeJournal) {
  if (lent || !needs.lend) return
  try {
    const bots = botList(await needs.local.json('/api/bots?messages=0'))?.bots ?? []
    await needs.lend([...new Set(bots.flatMap(({ cwd }) => cwd || []))])
    journal.change({ lent: true })
  } catch (error) {
    log(`one home: this computer is lent later (${reasonOf(error)})`)
  }
}

/**
 * Only one place may hold some sign-ins and collect an app's events, and that is My Cloud now. While this computer
 * stands still it does no harm that one can't be let go of yet.
 */
export async function letGo({ needs, journal, onceAnHour }: Move): Promise<void> {
  const { letGo, forgot } = journal.read() ?? {}
  if (letGo || forgot || !onceAnHour.may('let go')) return
  if (await needs.send.letGo()) journal.change({ letGo: true })
  else onceAnHour.failed('let go')
}

/** A newer app may have learned to move more. The bots' files are there already. */
async function topUp(move: Move, { version, forgot }: OneHomeJournal) {
  const { needs, journal, clock, log } = move
  if (forgot || version === needs.version) return
  try {
    await needs.send.move({ final: true, files: false })
    journal.change({ version: needs.version, retryAt: undefined, letGo: undefined })
    await letGo(move).catch(() => {})
  } catch (error) {
    log(`one home: the top-up waits (${reasonOf(error)})`)
    journal.change({ retryAt: clock.now() + HOUR })
  }
}

/** Deletes the copy that stayed here, unless something of it is nowhere else. */
async function forget(move: Move, { forgot, left, doneAt }: OneHomeJournal) {
  const { needs, journal, log, onceAnHour } = move
  if (forgot || left || doneAt === undefined || today(move) < doneAt + KEPT_MS || !onceAnHour.may('forget')) return
  try {
    const onlyHere = await giveBack(move)
    if (onlyHere.length) {
      log('one home: some of the copy here is nowhere else, so it stays')
      journal.change({ left: onlyHere, told: undefined })
    } else if ((await movedBots(move)) !== 'there') {
      // It may have lost them. Asked again at every look, it would never sleep.
      log('one home: My Cloud does not show all of the bots, so the copy here stays for as long again')
      journal.change({ doneAt: today(move) })
    } else {
      await needs.local.forget()
      journal.change({ forgot: true })
    }
  } catch (error) {
    log(`one home: this computer's copy is deleted later (${reasonOf(error)})`)
    onceAnHour.failed('forget')
  }
}
