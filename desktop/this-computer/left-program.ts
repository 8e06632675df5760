import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { promisify } from 'node:util'
import { type Clock, realClock, wait } from '../ground/clock.ts'

const ANSWER_MS = 5_000
/** How long a program gets to end. */
const [EVERY_MS, LOOKS] = [100, 30]

/** A program that outlives this app when that is killed, as it was written down at its start. */
export interface LeftProgram {
  readonly pid: number
  /** The part of its command line by which it is known, its words joined by blanks. */
  readonly command: string
}

/**
 * Ends what an earlier launch has left running, and settles once that is gone. Any other program that has its number by now
 * goes on. Answers whether it was there.
 */
export async function endLeftProgram(
  { pid, command }: LeftProgram,
  {
    commandLine = commandLineOf,
    kill = process.kill,
    clock = realClock,
  }: {
    commandLine?: (pid: number) => Promise<string>
    kill?: (pid: number, signal: 'SIGTERM') => unknown
    clock?: Clock
  } = {},
): Promise<boolean> {
  const isThere = async () => (await commandLine(pid)).includes(command)
  if (!Number.isSafeInteger(pid) || pid <= 0 || !command || !(await isThere())) return false
  try {
    kill(pid, 'SIGTERM')
  } catch {
    // It has just ended by itself.
  }
  for (let looks = 0; looks < LOOKS && (await isThere()); looks += 1) await wait(clock, EVERY_MS)
  return true
}

/** Empty where nothing runs under that number, or nobody can tell. */
async function commandLineOf(pid: number): Promise<string> {
  try {
    // Not every Linux has `ps`.
    if (process.platform === 'linux') return (await readFile(`/proc/${pid}/cmdline`, 'utf8')).replaceAll('\0', ' ')
    const [program, ...args] =
      process.platform === 'win32'
        ? [
            'powershell.exe',
            ...['-NoProfile', '-NonInteractive', '-Command'],
            `(Get-CimInstance -ClassName Win32_Process -Filter 'ProcessId=${pid}').CommandLine`,
          ]
        : ['ps', '-ww', '-o', 'command=', '-p', String(pid)]
    const { stdout } = await promisify(execFile)(program, args, { timeout: ANSWER_MS, windowsHide: true })
    return stdout
  } catch {
    return ''
  }
}
