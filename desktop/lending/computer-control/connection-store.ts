import { rmSync } from 'node:fs'
import { replaceFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { CuaConnection } from '../../pages/capabilities/driver-connection.ts'

export type ConnectionStore = ReturnType<typeof createConnectionStore>

export const writeReadable = (path: string, value: unknown) =>
  replaceFile(path, `${JSON.stringify(value, undefined, 2)}\n`)

/**
 * How computer control stands, for this launch. Its file is there for people who look for a fault: nobody reads it back, and
 * it grants nothing.
 */
export function createConnectionStore({ path, log }: { path: string; log: Log }) {
  let current: CuaConnection | undefined

  return {
    get: () => current,
    /** What can't be written doesn't count. */
    persist(next: CuaConnection) {
      writeReadable(path, next)
      current = next
    },
    /** Of a driver that is gone, which it is on a full disk too. There the file of before only goes. */
    persistEnd(next: CuaConnection) {
      current = next
      try {
        writeReadable(path, next)
      } catch (error) {
        log(`the end of computer control couldn't be noted: ${reasonOf(error)}`)
        removeQuietly(path)
      }
    },
  }
}

function removeQuietly(path: string) {
  try {
    rmSync(path, { force: true })
  } catch {
    // It says what nobody reads.
  }
}
