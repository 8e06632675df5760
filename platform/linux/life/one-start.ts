import {
  accessSync,
  closeSync,
  constants,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  unlinkSync,
  watch,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'
import { holdersOf } from '../children/listening-socket.ts'
import { signal } from '../processes.ts'
import { BUSY, isNetworkDisk, knowsLocks } from './network-disk.ts'

/** Longer than the app takes to end, with its server and a word to a Cloud. */
const longestEnd = 30_000
/** How soon it is looked for starts again where nothing tells of them, in milliseconds. */
const lookAgain = 500

/**
 * Lets one process of this user run the app. The lock is that of an open database file: the kernel lets go of it when
 * the process ends, however that ends. A start that comes second leaves its command line in a folder that the holder
 * watches. The holder looks there once more after it has let go, and whoever left something tries the lock once more,
 * so that no start falls between the two.
 */
export function createOneStart({
  folder,
  screen = '',
  boot = readText('/proc/sys/kernel/random/boot_id')?.trim(),
  log,
}: {
  folder: string
  /** Where this start shows its windows, as the environment names it. */
  screen?: string | undefined
  /** Tells this computer from others with the same home folder, also once it has another name. */
  boot?: string | undefined
  log: (line: string) => void
}) {
  const starts = join(folder, 'starts')
  const running = join(folder, 'running')
  /** Names the app's screen. A start that wants the app on its own screen empties it, which a full disk allows. */
  const runningOn = join(starts, 'running-on')
  let ownScreen = `${boot}${screen.replace(/\.\d+$/, '')}`
  let held: readonly DatabaseSync[] | undefined
  let watcher: { close(): void } | undefined

  /** Whether the app runs on another screen, or ends as its own is gone. */
  const isElsewhere = () => ![undefined, ownScreen].includes(readText(runningOn))

  return {
    take,
    isElsewhere,
    /**
     * Takes the place once the app has ended on its screen: asked to, or by itself, as its session ends. Another start on
     * this screen can be the one that gets it.
     */
    async takeOver({ ask }: { ask: boolean }): Promise<boolean> {
      const other = readText(runningOn)
      if (ask) noteScreen('')
      const end = performance.now() + longestEnd
      while (!take() && isElsewhere() && performance.now() < end) await sleep(50)
      // An app that slept through this must not end as it wakes: nobody waits any more.
      if (!held && other && readText(runningOn) === '') noteScreen(other)
      return held !== undefined
    },
    /** A later session's screen can have the same name. */
    screenGone() {
      ownScreen = ''
      noteScreen(ownScreen)
    },
    giveBack(): boolean {
      if (!held) return false
      watcher?.close()
      for (const file of held) file.close()
      held = watcher = undefined
      return true
    },
    /** Reads the command lines of refused starts, those from before the call too. */
    onOther(run: (commandLine: readonly string[]) => void, end: () => void) {
      let again: NodeJS.Timeout | undefined
      const collect = () => {
        clearTimeout(again)
        if (!held) return
        if (ownScreen && readText(runningOn) === '') {
          noteScreen(ownScreen)
          end()
        }
        try {
          for (const commandLine of unheard()) run(commandLine)
        } catch {
          // This computer has no more files to give, or the folder's disk is away. Nobody says when that is over.
          again = setTimeout(collect, lookAgain).unref()
        }
      }
      watcher = watchStarts(collect)
      collect()
    },
    unheard,
  }

  /** Without a command line, a refused start leaves no word of itself. */
  function take(commandLine?: readonly string[]): boolean {
    if (held) return true
    mkdirSync(starts, { recursive: true, mode: 0o700 })
    const unread = readdirSync(starts)
    // A network disk may know no locks, or lose them for a while, so there a file on this computer counts as well.
    const files = isNetworkDisk(folder) ? [lockedHere(folder), running] : [running]
    held = lock(files)
    if (!held && commandLine) {
      unread.push(leave(commandLine))
      held = lock(files)
    }
    if (!held) {
      wakeHolder(files[0] as string)
      return false
    }
    // Left for a holder that ended before it could read them: nobody waits for those any more.
    for (const name of unread) remove(join(starts, name))
    noteScreen(ownScreen)
    return true
  }

  /** Has all of them that can be locked at all, or none. */
  function lock(files: readonly string[]): readonly DatabaseSync[] | undefined {
    const locked: DatabaseSync[] = []
    for (const path of files) {
      const file = lockFile(path)
      if (file) locked.push(file)
      else if (!locked.length || knowsLocks(folder)) {
        for (const other of locked) other.close()
        return undefined
      }
    }
    return locked
  }

  function noteScreen(name: string) {
    if (readText(runningOn) === name) return
    try {
      writeFileSync(runningOn, name, { mode: 0o600 })
    } catch {
      remove(runningOn) // On a full disk, the app stays where it is.
    }
  }

  /** The command lines of refused starts that nobody has read yet. */
  function unheard() {
    const names = readdirSync(starts).filter((name) => name.endsWith('.json'))
    return names
      .sort()
      .map((name) => takeStart(join(starts, name)))
      .filter((line) => line !== undefined)
  }

  function watchStarts(collect: () => void) {
    try {
      if (!isNetworkDisk(starts)) {
        const found = watch(starts, { persistent: false }, collect)
        return found.on('error', (error) => log(`other starts aren't heard: ${error.message}`))
      }
    } catch {
      // Other programs have used up this user's few watches.
    }
    const timer = setInterval(collect, lookAgain).unref()
    return { close: () => clearInterval(timer) }
  }

  /** Renamed into place whole, since the holder reads it at once. */
  function leave(commandLine: readonly string[]): string {
    const name = `${Date.now()}-${process.pid}`
    try {
      writeFileSync(join(starts, name), JSON.stringify(commandLine), { mode: 0o600 })
    } catch {
      // Where the disk or the person's share of it is full, the empty file still says that somebody wants the app.
    }
    renameSync(join(starts, name), join(starts, `${name}.json`))
    return `${name}.json`
  }

  function takeStart(file: string): string[] | undefined {
    try {
      const commandLine: unknown = JSON.parse(readFileSync(file, 'utf8') || '[]')
      if (Array.isArray(commandLine) && commandLine.every((part) => typeof part === 'string')) return commandLine
      log('a start left something that is no command line')
    } catch (error) {
      log(`a start was not read: ${(error as Error).message}`)
    } finally {
      rmSync(file, { force: true })
    }
  }
}

/** Of a disk that can only be read, `rmSync` doesn't say so by the error's code, and the person would read its own words. */
function remove(path: string) {
  try {
    unlinkSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
  }
}

function readText(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return undefined
  }
}

function lockFile(path: string): DatabaseSync | undefined {
  // Whoever can read the file can hold the lock: another user would keep the app from starting.
  if (!existsSync(path)) closeSync(openSync(path, 'a', 0o600))
  const file = new DatabaseSync(path)
  try {
    // Without a journal on the disk, which may be full.
    file.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE')
    return file
  } catch (error) {
    file.close()
    const { errcode } = error as { errcode?: number }
    if (errcode === BUSY) return undefined
    if (errcode !== NO_DATABASE) throw error
    // Something else has written to it. It holds nothing, and stays the same file to whoever locks it.
    truncateSync(path)
    return lockFile(path)
  }
}

const NO_DATABASE = 26

/** A file of this user's on this computer alone, where there is a place for it. */
function lockedHere(folder: string) {
  const session = process.env.XDG_RUNTIME_DIR
  return join(session && isWritable(session) ? session : folder, `running-${statSync(folder).ino}`)
}

function isWritable(folder: string) {
  try {
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}

/**
 * It may have been stopped, as by Ctrl+Z in its terminal, and would never hear that somebody wants the app. The system's own
 * list of locks takes minutes to read where another user has hundreds of thousands.
 */
function wakeHolder(path: string) {
  for (const { pid } of holdersOf(realpathSync(path))) signal(pid, 'SIGCONT')
}
