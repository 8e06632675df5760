import { closeSync, fstatSync, mkdirSync, openSync, renameSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import type { Log } from '../../ground/log.ts'

/** A server in trouble can write without end. As much again is kept of what came before. */
const LIMIT_BYTES = 10_000_000

/** Writes the launch's own log, which is all there is to read when somebody's app won't start, or another. Never fails. */
export function createLaunchLog({
  folder,
  name = 'server',
  now = Date.now,
  limitBytes = LIMIT_BYTES,
}: {
  folder: string
  name?: string
  now?: () => number
  limitBytes?: number
}): { path: string; log: Log } {
  const path = join(folder, `${name}.log`)
  let file: number | undefined
  let size = 0

  return {
    path,
    log(line) {
      try {
        if (size > limitBytes) startAfresh()
        file ??= open()
        size += writeSync(file, `[${new Date(now()).toISOString()}] ${line}\n`)
      } catch {
        // A full disk must not keep the app from running.
      }
    },
  }

  function open() {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const opened = openSync(path, 'a', 0o600)
    size = fstatSync(opened).size
    return opened
  }

  function startAfresh() {
    size = 0
    if (file !== undefined) closeSync(file)
    file = undefined
    renameSync(path, join(folder, `${name}-before.log`))
  }
}
