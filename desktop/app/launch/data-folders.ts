import { chmodSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Log } from '../../ground/log.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { acquireDataDirLease } from '../../this-computer/lease/data-dir-lease.ts'
import { acquireOwnFolderLease } from '../../this-computer/lease/own-folder-lease.ts'

/** The right to run a server on a data folder, which one process has at a time. */
interface DataDirLease {
  /** Fails while a server on the folder still lives. */
  release(): void
  /** What a server needs to share the folder with this process. */
  utilityServerLeaseEnvironment(): Readonly<Record<string, string>>
}

type AcquireLease = (dataDir: string, options: { legacyDataDir?: string }) => DataDirLease

/** Takes the default folder, or one that a place names, or one that the app made for this computer alone. */
export const acquireDataDirLeaseFor =
  ({ defaultDir, t, log }: { defaultDir: string; t: NativeText; log: Log }): AcquireLease =>
  (dir, options) => {
    const lease =
      dir === defaultDir
        ? acquireDataDirLease(dir, { ...options, t, log })
        : acquireOwnFolderLease(dir, { dataDir: defaultDir, t, log })
    closeToOthers(dir)
    return lease
  }

/** One that came on a stick or from a backup is often open to all users of the computer. A group may share it. */
function closeToOthers(dir: string) {
  try {
    const { mode } = statSync(dir)
    if (mode & 0o007) chmodSync(dir, mode & 0o7770)
  } catch {
    // Somebody else's, or on a disk that knows no rights.
  }
}

/** `KIV_DATA_DIR`, or the folder in the person's home that every server of this app uses. */
export const desktopDataDir = (env: NodeJS.ProcessEnv = process.env) =>
  env.KIV_DATA_DIR || join(env.HOME || homedir(), '.marlzelk')

/**
 * Holds the lease of the folder that the local server runs on. A lease that can't be released is kept: a server that
 * would not stop may still write there.
 */
export function createHeldLease({
  acquire,
  defaultDir,
  legacyDir,
  log,
}: {
  acquire: AcquireLease
  defaultDir: string
  /** Where the default folder lay under its former name; it is moved, never copied. */
  legacyDir: string
  log: Log
}) {
  const kept = new Map<string, DataDirLease>()
  let running: string | undefined

  return {
    /** The folder that was taken last. The local server runs there, or did. */
    dir: () => running ?? defaultDir,
    environment: () => {
      const lease = running && kept.get(running)
      if (!lease) throw new Error('no data folder is leased')
      return lease.utilityServerLeaseEnvironment()
    },
    /** A folder that is still held is taken as it is. */
    take(dir: string) {
      if (!kept.has(dir)) kept.set(dir, acquire(dir, dir === defaultDir ? { legacyDataDir: legacyDir } : {}))
      running = dir
    },
    /** Lets go of the folder that was taken last. Fails, and keeps it, while a server there still lives. */
    giveBack() {
      if (!running) return
      kept.get(running)?.release()
      kept.delete(running)
    },
    /** Lets go of every folder; tried again at the next call where it failed. */
    release(failed: string) {
      for (const [dir, lease] of kept) {
        try {
          lease.release()
          kept.delete(dir)
        } catch (error) {
          log(`${failed}: ${(error as Error).message}`)
        }
      }
    },
  }
}
export type HeldLease = ReturnType<typeof createHeldLease>
