import { sameCloud } from '../../cloud/clouds/same-cloud.ts'
import type { OneHomeJournal } from './journal.ts'
import { awayIn } from './journal.ts'
import type { Move } from './move.ts'
import type { OneHomeCloud } from './needs.ts'

type Kept = OneHomeJournal['cloud']

/** Known to be another Cloud. One that ended and has no address any more is taken for the same. */
const isAnother = (cloud: OneHomeCloud, kept: Pick<Kept, 'origin' | 'id'>) =>
  !sameCloud(kept, cloud) && !(cloud.ended && cloud.origin === null)

/** Only the service's word of now, and for the account of this move, says anything of its Cloud. */
const counts = (cloud: OneHomeCloud | null, journal: OneHomeJournal | null): journal is OneHomeJournal =>
  cloud?.verified === true && journal !== null && journal.phase !== 'back' && cloud.account === journal.cloud.account

/** The move goes on with its Cloud when that answers at another address. */
export function follow({ journal, log }: Pick<Move, 'journal' | 'log'>, cloud: OneHomeCloud | null) {
  const before = journal.read()
  if (!cloud?.origin || !counts(cloud, before) || !sameCloud(before.cloud, cloud)) return
  const { origin, machine, id = before.cloud.id } = cloud
  const hasMoved = origin !== before.cloud.origin
  if (!hasMoved && id === before.cloud.id) return
  if (hasMoved) log('one home: the Cloud this computer moved to answers at a new address; the move follows it there')
  journal.change({ cloud: { ...before.cloud, origin, machine: machine ?? origin, ...(id !== undefined && { id }) } })
}

/** What the service says of My Cloud, as it counts for the Cloud of this move. */
export function judged(cloud: OneHomeCloud | null, journal: OneHomeJournal | null): OneHomeCloud | null {
  if (!cloud || !counts(cloud, journal) || !isAnother(cloud, journal.cloud)) return cloud
  const { homecoming: _, ...others } = cloud
  const isThere = awayIn(journal) || journal.phase === 'home-again'
  // It says nothing of a Cloud that is home, nor that its bots are safe there, and ends a move that hasn't switched.
  return isThere ? { ...others, ready: false, ended: false, paid: false } : { ...others, ended: true }
}

/** The Cloud that this computer stopped for, once that is another than My Cloud. */
export async function leftFor(
  { journal, needs, clock }: Pick<Move, 'journal' | 'needs' | 'clock'>,
  cloud: OneHomeCloud | null,
): Promise<OneHomeJournal | null> {
  const kept = journal.read()
  if (!cloud?.verified) return null
  if (kept && kept.phase !== 'back') {
    return (awayIn(kept) || kept.phase === 'home-again') && isAnother(cloud, kept.cloud) ? kept : null
  }
  const marker = await needs.local.marker().catch(() => null)
  const origin = marker?.frozen && !marker.place ? marker.cloud : undefined
  if (!origin || sameCloud({ origin }, cloud)) return null
  const left = { origin, machine: origin, account: cloud.account }
  return { v: 1, phase: 'done', cloud: left, startedAt: clock.now() }
}
