import { lstatSync, readFileSync, rmSync } from 'node:fs'
import * as v from 'valibot'
import { writeReadable } from '../connection-store.ts'

/** A yes to earlier terms doesn't count for these. */
const VERSION = 2
const OTHERS = 0o077

const yes = v.pipe(
  v.string(),
  v.parseJson(),
  v.strictObject({ schemaVersion: v.literal(VERSION), linuxLocalControlEnabled: v.literal(true) }),
)

export type OptIn = ReturnType<typeof createOptIn>

/** Whether the person turned screen control on. A file that somebody else could have written says no. */
export function createOptIn(path: string) {
  const write = (enabled: boolean) => writeReadable(path, { schemaVersion: VERSION, linuxLocalControlEnabled: enabled })
  return {
    read(): boolean {
      try {
        const found = lstatSync(path)
        return found.isFile() && !(found.mode & OTHERS) && v.is(yes, readFileSync(path, 'utf8'))
      } catch {
        return false
      }
    },
    turnOn: () => write(true),
    /** A full disk takes no "no", but it lets go of the "yes". */
    turnOff() {
      try {
        write(false)
      } catch {
        rmSync(path, { force: true })
      }
    },
  }
}
