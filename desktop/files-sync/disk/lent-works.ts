import type { TrashItem } from '../landing.ts'
import type { LentFolder } from '../lent-copies/lending.ts'
import type { Repository } from '../lent-copies/lent-report.ts'
import type { SyncClient } from '../sync-client.ts'
import type { BaseRow } from './sync-state.ts'

/** What is done with folders that bots may use here. What may be changed in them is for lending to say. */
export interface LentWorks {
  /** Puts into place what bots did in a folder's copy while this computer was away. */
  landChanges(needs: LandingNeeds): Promise<Landed>
  /** Nothing where a folder is none that My Cloud can get by itself. */
  repositoryIn(folder: string): Promise<Repository | undefined>
}

/** What the app says of a folder whose bots' changes are to land. */
export interface LentPlace {
  readonly folder: LentFolder
  /** The person's. */
  readonly home: string
  /** Where no bot comes. */
  readonly protectedPaths: readonly string[]
  readonly texts: LandingTexts
}

/** In the person's language. */
export interface LandingTexts {
  /** Stands in the name of a file that lands beside the person's own. */
  readonly newFromCloud: string
  readonly nameNotSupported: string
  readonly gitProtected: string
  readonly changeDamaged: string
  readonly diskFull: string
}

export interface LandingNeeds extends LentPlace {
  /** My Cloud's id of the copy. */
  readonly folderId: string
  readonly client: Pick<SyncClient, 'staged' | 'stagedFile' | 'stagedDone'>
  /** What files held when they were read last, by their places in the folder. */
  readonly known: Pick<Map<string, BaseRow>, 'get' | 'set'>
  readonly trashItem: TrashItem
  /** Asked before each change: the person can pause that at any moment. */
  readonly mayLand: () => Promise<boolean>
  readonly markDownloaded: (file: string) => Promise<unknown>
}

export interface Landed {
  /** What lies beside something of the person's, by its place in the folder. */
  readonly kept: readonly { readonly path: string; readonly beside: string; readonly at: number }[]
  /** The first change that couldn't land, in words. It waits at My Cloud. */
  readonly problem: string | null
}
