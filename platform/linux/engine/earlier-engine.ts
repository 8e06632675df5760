import { readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { seesOurFiles } from '../children/listening-socket.ts'
import { allProcesses, commandOf, endProcess } from '../processes.ts'

const patience = 5000
const noteIn = (folder: string) => join(folder, 'process')
/** The engine's own, which names the computer and the process that has the folder. */
const lockIn = (folder: string) => join(folder, 'SingletonLock')

/** Notes which process has the folder now, for the next launch. */
export function noteEngine(folder: string, pid: number | undefined) {
  try {
    writeFileSync(noteIn(folder), `${pid}`, { mode: 0o600 })
  } catch {
    // On a full disk the next launch doesn't wait.
  }
}

/**
 * Settles once no engine of an earlier launch is left, so that the next one has the folder to itself. One whose app was
 * killed ends by itself, and writes its settings as it does. One that was only being started has nothing to write, but
 * would become an engine and take the next one's pages. Only the app that runs may ask, before it starts an engine.
 */
export async function earlierEngineGone(folder: string) {
  const begun = performance.now()
  for (let left = enginesOn(folder); left.length; left = enginesOn(folder)) {
    // It gives its lock back first, and writes its settings then.
    const noted = Number(read(noteIn(folder)))
    const ending = performance.now() - begun < patience ? [noted, ownerOf(folder)] : []
    // One that this app didn't start has no group of its own.
    for (const pid of left) if (!ending.includes(pid)) [-pid, pid].forEach(endProcess)
    await sleep(20)
  }
  // Its process may have another program's number by now, or the computer another name: the engine would ask the person.
  rmSync(lockIn(folder), { force: true })
}

/** Whoever started them, and however short ago. Their helpers end with them. */
function enginesOn(folder: string): number[] {
  // Anybody on this computer can name the folder in a command, again and again, or have thousands of commands of several
  // megabytes. Either would hold up every start.
  return allProcesses()
    .filter(seesOurFiles)
    .filter((pid) => {
      // Once it runs, an engine has spaces between its arguments there.
      const command = commandOf(pid).replaceAll('\0', ' ')
      return command.includes(` --user-data-dir=${folder} `) && !command.includes(' --type=')
    })
}

function ownerOf(folder: string): number {
  try {
    return Number(readlinkSync(lockIn(folder)).split('-').at(-1))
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
