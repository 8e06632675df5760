import { hash } from 'node:crypto'
import { closeSync, fsyncSync, linkSync, lstatSync, openSync, renameSync, rmSync, type Stats } from 'node:fs'
import { basename, dirname, join, sep } from 'node:path'
import type { FileState } from '../../platform/desk.ts'
import { realClock, wait } from '../ground/clock.ts'
import { keepNames } from '../ground/json-file.ts'
import { clashPath, firstBytes, validWirePath } from './rules.ts'

/** Moves a file to the person's trash. Fails where it isn't in this state any more. */
export type TrashItem = (path: string, as: FileState) => Promise<unknown>

/** With the ending, the longest name that disks take. */
const MOST_OF_NAME = 180
/** A virus scanner or an indexer can hold a file for a moment. */
const HELD = ['EPERM', 'EACCES', 'EBUSY']
const HELD_MS = [5, 10, 20, 40, 80]
/** What a disk without second names for its files says. */
const KNOWS_NO_LINKS = ['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS', 'EMLINK', 'EINVAL']

export const whatIsAt = (path: string) => lstatSync(path, { throwIfNoEntry: false })

/** Where a file from My Cloud has its place in a folder. Fails for one that would get out of it, also by a link. */
export function localFile(folder: string, path: string): string {
  if (!validWirePath(path)) throw new Error('My Cloud sent a path this app will not write.')
  const parts = path.split('/')
  const above = parts.slice(0, -1).map((_, at) => join(folder, ...parts.slice(0, at + 1)))
  if (above.some((one) => whatIsAt(one)?.isDirectory() === false))
    throw new Error(`${path} goes through a link or a file on this computer.`)
  const file = join(folder, ...parts)
  if (!file.startsWith(folder.endsWith(sep) ? folder : folder + sep))
    throw new Error('My Cloud sent a path outside this folder.')
  return file
}

/** The place for a version of My Cloud's beside the person's own file. */
export const besideFile = (folder: string, path: string, { at, taken }: BesideNeeds): string =>
  localFile(
    folder,
    clashPath(path, at, (one) => taken(one) || whatIsAt(localFile(folder, one)) !== undefined, 'new from My Cloud'),
  )
interface BesideNeeds {
  readonly at: number
  /** Whether either side has a file of this name. */
  readonly taken: (path: string) => boolean
}

/** Where a file lies until it is there whole: the same each time, so that it can go on. */
export function halfDownload(target: string, { folderId, path }: { folderId: string; path: string }): string {
  const mark = hash('sha256', `${folderId}\n${path}`).slice(0, 8)
  return join(dirname(target), `.${firstBytes(basename(target), MOST_OF_NAME)}.kiv-sync-${mark}`)
}

/**
 * Gives a file that has come whole its own name, and answers its state from before anybody could touch it there. Nothing
 * where the person has something of their own at that name by now: nothing ever takes the place of that.
 */
export async function land(
  half: string,
  target: string,
  {
    replaces,
    trashItem,
  }: {
    /** The file that it takes the place of, while that is still so. */
    readonly replaces?: FileState | null
    readonly trashItem: TrashItem
  },
): Promise<FileState | undefined> {
  // A power cut must not leave an empty file where an older one was.
  flush(half)
  const { size, mtimeMs } = lstatSync(half)
  if (replaces && whatIsAt(target)) {
    try {
      await trashItem(target, replaces)
    } catch (error) {
      if (isStill(whatIsAt(target), replaces)) throw error
    }
  }
  if (!(await onceFree(() => giveName(half, target)))) return undefined
  keepNames(dirname(target))
  return { size, mtimeMs }
}

const isStill = (found: Stats | undefined, { size, mtimeMs }: FileState) =>
  found?.isFile() === true && found.size === size && found.mtimeMs === mtimeMs

async function onceFree<Done>(work: () => Done): Promise<Done> {
  for (const ms of HELD_MS) {
    try {
      return work()
    } catch (error) {
      if (!HELD.includes(Object(error).code)) throw error
      await wait(realClock, ms)
    }
  }
  return work()
}

/** A second name is only given where there is nothing; a renamed file would take the place of what is there. */
function giveName(half: string, target: string): boolean {
  try {
    linkSync(half, target)
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    if (code === 'EEXIST') return false
    if (!KNOWS_NO_LINKS.includes(code)) throw error
    if (whatIsAt(target)) return false
    renameSync(half, target)
    return true
  }
  rmSync(half)
  return true
}

function flush(file: string) {
  const opened = openSync(file, 'r+')
  try {
    fsyncSync(opened)
  } finally {
    closeSync(opened)
  }
}
