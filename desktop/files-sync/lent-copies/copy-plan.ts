import { randomUUID } from 'node:crypto'
import type { FolderCheck } from '../disk/folder-check.ts'
import type { CloudFilesEntry } from '../files-settings.ts'
import { cloudReserveBytes } from '../rules.ts'
import type { SyncSummary } from '../sync-client.ts'
import type { LentFolder } from './lending.ts'

/** Bots use a larger folder only while this computer is on. */
export const COPY_MAX_BYTES = 3 * 2 ** 30

/** What becomes of each lent folder, by its id: My Cloud has a copy, or the reason why not. */
export type CopyPlan = ReadonlyMap<string, 'copy' | 'too-big' | 'refused'>

export type SameFolder = (one: string, other: string) => boolean

/** The lent folders that are shared already, each with its copy. */
export const copiedFolders = (
  shared: readonly CloudFilesEntry[],
  folders: readonly LentFolder[],
  isSame: SameFolder,
): ReadonlySet<string> =>
  new Set(folders.flatMap((folder) => (shared.some((entry) => copies(entry, folder, isSame)) ? folder.id : [])))

const copies = ({ lentId, pcPath }: CloudFilesEntry, { id, path }: LentFolder, isSame: SameFolder) =>
  lentId === undefined ? isSame(pcPath, path) : lentId === id

/** The smallest first, so that one large folder keeps no other out. Whatever has a copy keeps it, however large it grows. */
export function planCopies({
  folders,
  copied,
  checks,
  disk,
  growsTo = 0,
}: {
  readonly folders: readonly LentFolder[]
  readonly copied: ReadonlySet<string>
  /** Of the others. */
  readonly checks: ReadonlyMap<string, Pick<FolderCheck, 'refusal' | 'partial' | 'bytes'>>
  /** My Cloud's. */
  readonly disk: Pick<SyncSummary['disk'], 'totalBytes' | 'freeBytes'>
  /** The size to which it grows by itself. */
  readonly growsTo?: number | undefined
}): CopyPlan {
  const size = Math.max(disk.totalBytes, growsTo)
  let room = size - (disk.totalBytes - disk.freeBytes) - cloudReserveBytes(size)
  const plan = new Map<string, 'copy' | 'too-big' | 'refused'>()
  const candidates: { readonly id: string; readonly bytes: number }[] = []
  for (const { id } of folders) {
    const check = checks.get(id)
    if (copied.has(id)) plan.set(id, 'copy')
    else if (!check || check.refusal) plan.set(id, 'refused')
    else if (check.partial || check.bytes > COPY_MAX_BYTES) plan.set(id, 'too-big')
    else candidates.push({ id, bytes: check.bytes })
  }
  for (const { id, bytes } of candidates.sort((one, other) => one.bytes - other.bytes)) {
    const fits = bytes <= room
    if (fits) room -= bytes
    plan.set(id, fits ? 'copy' : 'too-big')
  }
  return plan
}

/**
 * The shared folders after lending has changed. One that the person shared before becomes the lent one, with all that was
 * sent. `dropped` are those that are no longer lent.
 */
export function followPlan({
  shared,
  folders,
  plan,
  isSame,
  now,
}: {
  readonly shared: readonly CloudFilesEntry[]
  readonly folders: readonly LentFolder[]
  readonly plan: CopyPlan
  readonly isSame: SameFolder
  readonly now: number
}) {
  const isDropped = ({ lentId }: CloudFilesEntry) => lentId !== undefined && plan.get(lentId) !== 'copy'
  const next = shared.filter((entry) => !isDropped(entry))
  for (const folder of folders) {
    const { id: lentId, path: pcPath, name, write } = folder
    if (plan.get(lentId) !== 'copy') continue
    const linked = next.findIndex((entry) => entry.lentId === lentId)
    const at = linked >= 0 ? linked : next.findIndex((entry) => copies(entry, folder, isSame))
    const entry = next[at] ?? { key: randomUUID(), id: null, pcPath, name, deletes: null, addedAt: now }
    next.splice(at >= 0 ? at : next.length, 1, { ...entry, lentId, write })
  }
  return { shared: next, dropped: shared.filter(isDropped) }
}
