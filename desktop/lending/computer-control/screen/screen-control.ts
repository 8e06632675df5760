import type { Log } from '../../../ground/log.ts'
import { reasonOf } from '../../../ground/steps.ts'
import type { CuaConnection } from '../../../pages/capabilities/driver-connection.ts'
import { type ScreenStatus, screenStatus } from './screen-status.ts'

/** Computer control as lending sees it. */
export function createScreenControl({
  connection,
  remote = () => false,
  request,
  log = () => {},
  platform = process.platform,
}: {
  connection(): CuaConnection | undefined
  remote?: () => boolean
  /** Starts computer control again, or turns it on. */
  request(): Promise<unknown>
  log?: Log
  platform?: string
}) {
  const now = (): ScreenStatus => screenStatus({ platform, connection: connection(), remote: remote() })
  return {
    now,
    /** Answers how it stands afterwards. */
    async start(): Promise<ScreenStatus> {
      await Promise.try(request).catch((error) => log(`computer control: ${reasonOf(error)}`))
      return now()
    },
    /** So the app's log has the reason also where nobody reads what programs print. */
    changed({ mode, status, reason, message }: CuaConnection) {
      const told = reason || message
      log(`computer control: ${mode ?? status ?? 'unknown'}${told ? `: ${told}` : ''}`)
    },
  }
}
