import { isSettled, type PcEntry, type SettledFile } from './scan.ts'
import type { BaseRow } from './sync-state.ts'

/** So many files gone at once, when they are also so much of the folder, wait for the person's word. */
const ASK_DELETES_AT = 10
const ASK_DELETES_SHARE = 0.2

/** A file as My Cloud has it. */
type CloudFile = Pick<BaseRow, 'sha256' | 'size'>
type Listing<Entry> = ReadonlyMap<string, Entry>

/** One side's file, with the version at My Cloud that it takes the place of. */
export interface Upload extends SettledFile {
  readonly path: string
  readonly baseSha256: string | null
}
export interface Delete {
  readonly path: string
  readonly baseSha256: string
  readonly size: number
}
interface NamedRow extends BaseRow {
  readonly path: string
}
export interface Download extends CloudFile {
  readonly path: string
  /** The file here that it takes the place of: nobody has touched it since it came. */
  readonly replace: SettledFile | null
  /** The person has a version of their own here. */
  readonly beside?: boolean
}

const isSame = (one: BaseRow | undefined, other: BaseRow) => one?.sha256 === other.sha256 && isUntouched(one, other)
/** By size and time alone. */
export const isUntouched = (row: BaseRow | undefined, file: Omit<BaseRow, 'sha256'>) =>
  row?.size === file.size && row.mtimeMs === file.mtimeMs

/**
 * A shared folder, from here to My Cloud: what is here wins, and what bots made there stays. Something is removed there
 * only when it was here before, and surely isn't any more.
 */
export function planShare({
  base,
  pc,
  cloud,
  keptDirs = [],
}: {
  base: Listing<BaseRow>
  pc: Listing<PcEntry>
  cloud: Listing<CloudFile>
  /** Links to folders: all below them counts as there. */
  keptDirs?: readonly string[]
}) {
  const uploads: Upload[] = []
  const records: NamedRow[] = []
  for (const [path, entry] of pc) {
    if (!isSettled(entry)) continue
    const { sha256, size, mtimeMs } = entry
    const there = cloud.get(path)
    if (there?.sha256 !== sha256) uploads.push({ path, ...entry, baseSha256: there?.sha256 ?? null })
    else if (!isSame(base.get(path), entry)) records.push({ path, sha256, size, mtimeMs })
  }

  const deletes: Delete[] = []
  const forgets: string[] = []
  const isKept = (path: string) => pc.has(path) || keptDirs.some((folder) => path.startsWith(`${folder}/`))
  for (const [path, { size }] of base) {
    if (isKept(path)) continue
    const there = cloud.get(path)
    if (there) deletes.push({ path, baseSha256: there.sha256, size })
    else forgets.push(path)
  }
  const isMany = deletes.length >= ASK_DELETES_AT && deletes.length >= base.size * ASK_DELETES_SHARE
  return { uploads, records, deletes, forgets, ask: deletes.length > 0 && (pc.size === 0 || isMany) }
}

/** A bot's work, from My Cloud to here: nothing here is ever removed, and what the person changed stays as it is. */
export function planOutputs({
  base,
  pc,
  cloud,
}: {
  base: Listing<BaseRow>
  pc: Listing<PcEntry>
  cloud: Listing<CloudFile>
}) {
  const downloads: Download[] = []
  const records: NamedRow[] = []
  for (const [path, { sha256, size }] of cloud) {
    const here = pc.get(path)
    const row = base.get(path)
    if (here && !isSettled(here)) continue
    if (here?.sha256 === sha256) {
      if (!isSame(row, here)) records.push({ path, sha256, size: here.size, mtimeMs: here.mtimeMs })
    } else if (row?.sha256 === sha256) {
      // My Cloud has nothing new: what the person did here stands, also where they removed it.
    } else if (here) {
      const untouched = isUntouched(row, here)
      downloads.push({ path, sha256, size, replace: untouched ? here : null, beside: !untouched })
    } else {
      downloads.push({ path, sha256, size, replace: null })
    }
  }
  return { downloads, records }
}
