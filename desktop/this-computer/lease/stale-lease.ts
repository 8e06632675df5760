import { createHash } from 'node:crypto'
import { dirname } from 'node:path'
import { DataDirLeaseError, type DataDirLeaseRecord, newRecord } from './lease-record.ts'
import type { Machine } from './machine.ts'
import { ownerIsAlive, sameMachine } from './owner-liveness.ts'
import { publishRecord, readOwner, readReaper, unlinkExact } from './record-files.ts'

/**
 * Removing a dead owner's lease. Two who both found it dead must not both remove it: the second would take away the
 * lease of whoever came in between. So they elect one by a recovery record, which is never removed again; should that
 * one die too, the next is elected under a name made from the dead one's token.
 */

const MAX_REAPER_GENERATIONS = 128

/** Recovery records of this process. It won these elections, and may act on them again if the removal failed. */
const ownRecoveries = new Set<string>()

/** False while another process is at it. True gives no right to the folder, only to try for it again. */
export function retireDeadOwner(machine: Machine, path: string, token: string): boolean {
  if (!claimReaperAuthority(machine, path, token)) return false
  const owner = readOwner(machine, path)
  if (owner?.token !== token) return true
  if (!sameMachine(machine, owner, dirname(path)))
    throw new DataDirLeaseError(
      `The stale Marlzelk data-directory lease changed ownership to another machine. Lease record: ${JSON.stringify(path)}.`,
    )
  if (ownerIsAlive(machine, owner)) return false
  unlinkExact(machine, path, 'Marlzelk could not retire the stale data-directory lease.')
  return true
}

function claimReaperAuthority(machine: Machine, path: string, token: string): boolean {
  const first = `${path}.reap-${token}`
  let name = first
  for (let generation = 0; generation < MAX_REAPER_GENERATIONS; generation++) {
    const reaper = readReaper(machine, name, token)
    if (!reaper) {
      const record = { ...newRecord(machine), targetToken: token }
      if (!publishRecovery(machine, name, record)) continue
      ownRecoveries.add(record.token)
      return true
    }
    if (ownRecoveries.has(reaper.token)) return true
    if (!sameMachine(machine, reaper, dirname(path)))
      throw new DataDirLeaseError(
        `A stale Marlzelk data-directory lease is being recovered on another machine. Recovery record: ${JSON.stringify(name)}.`,
      )
    if (ownerIsAlive(machine, reaper)) return false
    name = `${first}-${createHash('sha256').update(reaper.token).digest('hex').slice(0, 32)}`
  }
  throw new DataDirLeaseError(
    'Marlzelk could not recover the stale data-directory lease after repeated interrupted attempts.',
  )
}

const publishRecovery = (machine: Machine, name: string, record: DataDirLeaseRecord) =>
  publishRecord(
    machine,
    name,
    record,
    'Marlzelk could not prepare stale-lease recovery.',
    'Marlzelk could not safely recover the stale data-directory lease.',
  )
