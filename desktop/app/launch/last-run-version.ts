import { readFileSync } from 'node:fs'
import { join } from 'node:path'

export const recordFile = (userData: string) => join(userData, 'last-run-version.json')
export const textOf = (version: string) => JSON.stringify({ version }, null, 2)

/** Whether this version of the app ran last, as at nearly every launch: then nothing more is loaded before the engine. */
export function ranLast({ userData, version }: { userData: string; version: string }): boolean {
  try {
    return readFileSync(recordFile(userData), 'utf8') === textOf(version)
  } catch {
    return false
  }
}
