import type { Life } from '../../../platform/life.ts'
import type { ExecuteSharedOperation } from '../job.ts'
import { personalSecretPaths } from './boundary/personal-secrets.ts'
import type { JobProcess } from './job-process.ts'
import { sharedComputerError } from './shared-result.ts'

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
}: {
  jobs: Pick<JobProcess, 'ask'>
  home: string
  /** Asked at each job, since they change with the person's places. */
  protectedPaths: () => readonly string[]
}): ExecuteSharedOperation {
  return async ({ enabled, folders, terminal }, operation, signal) => {
    const job = { grant: { enabled, folders, terminal }, operation, home }
    try {
      return await jobs.ask('shared operation', { ...job, protectedPaths: protectedPaths() }, signal)
    } catch (error) {
      return sharedComputerError(error)
    }
  }
}
