import * as v from 'valibot'
import { cleaner, fittingItems } from '../../ground/forms.ts'
import { ATTACHMENT_NAME, ATTACHMENT_ROUTE, NAMES_AT_ONCE } from '../cloud-send/chat-attachments.ts'
import { type OwnerSession, readFile } from '../cloud-sessions/owner-session.ts'
import { failedBy, type ServerHere } from './answers.ts'

export interface BothSides {
  /** At My Cloud. */
  readonly session: Pick<OwnerSession, 'call' | 'fetch'>
  readonly local: ServerHere
}

const listing = cleaner(v.object({ missing: fittingItems(v.string()) }))
/** Too big, or no room for it: what names it comes without it. */
const STAYS_AWAY = [413, 507]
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

/** Brings one here. One that My Cloud has lost, or that this computer can't keep, fails nothing. */
export async function bringAttachment({ session, local }: BothSides, name: string) {
  const route = `${ATTACHMENT_ROUTE}/${name}`
  const bytes = await readFile(await session.fetch(route), MOST_BYTES)
  if (!bytes) return
  const kept = await local.upload(route, bytes)
  if (!kept.ok && !STAYS_AWAY.includes(kept.status)) {
    throw failedBy(kept, 'This computer could not keep an attachment.')
  }
}
