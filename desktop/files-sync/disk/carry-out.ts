import { allDone } from '../../ground/steps.ts'
import { passStopper } from '../sync-client.ts'
import type { SyncState } from './sync-state.ts'

/** How a folder stands after a pass. */
export interface FolderPassResult {
  /** "waiting": for room. "missing": it isn't on this computer now. */
  status: 'synced' | 'copying' | 'waiting' | 'confirm-deletes' | 'missing' | 'problem'
  files: number
  /** Those that need nothing more. */
  done: number
  waitingBytes: number
  /** Files that are gone here, and wait for the person's word before they are removed from My Cloud. */
  pendingDeletes: number
  /** The first one, in words. */
  problem: string | null
  /** It has had its turn, and goes on after the others. */
  unfinished?: boolean
  /** Then a file that was just changed can be read. */
  againInMs?: number | undefined
}

export const newResult = (): FolderPassResult => ({
  ...{ status: 'synced', files: 0, done: 0, waitingBytes: 0, pendingDeletes: 0, problem: null },
})

/** What wins where several things are to be said. */
export function settleStatus(result: FolderPassResult): FolderPassResult {
  if (result.pendingDeletes > 0) result.status = 'confirm-deletes'
  else if (result.waitingBytes > 0) result.status = 'waiting'
  else if (result.problem !== null) result.status = 'problem'
  else if (result.done < result.files) result.status = 'copying'
  return result
}

const AT_ONCE = 2
/** Once a file has failed so often in a row, the person is told. */
const TOLD_AT = 3

interface Needs {
  readonly state: Pick<SyncState, 'failed' | 'cleared'>
  readonly folderId: string
  readonly result: FolderPassResult
  /** Whether there is still time for this folder. */
  readonly goesOn: () => boolean
}

export function noteFailure(
  { state, folderId, result }: Pick<Needs, 'state' | 'folderId' | 'result'>,
  path: string,
  message: string,
) {
  const count = state.failed(folderId, path, message)
  if (count >= TOLD_AT) result.problem ??= `${path}: ${message}`
}

/** Does what a plan says, two files at a time. One that fails keeps no other back, unless My Cloud itself is out of reach. */
export async function carryOut<Action extends { readonly path: string }>(
  actions: readonly Action[],
  { state, folderId, result, goesOn }: Needs,
  run: (action: Action) => Promise<unknown>,
) {
  const left = actions.values()
  let stopped = false

  async function work() {
    for (const action of left) {
      if (stopped) return
      if (!goesOn()) {
        result.unfinished = true
        return
      }
      try {
        await run(action)
        state.cleared(folderId, action.path)
      } catch (error) {
        if (passStopper(error)) {
          stopped = true
          throw error
        }
        noteFailure({ state, folderId, result }, action.path, (error as Error).message || String(error))
      }
    }
  }
  // Whatever ends the pass, nothing of it is still at work then.
  await allDone(Array.from({ length: AT_ONCE }, work))
}
