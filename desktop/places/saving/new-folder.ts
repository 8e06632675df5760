import { randomUUID } from 'node:crypto'
import { join, normalize } from 'node:path'
import type { EnvironmentsState } from '../../ground/saved-places/environments.ts'
import { type LocalRefusal, withLocalEnvironment } from '../environments/edits.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'

/** Beside this computer's usual data folder, these are the folders of its own workspaces. */
const reserved = ['clean', 'profiles']

type NewFolderAnswer =
  | { readonly ok: true; readonly state: EnvironmentsState }
  | { readonly ok: false; readonly error: LocalRefusal | 'dev'; readonly state: EnvironmentsState }

/** Saves a named data folder of this computer's. The folder itself is made when the person first opens it. */
export const createNewFolder =
  ({
    places,
    packaged,
    homeFolder,
    defaultDir,
  }: {
    places: Pick<SavedPlaces, 'current' | 'persistEnvironments'>
    packaged: boolean
    homeFolder: string
    defaultDir: () => string
  }) =>
  (name: string, dataDir?: string): NewFolderAnswer => {
    const refused = (error: LocalRefusal | 'dev') => ({ ok: false, error, state: places.current() }) as const
    if (!packaged) return refused('dev')
    if (!dataDir && !name.trim()) return refused('name')
    const folder = dataDir ? dataDir.trim() : join(homeFolder, `.marlzelk-${folderWord(name)}`)
    if (!folder || normalize(folder) !== folder) return refused('path')

    const next = withLocalEnvironment(places.current(), { name, dataDir: folder }, randomUUID, defaultDir())
    if (!next.ok) return refused(next.error)
    places.persistEnvironments(next.state)
    return { ok: true, state: places.current() }
  }

function folderWord(name: string): string {
  const word = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
  return word && !reserved.includes(word) ? word : randomUUID().slice(0, 8)
}
