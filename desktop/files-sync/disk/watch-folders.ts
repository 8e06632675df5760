import { watch as watchPath } from 'node:fs'
import { type Clock, realClock } from '../../ground/clock.ts'
import { whatIsAt } from '../landing.ts'

/** A burst of changes is over when nothing came for so long. */
const QUIET_MS = 1_000
/** A log is written to without end, and what else was saved there doesn't wait for that. */
const BURST_MS = 15_000

/** Runs at each change in a folder, or in all below it as well. Answers how to stop, and fails where it can't watch. */
export type Watch = (folder: string, options: { readonly recursive: boolean }, changed: () => void) => () => void

const watchDisk: Watch = (folder, options, changed) => {
  const watcher = watchPath(folder, { persistent: false, ...options }, changed)
  // The folder is gone, or the system has had enough: the next full pass sees all the same.
  watcher.on('error', () => watcher.close())
  return () => watcher.close()
}

/** Another folder can get the same number, and a watch stays with the one that it began with. */
function identityOf(folder: string): string {
  const { ino, birthtimeMs } = whatIsAt(folder) ?? {}
  return `${ino} ${birthtimeMs}`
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
  const watched = new Map<string, Map<string, { readonly identity: string; readonly stop: () => void }>>()
  const waits = new Map<string, { readonly since: number; readonly callOff: () => void }>()

  function soon(id: string) {
    const { since = clock.now(), callOff } = waits.get(id) ?? {}
    callOff?.()
    const told = () => {
      waits.delete(id)
      changed(id)
    }
    const wait = Math.max(0, Math.min(QUIET_MS, since + BURST_MS - clock.now()))
    waits.set(id, { since, callOff: clock.after(wait, told) })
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
      const before = watched.get(id)
      const wanted = recursive ? folders.slice(0, 1) : folders
      const now = new Map(
        wanted.map((folder) => {
          const identity = identityOf(folder)
          const known = before?.get(folder)
          return [folder, known?.identity === identity ? known : { identity, stop: begin(id, folder) }]
        }),
      )
      for (const [folder, known] of before ?? []) if (now.get(folder) !== known) known.stop()
      watched.set(id, now)
    },
    forget(id: string) {
      for (const { stop } of watched.get(id)?.values() ?? []) stop()
      watched.delete(id)
      waits.get(id)?.callOff()
      waits.delete(id)
    },
  }
}
