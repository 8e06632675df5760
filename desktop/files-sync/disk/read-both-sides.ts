import { rmSync } from 'node:fs'
import { validWirePath } from '../rules.ts'
import type { SyncClient, SyncFileRecord } from '../sync-client.ts'
import { isUntouched } from './plan.ts'
import { isSettled, type Scan, scanPc } from './scan.ts'
import type { BaseRow, SyncState } from './sync-state.ts'

/** What was begun so long ago isn't gone on with. */
const STALE_MS = 86_400_000
/** The rest of a large folder is read in its next turns. */
const READ_MS = 30_000

/** What one folder's pass stands on. */
export interface FolderPass {
  readonly client: SyncClient
  readonly state: SyncState
  /** My Cloud's id of the folder. */
  readonly folderId: string
  /** Where it lies on this computer. */
  readonly local: string
  readonly now?: () => number
  /** Whether there is still time for this folder. */
  readonly goesOn?: () => boolean
  /** Files that were read and haven't travelled yet, from pass to pass: reading a large folder can take an hour. */
  readonly unsent?: Map<string, BaseRow>
  readonly listed?: (folders: readonly string[]) => void
}

/** Lists a folder here, and removes what is left over of earlier downloads. */
export async function scanFolder(pass: FolderPass) {
  const { state, folderId, local, now = Date.now, unsent = new Map(), listed } = pass
  const base = state.base(folderId)
  const known = { get: (path: string) => unsent.get(path) ?? base.get(path) }
  const look = () => scanPc(local, known, { now, hashMs: READ_MS, ...(listed && { listed }) })
  let scan: Scan = await look()
  const isOver = ({ mtimeMs, landed }: Scan['temps'][number]) => landed || now() - mtimeMs > STALE_MS
  for (const { file } of scan.temps.filter(isOver)) rmSync(file, { force: true })
  // With two names, a file counted as one that never travels.
  if (scan.temps.some(({ landed }) => landed)) scan = await look()

  unsent.clear()
  for (const [path, entry] of scan.entries)
    if (isSettled(entry) && !isUntouched(base.get(path), entry)) unsent.set(path, entry)
  return { base, scan }
}

/** What My Cloud has of a folder, by its paths. */
export async function cloudFiles({ client, folderId }: FolderPass, may: (path: string) => boolean = () => true) {
  const files = await client.files(folderId)
  const fitting = files.filter(({ path }) => validWirePath(path) && may(path))
  return new Map<string, SyncFileRecord>(fitting.map((file) => [file.path, file]))
}
