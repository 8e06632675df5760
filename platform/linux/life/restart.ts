import { spawn } from 'node:child_process'
import { existsSync, openSync, readlinkSync } from 'node:fs'

/**
 * Starts a command once this process has ended. A waiting shell reads from a pipe that only this process holds open:
 * its end is the signal, however it comes.
 */
export function startAfterEnd(command: readonly string[]) {
  const waiting = spawn('/bin/sh', ['-c', 'read -r _ <&3; exec 3<&-; exec "$@"', 'sh', ...command], {
    detached: true,
    stdio: ['ignore', 'inherit', 'inherit', 'pipe'],
  })
  waiting.unref()
}

/**
 * Answers where a program lies now. People start an app that they have just downloaded, and move its file while it runs: it
 * would end to start again, and never come back.
 */
export function followProgram(path: string): () => string {
  const now = open(path)
  return () => {
    if (now === undefined || existsSync(path)) return path
    const moved = readlinkSync(now)
    return existsSync(moved) ? moved : path
  }
}

/** As long as a file is held open, the system knows its name. */
function open(path: string): string | undefined {
  try {
    return `/proc/self/fd/${openSync(path, 'r')}`
  } catch {
    return undefined
  }
}
