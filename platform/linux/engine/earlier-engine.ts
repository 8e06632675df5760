import { readFileSync, readlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

const patience = 5000
const noteIn = (folder: string) => join(folder, 'process')

/** Notes which process has the folder now, for the next launch. */
export function noteEngine(folder: string, pid: number | undefined) {
  try {
    writeFileSync(noteIn(folder), `${pid}`, { mode: 0o600 })
  } catch {
    // On a full disk the next launch doesn't wait.
  }
}

/**
 * Settles once the engine of an earlier launch is gone. One whose app was killed ends by itself, but on its way out it
 * writes its settings over those of the next. Only the app that runs may ask, before it starts an engine of its own.
 */
export async function earlierEngineGone(folder: string) {
  let left = [Number(read(noteIn(folder)))]
  for (let waited = 0; ; waited += 20) {
    // It gives its lock back first, and writes its settings then.
    left = [...new Set([...left, ownerOf(folder)])].filter((pid) => pid > 1 && runsOn(folder, pid))
    if (!left.length) return
    // One that this app didn't start has no group of its own.
    if (waited >= patience) for (const pid of left) [-pid, pid].forEach(kill)
    await sleep(20)
  }
}

/** Ends an engine with all its helpers. */
export function endGroup(pid: number | undefined) {
  if (pid) kill(-pid)
}

function kill(id: number) {
  try {
    process.kill(id, 'SIGKILL')
  } catch {
    // It has just ended by itself.
  }
}

const runsOn = (folder: string, pid: number) => read(`/proc/${pid}/cmdline`).includes(folder)

/** The engine's own lock names the computer and the process that has the folder, whoever started that. */
function ownerOf(folder: string): number {
  try {
    return Number(readlinkSync(join(folder, 'SingletonLock')).split('-').at(-1))
  } catch {
    return 0
  }
}

function read(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return ''
  }
}
