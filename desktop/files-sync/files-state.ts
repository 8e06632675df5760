import { type FolderPassResult, newResult } from './disk/carry-out.ts'
import type { CloudFilesEntry, CloudFilesSettings } from './files-settings.ts'

/** "unavailable": there is no Cloud. "offline": it can't be reached, or gave an answer that nobody understands. */
type FilesPhase = 'unavailable' | 'asleep' | 'syncing' | 'idle' | 'signed-out' | 'offline'

interface CloudFilesFolder extends Omit<FolderPassResult, 'unfinished' | 'againInMs'> {
  readonly id: string
  readonly name: string
  readonly pcPath: string
  /** Bots use it here as well, while this computer is on. */
  readonly lent: boolean
  readonly kept: NonNullable<CloudFilesEntry['kept']>
}

/** What pages show of files. */
export interface CloudFilesState {
  readonly phase: FilesPhase
  readonly lastSyncedAt: number | null
  readonly disk: {
    readonly totalBytes: number
    readonly freeBytes: number
    readonly usedBytes: number
    readonly sharedBytes: number
    /** It is nearly full. */
    readonly warn: boolean
  } | null
  readonly shared: readonly CloudFilesFolder[]
  /** Bots' work that comes here. */
  readonly outputs: {
    readonly enabled: boolean
    readonly dir: string
    readonly folders: number
    readonly problem: string | null
  }
}

type Known = Pick<CloudFilesState, 'phase' | 'lastSyncedAt' | 'disk'> & {
  readonly outputs: Pick<CloudFilesState['outputs'], 'folders' | 'problem'>
}

export type FilesState = ReturnType<typeof createFilesState>

/** How files stand, from the latest passes. None of it outlives the app. */
export function createFilesState({
  settings,
  outputsDir,
  onChange,
}: {
  settings: () => CloudFilesSettings
  outputsDir: string
  onChange: (state: CloudFilesState) => void
}) {
  let known: Known = { phase: 'unavailable', lastSyncedAt: null, disk: null, outputs: { folders: 0, problem: null } }
  const results = new Map<string, FolderPassResult>()

  const state = {
    now(): CloudFilesState {
      const { shared, outputs } = settings()
      return {
        ...known,
        shared: shared.map(shown),
        outputs: { enabled: outputs.enabled, dir: outputsDir, ...known.outputs },
      }
    },
    publish(news: Partial<Known> = {}) {
      known = { ...known, ...news }
      onChange(state.now())
    },
    result: (key: string) => results.get(key),
    setResult(key: string, result: Partial<FolderPassResult>) {
      results.set(key, { ...newResult(), ...result })
      state.publish()
    },
    forget: (key: string) => void results.delete(key),
    forgetAll: () => results.clear(),
  }
  return state

  function shown({ key, id, name, pcPath, lentId, kept = [] }: CloudFilesEntry): CloudFilesFolder {
    const { unfinished: _, againInMs: __, ...result } = results.get(key) ?? { ...newResult(), status: 'copying' }
    return { id: id ?? key, name, pcPath, lent: lentId !== undefined, kept, ...result }
  }
}
