import { createHash } from 'node:crypto'
import { closeSync, type Dirent, lstatSync, openSync, readdirSync, readSync, type Stats, statSync } from 'node:fs'
import { join } from 'node:path'
import { createPauses } from '../../ground/pauses.ts'
import { HALF_DOWNLOAD, QUIET_MS, skipped, validWirePath } from '../rules.ts'
import type { BaseRow } from './sync-state.ts'

/** A file on this computer that can travel as it is now. */
export interface SettledFile extends BaseRow {
  /** Where it lies. */
  readonly file: string
}
export type PcEntry =
  | SettledFile
  /** It is there, but may be in the middle of a change. */
  | { readonly unsettled: true }
  /** A link, or a file with a second name elsewhere: it is there, and never travels. */
  | { readonly kept: true }

export const isSettled = (entry: PcEntry | undefined): entry is SettledFile => entry !== undefined && 'sha256' in entry

export interface Scan {
  /** By their wire paths, in the order of their names, folder by folder. */
  readonly entries: ReadonlyMap<string, PcEntry>
  /** What is on its way down. `landed`: it has its own name as well, and only this one is left over. */
  readonly temps: readonly { readonly file: string; readonly mtimeMs: number; readonly landed: boolean }[]
  /** Links to folders. All that was known below one still counts as there. */
  readonly keptDirs: readonly string[]
  /** Files and folders that are there and can't be read, also for a name that is no text. */
  readonly unreadable: ReadonlySet<string>
  /** How many files have changed and can't be read before a later pass. */
  readonly waiting: number
  /** When the first of those that were just changed can have been written to its end. */
  readonly againInMs: number | undefined
  /** There was no time to read them all. */
  readonly cutShort: boolean
}

interface Found extends Pick<Stats, 'size' | 'mtimeMs' | 'ctimeMs'> {
  readonly path: string
  readonly file: string
  /** Somebody has it open in an office program. */
  readonly locked: boolean
}

/** Where an office program writes who has "Report.docx" open: in "~$port.docx". */
const OWNER = /^~\$(.+)$/s
const PART_BYTES = 2 ** 20
/** Stands for what is no text in a name, such as one from an old computer. By the name with this sign, nothing is found. */
const NO_TEXT = '\ufffd'

/**
 * Lists a folder by synchronous calls, which take a twentieth of the time: only for a process of its own. What is known
 * by its size and time isn't read again. Fails where anything can't be read, so that nothing seems to be gone.
 */
export async function scanPc(
  folder: string,
  known: Pick<ReadonlyMap<string, BaseRow>, 'get'>,
  {
    now = Date.now,
    hash = sha256File,
    hashMs = Number.POSITIVE_INFINITY,
    listed = () => {},
  }: {
    now?: () => number
    hash?: typeof sha256File
    /** The longest that it reads files. */
    hashMs?: number
    /** Hears of all folders before any file is read: what changes from then on is to be noticed. */
    listed?: (folders: readonly string[]) => void
  } = {},
): Promise<Scan> {
  const { found, entries, folders, unreadable, ...others } = walk(folder)
  listed(folders)
  const pause = createPauses()
  const end = performance.now() + hashMs
  let againInMs: number | undefined
  let cutShort = false
  let waiting = 0
  const later = (ms = Number.POSITIVE_INFINITY) => {
    waiting += 1
    if (ms < (againInMs ?? Number.POSITIVE_INFINITY)) againInMs = ms
  }

  for (const { path, file, size, mtimeMs, ctimeMs, locked } of found) {
    const before = known.get(path)
    const left = QUIET_MS - restedMs(now(), { mtimeMs, ctimeMs })
    if (before?.size === size && before.mtimeMs === mtimeMs) {
      entries.set(path, { sha256: before.sha256, size, mtimeMs, file })
    } else if (locked) {
      later()
    } else if (left > 0) {
      later(left)
    } else if (performance.now() > end) {
      later()
      cutShort = true
    } else {
      const sha256 = await hash(file).catch(() => undefined)
      const after = lstatSync(file, { throwIfNoEntry: false })
      if (!after?.isFile() || after.size !== size || after.mtimeMs !== mtimeMs) later(QUIET_MS)
      else if (sha256) entries.set(path, { sha256, size, mtimeMs, file })
      else unreadable.add(path)
    }
    await pause()
  }
  return { entries, ...others, unreadable, waiting: waiting + unreadable.size, againInMs, cutShort }
}

/**
 * How long nobody has written to a file. A date in the future is what a camera or an archive gave it: then it counts when
 * the file came here. One that came later than now was there before somebody set the clock back.
 */
function restedMs(now: number, { mtimeMs, ctimeMs }: Pick<Stats, 'mtimeMs' | 'ctimeMs'>): number {
  const since = mtimeMs > now ? ctimeMs : mtimeMs
  return since > now ? Number.POSITIVE_INFINITY : now - since
}

function walk(root: string) {
  const found: Found[] = []
  const entries = new Map<string, PcEntry>()
  const temps: { file: string; mtimeMs: number; landed: boolean }[] = []
  const keptDirs: string[] = []
  const folders: string[] = []
  const unreadable = new Set<string>()
  enter(root, '')
  return { found, entries, temps, keptDirs, folders, unreadable }

  function enter(folder: string, above: string) {
    const there = list(folder)
    if (!there) return
    folders.push(folder)
    const owners = there.flatMap(({ name }) => OWNER.exec(name)?.[1] ?? [])
    const spelled = new Map<string, string>()
    for (const entry of there) {
      const { name } = entry
      const file = join(folder, name)
      if (HALF_DOWNLOAD.test(name)) {
        const half = lstatSync(file, { throwIfNoEntry: false })
        if (half?.isFile()) temps.push({ file, mtimeMs: half.mtimeMs, landed: half.nlink > 1 })
        continue
      }
      const path = above + name.normalize('NFC')
      if (skipped(name, entry.isDirectory()) || !validWirePath(path)) continue
      if (name.includes(NO_TEXT) && !lstatSync(file, { throwIfNoEntry: false })) {
        unreadable.add(path)
        entries.set(path, { unsettled: true })
        continue
      }
      const other = spelled.get(path)
      if (other !== undefined)
        throw new Error(
          `${JSON.stringify(other)} and ${JSON.stringify(name)} have the same sync name. Rename one before syncing.`,
        )
      spelled.set(path, name)
      if (entry.isDirectory()) enter(file, `${path}/`)
      else look(entry, { file, path, locked: owners.some((owner) => name.endsWith(owner)) })
    }
  }

  function look(entry: Dirent, { file, path, locked }: Pick<Found, 'file' | 'path' | 'locked'>) {
    if (entry.isSymbolicLink()) {
      if (leadsToFolder(file)) keptDirs.push(path)
      else entries.set(path, { kept: true })
      return
    }
    const about = entry.isFile() ? lstatSync(file, { throwIfNoEntry: false }) : undefined
    if (!about?.isFile()) return
    // The place in the list is taken now: it is in the order of names.
    entries.set(path, about.nlink === 1 ? { unsettled: true } : { kept: true })
    const { size, mtimeMs, ctimeMs } = about
    if (about.nlink === 1) found.push({ path, file, size, mtimeMs, ctimeMs, locked })
  }
}

/** Only a folder that isn't there is as good as empty. */
function list(folder: string): Dirent[] | undefined {
  try {
    return readdirSync(folder, { withFileTypes: true }).sort((a, b) => (a.name < b.name ? -1 : 1))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

function leadsToFolder(link: string): boolean {
  try {
    return statSync(link).isDirectory()
  } catch {
    return false
  }
}

/** Reads a file of any size bit by bit. */
export async function sha256File(file: string): Promise<string> {
  const hash = createHash('sha256')
  const pause = createPauses()
  const opened = openSync(file, 'r')
  try {
    const bytes = Buffer.allocUnsafe(PART_BYTES)
    for (let read = readSync(opened, bytes); read > 0; read = readSync(opened, bytes)) {
      hash.update(bytes.subarray(0, read))
      await pause()
    }
  } finally {
    closeSync(opened)
  }
  return hash.digest('hex')
}
