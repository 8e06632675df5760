import { mkdirSync, openSync, writeSync } from 'node:fs'
import { join } from 'node:path'

export type Log = (line: string) => void

/** Writes the launch's own log, which is all there is to read when somebody's app won't start. Never fails. */
export function createLaunchLog({ folder, now = Date.now }: { folder: string; now?: () => number }): {
  path: string
  log: Log
} {
  const path = join(folder, 'server.log')
  let file: number | undefined

  return {
    path,
    log(line) {
      try {
        file ??= open()
        writeSync(file, `[${new Date(now()).toISOString()}] ${line}\n`)
      } catch {
        // A full disk must not keep the app from running.
      }
    },
  }

  function open() {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    return openSync(path, 'a', 0o600)
  }
}
