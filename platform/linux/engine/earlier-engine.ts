import { readFileSync, writeFileSync } from 'node:fs'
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
  const pid = Number(read(noteIn(folder)))
  for (let waited = 0; pid > 1 && read(`/proc/${pid}/cmdline`).includes(folder); waited += 20) {
    if (waited === patience) endGroup(pid)
    await sleep(20)
  }
}

/** Ends an engine with all its helpers. */
export function endGroup(pid: number | undefined) {
  try {
    if (pid) process.kill(-pid, 'SIGKILL')
  } catch {
    // It has just ended by itself.
  }
}

function read(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return ''
  }
}
