import type { IsAnothers } from '../../../platform/children.ts'
import type { Life } from '../../../platform/life.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { CuaConnection } from '../../pages/capabilities/driver-connection.ts'
import { cuaUnavailable, helperMissing } from '../computer-control/lent/screen-refusals.ts'
import { driverInvocation } from '../computer-control/screen/driver-invocation.ts'
import type { ExecuteSharedOperation } from '../job.ts'
import { personalSecretPaths } from './boundary/personal-secrets.ts'
import type { JobProcess } from './job-process.ts'
import { addressesOf } from './mcp/mcp-server.ts'
import type { LentDriver } from './programs/screen-link.ts'
import { Refusal } from './refusal.ts'
import { sharedComputerError } from './shared-result.ts'

/** For files: a disk that doesn't answer would keep every other server waiting. Commands have a limit of their own. */
const DISK_MS = 30_000

/** Where no bot comes, whatever is lent. `own` is all that holds the app's data now, and what starts it. */
export const protectedPaths = ({ folder }: Pick<Life, 'folder'>, own: readonly string[]): readonly string[] => [
  ...own,
  folder('caches'),
  // What is written there runs with every key at the app's next start.
  folder('app'),
  folder('resources'),
  ...personalSecretPaths(folder('home')),
]

/** For a process that doesn't answer, and is ended then with all that it has started. */
const END_MS = 1_000

/** What controls this computer's apps and screen. */
interface DriverOfScreen {
  connection(): CuaConnection | undefined
  /** Has the system ask the person for what is missing, where it can. */
  askForPermissions(): void
}

/** Does the jobs of servers that this computer is lent to, within what the person lent them. */
export function createSharedJobs({
  jobs,
  home,
  protectedPaths,
  ownPorts = () => [],
  isAnothers = () => false,
  screen,
  clock = realClock,
  t,
}: {
  jobs: Pick<JobProcess, 'ask' | 'isRunning'>
  home: string
  /** Asked at each job, since they change with the person's places. */
  protectedPaths: () => readonly string[]
  /** On which the app and its programs listen. */
  ownPorts?: () => readonly number[]
  isAnothers?: IsAnothers
  /** Missing until something here can control apps and screen. */
  screen?: DriverOfScreen
  clock?: Clock
  t?: NativeText
}): ExecuteSharedOperation {
  const followed = new WeakSet<AbortSignal>()

  /** What a job leaves running ends with the lending for which it was done. */
  function endsWith(lent: AbortSignal, grant: string) {
    if (followed.has(lent)) return
    followed.add(lent)
    const end = () => jobs.isRunning() && jobs.ask('end of lending', grant, AbortSignal.timeout(END_MS)).catch(() => {})
    lent.addEventListener('abort', end, { once: true })
  }
  function driver(isOwners: boolean): LentDriver {
    const connection = screen?.connection()
    const invocation = driverInvocation(connection)
    if (invocation) return { ...invocation, missing: helperMissing(process.platform, t) }
    if (isOwners) screen?.askForPermissions()
    throw new Refusal(cuaUnavailable(connection?.reason, process.platform, t))
  }

  return async ({ enabled, folders, terminal, computer = false, cloud, own = false }, operation, signal, lent) => {
    const job = { grant: { enabled, folders, terminal, computer, ...(cloud && { cloud }) }, operation, home }
    const tooLong = new AbortController()
    const isOnFiles = /_files?$/.test(operation.action)
    const callOff = isOnFiles ? clock.after(DISK_MS, () => tooLong.abort()) : undefined
    try {
      const stop = AbortSignal.any([signal, tooLong.signal])
      const usesScreen = enabled && computer && operation.action.startsWith('computer_')
      const asked = {
        ...job,
        protectedPaths: protectedPaths(),
        ...(usesScreen && { driver: driver(own || cloud !== undefined) }),
        ...(operation.server && { ownPorts: ownPorts(), addresses: addressesOf(operation.server, isAnothers) }),
      }
      if (lent) endsWith(lent, operation.computer_id)
      return await jobs.ask('shared operation', asked, stop)
    } catch (error) {
      const isDead = tooLong.signal.aborted && !signal.aborted
      return sharedComputerError(isDead ? new Refusal('The disk of this folder does not answer') : error)
    } finally {
      callOff?.()
    }
  }
}
