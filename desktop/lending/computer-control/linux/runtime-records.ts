import type { CuaConnection } from '../../../pages/capabilities/driver-connection.ts'
import { HOST_BUNDLE_ID } from '../host-bundle-id.ts'
import { QUIET_DRIVER } from '../quiet-driver.ts'
import type { DoctorProbe } from './check-driver.ts'
import type { Handshake } from './handshake.ts'
import type { Inspection } from './inspect-driver.ts'
import type { DaemonFiles } from './runtime-folders.ts'
import { WAYLAND_DRIVER } from './session-environment.ts'

const SCHEMA_VERSION = 1

/** How the Linux driver stands, and how to reach it once it is ready. */
export interface LinuxConnection extends CuaConnection {
  readonly mode: string
  readonly status: 'disabled' | 'checking' | 'starting' | 'ready' | 'error' | 'stopped' | 'unavailable'
  readonly enabled: boolean
  readonly ownerPid: number
  readonly exitCode?: number | null
  readonly exitSignal?: string | null
  readonly doctorWarnings?: readonly DoctorProbe[]
  readonly mcp?: {
    readonly command: string
    readonly args: readonly string[]
    readonly env: Readonly<Record<string, string>>
  }
}

export const notReady = <More extends Omit<Partial<LinuxConnection>, 'mode'>>(more: More) => ({
  schemaVersion: SCHEMA_VERSION,
  mode: 'unavailable',
  platform: 'linux',
  ...more,
  ownerPid: process.pid,
})

export function readyRecord({
  inspection,
  files: { socketPath },
  generation,
  handshake: { identity, tools },
}: {
  inspection: Inspection
  files: DaemonFiles
  generation: string
  handshake: Handshake
}): LinuxConnection {
  const { path, driverVersion, source, manifestSchema, fileIdentity, session, compositor, doctor } = inspection
  const desktop = compositor === 'hyprland' ? 'hyprland' : 'gnome'
  return {
    schemaVersion: SCHEMA_VERSION,
    mode: session === 'x11' ? 'linux-x11-supervised' : `linux-wayland-${desktop}-supervised`,
    platform: 'linux',
    session,
    enabled: true,
    status: 'ready',
    ownerPid: process.pid,
    generation,
    ...(compositor && { compositor }),
    driver: { path, version: driverVersion, source, manifestSchema, fileIdentity },
    daemon: {
      socketPath,
      pid: identity.pid,
      contractVersion: identity.contract_version,
      toolsListSchemaVersion: identity.tools_list_schema_version,
      capabilityVersion: identity.capability_version,
      mcpProtocolVersion: identity.mcp_protocol_version,
    },
    mcp: {
      command: path,
      args: ['mcp', '--embedded', '--socket', socketPath],
      env: {
        CUA_DRIVER_EMBEDDED: '1',
        CUA_DRIVER_HOST_BUNDLE_ID: HOST_BUNDLE_ID,
        ...QUIET_DRIVER,
        MARLZELK_APP_FOLDER: inspection.commandEnv.MARLZELK_APP_FOLDER ?? '',
        ...(session === 'wayland' && WAYLAND_DRIVER),
      },
    },
    toolNames: tools,
    doctorWarnings: doctor.warnings,
  } as LinuxConnection
}

/** What pages are told: nothing by which they could reach the driver. */
export interface LocalControlStatus {
  readonly enabled: boolean
  readonly status: string
  readonly reasonCode?: unknown
  readonly message?: unknown
}

export function publicStatus(record: Partial<LinuxConnection> & CuaConnection): LocalControlStatus {
  const {
    enabled,
    mode = '',
    status,
    reasonCode,
    message,
    reason,
    driver,
    session,
    compositor,
    doctorWarnings,
  } = record
  return {
    enabled: enabled === true,
    status: status ?? (mode.endsWith('-supervised') ? 'ready' : 'unavailable'),
    reasonCode,
    message: message ?? reason,
    driverPath: driver?.path,
    driverVersion: driver?.version,
    driverSource: driver?.source,
    session,
    compositor,
    warnings: doctorWarnings ?? [],
  } as LocalControlStatus
}
