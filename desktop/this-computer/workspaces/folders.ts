import { basename, dirname, join, resolve } from 'node:path'
import { cleanWorkspaceDir, PROFILE_ID, profilesDir } from '../lease/own-folder-lease.ts'

export { cleanWorkspaceDir, PROFILE_ID, profilesDir }

/** The workspace that goes by this computer's name until the person gives it one. */
export const DEFAULT_PROFILE = 'default'
export const profileDir = (dataDir: string, id: string) => join(profilesDir(dataDir), id)

/** Whether a server runs on this very folder; where none runs there is no folder. */
export const runsOn = (running: string | undefined, dir: string) => !!running && resolve(running) === resolve(dir)

/** The workspace that a folder belongs to. */
export function profileAt(dataDir: string, dir: string | undefined): string | undefined {
  if (!dir || dirname(resolve(dir)) !== profilesDir(dataDir)) return undefined
  const id = basename(resolve(dir))
  return PROFILE_ID.test(id) ? id : undefined
}
