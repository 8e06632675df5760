import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { Machine } from './machine.ts'
import {
  bootSession,
  machineId,
  normalizeBootId,
  pidNamespace,
  processStartTicks,
  uptimeMs,
} from './machine-identity.ts'

export const LEASE_NAME = 'marlzelk-server.lease'
const MAX_PID = 0x7fffffff
const MACHINE_ID = /^[0-9a-f]{32}$/
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

/** Every refusal and failure of a lease. Its message is written for the person. */
export class DataDirLeaseError extends Error {
  override readonly name = 'DataDirLeaseError'
}

/** The server of an app that is gone still ends: a refusal that passes by itself. */
export class ServerEndingError extends DataDirLeaseError {}

/** Looks up one of the desktop's own texts. */
export type LeaseText = (key: string, params?: Readonly<Record<string, string | number>>) => string

/** How a person frees a folder that another machine seems to hold. Begins with a blank, in every language. */
export function otherMachineAdvice(paths: readonly string[], t?: LeaseText): string {
  const quoted = paths.map((path) => JSON.stringify(path)).join(', ')
  if (t) return t('native.boot.sharedFolderAdvice', { path: quoted })
  return ` If Marlzelk is not running on another computer or container that shares this folder, quit Marlzelk, delete ${quoted} and start again.`
}

/** Who owns a folder, and where and when that process ran. Earlier versions wrote nothing after `createdAt`. */
export interface DataDirLeaseRecord {
  readonly version: 1
  readonly pid: number
  readonly host: string
  readonly token: string
  readonly createdAt: number
  readonly boot?: string | null
  readonly uptime?: number
  readonly ns?: string | null
  readonly start?: number | null
  readonly machine?: string | null
  /** In a recovery record: the token of the dead lease that its writer may remove. */
  readonly targetToken?: string
}

export const leasePath = (dataDir: string) => join(dataDir, LEASE_NAME)

export const isPid = (value: unknown): value is number => isCount(value) && value > 0 && value <= MAX_PID
export const isToken = (value: unknown): value is string => matches(value, UUID)
export const isMachineId = (value: unknown): value is string => matches(value, MACHINE_ID)
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0
const matches = (value: unknown, form: RegExp): value is string => typeof value === 'string' && form.test(value)

const forms: Record<keyof Omit<DataDirLeaseRecord, 'targetToken'>, (value: unknown) => boolean> = {
  version: (value) => value === 1,
  pid: isPid,
  host: (value) => matches(value, /^[^\r\n\0]{1,255}$/),
  token: isToken,
  createdAt: (value) => Number.isFinite(value) && (value as number) > 0,
  boot: (value) => value == null || (typeof value === 'string' && normalizeBootId(value) === value),
  uptime: (value) => value === undefined || isCount(value),
  ns: (value) => value == null || matches(value, /^[1-9]\d{0,19}$/),
  start: (value) => value == null || isCount(value),
  machine: (value) => value == null || isMachineId(value),
}

export function isLeaseOwner(value: unknown): value is DataDirLeaseRecord {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false
  const fields = value as Record<string, unknown>
  return Object.entries(forms).every(([field, fits]) => fits(fields[field]))
}

/** A record of this process, made now. */
export const newRecord = (machine: Machine): DataDirLeaseRecord => ({
  version: 1,
  pid: machine.pid,
  host: machine.hostName(),
  token: randomUUID(),
  createdAt: machine.now(),
  boot: bootSession(machine),
  uptime: uptimeMs(machine),
  ns: pidNamespace(machine),
  start: processStartTicks(machine, machine.pid),
  machine: machineId(machine),
})

export function validateDataDir(dir: unknown): asserts dir is string {
  if (typeof dir === 'string' && dir.trim() !== '' && !/[\r\n\0]/.test(dir)) return
  throw new DataDirLeaseError('Marlzelk cannot lease an invalid data directory.')
}
