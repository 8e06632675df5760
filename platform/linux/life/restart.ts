import { spawn } from 'node:child_process'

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
