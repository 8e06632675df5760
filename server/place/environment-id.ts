import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** By which a desktop knows this folder's server again, under whatever address. Made once. */
export function environmentId(dataDir: string, newId: () => string): string {
  const path = join(dataDir, 'environment-id')
  const read = () => readFileSync(path, 'utf8').trim()
  try {
    return read()
  } catch {
    // There is none yet.
  }
  try {
    writeFileSync(path, newId(), { flag: 'wx', mode: 0o600 })
  } catch {
    // Somebody else made one meanwhile.
  }
  return read()
}
