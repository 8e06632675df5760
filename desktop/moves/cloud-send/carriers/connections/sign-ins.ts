import { isRecord } from '../../../../ground/forms.ts'
import type { Pass } from '../../pass.ts'
import type { HandedOver, SendRecord } from '../../send-record.ts'
import { CONNECTIONS_ROUTE, type Connection } from './listing.ts'
import { type Arrival, type Moving, notTaken, readConnection } from './moving.ts'

/** It can refresh meanwhile, and again. */
const TRIES = 3

const routeOf = (id: string, replaces?: string) =>
  `${CONNECTIONS_ROUTE}/mcp/${id.slice('mcp:'.length)}/sign-in${replaces ? `?replaces=${replaces}` : ''}`

/**
 * Hands over a sign-in that refreshes itself. Each refresh ends all other copies, so in the end only the Cloud may hold
 * it: this computer lets go when the move switches.
 */
export async function handOverSignIn(
  { session, record }: Moving,
  { id, label }: Connection,
  signIn: unknown,
  digest: string,
): Promise<Arrival> {
  const before = record.value('release').find((one) => one.id === id)
  if (before?.digest === digest && !before.unsure) return {}
  if (!before) note(record, id, { id, label, digest, unsure: true })
  const answer = await session.call('PUT', routeOf(id, before?.digest), signIn)
  if (!answer.ok) {
    if (answer.own && !before) note(record, id)
    throw notTaken(answer, `My Cloud did not take ${label}'s sign-in.`)
  }
  if (!isRecord(answer.body)) return {}
  const { adopted, kept } = answer.body
  const taken = before ? adopted === true : kept !== true
  note(record, id, taken ? { id, label, digest } : undefined)
  return { kept: !taken }
}

/** Lets go here of a sign-in that the Cloud has taken. One that refreshed meanwhile goes there first. */
export async function letGoOfSignIn(
  { source, session, record }: Pick<Pass, 'source' | 'session' | 'record'>,
  id: string,
) {
  for (let tries = 0; tries < TRIES; tries += 1) {
    const held = record.value('release').find((one) => one.id === id)
    if (!held) return
    const { label, digest } = held
    if (!held.unsure) {
      const { release } = await source.secret({ kind: 'connection-release', id, digest })
      const { released, changed } = isRecord(release) ? release : {}
      if (released === true) return note(record, id)
      if (changed !== true) return
    }
    const fresh = await readConnection(source, held)
    if (!isRecord(fresh.mcp) || !isRecord(fresh.mcp.signIn) || !fresh.digest) return
    const { ok, body } = await session.call('PUT', routeOf(id, digest), fresh.mcp.signIn)
    if (!ok || !isRecord(body) || body.adopted !== true) return
    note(record, id, { id, label, digest: fresh.digest })
  }
}

/** Keeps which copy of a sign-in the Cloud has; nothing for none of this computer's. */
const note = (record: SendRecord, id: string, held?: HandedOver) =>
  record.set('release', [...record.value('release').filter((one) => one.id !== id), ...(held ? [held] : [])])
