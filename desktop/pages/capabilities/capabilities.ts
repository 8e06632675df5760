import { homedir } from 'node:os'
import { linuxSession, ubuntuDesktop } from '../../ground/linux-session.ts'
import { type CuaConnection, connectionEnabled, driverBlocked, localComputerReady } from './driver-connection.ts'

const LABELS = { darwin: 'macOS', linux: 'Linux', win32: 'Windows' } as const
const UNAVAILABLE_LOCAL_STATUSES = ['disabled', 'checking', 'starting', 'error', 'stopped', 'unavailable']
const MAX_REASON_LENGTH = 2_000

export interface CapabilitiesOptions {
  readonly platform?: string
  readonly env?: NodeJS.ProcessEnv
  readonly packaged?: boolean
  readonly localConnection?: CuaConnection | undefined
  readonly homeDir?: string
  /** Whether the app draws its own window frame now. */
  readonly frame?: boolean
  /** For a page that isn't this computer's own. */
  readonly remote?: boolean
  /** That page belongs to a Cloud of the person's own. */
  readonly ownCloud?: boolean
}

/** What this desktop can do for the page that asks. A remote page learns the platform and is offered nothing of this computer. */
export function desktopCapabilities({
  platform = process.platform,
  env = process.env,
  packaged = false,
  localConnection,
  homeDir = homedir(),
  frame = true,
  remote = false,
  ownCloud = false,
}: CapabilitiesOptions = {}) {
  const known = Object.hasOwn(LABELS, platform) ? (platform as keyof typeof LABELS) : undefined
  const host = known ?? 'other'
  const session = linuxSession(host, env)

  return {
    remote,
    host: {
      platform: host,
      label: known ? LABELS[known] : 'Desktop',
      session,
      packaged,
      homeDir: remote ? '' : homeDir,
    },
    windowChrome: host === 'darwin' ? 'mac-inset' : host === 'win32' && frame ? 'win-caption' : 'native',
    windowFrame: frame,
    screenPreview: remote
      ? { available: false, interaction: 'none', reasonCode: 'remote-server' }
      : screenPreview(host, session),
    dictation:
      remote && !ownCloud
        ? { available: false, engine: 'none', onDevice: false, reasonCode: 'remote-server' }
        : dictation(host),
    localComputer: remote ? noLocalComputer : localComputer(host, localConnection, env),
  }
}

function screenPreview(host: string, session: string) {
  if (host === 'darwin' || session === 'x11') return { available: true, interaction: 'direct' }
  if (session === 'wayland') return { available: true, interaction: 'portal-picker' }
  const reasonCode = host === 'linux' ? 'headless-session' : 'unsupported-platform'
  return { available: false, interaction: 'none', reasonCode }
}

function dictation(host: string) {
  if (host === 'darwin') return { available: true, engine: 'apple-speech', onDevice: true }
  if (host === 'win32') return { available: true, engine: 'windows-speech', onDevice: true }
  if (host === 'linux') return { available: true, engine: 'fish-audio', onDevice: false }
  return { available: false, engine: 'none', onDevice: false, reasonCode: 'unsupported-platform' }
}

const noLocalComputer = {
  available: false,
  support: 'unsupported',
  enabled: false,
  status: 'unavailable',
  reasonCode: 'remote-server',
  driverPath: '',
  driverVersion: '',
  driverSource: '',
  session: '',
  compositor: '',
  message: '',
}

function localComputer(host: string, connection: CuaConnection = {}, env: NodeJS.ProcessEnv) {
  const { driver = {}, session, compositor, status = '' } = connection
  const enabled = connectionEnabled(host, connection)
  const details = onlyTexts({
    message: messageOf(connection),
    driverPath: driver.path,
    driverVersion: driver.version,
    driverSource: driver.source,
    session,
    compositor,
  })
  if (localComputerReady(host, connection)) {
    return {
      available: true,
      support: host === 'linux' ? 'limited' : 'supported',
      enabled,
      status: 'ready',
      ...details,
    }
  }
  const reasonCode = connection.reasonCode ?? unavailableReason(host, connection)
  return {
    available: false,
    support: 'unsupported',
    enabled,
    status: UNAVAILABLE_LOCAL_STATUSES.includes(status) ? status : 'unavailable',
    ...details,
    reasonCode,
    ...(reasonCode === 'linux-wayland-seat-safety-blocked' && { ubuntuDesktop: ubuntuDesktop(env) }),
  }
}

function messageOf({ mode, reason, message }: CuaConnection): unknown {
  if (typeof message === 'string') return message
  const told = mode === 'unavailable' && typeof reason === 'string' && reason.length <= MAX_REASON_LENGTH
  return told ? reason.trim() || undefined : undefined
}

function unavailableReason(host: string, { reason }: CuaConnection) {
  if (host !== 'darwin' && host !== 'win32') return 'unsupported-platform'
  return driverBlocked(reason) ? 'cua-driver-blocked' : 'cua-driver-unavailable'
}

const onlyTexts = (fields: Record<string, unknown>): Record<string, string> =>
  Object.fromEntries(Object.entries(fields).filter((field): field is [string, string] => typeof field[1] === 'string'))
