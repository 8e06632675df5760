import { isRecord } from '../../../ground/forms.ts'
import { switchOn } from '../../one-home/automations.ts'
import { isOn } from '../carriers/moved-items.ts'
import type { SendItem } from '../kinds.ts'
import { failureOf, mayPass, refusedError } from '../outcome.ts'
import { copyRoute, parseCopy, readCopy } from '../own-copy.ts'
import type { Pass } from '../pass.ts'

type Sides = Pick<Pass, 'source' | 'session'>
const OFF_ROUTE = '/api/cloud-send/automations-off'
const KINDS = ['routine', 'call', 'webhook']
/** What each side may switch for the other. An app's events are collected on one side alone. */
export const isSwitched = ({ kind }: Pick<SendItem, 'kind'>) => KINDS.includes(kind)

/** Whether an automation is on here; nothing when this computer doesn't say. */
export async function onHere({ source }: Pick<Sides, 'source'>, { key, kind }: SendItem): Promise<boolean | undefined> {
  const copy = await readCopy(source, key).catch(() => undefined)
  return isRecord(copy?.record) ? isOn(kind, copy.record) : undefined
}

/**
 * The same there; nothing when My Cloud has no such automation, and "unsaid" where it fails at the question. One that
 * somebody else wrote runs confined, and is My Cloud's alone. Fails when nothing answered.
 */
export async function onThere(
  { session }: Pick<Sides, 'session'>,
  { key, kind }: SendItem,
): Promise<There | undefined> {
  const answer = await session.call('GET', copyRoute(key))
  if (!answer.ok && mayPass(answer)) return { on: false, confined: false, unsaid: true }
  const copy = answer.ok ? parseCopy(answer.body) : undefined
  return isRecord(copy?.record) ? { on: isOn(kind, copy.record), confined: copy.confined === true } : undefined
}

interface There {
  readonly on: boolean
  readonly confined: boolean
  readonly unsaid?: true
}

/** Answers which of them My Cloud switched off, or how it refused. */
export async function switchOff({ session }: Sides, keys: readonly string[]) {
  const answer = await session.call('POST', OFF_ROUTE, { v: 1, keys })
  const off = isRecord(answer.body) && Array.isArray(answer.body.off) ? answer.body.off : []
  return { answer, off: off.length }
}

/**
 * An automation runs on whichever side runs the bots: switched off on one of them, it would run nowhere half of the time.
 * My Cloud's switches follow this computer's. What may be another computer's stays on there, unless this one runs
 * everything.
 */
export async function alignSwitches(
  pass: Pass,
  { everything, isApart }: { readonly everything: boolean; readonly isApart: () => boolean },
): Promise<number> {
  const { session, record, result, here, there } = pass
  const off: string[] = []
  let switched = 0
  for (const item of [...here.values()].filter((one) => isSwitched(one) && there.has(one.key))) {
    const { key, kind, label } = item
    const [mine, theirs] = [await onHere(pass, item), await onThere(pass, item)]
    if (mine === undefined || !theirs || theirs.confined || theirs.unsaid) continue
    if (theirs.on && !mine) {
      if (everything || record.get('on', key) !== undefined) off.push(key)
    } else if (mine && !theirs.on) {
      if (isApart()) continue
      const { method, route, body } = switchOn(key) as NonNullable<ReturnType<typeof switchOn>>
      const answer = await session.call(method, route, body)
      if (answer.ok) switched += 1
      else if (answer.status !== 404) {
        const error = refusedError('refused', answer, 'My Cloud did not switch this on.')
        result.failed.push(failureOf({ key, kind, label }, error, ''))
        continue
      }
    }
    // Once it is gone here, this tells whether it is still on there.
    if (record.get('on', key) !== undefined) record.put('on', key, mine)
  }
  return switched + (await switchAllOff(pass, off))
}

/** What is left of a bot here is a line. It wasn't deleted, and My Cloud's copy follows it by itself. */
export const livesElsewhere = (bots: Awaited<ReturnType<Pass['bots']>>, id: string | undefined) =>
  Boolean(bots.get(id ?? '')?.movedTo)

/** Automations that the person deleted here would go on there whenever this computer is off. */
export async function stopDeleted(pass: Pass, { everything }: { readonly everything: boolean }): Promise<number> {
  const { record, here, there } = pass
  const bots = await pass.bots()
  const deleted = [...there.values()].filter((item) => {
    const wasOn = record.get('on', item.key)
    const isOwn = wasOn ?? (everything && record.get('sent', item.key) !== undefined)
    return isSwitched(item) && !here.has(item.key) && isOwn && !livesElsewhere(bots, item.bot)
  })
  const off: string[] = []
  for (const item of deleted) {
    const theirs = await onThere(pass, item)
    if (theirs?.unsaid) continue
    if (theirs?.on && !theirs.confined) off.push(item.key)
    else record.put('on', item.key, false)
  }
  const before = pass.result.failed.length
  const count = await switchAllOff(pass, off)
  // Whoever switches one on there again keeps it.
  if (pass.result.failed.length === before) for (const key of off) record.put('on', key, false)
  return count
}

async function switchAllOff(pass: Pass, keys: readonly string[]): Promise<number> {
  if (!keys.length) return 0
  const { answer, off } = await switchOff(pass, keys)
  if (answer.ok) return off
  const error = refusedError('refused', answer, 'My Cloud did not switch these off.')
  pass.result.failed.push(failureOf({ key: 'automations', kind: 'routine', label: 'Routines' }, error, ''))
  return 0
}
