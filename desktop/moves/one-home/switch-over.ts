import { reasonOf } from '../../ground/steps.ts'
import { letGo, settle, today } from './done.ts'
import { goOnThere } from './go-on-there.ts'
import type { OneHomeJournal } from './journal.ts'
import { failureFacts, type Move } from './move.ts'
import { notCarried } from './move-line.ts'
import { forgetWritten } from './ways-home/written-here.ts'

const RETRY_MS = 120_000
const NAMED_MAX = 5

/**
 * From here on there is no way back: what only one place may hold goes from here, and My Cloud switches on what was on
 * here. A try that fails leaves this computer stopped and goes on later.
 */
export async function switchOver(move: Move, before: OneHomeJournal): Promise<boolean> {
  const { needs, journal, clock, log } = move
  // All of it is there by now.
  forgetWritten(move)
  try {
    await letGo(move)
    await goOnThere(move)
  } catch (error) {
    if (move.closed) return false
    log(`one home: switching over goes on later (${reasonOf(error)})`)
    journal.change({ ...failureFacts(error, before, clock.now()), retryAt: clock.now() + RETRY_MS })
    move.later(RETRY_MS)
    return false
  } finally {
    await move.endTurn()
  }
  journal.change(await doneRecord(move, journal.read() ?? before))
  await settle(move)
  needs.openHome()
  return false
}

/** What the person reads of it from now on, whatever later sends do. */
async function doneRecord(move: Move, { stuck = [] }: OneHomeJournal): Promise<Partial<OneHomeJournal>> {
  const { needs } = move
  const snapshot = needs.send.snapshot()
  const notes = snapshot.whole?.result.notes ?? []
  const left = [...notCarried(snapshot, { only: 'final' }), ...stuck]
  const stayed = notes.filter((note) => note.kind === 'stayed').slice(0, NAMED_MAX)
  return {
    phase: 'done',
    stays: true,
    doneAt: today(move),
    version: needs.version,
    phone: (await needs.phone?.paired().catch(() => false)) ?? false,
    held: notes.flatMap((note) => (note.kind === 'held' ? note.connection : [])),
    left: left.length > 0 ? left : undefined,
    stayed:
      stayed.length > 0
        ? stayed.map(({ connection, needs }) => ({ name: connection, ...(needs !== undefined && { needs }) }))
        : undefined,
    ...NOTHING_FAILS,
  }
}

const NOTHING_FAILS = {
  error: undefined,
  errorKey: undefined,
  errorParams: undefined,
  failingSince: undefined,
  retryAt: undefined,
  tries: undefined,
  failure: undefined,
  frozenTries: undefined,
  gapKey: undefined,
  gaps: undefined,
  stuck: undefined,
}
