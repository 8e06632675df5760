import type { IsAnothers, KeepPort, ServePort, StartChild } from './children.ts'
import type { Desk } from './desk.ts'
import type { Hub } from './hub.ts'
import type { Life } from './life.ts'
import type { Pictures } from './pictures.ts'
import type { Power } from './power.ts'
import type { Profiles } from './profiles.ts'
import type { Secrets } from './secrets.ts'
import type { UpdateClient, UpdateNeeds } from './updates.ts'
import type { Windows } from './windows.ts'

/** The desktop as the app sees it: everything native goes through here, on every system. */
export interface Shell {
  readonly life: Life
  readonly windows: Windows
  readonly hub: Hub
  readonly profiles: Profiles
  readonly desk: Desk
  readonly power: Power
  readonly secrets: Secrets
  readonly pictures: Pictures
  readonly startChild: StartChild
  readonly keepPort: KeepPort
  readonly servePort: ServePort
  readonly isAnothers: IsAnothers
  /** Ends the process that was started before it was known whether the app needs a server of its own. */
  dropChildAhead(): void
  /** Fails with "updater unavailable" where this kind of package doesn't update itself. */
  updates(needs: UpdateNeeds): Promise<UpdateClient>
}
