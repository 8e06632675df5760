import { watch as watchPath } from 'node:fs'
import { type Clock, realClock } from '../../ground/clock.ts'

/** A burst of changes is over when nothing came for so long. */
const QUIET_MS = 1_000

/** Runs at each change in a folder, or in all below it as well. Answers how to stop, and fails where it can't watch. */
export type Watch = (folder: string, options: { readonly recursive: boolean }, changed: () => void) => () => void

const watchDisk: Watch = (folder, options, changed) => {
  const watcher = watchPath(folder, { persistent: false, ...options }, changed)
  // The folder is gone, or the system has had enough: the next full pass sees all the same.
  watcher.on('error', () => watcher.close())
  return () => watcher.close()
}

/** Tells of changes in shared folders, once each burst is over. */
export function watchFolders({
  changed,
  watch = watchDisk,
  platform = process.platform,
  clock = realClock,
}: {
  readonly changed: (id: string) => void
  readonly watch?: Watch
  readonly platform?: NodeJS.Platform
  readonly clock?: Clock
}) {
  // Linux can only watch single folders. Node.js would watch each file there, and leave none for other programs.
  const recursive = platform !== 'linux'
  const watched = new Map<string, Map<string, () => void>>()
  const waits = new Map<string, () => void>()

  function soon(id: string) {
    waits.get(id)?.()
    waits.set(
      id,
      clock.after(QUIET_MS, () => changed(id)),
    )
  }
  function begin(id: string, folder: string): () => void {
    try {
      return watch(folder, { recursive }, () => soon(id))
    } catch {
      return () => {}
    }
  }

  return {
    /** From now on by these folders: the shared one first, then all below it as they are now. */
    follow(id: string, folders: readonly string[]) {
      const before = watched.get(id) ?? new Map<string, () => void>()
      const wanted = recursive ? folders.slice(0, 1) : folders
      const now = new Map(wanted.map((folder) => [folder, before.get(folder) ?? begin(id, folder)]))
      for (const [folder, stop] of before) if (!now.has(folder)) stop()
      watched.set(id, now)
    },
    forget(id: string) {
      for (const stop of watched.get(id)?.values() ?? []) stop()
      watched.delete(id)
      waits.get(id)?.()
    },
  }
}
