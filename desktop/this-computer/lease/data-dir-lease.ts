import { dirname } from 'node:path'
import { assertNoLiveDelegatedChild, childLeaseDir, delegatedEnvironment } from './delegation.ts'
import {
  DataDirLeaseError,
  type DataDirLeaseRecord,
  type LeaseText,
  leasePath,
  newRecord,
  otherMachineAdvice,
  validateDataDir,
} from './lease-record.ts'
import { ifPossible, type Machine, thisMachine } from './machine.ts'
import { processStartTicks } from './machine-identity.ts'
import { ownerIsAlive, sameMachine } from './owner-liveness.ts'
import { attempt, linkCandidate, readOwner, removeCandidate, unlinkExact, writeCandidate } from './record-files.ts'
import { retireDeadOwner } from './stale-lease.ts'

/**
 * The right to run a server on a data folder. It is a small file in the folder that names its owner, and ends when the
 * owner removes it or is proved dead: no process watches it, and no time runs out. What can't be proved safe is
 * refused, with the file to delete named where a person can know better.
 */
export interface DataDirLease {
  readonly ownerPid: number
  /** Whether this is a server's lease under that of the process which started it. */
  readonly delegated: boolean
  /** False when it was released before. Fails, and keeps the lease, while a server may still write to the folder. */
  release(): boolean
}

export interface OwnedDataDirLease extends DataDirLease {
  /** The private variables that let a server started by this process work on the folder. */
  utilityServerLeaseEnvironment(): Readonly<Record<string, string>>
}

interface LeaseOptions {
  /** Where the folder lay under its former name. Moved when the folder doesn't exist; only ever for the default one. */
  readonly legacyDataDir?: string
  readonly t?: LeaseText
  readonly log?: (line: string) => void
  /** Off for a server's own lease, which lies where such servers keep theirs. */
  readonly guardDelegatedChild?: boolean
  readonly machine?: Machine
}

/** Takes the folder for this process, or fails with a message for the person. */
export function acquireDataDirLease(dataDir: string, options: LeaseOptions = {}): OwnedDataDirLease {
  const { legacyDataDir, t, log, guardDelegatedChild = true, machine = thisMachine } = options
  validateDataDir(dataDir)
  if (legacyDataDir !== undefined) {
    validateDataDir(legacyDataDir)
    moveLegacyFolder(machine, legacyDataDir, dataDir, log)
  }
  attempt('Marlzelk cannot create its data directory.', () => machine.files.makeFolder(dataDir))
  if (guardDelegatedChild) assertNoLiveDelegatedChild(machine, dataDir, t)

  const path = leasePath(dataDir)
  const record = newRecord(machine)
  const candidate = writeCandidate(machine, path, record, 'Marlzelk cannot prepare its data-directory lease.')
  try {
    while (!linkCandidate(machine, candidate, path, 'Marlzelk cannot acquire its data-directory lease.'))
      makeWay(machine, dataDir, t)
  } finally {
    removeCandidate(machine, candidate)
  }
  if (guardDelegatedChild) {
    // An owner can have started a server and died since the first look. From here on no such server gets a lease.
    try {
      assertNoLiveDelegatedChild(machine, dataDir, t)
    } catch (refusal) {
      unlinkExact(machine, path, 'Marlzelk could not release its data-directory lease.')
      throw refusal
    }
  }
  return ownedLease(machine, dataDir, record, guardDelegatedChild)
}

/** Removes the lease in the way when its owner is dead, and refuses otherwise. */
function makeWay(machine: Machine, dataDir: string, t?: LeaseText) {
  const path = leasePath(dataDir)
  const owner = readOwner(machine, path)
  if (!owner) return
  if (!sameMachine(machine, owner, dataDir))
    throw new DataDirLeaseError(
      `This Marlzelk data directory is already owned by a process on another machine. Lease record: ${JSON.stringify(path)}.${otherMachineAdvice([path], t)}`,
    )
  if (ownerIsAlive(machine, owner))
    throw new DataDirLeaseError(
      `Marlzelk is already using this data directory (process ${owner.pid}). Close the other instance first. If no Marlzelk is running, delete this lease record and start again: ${JSON.stringify(path)}.`,
    )
  if (!retireDeadOwner(machine, path, owner.token))
    throw new DataDirLeaseError('A stale Marlzelk data-directory lease is already being recovered; try again shortly.')
}

/** Comes before the folder is made, which would rule the move out for good. */
function moveLegacyFolder({ files }: Machine, legacy: string, dataDir: string, log?: (line: string) => void) {
  if (files.isTaken(dataDir) || !files.exists(legacy)) return
  try {
    files.makeFolder(dirname(dataDir))
    files.rename(legacy, dataDir)
  } catch (error) {
    // Another process may have moved it first.
    if (files.exists(legacy)) log?.(`lease: ${legacy} could not be moved to ${dataDir}: ${(error as Error).message}`)
  }
}

function ownedLease(
  machine: Machine,
  dataDir: string,
  own: DataDirLeaseRecord,
  guardDelegatedChild: boolean,
): OwnedDataDirLease {
  const path = leasePath(dataDir)
  const environment = delegatedEnvironment(own)
  let released = false

  return Object.freeze({
    ownerPid: own.pid,
    delegated: false,
    release() {
      if (released) return false
      if (guardDelegatedChild) assertNoLiveDelegatedChild(machine, dataDir)
      const standing = readOwner(machine, path)
      if (standing?.pid !== own.pid || standing.host !== own.host || standing.token !== own.token)
        throw new DataDirLeaseError('Marlzelk will not release a data-directory lease owned by another process.')
      attempt('Marlzelk could not release its data-directory lease.', () => machine.files.remove(path))
      released = true
      return true
    },
    utilityServerLeaseEnvironment() {
      if (released) throw new DataDirLeaseError('Marlzelk cannot delegate a released data-directory lease.')
      return environment
    },
  })
}

interface DataDirLeaseHolder extends Partial<Pick<DataDirLeaseRecord, 'pid' | 'host' | 'createdAt'>> {
  readonly state: 'none' | 'invalid' | 'alive' | 'dead' | 'other-machine'
  readonly path: string
}

/** Who holds a folder, for diagnosis. Changes nothing. */
export function describeDataDirLease(dataDir: string, machine = thisMachine): DataDirLeaseHolder {
  validateDataDir(dataDir)
  const path = leasePath(dataDir)
  let owner: DataDirLeaseRecord | undefined
  try {
    owner = readOwner(machine, path)
  } catch {
    return { state: 'invalid', path }
  }
  if (!owner) return { state: 'none', path }
  const { pid, host, createdAt } = owner
  const state = !sameMachine(machine, owner, dataDir) ? 'other-machine' : mayBeAlive(machine, owner) ? 'alive' : 'dead'
  return { state, path, pid, host, createdAt }
}

const holdersOf = (dataDir: string, machine: Machine) =>
  [childLeaseDir(dataDir), dataDir].map((dir) => describeDataDirLease(dir, machine))

/** The records by which another machine has a folder. Only the person can know whether that one still runs. */
export const recordsOfOther = (dataDir: string, machine = thisMachine): string[] =>
  holdersOf(dataDir, machine).flatMap(({ state, path }) => (state === 'other-machine' ? path : []))

/** Those that say nothing: where a disk forgets what it had confirmed, a power cut leaves them so. */
export const damagedRecords = (dataDir: string, machine = thisMachine): string[] =>
  holdersOf(dataDir, machine).flatMap(({ state, path }) =>
    state === 'invalid' && ifPossible(() => machine.files.read(path)) !== undefined ? path : [],
  )

/**
 * Ends the server that an app left behind there, for one that never ends by itself. Not where it could be another
 * process by now, which only Linux can tell. Answers whether it was ended.
 */
export function endLeftServer(dataDir: string, machine = thisMachine): boolean {
  if (!['none', 'dead'].includes(describeDataDirLease(dataDir, machine).state)) return false
  const server = readOwner(machine, leasePath(childLeaseDir(dataDir)))
  if (!server || !sameMachine(machine, server) || !ownerIsAlive(machine, server)) return false
  if (typeof server.start !== 'number' || server.start !== processStartTicks(machine, server.pid)) return false
  // Whoever can write to the folder can name any process there.
  if (!ifPossible(() => machine.files.read(`/proc/${server.pid}/cmdline`))?.startsWith('marlzelk-server\0'))
    return false
  machine.end(server.pid)
  return true
}

function mayBeAlive(machine: Machine, owner: DataDirLeaseRecord) {
  try {
    return ownerIsAlive(machine, owner)
  } catch {
    return true
  }
}
