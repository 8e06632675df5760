import { writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

/** Puts a program of this world's where the app looks for somebody else's. What it is called with comes after `words`. */
export function writeProgram(path: string, entry: URL, ...words: readonly string[]): string {
  const quoted = [process.execPath, fileURLToPath(entry), ...words].map((word) => `'${word.replaceAll("'", "'\\''")}'`)
  writeFileSync(path, `#!/bin/sh\nexec ${quoted.join(' ')} "$@"\n`, { mode: 0o700 })
  return path
}
