import type { CloudFilesEntry } from '../files-settings.ts'
import type { CopyPlan } from './copy-plan.ts'
import type { LentFolder } from './lending.ts'

const MOST_FOLDERS = 20
const MOST_OF_NAME = 120
const PLATFORMS = ['darwin', 'win32', 'linux']

/** Where My Cloud can get a repository by itself. */
export interface Repository {
  /** Such as "owner/name". */
  readonly repo: string
  readonly branch: string | null
  /** The commit that is checked out here. */
  readonly head: string | null
}

/** What My Cloud hears of this computer's lent folders: where each has its copy, or why it has none. */
export function lentReport({
  computerId,
  lendingId,
  hostname,
  platform = process.platform,
  folders,
  plan,
  shared,
  repositories,
}: {
  readonly computerId: string
  /** None while nothing is lent. */
  readonly lendingId: string | undefined
  readonly hostname: string
  readonly platform?: NodeJS.Platform | undefined
  readonly folders: readonly LentFolder[]
  readonly plan: CopyPlan
  readonly shared: readonly CloudFilesEntry[]
  /** By the ids of their folders. */
  readonly repositories: ReadonlyMap<string, Repository>
}) {
  return {
    computerId,
    ...(lendingId !== undefined && { lendingId }),
    name: hostname.slice(0, MOST_OF_NAME) || 'Computer',
    ...(PLATFORMS.includes(platform) && { platform }),
    folders: folders.slice(0, MOST_FOLDERS).map(({ id, name, write }) => {
      const live = plan.get(id)
      const git = repositories.get(id)
      return {
        id,
        name: name.slice(0, MOST_OF_NAME) || 'Folder',
        write,
        syncId: shared.find(({ lentId }) => lentId === id)?.id ?? null,
        ...(live && live !== 'copy' && { live }),
        ...(git && { git }),
      }
    }),
  }
}
