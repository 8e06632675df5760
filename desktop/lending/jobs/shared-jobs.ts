import type { Life } from '../../../platform/life.ts'
import type { ExecuteSharedOperation } from '../job.ts'
import { personalSecretPaths } from './boundary/personal-secrets.ts'
import type { JobProcess } from './job-process.ts'
import { sharedComputerError } from './shared-result.ts'

/** Does the jobs of servers that this computer is lent to, within what the person lent them. */
export function createSharedJobs({
  jobs,
  life,
  ownFolders,
}: {
  jobs: Pick<JobProcess, 'ask'>
  life: Pick<Life, 'folder'>
  /** All that hold the app's own data. */
  ownFolders: () => readonly string[] | Promise<readonly string[]>
}): ExecuteSharedOperation {
  return async ({ enabled, folders, terminal }, operation, signal) => {
    try {
      const home = life.folder('home')
      const protectedPaths = [
        life.folder('data'),
        ...(await ownFolders()),
        // What is written there runs with every key at the app's next start.
        life.folder('app'),
        life.folder('resources'),
        ...personalSecretPaths(home),
      ]
      return await jobs.ask(
        'shared operation',
        { grant: { enabled, folders, terminal }, operation, home, protectedPaths },
        signal,
      )
    } catch (error) {
      return sharedComputerError(error)
    }
  }
}
