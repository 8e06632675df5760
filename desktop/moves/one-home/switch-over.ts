import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import { reasonOf } from '../../ground/steps.ts'
import { MANIFEST_WITHOUT_FILES, readManifest } from '../cloud-send/check/manifest.ts'
import { sentence } from '../cloud-send/outcome.ts'
import type { CloudAnswer, OwnerSession } from '../cloud-sessions/owner-session.ts'
import { automationsOn, readAutomation, switchOn } from './automations.ts'
import { letGo, settle } from './done.ts'
import { MoveError } from './failure.ts'
import type { OneHomeJournal } from './journal.ts'
import { notCarried } from './line.ts'
import { failureFacts, type Move } from './move.ts'
import { turnTheirLines } from './their-lines.ts'
import { computerName } from './this-computer.ts'

const RETRY_MS = 120_000
const NAMED_MAX = 5
const refusal = cleaner(v.object({ error: v.string() }))

/**
 * From here on there is no way back: what only one place may hold goes from here, and My Cloud switches on what was on
 * here. A try that fails leaves this computer stopped and goes on later.
 */
export async function switchOver(move: Move, before: OneHomeJournal): Promise<boolean> {
  const { needs, journal, clock, log } = move
  try {
    await letGo(move)
    const switches = await switchesHere(move)
    const session = await needs.session()
    try {
      for (const word of ['returning', 'arrived'] as const) await turnTheirLines(move, word)
      await switchAllOn(move, session, switches)
      await tellArrived(move, session, switches)
    } finally {
      await session.close()
    }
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

/** Each automation and whether it is on here: as it went, and as it is since this computer stopped. */
export async function switchesHere({ needs }: Pick<Move, 'needs'>): Promise<ReadonlyMap<string, boolean>> {
  const here = await readManifest(await needs.local.json(MANIFEST_WITHOUT_FILES).catch(() => null))
  return new Map([...needs.send.switches(), ...(here ? automationsOn(here) : [])])
}

async function switchAllOn(move: Move, session: OwnerSession, switches: ReadonlyMap<string, boolean>) {
  for (const [key, on] of switches) {
    const request = switchOn(key)
    const switched = move.journal.read()?.switched ?? {}
    if (!on || !request || switched[key]) continue
    if (move.closed) throw new Error('The app is closing.')
    const answer = await session.call(request.method, request.route, request.body)
    // One that was deleted there stays deleted.
    if (!answer.ok && !(answer.own && answer.status === 404))
      throw refused(answer, 'My Cloud did not switch on an automation.')
    move.journal.change({ switched: { ...switched, [key]: true } })
  }
}

async function tellArrived({ needs, journal }: Move, session: OwnerSession, switches: ReadonlyMap<string, boolean>) {
  const me = await needs.me().catch(() => null)
  const place = journal.read()?.cloud.name
  const automations = [...switches.keys()].map(readAutomation)
  const answer = await session.call('POST', '/api/cloud-send/arrived', {
    v: 1,
    computer: await computerName(needs.local),
    webhooks: automations.flatMap((one) => (one?.kind === 'webhook' ? one.id : [])),
    ...(place !== undefined && { place }),
    ...(me && { environmentId: me.environmentId }),
  })
  if (!answer.ok) throw refused(answer, 'My Cloud did not finish the move.')
}

const refused = ({ status, body }: CloudAnswer, fallback: string) =>
  new MoveError(sentence(refusal(body)?.error) ?? fallback, { code: 'switch_refused', status })

/** What the person reads of it from now on, whatever later sends do. */
async function doneRecord({ needs, clock }: Move, { stuck = [] }: OneHomeJournal): Promise<Partial<OneHomeJournal>> {
  const snapshot = needs.send.snapshot()
  const notes = snapshot.whole?.result.notes ?? []
  const left = [...notCarried(snapshot, { only: 'final' }), ...stuck]
  const stayed = notes.filter((note) => note.kind === 'stayed').slice(0, NAMED_MAX)
  return {
    phase: 'done',
    stays: true,
    doneAt: clock.now(),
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
