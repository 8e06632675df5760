import { readdirSync } from 'node:fs'
import type { FileState } from '../../../platform/desk.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { type TrashItem, whatIsAt } from '../landing.ts'
import type { Repository } from '../lent-copies/lent-report.ts'
import { createLine } from '../process-line.ts'
import { fetchByOther, type SentForOther } from '../requests-between.ts'
import { createSyncClient, type SyncFolderRecord } from '../sync-client.ts'
import type { FolderPassResult } from './carry-out.ts'
import { createDownloadMarker } from './downloaded-mark.ts'
import { fetchOutputs } from './fetch-outputs.ts'
import { type CheckNeeds, checkFolder, type FolderCheck } from './folder-check.ts'
import type { Landed, LentPlace, LentWorks } from './lent-works.ts'
import { type OutputPlace, placeOutputs } from './output-places.ts'
import { type DeletesAnswer, shareFolder } from './share-folder.ts'
import { type BaseRow, openSyncState } from './sync-state.ts'
import { type Watch, watchFolders } from './watch-folders.ts'

/** After so long, the next folder has its turn. */
const TURN_MS = 60_000
const PROGRESS_MS = 500

const hasFiles = (folder: string) => whatIsAt(folder)?.isDirectory() === true && readdirSync(folder).length > 0

/** What the app does for this process. */
export type AppWork = SentForOther & {
  trash(path: string, as: FileState): Promise<void>
  /** Whether bots may still change the folder here whose copy this is. */
  mayLand(folderId: string): boolean
  /** Something changed in a shared folder. */
  changed(folderId: string): void
  progress(folderId: string, result: FolderPassResult): void
  log(line: string): void
}

/** A folder by My Cloud's name for it. */
interface Place {
  readonly origin: string
  readonly folderId: string
  readonly local: string
}

/** What this process does for the app. */
export type DiskWork = {
  check(needs: CheckNeeds): FolderCheck
  share(folder: Place & { answer?: DeletesAnswer | undefined; asksFirst: boolean }): Promise<FolderPassResult>
  fetch(folder: Place): Promise<FolderPassResult>
  /** What bots did in the copy of a lent folder. */
  land(copy: Omit<Place, 'local'> & LentPlace): Promise<Landed>
  repository(folder: string): Promise<Repository | undefined>
  place(asked: {
    origin: string
    folders: readonly SyncFolderRecord[]
    since: number
    outputs: string
  }): Promise<readonly OutputPlace[]>
  /** Nothing that was done with a folder counts any more. */
  forget(folderId: string): void
  /** Nor anything with another Cloud. */
  reset(): void
}

/**
 * All that files need of the disk, in a process of its own: its calls are quick, and hold up whoever makes them. A disk that
 * doesn't answer then keeps no window waiting, and no app from ending.
 */
export function openDisk({
  post,
  stateFile,
  lent,
  watch,
  clock = realClock,
}: {
  post: (message: unknown) => void
  stateFile: string
  lent: LentWorks
  watch?: Watch | undefined
  clock?: Clock
}) {
  const mine: DiskWork = {
    check: (needs) => checkFolder(needs),
    share: ({ answer, asksFirst, ...place }) =>
      shareFolder({
        ...passOf(place),
        answer,
        asksFirst,
        listed: (folders) => watches.follow(place.folderId, folders),
        progress: progressOf(place.folderId),
      }),
    fetch: (place) =>
      fetchOutputs({
        ...passOf(place),
        trashItem,
        markDownloaded: createDownloadMarker(),
      }),
    async land({ origin, folderId, ...place }) {
      const [base, unsent] = [state.base(folderId), unsentOf(folderId)]
      // So its drive looks while it is out. What landed there would be hidden once it is back.
      if (base.size > 0 && !hasFiles(place.folder.path)) return { kept: [], problem: null }
      return lent.landChanges({
        ...place,
        folderId,
        client: createSyncClient({ origin, fetch }),
        known: {
          get: (path) => unsent.get(path) ?? base.get(path),
          set: (path, row) => unsent.set(path, row),
        },
        trashItem,
        mayLand: () => ask('mayLand', folderId),
        markDownloaded: createDownloadMarker(),
      })
    },
    repository: lent.repositoryIn,
    place: ({ origin, ...asked }) =>
      placeOutputs({ ...asked, state, bots: async () => (await createSyncClient({ origin, fetch }).bots()).bots }),
    forget(folderId) {
      watches.forget(folderId)
      unsent.delete(folderId)
      state.dropFolder(folderId)
    },
    reset() {
      for (const id of unsent.keys()) watches.forget(id)
      unsent.clear()
      state.reset()
    },
  }
  const { ask, hear } = createLine<AppWork>({ post, mine })
  const trashItem: TrashItem = (path, as) => ask('trash', path, as)
  const tell = (told: Promise<unknown>) => void told.catch(() => {})
  const fetch = fetchByOther({
    request: (...asked) => ask('request', ...asked),
    read: (id) => ask('read', id),
    drop: (id) => ask('drop', id),
  })
  const state = openSyncState(stateFile, { log: (line) => tell(ask('log', line)) })
  const watches = watchFolders({ changed: (id) => tell(ask('changed', id)), clock, ...(watch && { watch }) })
  const unsent = new Map<string, Map<string, BaseRow>>()
  return { hear, close: state.close }

  function unsentOf(folderId: string): Map<string, BaseRow> {
    const known = unsent.get(folderId) ?? new Map<string, BaseRow>()
    unsent.set(folderId, known)
    return known
  }

  function passOf({ origin, folderId, local }: Place) {
    let end: number | undefined
    return {
      client: createSyncClient({ origin, fetch }),
      state,
      folderId,
      local,
      unsent: unsentOf(folderId),
      /** Its time begins with the first file that travels. */
      goesOn() {
        end ??= clock.now() + TURN_MS
        return clock.now() < end
      },
    }
  }

  function progressOf(folderId: string) {
    let told = Number.NEGATIVE_INFINITY
    return (result: FolderPassResult) => {
      if (clock.now() - told < PROGRESS_MS) return
      told = clock.now()
      const status = result.pendingDeletes > 0 ? 'confirm-deletes' : 'copying'
      tell(ask('progress', folderId, { ...result, status }))
    }
  }
}
