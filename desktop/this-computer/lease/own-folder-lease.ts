import { basename, dirname, resolve } from 'node:path'
import { clearRecordsAnotherMachineLeftInOwnFolder } from './clear-records.ts'
import { acquireDataDirLease } from './data-dir-lease.ts'
import type { LeaseText } from './lease-record.ts'

/** Names the folder of a workspace that exists on this computer only. */
export const PROFILE_ID = /^[a-z0-9][a-z0-9-]{0,63}$/

// These folders lie beside the data folder, never in it: a move carries it away, and forgetting it empties it. A
// separator at the end of its path would put them inside.
export const cleanWorkspaceDir = (dataDir: string) => `${resolve(dataDir)}-clean`
export const profilesDir = (dataDir: string) => `${resolve(dataDir)}-profiles`

/** Whether the app made a folder for this computer alone, beside its default data folder. */
export function ownFolder(dataDir: string | undefined, dir: string | undefined): boolean {
  if (!dataDir || !dir) return false
  const folder = resolve(dir)
  if (folder === cleanWorkspaceDir(dataDir)) return true
  return dirname(folder) === profilesDir(dataDir) && PROFILE_ID.test(basename(folder))
}

interface Needs {
  /** This computer's default data folder. */
  readonly dataDir: string
  readonly t?: LeaseText
  readonly log?: (line: string) => void
  readonly acquire?: typeof acquireDataDirLease
  readonly clear?: typeof clearRecordsAnotherMachineLeftInOwnFolder
}

/** Takes any folder but the default one. A computer's own folders can hold what another one left, from before a move. */
export function acquireOwnFolderLease(dir: string, needs: Needs) {
  const { dataDir, t, log, acquire = acquireDataDirLease, clear = clearRecordsAnotherMachineLeftInOwnFolder } = needs
  if (ownFolder(dataDir, dir)) {
    try {
      clear(dir, {
        removed: ({ path, host, pid }) =>
          log?.(
            `lease: removed ${path}, left by another computer (${host}, process ${pid}); ${dir} is this computer's own`,
          ),
      })
    } catch (error) {
      const reason = (error instanceof Error && error.message) || error
      log?.(`lease: could not clear another computer's records in ${dir} (${reason})`)
    }
  }
  return acquire(dir, { t })
}
