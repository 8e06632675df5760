import { type CuaConnection, driverBlocked, localComputerReady } from '../../../pages/capabilities/driver-connection.ts'
import { missingPermissions } from '../lent/screen-refusals.ts'
import { driverInvocation } from './driver-invocation.ts'

export type ScreenReason = 'permissions' | 'starting' | 'blocked' | 'off' | 'not-running' | 'unsupported'

/** Whether apps and screen can be lent now, and the one thing that would mend it. */
export interface ScreenStatus {
  readonly ready: boolean
  /** On a Mac that lacks only the system's permissions, the first call of a bot has it ask for them. */
  readonly lent: boolean
  readonly reason: ScreenReason | null
  readonly fix: 'start' | 'allow' | null
  /** Of a desktop that can't be used, in its own words. */
  readonly message?: string
}

const FIXES: Readonly<Record<ScreenReason, ScreenStatus['fix']>> = {
  permissions: 'allow',
  starting: null,
  blocked: 'start',
  off: 'start',
  'not-running': 'start',
  unsupported: null,
}
/** Here only another desktop or another driver would do. */
const NOT_ON_THIS_LINUX = [
  'linux-wayland-seat-safety-blocked',
  'headless-session',
  'unsupported-platform',
  'bundled-driver-invalid',
]
const MAX_MESSAGE = 300

export function screenStatus({
  platform = process.platform,
  connection,
  remote = false,
}: {
  platform?: string
  connection: CuaConnection | undefined
  /** The app only shows another computer. */
  remote?: boolean
}): ScreenStatus {
  if (!remote && driverInvocation(connection) && localComputerReady(platform, connection))
    return { ready: true, lent: true, reason: null, fix: null }
  const reason = remote ? 'unsupported' : whyNot(platform, connection)
  const told = { ready: false, lent: reason === 'permissions', reason, fix: FIXES[reason] }
  const message = platform === 'linux' && !remote && reason === 'unsupported' ? String(connection?.message ?? '') : ''
  return message.trim() ? { ...told, message: message.trim().slice(0, MAX_MESSAGE) } : told
}

function whyNot(platform: string, connection: CuaConnection | undefined): ScreenReason {
  const { status, reasonCode = '', reason } = connection ?? {}
  if (platform === 'linux') {
    if (status === 'disabled' || reasonCode === 'opt-in-required') return 'off'
    if (status === 'checking' || status === 'starting') return 'starting'
    return NOT_ON_THIS_LINUX.includes(reasonCode) ? 'unsupported' : 'not-running'
  }
  if (platform === 'darwin' && missingPermissions(reason).length > 0) return 'permissions'
  if (platform !== 'darwin' && platform !== 'win32') return 'unsupported'
  if (!connection || reason === 'not-started') return 'starting'
  return driverBlocked(reason) ? 'blocked' : 'not-running'
}
