import { existsSync, linkSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { freeBytes } from './free-bytes.ts'

/** How often the disk is looked at, in milliseconds. The engine gives up about ten seconds after it is full. */
const pause = 10_000
/** Bytes that are left of a disk which may soon be full. */
const low = 2 ** 30

/**
 * What pages store outlives a full disk, such as a letter that isn't sent yet. After some writes that fail there, the engine
 * deletes all of it, and keeps the rest in memory until it ends. So its files get second names in time, and the next engine
 * finds them in their place. What pages store in between is still lost: to save that, this engine would have to end while
 * the person works.
 */
export function createKeptStorage({
  folder,
  free = freeBytes,
  log,
}: {
  /** On the disk that may be full. */
  folder: string
  free?: typeof freeBytes
  log: (line: string) => void
}) {
  /** Folders of partitions that the engine uses. */
  const partitions = new Set<string>()
  lookLater()

  /** One look at a time: a disk that is away never answers, and each would take one of the few threads. */
  function lookLater() {
    setTimeout(async () => {
      const room = await free(folder).catch(() => low)
      if (room < low) for (const partition of partitions) attempt(partition, keep)
      lookLater()
    }, pause).unref()
  }

  /** Such a disk may know no second names. That is said once, not at each look. */
  function attempt(partition: string, step: typeof keep) {
    try {
      step(partition)
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException
      // The engine has just removed a file, or the disk is full already. The next look may have more luck.
      if (['ENOENT', 'ENOSPC', 'EDQUOT'].includes(code ?? '')) return
      partitions.delete(partition)
      log(`what pages store may not outlive a full disk: ${message}`)
    }
  }

  return {
    /** Before the engine uses a partition. */
    begin(partition: string) {
      partitions.add(partition)
      attempt(partition, restore)
    },
    /** What the app has cleared never comes back: it could be another person's. On a full disk, the engine's file still has it. */
    forget(partition: string) {
      partitions.delete(partition)
      rmSync(places(partition).kept, { recursive: true, force: true })
    },
  }
}

function places(partition: string) {
  const at = (name: string) => join(partition, 'Local Storage', name)
  return { stored: at('leveldb'), kept: at('Kept'), next: at('Kept.new') }
}

/** Without this file, which names the one that lists all others, the engine finds nothing. */
const isWhole = (folder: string) => existsSync(join(folder, 'CURRENT'))

const namesIn = (folder: string) =>
  readdirSync(folder)
    .filter((name) => name !== 'LOCK')
    .sort()

function keep(partition: string) {
  const { stored, kept, next } = places(partition)
  if (!isWhole(stored)) return
  const names = namesIn(stored)
  // The engine only adds to a file, and gives none an earlier one's name.
  if (isWhole(kept) && String(namesIn(kept)) === String(names)) return
  rmSync(next, { recursive: true, force: true })
  mkdirSync(next, { mode: 0o700 })
  for (const name of names) linkSync(join(stored, name), join(next, name))
  // It may be deleting them all at this moment.
  if (String(namesIn(stored)) !== String(names)) return
  rmSync(kept, { recursive: true, force: true })
  renameSync(next, kept)
}

function restore(partition: string) {
  const { stored, kept, next } = places(partition)
  if (isWhole(kept) && !isWhole(stored)) {
    rmSync(stored, { recursive: true, force: true })
    renameSync(kept, stored)
  }
  for (const over of [kept, next]) rmSync(over, { recursive: true, force: true })
}
