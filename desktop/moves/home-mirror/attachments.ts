import * as v from 'valibot'
import { type OwnerSession, readFile } from '../../cloud/sessions/owner-session.ts'
import { cleaner, fittingItems } from '../../ground/forms.ts'
import { ATTACHMENT_NAME, ATTACHMENT_ROUTE, NAMES_AT_ONCE } from '../cloud-send/chat-attachments.ts'
import { failedBy, type ServerHere } from './answers.ts'

export interface BothSides {
  /** At My Cloud. */
  readonly session: Pick<OwnerSession, 'call' | 'fetch'>
  readonly local: ServerHere
  /** Attachments for which this computer's disk had no room. */
  readonly late?: Names | undefined
}
export type Names = Iterable<string> & Pick<Set<string>, 'add' | 'delete' | 'size'>

const listing = cleaner(v.object({ missing: fittingItems(v.string()) }))
const TOO_BIG = 413
const NO_ROOM = 507
/** It is held in memory on its way, and whoever stands in for My Cloud can send without end. */
const MOST_BYTES = 512 * 2 ** 20

/** Those of some attachments that this computer lacks. */
export async function missingHere({ local }: Pick<BothSides, 'local'>, given: readonly string[]): Promise<string[]> {
  const names = [...new Set(given)].filter((name) => ATTACHMENT_NAME.test(name))
  const missing: string[] = []
  for (let at = 0; at < names.length; at += NAMES_AT_ONCE) {
    const asked = names.slice(at, at + NAMES_AT_ONCE)
    const answer = await local.call('POST', `${ATTACHMENT_ROUTE}s`, { names: asked })
    if (!answer.ok) throw failedBy(answer, 'Marlzelk on this computer did not answer.')
    missing.push(...(listing(answer.body)?.missing ?? []).filter((name) => asked.includes(name)))
  }
  return missing
}

/**
 * Brings one here. One that My Cloud has lost, or that this computer can't keep, fails nothing: what names it comes without
 * it.
 */
export async function bringAttachment({ session, local, late }: BothSides, name: string) {
  const route = `${ATTACHMENT_ROUTE}/${name}`
  const bytes = await readFile(await session.fetch(route), MOST_BYTES)
  const kept = bytes && (await local.upload(route, bytes))
  if (kept && !kept.ok && ![TOO_BIG, NO_ROOM].includes(kept.status)) {
    throw failedBy(kept, 'This computer could not keep an attachment.')
  }
  late?.delete(name)
  // Last: there may be room for smaller ones.
  if (kept?.status === NO_ROOM) late?.add(name)
}

/** There may be room now for those that had none. Answers whether all are here. */
export async function bringLate(sides: BothSides & { readonly late: Names }): Promise<boolean> {
  const { late } = sides
  if (!late.size) return true
  const missing = await missingHere(sides, [...late])
  for (const name of [...late]) if (!missing.includes(name)) late.delete(name)
  for (const name of missing) {
    const before = late.size
    await bringAttachment(sides, name)
    if (late.size === before) return false
  }
  return true
}
