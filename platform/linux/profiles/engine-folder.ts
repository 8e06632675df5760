import { execFile } from 'node:child_process'
import { createHash, randomUUID } from 'node:crypto'
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { readdir, rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { cachesOf } from '../life/folders.ts'
import { knowsLocks } from '../life/network-disk.ts'

type Settings = { [name: string]: unknown }

const inMemory = 'memory-'
const lasting = 'kept-'
/** A file that says so of its folder. */
const dropped = 'Dropped'
/** What lies here is in this computer's memory alone. */
const memory = '/dev/shm'
/** A folder there, by the process that has it. */
const notesOf = /^engine-notes-(\d+)-/

/** The engine's folder: one folder below it for each partition, with the settings that the engine reads at first use. */
export function createEngineFolder({
  folder,
  hasLocks = knowsLocks,
  log,
}: {
  folder: string
  hasLocks?: typeof knowsLocks
  log: (line: string) => void
}) {
  const names = new Map<string | undefined, string>()
  const launch = randomUUID().slice(0, 8)
  /** Where this computer has the locks that the folder's own disk doesn't know. */
  let locks: string | undefined
  /** What the engine may write down, as long as no disk has it. */
  let notes: string | undefined

  /** The partition's folder name: safe, and its own whatever the partition is called. */
  function nameOf(partition: string | undefined): string {
    const known = names.get(partition)
    if (known) return known
    const name = !partition
      ? 'Default'
      : partition.startsWith('persist:')
        ? `${lasting}${createHash('sha256').update(partition).digest('hex').slice(0, 24)}`
        : `${inMemory}${launch}-${names.size}`
    names.set(partition, name)
    return name
  }

  const settingsFile = (partition: string | undefined) => join(folder, nameOf(partition), 'Preferences')
  const sharedFile = join(folder, 'Local State')
  const stored = (file: string) => parsed(existsSync(file) ? readFileSync(file, 'utf8') : '')

  /** At once: the engine's start waits for it, while the rest of the app keeps the event loop busy. */
  function write(file: string, settings: Settings) {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    const text = JSON.stringify(merge(stored(file), settings))
    try {
      writeFileSync(`${file}.new`, text, { mode: 0o600 })
      renameSync(`${file}.new`, file)
    } catch (error) {
      rmSync(`${file}.new`, { force: true })
      if (!existsSync(file)) throw error
      // No page opens without them. On a full disk they still fit into the old file's own room.
      writeFileSync(file, text, { flag: 'r+' })
      truncateSync(file, Buffer.byteLength(text))
    }
  }

  /**
   * The engine notes which pages are open. Where it can't, it tries again every few seconds for as long as it runs, and writes
   * that to the disk.
   */
  function noteInMemory(own: string, name: string) {
    const place = join(own, name)
    rmSync(place, { recursive: true, force: true })
    mkdirSync(own, { recursive: true, mode: 0o700 })
    try {
      notes ??= mkdtempSync(join(memory, `engine-notes-${process.pid}-`))
      const noted = join(notes, `${basename(own)}-${name}`)
      rmSync(noted, { recursive: true, force: true })
      mkdirSync(noted)
      symlinkSync(noted, place)
    } catch {
      writeFileSync(place, '')
    }
  }

  return {
    path: (partition: string | undefined) => join(folder, nameOf(partition)),

    flags: (partition: string | undefined): readonly string[] => [
      `--profile-directory=${nameOf(partition)}`,
      ...(partition && !partition.startsWith('persist:') ? ['--incognito'] : []),
    ],

    /** Merges settings into the partition's own. Only before its first use: a running engine writes over them. */
    settle: (partition: string | undefined, settings: Settings) => write(settingsFile(partition), settings),

    /** The same for those that all partitions share. Only before the engine starts. */
    settleAll: (settings: Settings) => write(sharedFile, settings),

    /**
     * The engine counts what it does in a file that it maps. Where the file system writes to new places, as btrfs does, a
     * full disk would end it there. It counts in memory where it finds a file in place of the folder. Only before it starts.
     */
    countInMemory() {
      const counts = join(folder, 'BrowserMetrics')
      if (statSync(counts, { throwIfNoEntry: false })?.isFile()) return
      try {
        rmSync(counts, { recursive: true, force: true })
        writeFileSync(counts, '')
      } catch (error) {
        log(`the engine counts on the disk: ${(error as Error).message}`)
      }
    },

    /**
     * Drops what the engine wrote down of addresses, since they carry codes, and of what people typed, which can be keys. The
     * address of a file that a page made itself is that whole file. Its settings keep it from some of that; for the rest, it
     * finds a folder where it would make a file, or one that no disk has.
     */
    forgetAddresses(partition: string | undefined) {
      const own = join(folder, nameOf(partition))
      for (const name of ['Sessions', 'Sessions_Encrypted']) noteInMemory(own, name)
      const inTheWay = ['Favicons', 'History'].map((name) => join(own, name, 'nothing kept'))
      if (inTheWay.every((path) => existsSync(path))) return
      const databases = ['History', 'Favicons', 'Web Data'].flatMap((name) => [
        join(own, name),
        join(own, `${name}-journal`),
      ])
      // Where files came from is in one more. All partitions share the last one, and the first comes before the engine.
      const more = [join(own, 'shared_proto_db'), ...(partition ? [] : [join(folder, 'segmentation_platform')])]
      for (const path of [...databases, ...more]) rmSync(path, { recursive: true, force: true })
      for (const path of inTheWay) mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
      for (const path of inTheWay) writeFileSync(path, '')
    },

    /**
     * The engine keeps what pages store, such as a letter that isn't sent yet, only if it can lock a file beside that. On a
     * network disk without locks the file leads to one on this computer. That no other engine has the folder is the app's to
     * see to. Only before the partition's first use.
     */
    lockStored(partition: string | undefined) {
      try {
        const lock = join(folder, nameOf(partition), 'Local Storage/leveldb/LOCK')
        // The disk has its locks again, or the folder another disk. What the link leads to may be gone.
        if (lstatSync(lock, { throwIfNoEntry: false })?.isSymbolicLink()) rmSync(lock)
        if (!locks && hasLocks(folder)) return
        locks ??= mkdtempSync(join(process.env.XDG_RUNTIME_DIR || tmpdir(), 'engine-locks-'))
        mkdirSync(dirname(lock), { recursive: true, mode: 0o700 })
        rmSync(lock, { force: true })
        symlinkSync(join(locks, nameOf(partition)), lock)
      } catch (error) {
        log(`what pages store is not kept: ${(error as Error).message}`)
      }
    },

    /** A page is to be opened there: what it keeps is needed, also if nobody did a moment ago. */
    keep(partition: string | undefined) {
      rmSync(join(folder, nameOf(partition), dropped), { force: true })
    },

    /** Nobody needs what this partition keeps. Once the engine has used it, it goes at the next start. */
    drop(partition: string, { used }: { used: boolean }) {
      const own = join(folder, nameOf(partition))
      if (!used) rmSync(own, { recursive: true, force: true })
      else if (existsSync(own)) writeFileSync(join(own, dropped), '')
    },

    /** Once the engine has ended. */
    forgetNotes() {
      if (notes) rmSync(notes, { recursive: true, force: true })
    },

    /**
     * Folders of partitions in memory hold settings alone, but each launch would leave some more. Others go when nobody
     * needs them, with all that their sites had answered.
     */
    async sweep() {
      const isOver = (name: string) =>
        name.startsWith(inMemory) ? !name.startsWith(inMemory + launch) : existsSync(join(folder, name, dropped))
      try {
        for (const name of await readdir(folder))
          if (isOver(name)) await rm(join(folder, name), { recursive: true, force: true })
        for (const name of await readdir(memory).catch(() => [])) {
          const [, app] = notesOf.exec(name) ?? []
          if (!app || existsSync(`/proc/${app}`)) continue
          // It was killed. Another user of this computer could have the name, and links to the person's own folders in there.
          const old = join(memory, name)
          if (lstatSync(old, { throwIfNoEntry: false })?.uid !== process.getuid?.()) continue
          await rm(old, { recursive: true }).catch(() => {})
        }
        const caches = cachesOf(folder)
        if (!existsSync(caches)) return
        for (const name of await readdir(caches))
          if (name.startsWith(lasting) && !existsSync(join(folder, name)))
            await rm(join(caches, name), { recursive: true, force: true })
      } catch (error) {
        log(`old profiles not removed: ${(error as Error).message}`)
      }
    },

    /**
     * Has the disk itself keep what pages store, such as a letter that isn't sent yet, as soon as the engine writes it. The
     * system would hold it back for half a minute, and a power cut take it. Not every disk can. A start goes without: a slow
     * disk takes half a second for all that the engine writes there first, and the page waits for that.
     */
    async writeThrough(on: boolean) {
      const names = (await readdir(folder)).filter((name) => name === 'Default' || name.startsWith(lasting))
      const stores = names.map((name) => join(folder, name, 'Local Storage'))
      return new Promise<void>((done) => execFile('chattr', ['-R', on ? '+S' : '-S', ...stores], () => done()))
    },

    /** As the partition's settings have it. The engine checks unless told otherwise. */
    spellcheck: (partition: string | undefined) =>
      record(stored(settingsFile(partition)).browser)?.enable_spellchecking !== false,

    /** Removes stored answers of a partition that isn't in use. */
    async dropCache(partition: string | undefined) {
      const caches = join(cachesOf(folder), nameOf(partition))
      for (const name of ['Cache', 'Code Cache']) {
        const old = join(caches, `${name}.${randomUUID()}`)
        const moved = await rename(join(caches, name), old).then(() => true, missing)
        // Moving takes the cache away at once; removing a large one can go on behind the start.
        if (moved)
          rm(old, { recursive: true, force: true }).catch((error) => log(`old cache not removed: ${error.message}`))
      }
    },
  }
}

function missing(error: NodeJS.ErrnoException) {
  if (error.code === 'ENOENT') return false
  throw error
}

/** The engine starts afresh from settings it can't read, and so do we. */
function parsed(text: string): Settings {
  try {
    return record(JSON.parse(text)) ?? {}
  } catch {
    return {}
  }
}

function merge(into: Settings, from: Settings): Settings {
  const merged = { ...into }
  for (const [name, value] of Object.entries(from)) {
    const inner = record(value)
    merged[name] = inner ? merge(record(into[name]) ?? {}, inner) : value
  }
  return merged
}

function record(value: unknown): Settings | undefined {
  return value && typeof value === 'object' && !Array.isArray(value) ? (value as Settings) : undefined
}
