import { isRecord } from '../../../ground/forms.ts'
import { aboutKind, EMPTY, type PlanRow, type SendKind } from '../kinds.ts'
import { CloudSendError, isFinal, refusedError } from '../outcome.ts'
import { COPIES_ROUTE, copyRoute, type OwnCopy, parseCopy, readCopy } from '../own-copy.ts'
import type { Pass } from '../pass.ts'

/** Takes across an automation, which arrives switched off, or a skill that was imported or taken from the library. */
export async function sendMovedItem(pass: Pass, row: PlanRow) {
  const { source, session, record, result } = pass
  const { key, kind } = row
  const mine = await readCopy(source, key)
  if (!mine) throw new CloudSendError('local', 'It could not be read on this computer.')
  const { dataDir, runs } = mine
  const sent = kind === 'routine' && pass.ownMove ? await laterDefinition(pass, row, mine) : mine.record

  // Noted first: if no answer comes, this computer still has to let go of what the Cloud may collect by now.
  if (kind === 'app-event') record.put('handedEvents', key, true)
  // So is whether it was on: an automation that arrived unheard stays off otherwise when the move switches.
  const wasOn = record.get('on', key)
  if (aboutKind(kind).automation && isRecord(mine.record)) record.put('on', key, isOn(kind, mine.record))
  pass.begin(key, row.parts)
  const answer = await session.call('PUT', COPIES_ROUTE, { v: 1, key, dataDir, record: sent, runs })
  if (!answer.ok) {
    record.put('on', key, wasOn)
    throw refusedError('refused', answer, 'My Cloud could not take it.', { final: isFinal(answer) })
  }
  result.moved = (result.moved ?? 0) + 1
  pass.done(key)
}

/** Calls have no switch: one is on while it has a next time. */
export const isOn = (kind: SendKind, { enabled, nextRunAt }: Readonly<Record<string, unknown>>) =>
  kind === 'call' ? nextRunAt !== undefined && nextRunAt !== null : enabled === true

/**
 * What a routine does, by who changed it last. Its runs go in any case, so that the Cloud may get its own definition back
 * with them; in doubt, that one stands.
 */
async function laterDefinition({ here, there, session }: Pass, { key, parts, newer }: PlanRow, mine: OwnCopy) {
  const [ours, theirs] = [here, there].map((side) => side.get(key)?.parts.get('def') ?? EMPTY)
  if (theirs === EMPTY || theirs === ours || (parts?.includes('def') && !newer)) return mine.record

  const answer = await session.call('GET', copyRoute(key))
  const their = answer.ok ? parseCopy(answer.body) : undefined
  if (!isRecord(their?.record)) {
    const words = "My Cloud's copy of this routine could not be read, so it was left as it is."
    throw refusedError('refused', answer, words)
  }
  const isLater = mine.changedAt !== undefined && their.changedAt !== undefined && mine.changedAt > their.changedAt
  return newer && isLater ? mine.record : their.record
}
