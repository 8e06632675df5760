import { AsyncLocalStorage } from 'node:async_hooks'
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'

/**
 * Several programs live in this one process: the app of each computer, over and over. Whatever one of them starts
 * belongs to it, however long it takes, so that it can be killed like a process: from then on nothing that it does has
 * any effect, and nothing that it waits for comes.
 */
export interface Program {
  alive: boolean
  /** How long its computer has slept since it was started. Its own clock and timers stood still meanwhile. */
  slept: number
  /** Told of each change that outlives it, before it happens; it may end the program there. */
  readonly changes: (what: string) => void
  /** How far its computer's clock goes wrong. */
  readonly clockOff?: () => number
  /** Nothing more fits on its computer's disk. */
  readonly diskFull?: () => boolean
  /** Its computer's network. */
  readonly reach: (request: Request) => Promise<Response>
}

const zone = new AsyncLocalStorage<Program | undefined>()
/** Which program this is done by; none for the rest of the world. */
export const program = () => zone.getStore()
export const runAs = <Answer>(whose: Program | undefined, run: () => Answer): Answer => zone.run(whose, run)
/** What a dead program meets, where it can't be kept waiting. */
export class Killed extends Error {}
export const never = () => new Promise<never>(() => {})

/** The one place through which programs change what outlives them. False once the program is dead. */
export function mayChange(what: string): boolean {
  const own = program()
  if (own?.alive) own.changes(what)
  return own?.alive !== false
}

/** Each needs room on the disk. */
const GROWS = ['writeFile', 'appendFile', 'mkdir', 'copyFile', 'cp', 'mkdtemp']
const WRITES = [...GROWS, ...['rename', 'rm', 'unlink', 'link', 'symlink', 'chmod', 'truncate', 'utimes', 'rmdir']]

/** A program's own files are the disk's: what a killed one still wants to write never gets there. */
export function guardFiles() {
  type Some = Record<string, (...values: unknown[]) => unknown>
  const [now, later] = [fs as unknown as Some, fs.promises as unknown as Some]
  for (const name of [...WRITES.map((one) => `${one}Sync`), 'writeSync']) {
    const real = now[name]
    if (!real) continue
    now[name] = (...values) => {
      if (!mayChange(`${name} ${values[0]}`)) throw new Killed('killed')
      needRoom(name.replace('Sync', ''))
      return real(...values)
    }
  }
  for (const name of WRITES) {
    const real = later[name]
    if (real)
      later[name] = async (...values) => {
        if (!mayChange(`${name} ${values[0]}`)) return never()
        needRoom(name)
        return real.apply(fs.promises, values)
      }
  }
  syncBuiltinESMExports()
}

function needRoom(what: string) {
  if ((what === 'write' || GROWS.includes(what)) && program()?.diskFull?.())
    throw Object.assign(new Error(`ENOSPC: no space left on device, ${what}`), { code: 'ENOSPC', errno: -28 })
}
