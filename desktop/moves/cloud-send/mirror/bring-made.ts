import type { NativeText } from '../../../ground/words/native-text.ts'
import type { OwnerSession } from '../../cloud-sessions/owner-session.ts'
import { switchOn } from '../../one-home/automations.ts'
import { carryThings, THINGS } from '../carry-things.ts'
import { aboutKind, itemKey, type SendItem, type SendSummary } from '../kinds.ts'
import type { SendFailure } from '../outcome.ts'
import type { SendRecord } from '../send-record.ts'
import { onThere } from './automations.ts'

/**
 * Brings here what was made on a Cloud that has ended: bots, and skills and automations also of bots that are here. What
 * this computer had once, and has no more, was deleted here. Answers what didn't come.
 */
export async function bringMade({
  from,
  here,
  there,
  into,
  sent,
  record,
  t,
}: {
  readonly from: OwnerSession
  readonly here: SendSummary['items']
  readonly there: SendSummary
  /** This computer, which takes it as any place takes a send. */
  readonly into: OwnerSession
  /** Whether it ever went there from here. */
  readonly sent: (key: string) => boolean
  /** Of the way here, which can be broken off anywhere. */
  readonly record: SendRecord
  readonly t: NativeText
}): Promise<readonly SendFailure[]> {
  const cameAlong = (key: string) =>
    record.get('sent', key) ?? record.get('creating', key) ?? record.get('unfinished', key)
  const items = new Map<string, SendItem>()
  for (const item of there.items.values()) {
    const { key, kind } = item
    if (!THINGS.has(kind) || (here.has(key) ? !cameAlong(key) : sent(key))) continue
    // Somebody else wrote it, and here nothing would keep it from doing more than it may.
    if (aboutKind(kind).automation && (await onThere({ session: from }, item))?.confined !== false) continue
    items.set(key, item)
  }
  if (!items.size) return []
  const { failed } = await carryThings({
    things: { ...there, items },
    isNew: (bot) => items.has(itemKey.bot(bot)),
    ask: (route, { method, timeoutMs }) => from.fetch(route, { method, ...(timeoutMs && { timeoutMs }) }),
    session: into,
    record,
    t,
  })
  for (const [key, on] of record.all('on')) {
    const request = on && items.has(key) && switchOn(key)
    if (request) await into.call(request.method, request.route, request.body)
  }
  return failed
}
