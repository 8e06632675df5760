import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'

/** A helper's own folder, for as long as it runs. `temp` is where the system keeps what is soon of no use. */
export function makeSessionFolder(temp: string) {
  const path = mkdtempSync(join(temp, 'marlzelk-speech-'))
  return {
    file: (name: string) => join(path, name),
    clear() {
      try {
        rmSync(path, { recursive: true, force: true })
      } catch {
        // A scan for viruses can hold a file for a moment, and nobody waits for that.
      }
    },
  }
}
