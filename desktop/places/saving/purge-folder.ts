import { existsSync, lstatSync, realpathSync, rmSync } from 'node:fs'
import { opendir, readdir, rm } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import type { Log } from '../../ground/log.ts'
import { folderKey } from '../../ground/saved-places/cleaning.ts'
import { isRemote, type LocalEntry } from '../../ground/saved-places/environments.ts'
import { acquireDataDirLease, describeDataDirLease } from '../../this-computer/lease/data-dir-lease.ts'
import { LEASE_NAME } from '../../this-computer/lease/lease-record.ts'
import { cleanWorkspaceDir, profilesDir } from '../../this-computer/lease/own-folder-lease.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'

/** "active": a server works in the folder. "busy": a server is on its way to a folder. "purge": it can't be deleted. */
export type PurgeRefusal = 'active' | 'busy' | 'purge'

/**
 * Deletes the data of a named folder for good; answers why it wouldn't. A folder that the app didn't make, or that holds
 * anything but this one place's data, stays where it is: what is left can be deleted later, what is gone never returns.
 */
export function createFolderPurge({
  places,
  defaultDir,
  runningDir,
  switching,
  log,
}: {
  places: Pick<SavedPlaces, 'current'>
  /** This computer's usual data folder. */
  defaultDir: () => string
  /** Where the local server runs, whatever the window shows. */
  runningDir: () => string
  /** Whether the local server is moving from one folder to another. */
  switching: () => boolean
  log: Log
}) {
  return async (entry: LocalEntry): Promise<PurgeRefusal | undefined> => {
    if (switching()) return 'busy'
    const folder = resolve(entry.dataDir)
    if (liesIn(runningDir(), folder)) return 'active'
    if (!basename(folder).startsWith('.marlzelk') || isLink(folder)) return leave(entry)
    if (!existsSync(folder)) return undefined
    try {
      if (await isLeased(folder)) return 'active'
      if (othersData(entry).some((other) => liesIn(other, folder) || liesIn(folder, other))) return leave(entry)
      await deleteFolder(folder)
      return undefined
    } catch (error) {
      log(`forget environment: purge failed (${(error as Error).message})`)
      return 'purge'
    }
  }

  function leave({ dataDir }: LocalEntry): undefined {
    log(`forget environment: purge skipped for ${dataDir}`)
  }

  function othersData({ id }: LocalEntry): string[] {
    const own = resolve(defaultDir())
    const saved = places.current().environments.flatMap((other) => (isRemote(other) || other.id === id ? [] : [other]))
    return [own, cleanWorkspaceDir(own), profilesDir(own), ...saved.map(({ dataDir }) => dataDir)]
  }
}

const isLink = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() === true

const liesIn = (inner: string, outer: string) => folderKey(realPath(inner)).startsWith(folderKey(realPath(outer)))

function realPath(path: string): string {
  const folder = resolve(path)
  try {
    return realpathSync.native(folder)
  } catch {
    return folder
  }
}

/** Whether a server may be at work anywhere in the folder. */
async function isLeased(folder: string): Promise<boolean> {
  for await (const { name, parentPath } of await opendir(folder, { recursive: true })) {
    if (name !== LEASE_NAME) continue
    const { state } = describeDataDirLease(parentPath)
    if (state !== 'none' && state !== 'dead') return true
  }
  return false
}

/** Holds the folder's lease to the end, so that no server starts on what is half gone. */
async function deleteFolder(folder: string) {
  const lease = acquireDataDirLease(folder)
  try {
    for (const name of await readdir(folder))
      if (name !== LEASE_NAME) await rm(join(folder, name), { recursive: true, force: true })
  } catch (error) {
    lease.release()
    throw error
  }
  rmSync(folder, { recursive: true, force: true })
}
