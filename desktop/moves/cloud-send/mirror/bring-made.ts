import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import type { NativeText } from '../../../ground/words/native-text.ts'
import { switchOn } from '../../one-home/automations.ts'
import { carryThings, THINGS } from '../carry-things.ts'
import { aboutKind, itemKey, type SendItem, type SendSummary } from '../kinds.ts'
import { CloudSendError, failureOf, isFinal, type SendFailure } from '../outcome.ts'
import { withoutRights } from '../rights.ts'
import type { SendRecord } from '../send-record.ts'
import { onThere } from './automations.ts'

/**
 * Brings here what was made on the Cloud alone: bots, and skills and automations also of bots that are here. What this
 * computer had once, and has no more, was deleted here. Answers what didn't come.
 */
export async function bringMade({
  from,
  here,
  there,
  into,
  sent,
  record,
  bot,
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
  /** Only what belongs to this bot comes, from a Cloud that goes on. */
  readonly bot?: string | undefined
  readonly t: NativeText
}): Promise<readonly SendFailure[]> {
  const cameAlong = (key: string) =>
    record.get('sent', key) ?? record.get('creating', key) ?? record.get('unfinished', key)
  // Two places would each answer an app's event.
  const isAsked = (item: SendItem) => bot === undefined || (item.bot === bot && item.kind !== 'app-event')
  const items = new Map<string, SendItem>()
  const unsaid: SendFailure[] = []
  for (const item of there.items.values()) {
    const { key, kind, label } = item
    if (!THINGS.has(kind) || !isAsked(item) || (here.has(key) ? !cameAlong(key) : sent(key))) continue
    const isAutomation = aboutKind(kind).automation === true
    const theirs = isAutomation ? await onThere({ session: from }, item) : undefined
    if (theirs?.unsaid) unsaid.push({ key, kind, label, error: 'My Cloud did not answer. Try again.' })
    // What somebody else wrote stays: here nothing would keep it from doing more than it may.
    else if (!isAutomation || theirs?.confined === false) items.set(key, item)
  }
  if (!items.size) return unsaid
  const { failed } = await carryThings({
    things: { ...there, items },
    isNew: (bot) => items.has(itemKey.bot(bot)),
    ask: from.fetch,
    session: {
      ...into,
      call: (method, route, body, options) => into.call(method, route, withoutRights(body), options),
    },
    record,
    t,
  })
  for (const { key, kind, label } of items.values()) {
    const request = record.get('on', key) && switchOn(key)
    const answer = request && (await into.call(request.method, request.route, request.body))
    if (!answer || answer.ok) continue
    const error = new CloudSendError('refused', 'It could not be switched on here.', { final: isFinal(answer) })
    failed.push(failureOf({ key, kind, label }, error, ''))
  }
  // From now on it is this computer's, which keeps that Cloud in step.
  const left = new Set(failed.map(({ key }) => key))
  if (bot !== undefined) for (const key of items.keys()) if (!left.has(key)) record.put('sent', key, undefined)
  return [...unsaid, ...failed]
}
