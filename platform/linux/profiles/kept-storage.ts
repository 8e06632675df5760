import { linkSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'

export type KeptStorage = ReturnType<typeof createKeptStorage>

/**
 * What a partition's pages store, such as letters that aren't sent yet. After some writes that fail on a full disk, the engine
 * deletes all of it, and keeps the rest in memory until it ends. So its files get second names in time.
 */
export function createKeptStorage(partition: string) {
  const [stored, kept] = ['leveldb', 'Kept'].map((name) => join(partition, 'Local Storage', name)) as [string, string]
  /** This file comes last, and names the one that lists all others. Its number grows each time that the engine opens them. */
  function whole(folder: string) {
    const current = join(folder, 'CURRENT')
    const file = statSync(current, { throwIfNoEntry: false })
    return file && { file: file.ino, number: Number(readFileSync(current, 'utf8').replace(/\D/g, '')) }
  }
  /** What became of the files since they got their second names. */
  function fate(): 'none kept' | 'same' | 'opened anew' | 'lost' {
    const [now, before] = [whole(stored), whole(kept)]
    if (!before) return 'none kept'
    if (now?.file === before.file) return 'same'
    return now && now.number > before.number ? 'opened anew' : 'lost'
  }

  return {
    /** The file that the engine writes to now. */
    newest: () =>
      readdirSync(stored)
        .filter((name) => name.endsWith('.log'))
        .sort()
        .at(-1),
    isLost: () => fate() === 'lost',
    /** Again and again, for as long as the disk is nearly full: the engine begins new files. */
    keep() {
      const before = fate()
      if (before === 'lost' || !whole(stored)) return
      if (before === 'opened anew') rmSync(kept, { recursive: true })
      mkdirSync(kept, { recursive: true, mode: 0o700 })
      const names = readdirSync(kept)
      // The one that says that there is something comes last.
      for (const name of readdirSync(stored).sort((one) => (one === 'CURRENT' ? 1 : -1)))
        if (!names.includes(name) && name !== 'LOCK') linkSync(join(stored, name), join(kept, name))
    },
    /** Before the engine uses the partition. */
    restore() {
      if (fate() === 'lost') {
        rmSync(stored, { recursive: true, force: true })
        renameSync(kept, stored)
      } else rmSync(kept, { recursive: true, force: true })
    },
  }
}
