import * as v from 'valibot'
import type { CloudAnswer, OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { cleaner } from '../../ground/forms.ts'
import { MANIFEST_WITHOUT_FILES, readManifest } from '../cloud-send/check/manifest.ts'
import { sentence } from '../cloud-send/outcome.ts'
import { automationsOn, readAutomation, switchOn } from './automations.ts'
import { MoveError } from './failure.ts'
import { isKnownThere } from './known-there.ts'
import type { Move } from './move.ts'
import { turnTheirLines } from './their-lines.ts'
import { computerName } from './this-computer.ts'
import { askThere } from './ways-home/rest.ts'

const refusal = cleaner(v.object({ error: v.string() }))

/** From now on, My Cloud does what this computer's bots did by themselves. */
export async function goOnThere(move: Move) {
  const switches = await switchesHere(move)
  const session = await move.needs.session()
  try {
    for (const word of ['returning', 'arrived'] as const) await turnTheirLines(move, word)
    await switchAllOn(move, session, switches)
    await tellArrived(move, session, switches)
    // Noted now: should it not know this computer later, it was put back to an earlier day.
    await isKnownThere(move).catch(() => {})
    // To ask again soon would cost one of the few sign-in codes.
    move.lookedForLossAt = move.wholeAt = move.clock.now()
  } finally {
    await session.close()
  }
}

/** Whether any automation is on there that was on here. */
export async function runsThere(move: Move): Promise<boolean> {
  const here = await switchesHere(move)
  return [...automationsOn(await manifestThere(move))].some(([key, on]) => on && here.get(key))
}

/** What My Cloud has and runs. */
export async function manifestThere(move: Move) {
  const there = await readManifest((await askThere(move, 'GET', MANIFEST_WITHOUT_FILES)).body)
  if (!there) throw new Error('My Cloud did not say what it has.')
  return there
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
