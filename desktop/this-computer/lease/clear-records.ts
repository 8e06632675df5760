import { basename, join } from 'node:path'
import { childLeaseDir } from './delegation.ts'
import { type DataDirLeaseRecord, LEASE_NAME, leasePath, validateDataDir } from './lease-record.ts'
import { onLocalUnsyncedMacVolume } from './mac-volume.ts'
import { errorCode, ifPossible, type Machine, thisMachine } from './machine.ts'
import { bootSession, machineId, pidNamespace } from './machine-identity.ts'
import { sameMachine } from './owner-liveness.ts'
import { attempt, CANDIDATE, readOwner, unlinkExact } from './record-files.ts'

/**
 * Removes records that another machine left, where the kind of folder proves that nobody behind them still runs.
 * Never for a folder that several computers share.
 */

interface RemovedRecord extends Pick<DataDirLeaseRecord, 'host' | 'pid'> {
  readonly path: string
}
type Removed = (record: RemovedRecord) => void

/** For a volume that one machine or container has at a time. */
export const clearRecordsFromOtherMachines = (dataDir: string, machine = thisMachine) =>
  clearRecords(machine, dataDir, (record) => !sameMachine(machine, record))

/** For the server that a container runs: a restart gives it a new pid namespace, and ends everything in the old one. */
export function clearRecordsFromEarlierRunOfThisContainer(dataDir: string, machine = thisMachine): RemovedRecord[] {
  const boot = bootSession(machine)
  const namespace = pidNamespace(machine)
  if (boot === null || namespace === null) return []
  return clearRecords(
    machine,
    dataDir,
    ({ host, boot: itsBoot, ns }) =>
      host === machine.hostName() && itsBoot === boot && typeof ns === 'string' && ns !== namespace,
  )
}

interface OwnFolderOptions {
  /** Told of each record as it goes, since a later one may fail. */
  readonly removed?: Removed
  /** Whether the folder lies where only this computer can write. */
  readonly local?: (dir: string) => boolean
  readonly machine?: Machine
}

/** For a folder that the app made for this computer alone. Only a record that names another machine by its id goes. */
export function clearRecordsAnotherMachineLeftInOwnFolder(dataDir: string, options: OwnFolderOptions = {}) {
  const { removed, machine = thisMachine } = options
  const { local = (dir) => machine.platform === 'darwin' && onLocalUnsyncedMacVolume(machine, dir) } = options
  let isLocal: boolean | undefined
  const stale = (record: DataDirLeaseRecord) => {
    const id = machineId(machine)
    if (id === null || typeof record.machine !== 'string' || record.machine === id) return false
    isLocal ??= local(dataDir)
    return isLocal
  }
  return [dataDir, childLeaseDir(dataDir)].flatMap((dir) => clearRecords(machine, dir, stale, removed))
}

function clearRecords(
  machine: Machine,
  dataDir: string,
  stale: (record: DataDirLeaseRecord) => boolean,
  removed?: Removed,
): RemovedRecord[] {
  validateDataDir(dataDir)
  const recoveries = attempt('Marlzelk cannot read its data directory.', () => listFolder(machine, dataDir))
    .filter((name) => name.startsWith(`${LEASE_NAME}.reap-`))
    .map((name) => join(dataDir, name))
  const cleared: RemovedRecord[] = []
  for (const path of [leasePath(dataDir), leasePath(childLeaseDir(dataDir)), ...recoveries]) {
    const record = readRecord(machine, path)
    if (!record || !stale(record)) continue
    unlinkExact(machine, path, 'Marlzelk could not remove the data-directory record another machine left.')
    const holder = { path, host: record.host, pid: record.pid }
    cleared.push(holder)
    removed?.(holder)
  }
  return cleared
}

function listFolder({ files }: Machine, dir: string) {
  try {
    return files.list(dir)
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return []
    throw error
  }
}

/** A writer that was killed leaves half a candidate. It counts for nothing, so it must not stand in the way. */
const readRecord = (machine: Machine, path: string) =>
  basename(path).includes(CANDIDATE) ? ifPossible(() => readOwner(machine, path)) : readOwner(machine, path)
