import { folderThere } from '../../ground/folder-there.ts'
import type { SharedFolder } from '../job.ts'
import type { JobProcess } from '../jobs/job-process.ts'
import { type FolderLook, type PickedFolder, readPicked } from './folder-check.ts'

const MOST = 20
/** The disk has answered by then. What can take long, as at login, is the start of the process that looks. */
const LOOK_MS = 15_000

export type LookAtFolder = (picked: PickedFolder, how: { readonly homeEdits: boolean }) => Promise<FolderLook>

/** Looks at a folder without ever waiting for a disk that doesn't answer: what lies there isn't there now. */
export const createFolderLook =
  ({ jobs, home }: { readonly jobs: Pick<JobProcess, 'ask'>; readonly home: string }): LookAtFolder =>
  async (picked, { homeEdits }) => {
    const away: FolderLook = { refused: 'GONE', why: `${picked.path} is not there` }
    // Asked first, and each by itself: one dead disk would hide all other folders from the process of lent jobs.
    if (!(await folderThere(picked.path))) return away
    return jobs.ask('folder to lend', { picked, home, homeEdits }, AbortSignal.timeout(LOOK_MS)).catch(() => away)
  }

/** Which folders may be lent, and which of those that are lent are there. */
export function createFolders(look: LookAtFolder) {
  const lookAt = (all: readonly PickedFolder[], homeEdits = true) =>
    Promise.all(all.map((picked) => look(picked, { homeEdits })))

  return {
    /**
     * The folders that the person picked, each once. Fails with the first that may not be lent. `lent`: what is lent already,
     * which stays so while its drive is away.
     */
    async check(
      all: unknown,
      { homeEdits = false, lent = [] }: { homeEdits?: boolean; lent?: readonly SharedFolder[] } = {},
    ): Promise<SharedFolder[]> {
      if (!Array.isArray(all) || all.length > MOST) throw refusal('TOO_MANY', 'Choose at most 20 shared folders')
      const picked = all.map((one) => {
        const read = readPicked(one)
        if (!read) throw refusal('NOT_PICKED', 'Choose folders using the desktop folder picker')
        return read
      })
      const folders: SharedFolder[] = []
      const looked = await lookAt(picked, homeEdits)
      for (const [at, one] of picked.entries()) {
        const folder = lendableAs(one, looked[at] as FolderLook, lent)
        if (!folders.some(({ id, path }) => id === folder.id || path === folder.path)) folders.push(folder)
      }
      return folders
    },
    /** Those that are there now. Fails with one that turned into something else. */
    async there(lent: readonly SharedFolder[]): Promise<SharedFolder[]> {
      const looked = await lookAt(lent)
      return lent.filter((folder, at) => {
        const found = looked[at] as FolderLook
        // A link that somebody put in its place leads to what nobody lent.
        if ('folder' in found)
          return found.folder.path === folder.path && (!folder.drive || found.folder.drive === true)
        if (found.refused === 'GONE') return false
        throw refusal(found.refused, found.why)
      })
    },
    /** Those that may still be lent. One that isn't there may lie on a drive that comes back. */
    async kept(lent: readonly SharedFolder[]): Promise<SharedFolder[]> {
      const looked = await lookAt(lent)
      return lent.filter((_, at) => {
        const found = looked[at] as FolderLook
        return 'folder' in found || found.refused === 'GONE'
      })
    },
    /** Those of some that may be lent at all. */
    async lendable(all: readonly PickedFolder[]): Promise<SharedFolder[]> {
      return (await lookAt(all)).flatMap((found) => ('folder' in found ? [found.folder] : []))
    },
  }
}
export type Folders = ReturnType<typeof createFolders>

function lendableAs({ id, path, write }: PickedFolder, found: FolderLook, lent: readonly SharedFolder[]): SharedFolder {
  if ('folder' in found) return found.folder
  const before = lent.find((one) => one.id === id && one.path === path)
  // Nobody can look whether it may be changed, too.
  if (found.refused !== 'GONE' || !before || (write && !before.write)) throw refusal(found.refused, found.why)
  return { ...before, write }
}

const refusal = (code: string, why: string) => Object.assign(new Error(why), { code })
