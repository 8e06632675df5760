import { linkSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'

export type KeptStorage = ReturnType<typeof createKeptStorage>

/**
 * What a partition's pages store, such as letters that aren't sent yet. After some writes that fail on a full disk, the engine
 * deletes all of it, and keeps the rest in memory until it ends. So its files get second names in time.
 */
export function createKeptStorage(partition: string) {
  const [stored, kept] = ['leveldb', 'Kept'].map((name) => join(partition, 'Local Storage', name)) as [string, string]
  /** Made with the whole. */
  const first = (folder: string) => statSync(join(folder, 'CURRENT'), { throwIfNoEntry: false })?.ino

  const isLost = () => first(kept) !== undefined && first(kept) !== first(stored)

  return {
    isLost,
    /** Again and again, for as long as the disk is nearly full: the engine begins new files. */
    keep() {
      if (first(stored) === undefined || isLost()) return
      mkdirSync(kept, { recursive: true, mode: 0o700 })
      const names = readdirSync(kept)
      // The one that says that there is something comes last.
      for (const name of readdirSync(stored).sort((one) => (one === 'CURRENT' ? 1 : -1)))
        if (!names.includes(name) && name !== 'LOCK') linkSync(join(stored, name), join(kept, name))
    },
    /** Before the engine uses the partition. */
    restore() {
      if (isLost()) {
        rmSync(stored, { recursive: true, force: true })
        renameSync(kept, stored)
      } else rmSync(kept, { recursive: true, force: true })
    },
  }
}
