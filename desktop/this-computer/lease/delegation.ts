import { join } from 'node:path'
import {
  DataDirLeaseError,
  type DataDirLeaseRecord,
  isMachineId,
  isPid,
  isToken,
  type LeaseText,
  leasePath,
  otherMachineAdvice,
  ServerEndingError,
} from './lease-record.ts'
import { ifPossible, type Machine } from './machine.ts'
import { normalizeBootId } from './machine-identity.ts'
import { ownerIsAlive, sameMachine } from './owner-liveness.ts'
import { readOwner } from './record-files.ts'

/**
 * How the owner of a folder lets a server that it starts work there. The server gets two private variables: the proof
 * that the owner sent it, and the identity of the machine, which it would otherwise have to ask outside programs for.
 * It then takes a lease of its own in a folder inside the data folder, so that it is known to live when its parent
 * no longer does.
 */

const DELEGATED_CHILD_DIR = '.marlzelk-server-child'
const CHILD_LEASE_ENV = 'MARLZELK_INTERNAL_DATA_DIR_LEASE'
const CHILD_HOST_ENV = 'MARLZELK_INTERNAL_DATA_DIR_HOST'

export const childLeaseDir = (dataDir: string) => join(dataDir, DELEGATED_CHILD_DIR)

export type Environment = Record<string, string | undefined>
/** `undefined`: not told, so the server finds out by itself. `null`: the parent can't tell either. */
export type HostIdentity = Pick<DataDirLeaseRecord, 'boot' | 'machine'>

export const delegatedEnvironment = ({ pid, token, boot, machine }: DataDirLeaseRecord) =>
  Object.freeze({
    [CHILD_LEASE_ENV]: `v1:${pid}:${token}`,
    [CHILD_HOST_ENV]: `${boot ?? '-'} ${machine ?? '-'}`,
  })

export function parseCapability(text: string): Pick<DataDirLeaseRecord, 'pid' | 'token'> | undefined {
  const [, digits, token] = /^v1:([1-9]\d{0,9}):(.{36})$/.exec(text) ?? []
  const pid = Number(digits)
  return isPid(pid) && isToken(token) ? { pid, token } : undefined
}

/** Takes the capability out of the environment, so that nothing this process starts can inherit it. */
export function consumeChildCapability(environment: Environment): string | undefined {
  const capability = environment[CHILD_LEASE_ENV]
  if (capability === undefined) return undefined
  if (Reflect.deleteProperty(environment, CHILD_LEASE_ENV) && !(CHILD_LEASE_ENV in environment)) return capability
  throw new DataDirLeaseError('Marlzelk could not consume its private desktop lease delegation.')
}

export function consumeHostIdentity(environment: Environment): HostIdentity | undefined {
  const text = environment[CHILD_HOST_ENV]
  if (text === undefined) return undefined
  Reflect.deleteProperty(environment, CHILD_HOST_ENV)
  const [boot = '', machine = '', ...more] = text.split(' ')
  if (more.length > 0) return undefined
  const read = (part: string, isValid: boolean) => (part === '-' ? null : isValid ? part : undefined)
  return { boot: read(boot, normalizeBootId(boot) === boot), machine: read(machine, isMachineId(machine)) }
}

/** A server can outlive the process that started it. Until it ends, the folder is nobody else's. */
export function assertNoLiveDelegatedChild(machine: Machine, dataDir: string, t?: LeaseText) {
  const path = leasePath(childLeaseDir(dataDir))
  const child = readOwner(machine, path)
  if (!child) return
  if (!sameMachine(machine, child, dataDir)) {
    // Its owner's lease would be the next to stand in the way, one start later.
    const own = leasePath(dataDir)
    const owner = ifPossible(() => readOwner(machine, own))
    const paths = owner && !sameMachine(machine, owner, dataDir) ? [path, own] : [path]
    throw new DataDirLeaseError(
      `This Marlzelk data directory still has a delegated server on another machine. Delegated server lease: ${JSON.stringify(path)}.${otherMachineAdvice(paths, t)}`,
    )
  }
  if (ownerIsAlive(machine, child))
    throw new ServerEndingError(
      `Marlzelk's previous server process ${child.pid} is still shutting down. Try again shortly.`,
    )
}
