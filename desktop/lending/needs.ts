import type { Secrets } from '../../platform/secrets.ts'
import type { CloudPower } from '../cloud/clouds/machine.ts'
import type { CloudPowerGate } from '../cloud/clouds/power-gate.ts'
import type { Clock } from '../ground/clock.ts'
import type { Log } from '../ground/log.ts'
import type { Fetch } from '../ground/requests.ts'
import type { RemoteEntry } from '../ground/saved-places/environments.ts'
import type { NativeText } from '../ground/words/native-text.ts'
import type { AskPerson } from './asks/open-asks.ts'
import type { ScreenStatus } from './computer-control/screen/screen-status.ts'
import type { LookAtFolder } from './grants/folders.ts'
import type { SignIn } from './grants/standing.ts'
import type { LendingSummary } from './grants/summary.ts'
import type { ExecuteSharedOperation } from './job.ts'
import type { LinkNeeds } from './loop/device-links.ts'
import type { Done } from './loop/loops.ts'
import type { LentScreen } from './loop/one-job.ts'

/** What lending this computer stands on. All that can change is asked for each time. */
export interface LendingNeeds {
  /** The file of grants. */
  readonly path: string
  readonly secrets: Secrets
  /** With the window's cookies. */
  readonly fetch: Fetch
  /** The person's home folder, which their Clouds are lent whole. */
  readonly home: string

  /** All saved servers and Clouds. */
  places(): readonly RemoteEntry[]
  /** Those that are lent this computer by themselves, My Cloud first. */
  ownClouds(): readonly RemoteEntry[]
  myCloud(): RemoteEntry | undefined
  /** The person's sign-in to the hosted service, as it counts for a place; for My Cloud without one. */
  signIn(place?: RemoteEntry): SignIn | undefined
  /** My Cloud's sleep, and the service's word on any other Cloud's. */
  readonly gate: CloudPowerGate
  powerOf(origin: string): CloudPower | undefined
  /** Signs the window in anew at a Cloud of the person's own. Answers whether it did. */
  reconnect(origin: string): Promise<boolean>
  /** Whether other servers than the person's own may be lent this computer. */
  othersAllowed(): Promise<boolean>

  readonly execute: ExecuteSharedOperation
  /** No place may run commands here any more. */
  commandsOver?(): void
  readonly lookAtFolder: LookAtFolder
  /** Which folders no bot ever reaches. */
  protectedPaths(): readonly string[]

  /** Apps and screen. Missing until something here can control them. */
  readonly screen?: LentScreen & {
    status(): Promise<ScreenStatus>
    /** Starts their control again, and answers how it is then. */
    start(): Promise<ScreenStatus>
  }
  /** Asks the person for what a bot needs here. */
  readonly askPerson?: AskPerson
  /** Asks the person to let their Clouds run commands here. Answers whether they do. */
  allowTerminal?(): Promise<boolean>
  /** The way of Clouds' browsers to the web. Missing while there is none. */
  readonly link?: LinkNeeds
  /** Browsers that bots have here. Missing where there are none. */
  readonly botBrowsers?: { stopAll(): void; settleFormer(accounts: readonly string[]): Promise<void> }
  /** The ids of this computer's own servers, once MCP servers can run here for a Cloud. */
  localEnvironments?(): readonly string[]

  /** For the person to read later. */
  record(done: Done): void
  /** Told after each change, and often for nothing that anybody would see. */
  onChange(summary: LendingSummary): void
  /** Time that only goes forward, and the time of day. */
  readonly clock?: Clock
  readonly dayClock?: Clock
  readonly t: NativeText
  readonly log: Log
}
