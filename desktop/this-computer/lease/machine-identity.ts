import { createHash } from 'node:crypto'
import { ifPossible, type Machine, windowsRoot } from './machine.ts'

/** The boot, the pid namespace and the install that a process runs in: what a record's process id has a meaning in. */

const BOOT_ID = /^[A-Za-z0-9:_.-]{1,128}$/

export function normalizeBootId(text: string): string | null {
  const id = text.trim()
  return BOOT_ID.test(id) ? id : null
}

export const bootSession = (machine: Machine) => once(machine, 'boot', readBootSession)
export const pidNamespace = (machine: Machine) => once(machine, 'namespace', readPidNamespace)
export const machineId = (machine: Machine) => once(machine, 'machine', readMachineId)

/** Time since boot; 0 when the machine can't tell. */
export function uptimeMs({ uptimeSeconds }: Machine): number {
  const ms = Math.trunc(uptimeSeconds() * 1000)
  return Number.isSafeInteger(ms) && ms > 0 ? ms : 0
}

/** What Linux says of a process: when it started, and whether only its entry in the process table is left. */
export function linuxProcess({ files }: Machine, pid: number): { start: number | null; ended: boolean } | undefined {
  const stat = ifPossible(() => files.read(`/proc/${pid}/stat`))
  if (stat === undefined) return undefined
  // The program's name, in parentheses, may hold blanks and parentheses of its own.
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
  const start = /^\d+$/.test(fields[19] ?? '') ? Number(fields[19]) : Number.NaN
  return {
    start: Number.isSafeInteger(start) ? start : null,
    // A first thread may have ended before the others, which can still be writing.
    ended: fields[0] === 'Z' && fields[17] === '1',
  }
}

/** The start of a process in clock ticks since boot, which tells it from a later one with its id. Linux only. */
export const processStartTicks = (machine: Machine, pid: number) =>
  (machine.platform === 'linux' ? linuxProcess(machine, pid)?.start : null) ?? null

function once(machine: Machine, fact: keyof Machine['known'], read: (machine: Machine) => string | null) {
  const { known } = machine
  const value = known[fact] === undefined ? read(machine) : known[fact]
  known[fact] = value
  return value
}

function readBootSession({ platform, files, run }: Machine) {
  const text = ifPossible(() => {
    if (platform === 'linux') return files.read('/proc/sys/kernel/random/boot_id')
    if (platform === 'darwin') return run('/usr/sbin/sysctl', ['-n', 'kern.bootsessionuuid'])
  })
  return normalizeBootId(text ?? '')
}

function readPidNamespace({ platform, files }: Machine) {
  if (platform !== 'linux') return null
  const target = ifPossible(() => files.linkTarget('/proc/self/ns/pid')) ?? ''
  return /^pid:\[([1-9]\d{0,19})\]$/.exec(target)?.[1] ?? null
}

/** Hashed, so that the id itself leaves the machine in no copied folder. */
function readMachineId(machine: Machine) {
  const id = ifPossible(() => readRawMachineId(machine))
  return id ? createHash('sha256').update(`marlzelk-machine:${id.toLowerCase()}`).digest('hex').slice(0, 32) : null
}

function readRawMachineId(machine: Machine): string | undefined {
  const { platform, files, run } = machine
  if (platform === 'darwin') {
    const registry = run('/usr/sbin/ioreg', ['-rd1', '-c', 'IOPlatformExpertDevice'])
    return /"IOPlatformUUID"\s*=\s*"([0-9a-f-]{32,36})"/i.exec(registry)?.[1]
  }
  if (platform === 'win32') {
    const key = 'HKLM\\SOFTWARE\\Microsoft\\Cryptography'
    const values = run(`${windowsRoot(machine)}\\System32\\reg.exe`, ['query', key, '/v', 'MachineGuid', '/reg:64'])
    return /MachineGuid\s+REG_SZ\s+([0-9a-f-]{32,36})\s*$/im.exec(values)?.[1]
  }
  if (platform !== 'linux' || !linuxInstallHasOwnMachineId(machine)) return undefined
  return ['/etc/machine-id', '/var/lib/dbus/machine-id']
    .map((path) => ifPossible(() => files.read(path))?.trim() ?? '')
    .find((id) => /^[0-9a-f]{32}$/i.test(id))
}

/** Containers share the id of their image; only systemd writes a fresh one for each install. */
const linuxInstallHasOwnMachineId = ({ files }: Machine) =>
  !['/.dockerenv', '/run/.containerenv', '/run/systemd/container'].some(files.exists) &&
  files.read('/proc/1/comm').trim() === 'systemd'
