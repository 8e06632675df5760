import { isAbsolute, normalize } from 'node:path'
import { QUIET_DRIVER } from '../quiet-driver.ts'

/** What of the app's environment reaches the driver: how to find the desktop, and nothing that changes how programs load. */
const SESSION_KEYS = new Set([
  'AT_SPI_BUS',
  'DBUS_SESSION_BUS_ADDRESS',
  'DISPLAY',
  'HOME',
  'HYPRLAND_INSTANCE_SIGNATURE',
  'LANG',
  'LANGUAGE',
  'MARLZELK_APP_FOLDER',
  'LC_ALL',
  'PATH',
  'USER',
  'WAYLAND_DISPLAY',
  'XAUTHORITY',
  'XDG_CURRENT_DESKTOP',
  'XDG_RUNTIME_DIR',
  'XDG_SESSION_DESKTOP',
  'XDG_SESSION_TYPE',
])

export const WAYLAND_DRIVER = { CUA_DRIVER_RS_ENABLE_WAYLAND: '1' } as const

/** Its absolute folders, each once. */
export const sanitizePath = (path = '') => {
  const folders = path
    .split(':')
    .filter(isAbsolute)
    .map((folder) => normalize(folder).replace(/(?<=.)\/$/, ''))
  return [...new Set(folders)].join(':')
}

export function driverEnvironment(
  env: NodeJS.ProcessEnv,
  additions: Readonly<Record<string, string>> = {},
): Record<string, string> {
  const session = Object.entries(env).filter(([key]) => SESSION_KEYS.has(key) || key.startsWith('LC_'))
  return {
    ...(Object.fromEntries(session.filter(([, value]) => value !== undefined)) as Record<string, string>),
    PATH: sanitizePath(env.PATH),
    ...QUIET_DRIVER,
    ...additions,
  }
}
