import { basename, dirname, join, resolve } from 'node:path'
import * as beside from '../lease/own-folder-lease.ts'

/** The workspace that goes by this computer's name until the person gives it one. */
export const DEFAULT_PROFILE = 'default'
export const { PROFILE_ID } = beside

// These folders lie beside the data folder, never in it: a move carries it away, and forgetting it empties it. A
// separator at the end of its path would put them inside.
export const cleanWorkspaceDir = (dataDir: string) => beside.cleanWorkspaceDir(resolve(dataDir))
export const profilesDir = (dataDir: string) => beside.profilesDir(resolve(dataDir))
export const profileDir = (dataDir: string, id: string) => join(profilesDir(dataDir), id)

/** Whether a server runs on this very folder; where none runs there is no folder. */
export const runsOn = (running: string | undefined, dir: string) => !!running && resolve(running) === resolve(dir)

/** The workspace that a folder belongs to. */
export function profileAt(dataDir: string, dir: string | undefined): string | undefined {
  if (!dir || dirname(resolve(dir)) !== profilesDir(dataDir)) return undefined
  const id = basename(resolve(dir))
  return PROFILE_ID.test(id) ? id : undefined
}
