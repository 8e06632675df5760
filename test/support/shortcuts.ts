import childProcess, { type ChildProcess } from 'node:child_process'
import crypto, { hash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'

type Done = (error: Error | null, output: string) => void

/** For worlds in made-up time: what takes real time elsewhere, and tells nothing there. */
export function takeShortcuts() {
  // The app looks for a folder by a program of its own, and its server settles a disk by one: they may end at any moment.
  const execFile = (program: string, [, path = '']: readonly string[], ...more: readonly [...object[], Done]) => {
    const done = more.at(-1) as Done
    const isWell = program === 'sync' || (program === 'test' && existsSync(path))
    setImmediate(() => done(isWell ? null : new Error(`${program} failed`), ''))
    return { unref() {} } as ChildProcess
  }
  // All that the server waits for is a disk that settles.
  const spawnSync = () => ({ status: 0 })
  Object.assign(childProcess, { execFile, spawnSync })
  // Nobody guesses a made-up password.
  const scryptSync = (password: string, salt: Uint8Array, size: number) =>
    hash('sha256', `${password} ${Buffer.from(salt).toString('hex')}`, 'buffer').subarray(0, size)
  Object.assign(crypto, { scryptSync })
  syncBuiltinESMExports()
}
