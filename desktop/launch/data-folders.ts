import { homedir } from 'node:os'
import { join } from 'node:path'
import { acquireDataDirLease } from '../lease/data-dir-lease.ts'
import { acquireOwnFolderLease } from '../lease/own-folder-lease.ts'
import type { NativeText } from '../words/native-text.ts'
import type { Log } from './launch-log.ts'

/** The right to run a server on a data folder, which one process has at a time. */
export interface DataDirLease {
  /** Fails while a server on the folder still lives. */
  release(): void
  /** What a server needs to share the folder with this process. */
  utilityServerLeaseEnvironment(): Readonly<Record<string, string>>
}

export type AcquireLease = (dataDir: string, options: { legacyDataDir?: string }) => DataDirLease

/** Takes the default folder, or one that a place names, or one that the app made for this computer alone. */
export const acquireDataDirLeaseFor =
  ({ defaultDir, t, log }: { defaultDir: string; t: NativeText; log: Log }): AcquireLease =>
  (dir, options) =>
    dir === defaultDir
      ? acquireDataDirLease(dir, { ...options, t, log })
      : acquireOwnFolderLease(dir, { dataDir: defaultDir, t, log })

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
  const kept = new Set<DataDirLease>()
  let current: { dir: string; lease: DataDirLease } | undefined

  return {
    dir: () => current?.dir ?? defaultDir,
    environment: () => {
      if (!current) throw new Error('no data folder is leased')
      return current.lease.utilityServerLeaseEnvironment()
    },
    take(dir: string) {
      const lease = acquire(dir, dir === defaultDir ? { legacyDataDir: legacyDir } : {})
      kept.add(lease)
      current = { dir, lease }
    },
    /** Lets go of every folder; tried again at the next call where it failed. */
    release(failed: string) {
      for (const lease of kept) {
        try {
          lease.release()
          kept.delete(lease)
          if (current?.lease === lease) current = undefined
        } catch (error) {
          log(`${failed}: ${(error as Error).message}`)
        }
      }
    },
  }
}
export type HeldLease = ReturnType<typeof createHeldLease>
