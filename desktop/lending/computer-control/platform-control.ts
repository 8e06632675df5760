import type { CuaConnection } from '../../pages/capabilities/driver-connection.ts'
import type { LocalControlStatus } from './linux/runtime-records.ts'

/** How one system has its screen seen and driven. Each new state is published by whoever knows of it first. */
export interface PlatformControl {
  /** At the app's start, and by itself later on. */
  start(): Promise<CuaConnection | undefined>
  stop(): Promise<void>
  /** The person wants it, or wants it to be tried again. */
  enable(): Promise<LocalControlStatus>
  retry(): Promise<LocalControlStatus>
  /** Where the person turns it on and off in the app. Elsewhere the system asks them. */
  readonly choice?: {
    status(): Promise<LocalControlStatus>
    disable(): Promise<LocalControlStatus>
  }
}
