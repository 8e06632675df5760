import { acquireDataDirLease, type DataDirLease, type OwnedDataDirLease } from './data-dir-lease.ts'
import {
  childLeaseDir,
  consumeChildCapability,
  consumeHostIdentity,
  type Environment,
  type HostIdentity,
  parseCapability,
} from './delegation.ts'
import { DataDirLeaseError, leasePath, validateDataDir } from './lease-record.ts'
import { type Machine, thisMachine } from './machine.ts'
import { ownerIsAlive, sameMachine } from './owner-liveness.ts'
import { readOwner } from './record-files.ts'

/**
 * The lease of a server, taken as its first act: under that of the process that started it, or else the folder's own.
 * A failure means that it must not touch the folder.
 */
export function acquireDataDirLeaseForProcess(
  dataDir: string,
  environment: Environment = process.env,
  machine = thisMachine,
): DataDirLease | OwnedDataDirLease {
  const identity = consumeHostIdentity(environment)
  const capability = consumeChildCapability(environment)
  if (capability === undefined) return acquireDataDirLease(dataDir, { machine })
  if (identity) adopt(machine, identity)
  return validateChildDelegation(machine, dataDir, capability)
}

function adopt({ known }: Machine, { boot, machine }: HostIdentity) {
  if (known.boot === undefined) known.boot = boot
  if (known.machine === undefined) known.machine = machine
}

function validateChildDelegation(machine: Machine, dataDir: string, encoded: string): DataDirLease {
  validateDataDir(dataDir)
  const invalid = () =>
    new DataDirLeaseError('The Marlzelk desktop lease delegation is invalid; refusing to start to protect its state.')
  const capability = parseCapability(encoded)
  if (!capability) throw invalid()
  const parentOwnsIt = () => {
    const owner = readOwner(machine, leasePath(dataDir))
    if (owner?.pid !== capability.pid || owner.token !== capability.token) return false
    return sameMachine(machine, owner, dataDir) && ownerIsAlive(machine, owner, machine.parentPid)
  }

  if (!parentOwnsIt()) throw invalid()
  const lease = acquireDataDirLease(childLeaseDir(dataDir), { guardDelegatedChild: false, machine })
  // The parent may have let go, or died, before this lease could be seen.
  if (!parentOwnsIt()) {
    lease.release()
    throw invalid()
  }
  return Object.freeze({ ownerPid: lease.ownerPid, delegated: true, release: lease.release })
}
