import type { Life } from '../../../platform/life.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { ExecuteSharedOperation } from '../job.ts'
import { personalSecretPaths } from './boundary/personal-secrets.ts'
import type { JobProcess } from './job-process.ts'
import { Refusal } from './refusal.ts'
import { sharedComputerError } from './shared-result.ts'

/** For files: a disk that doesn't answer would keep every other server waiting. Commands have a limit of their own. */
const DISK_MS = 30_000

/** Where no bot comes, whatever is lent. `ownFolders` are all that hold the app's data now. */
export const protectedPaths = ({ folder }: Pick<Life, 'folder'>, ownFolders: readonly string[]): readonly string[] => [
  ...ownFolders,
  // What is written there runs with every key at the app's next start.
  folder('app'),
  folder('resources'),
  ...personalSecretPaths(folder('home')),
]

/** Does the jobs of servers that this computer is lent to, within what the person lent them. */
export function createSharedJobs({
  jobs,
  home,
  protectedPaths,
  clock = realClock,
}: {
  jobs: Pick<JobProcess, 'ask'>
  home: string
  /** Asked at each job, since they change with the person's places. */
  protectedPaths: () => readonly string[]
  clock?: Clock
}): ExecuteSharedOperation {
  return async ({ enabled, folders, terminal }, operation, signal) => {
    const job = { grant: { enabled, folders, terminal }, operation, home }
    const tooLong = new AbortController()
    const isOnFiles = /_files?$/.test(operation.action)
    const callOff = isOnFiles ? clock.after(DISK_MS, () => tooLong.abort()) : undefined
    try {
      const stop = AbortSignal.any([signal, tooLong.signal])
      return await jobs.ask('shared operation', { ...job, protectedPaths: protectedPaths() }, stop)
    } catch (error) {
      const isDead = tooLong.signal.aborted && !signal.aborted
      return sharedComputerError(isDead ? new Refusal('The disk of this folder does not answer') : error)
    } finally {
      callOff?.()
    }
  }
}
