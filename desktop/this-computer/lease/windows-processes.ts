import { ifPossible, type Machine, windowsRoot } from './machine.ts'

/**
 * What a signal can't tell on Windows: whether a process still runs, since an ended one keeps its id for as long as
 * anybody holds a handle to it, and when it was created. PowerShell takes a second to start, so it is asked last.
 */

/** Whether the process list shows the process; `undefined` when nothing can tell. */
export const windowsProcessListed = (machine: Machine, pid: number) =>
  tasklistHasPid(machine, pid) ?? cimHasPid(machine, pid)

/** When the process that has this id was created; `undefined` when nothing can tell. */
export function processCreationTimeMs(machine: Machine, pid: number): number | undefined {
  if (machine.platform !== 'win32') return undefined
  return wmicCreationTimeMs(machine, pid) ?? cimCreationTimeMs(machine, pid)
}

/** The notice that no process matches comes in the system's language; only a row begins with a quote. */
export function tasklistListsPid(output: string): boolean | undefined {
  const lines = filledLines(output.replace(/^\uFEFF/, ''))
  return lines.length > 0 ? lines.some((line) => line.startsWith('"')) : undefined
}

export function parseWmiDateTime(text: string): number | undefined {
  const parts = /^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)(\d\d)\.(\d{3})\d{3}([+-]\d{3})$/.exec(text.trim())
  if (!parts) return undefined
  const [year = 0, month = 0, day, hour, minute, second, ms, offset = 0] = parts.slice(1).map(Number)
  return Date.UTC(year, month - 1, day, hour, minute, second, ms) - offset * 60_000
}

function tasklistHasPid({ run }: Machine, pid: number) {
  const output = ifPossible(() => run('tasklist', ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH']))
  return output === undefined ? undefined : tasklistListsPid(output)
}

function cimHasPid(machine: Machine, pid: number) {
  const output = askCim(machine, pid, '1')
  return output === undefined ? undefined : output === '1'
}

function wmicCreationTimeMs({ run }: Machine, pid: number) {
  const query = ['process', 'where', `ProcessId=${pid}`, 'get', 'CreationDate', '/format:csv']
  return filledLines(ifPossible(() => run('wmic', query)) ?? '')
    .filter((line) => !line.toLowerCase().startsWith('node,'))
    .map((line) => parseWmiDateTime(line.slice(line.lastIndexOf(',') + 1)))
    .find((time) => time !== undefined)
}

function cimCreationTimeMs(machine: Machine, pid: number) {
  const output = askCim(machine, pid, '([DateTimeOffset]$p.CreationDate).ToUnixTimeMilliseconds()') ?? ''
  const time = /^\d+$/.test(output) ? Number(output) : 0
  return time > 0 && Number.isSafeInteger(time) ? time : undefined
}

/** What PowerShell prints of the process `$p`: nothing when there is none. */
function askCim(machine: Machine, pid: number, answer: string) {
  const query = `$p = Get-CimInstance -ClassName Win32_Process -Filter 'ProcessId=${pid}' -ErrorAction Stop`
  const powershell = `${windowsRoot(machine)}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`
  const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', `${query}; if ($p) { ${answer} }`]
  return ifPossible(() => machine.run(powershell, args, 15_000).trim())
}

const filledLines = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '')
