import { type Clock, isWithin, realClock } from '../../../ground/clock.ts'
import type { Log } from '../../../ground/log.ts'
import { reasonOf } from '../../../ground/steps.ts'
import type { CuaConnection } from '../../../pages/capabilities/driver-connection.ts'
import { type ScreenStatus, screenStatus } from './screen-status.ts'

const ASK_AGAIN_MS = 600_000

/** Computer control as lending sees it. */
export function createScreenControl({
  connection,
  remote = () => false,
  request,
  log = () => {},
  clock = realClock,
  platform = process.platform,
}: {
  connection(): CuaConnection | undefined
  remote?: () => boolean
  /** Starts computer control again, or turns it on. */
  request(): Promise<unknown>
  log?: Log
  clock?: Clock
  platform?: string
}) {
  let askedAt = Number.NEGATIVE_INFINITY
  const now = (): ScreenStatus => screenStatus({ platform, connection: connection(), remote: remote() })
  /** Answers how it stands afterwards. */
  async function start(): Promise<ScreenStatus> {
    await Promise.try(request).catch((error) => log(`computer control: ${reasonOf(error)}`))
    return now()
  }
  return {
    now,
    start,
    connection,
    /** A bot needs the screen: a Mac asks the person for what it hasn't allowed yet, and not at each call. */
    askForPermissions() {
      if (now().reason !== 'permissions' || isWithin(ASK_AGAIN_MS, askedAt, clock.now())) return
      askedAt = clock.now()
      void start()
    },
    /** So the app's log has the reason also where nobody reads what programs print. */
    changed({ mode, status, reason, message }: CuaConnection) {
      const told = reason || message
      log(`computer control: ${mode ?? status ?? 'unknown'}${told ? `: ${told}` : ''}`)
    },
  }
}
