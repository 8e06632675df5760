import { DataDirLeaseError, type DataDirLeaseRecord, isPid } from './lease-record.ts'
import { onOwnLinuxDisk } from './linux-disk.ts'
import { onLocalUnsyncedMacVolume } from './mac-volume.ts'
import { errorCode, type Machine } from './machine.ts'
import { bootSession, linuxProcess, machineId, pidNamespace, uptimeMs } from './machine-identity.ts'
import { processCreationTimeMs, windowsProcessListed } from './windows-processes.ts'

/**
 * Two questions of a record, in this order: was it written on this machine, and does its owner still run? Whatever
 * can't be told keeps the record in force. The wall clock proves nothing, except on Windows, with some slack.
 */

/** The kernel stamps a process, and the process its record, by clocks that may differ. */
const WINDOWS_CREATION_SLACK_MS = 5_000

/** Without the folder, an old record is never taken for one of this Mac under a former host name. */
export function sameMachine(machine: Machine, record: DataDirLeaseRecord, dir?: string): boolean {
  const boot = bootSession(machine)
  const knowsBoots = boot !== null && typeof record.boot === 'string'
  const earlierBoot = knowsBoots && record.boot !== boot
  const namespace = pidNamespace(machine)
  // Another container on this host: its process ids mean nothing here.
  if (!earlierBoot && namespace !== null && typeof record.ns === 'string' && record.ns !== namespace) return false

  const id = machineId(machine)
  if (id !== null && typeof record.machine === 'string') {
    if (record.machine !== id) return false
    // A Mac changes its host name with the network. Elsewhere, copied virtual machines share an id, and maybe a folder.
    if (machine.platform === 'darwin') return true
  }
  if (record.host === machine.hostName()) return true
  if (knowsBoots && !earlierBoot) return true
  if (dir === undefined || !earlierBoot) return false
  // Before it lost its power, this computer had another name: the person's choice, or another network's.
  if (machine.platform === 'linux') return id !== null && record.machine === id && onOwnLinuxDisk(machine, dir)
  const wroteNoId = record.machine === undefined
  return machine.platform === 'darwin' && wroteNoId && onLocalUnsyncedMacVolume(machine, dir)
}

/** `parentPid` is given by a server that looks at the record of the process that started it. */
export const ownerIsAlive = (machine: Machine, owner: DataDirLeaseRecord, parentPid?: number): boolean =>
  !ownerPredatesThisBoot(machine, owner) &&
  processIsAlive(machine, owner.pid) &&
  ownerIdentityMatches(machine, owner, parentPid)

function ownerPredatesThisBoot(machine: Machine, owner: DataDirLeaseRecord) {
  const boot = bootSession(machine)
  if (boot !== null && typeof owner.boot === 'string') return owner.boot !== boot
  const uptime = uptimeMs(machine)
  return uptime > 0 && owner.uptime !== undefined && uptime < owner.uptime
}

function processIsAlive(machine: Machine, pid: number) {
  try {
    machine.signal(pid)
    return true
  } catch (cause) {
    if (errorCode(cause) === 'ESRCH') return false
    if (errorCode(cause) === 'EPERM')
      return machine.platform !== 'win32' || windowsProcessListed(machine, pid) !== false
    throw new DataDirLeaseError('Marlzelk could not verify the data-directory lease owner; refusing to start.', {
      cause,
    })
  }
}

/** Whether the process that has the owner's id now can be the owner. */
function ownerIdentityMatches(machine: Machine, owner: DataDirLeaseRecord, parentPid?: number) {
  if (machine.platform === 'linux') {
    const running = linuxProcess(machine, owner.pid)
    if (!running) return true
    // A killed process that its parent never asks about stays listed, and answers signals, for good.
    if (running.ended) return false
    const comparable =
      typeof owner.start === 'number' && typeof owner.ns === 'string' && owner.ns === pidNamespace(machine)
    return !comparable || running.start === null || running.start === owner.start
  }
  if (!creationTimeNeeded(machine.platform, owner.pid, parentPid)) return true
  return windowsCreationFitsLease(processCreationTimeMs(machine, owner.pid), owner.createdAt)
}

/** A parent is known to run, and asking for its creation time can take seconds. */
export const creationTimeNeeded = (platform: NodeJS.Platform, ownerPid: number, parentPid?: number) =>
  platform === 'win32' && !(isPid(parentPid) && parentPid === ownerPid)

export const windowsCreationFitsLease = (createdMs: number | undefined, leaseCreatedAt: number) =>
  createdMs === undefined || createdMs < leaseCreatedAt + WINDOWS_CREATION_SLACK_MS
