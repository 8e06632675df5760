import { readdirSync, readFileSync } from 'node:fs'

/** Everybody's, by their numbers. */
export const allProcesses = () =>
  readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map(Number)

/** An engine's helpers of one kind. */
export const processesOf = (engine: number, kind: 'renderer' | 'gpu-process' | 'zygote') =>
  allProcesses().filter((pid) => Number(factsOf(pid)[2]) === engine && commandOf(pid).includes(`--type=${kind}`))

/** Milliseconds that the processor has spent on a process, or on one of its threads. It counts them in tens. */
export const workOf = (pid: number | string) => 10 * (Number(factsOf(pid)[11]) + Number(factsOf(pid)[12]))

/** Whether somebody has it stand still. */
export const isStopped = (pid: number) => factsOf(pid)[0] === 'T'

/** What it was started with. */
export const commandOf = (pid: number) => read(pid, 'cmdline')

export function signal(pid: number, name: NodeJS.Signals) {
  try {
    process.kill(pid, name)
  } catch {
    // It has just ended by itself.
  }
}

export const endProcess = (pid: number) => signal(pid, 'SIGKILL')

/** Ends whatever began with this process, too. It must have been started with a group of its own. */
export function endGroup(first: number | undefined) {
  if (first) endProcess(-first)
}

/** Its name comes first, and may hold anything. */
const factsOf = (pid: number | string) => read(pid, 'stat').split(') ').at(-1)?.split(' ') ?? []

/** Empty for a process that has ended. */
function read(pid: number | string, name: string): string {
  try {
    return readFileSync(`/proc/${pid}/${name}`, 'utf8')
  } catch {
    return ''
  }
}
