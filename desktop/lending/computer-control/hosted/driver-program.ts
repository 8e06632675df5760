import { existsSync } from 'node:fs'
import { join } from 'node:path'

export const INSTALLED_DRIVER = '/Applications/CuaDriver.app/Contents/MacOS/cua-driver'
/** Where the driver's own installer puts it. */
const ON_WINDOWS = ['.cua-driver/packages/current/cua-driver.exe', 'AppData/Local/Programs/CuaDriver/cua-driver.exe']

export interface Place {
  readonly platform: string
  readonly env: NodeJS.ProcessEnv
  readonly packaged: boolean
  folder(name: 'home' | 'app' | 'resources' | 'temp'): string
  exists?(path: string): boolean
}

/** The driver that bots' programs start; nothing where there is none. */
export function driverProgram({ platform, env, packaged, folder, exists = existsSync }: Place): string | undefined {
  if (env.CUA_DRIVER_PATH) return env.CUA_DRIVER_PATH
  const isWindows = platform === 'win32'
  const candidates = [
    ...(packaged ? [join(folder('resources'), isWindows ? 'cua-driver.exe' : 'cua-driver')] : []),
    ...(platform === 'darwin' ? [INSTALLED_DRIVER] : []),
    ...(isWindows
      ? [
          join(folder('app'), 'dist-native/cua-win32-x64/cua-driver.exe'),
          ...ON_WINDOWS.map((path) => join(folder('home'), path)),
        ]
      : []),
  ]
  return candidates.find(exists)
}

/** The one that the app hosts. On Windows that is a twin without a console window. */
export function hostedProgram(
  program: string,
  { platform, env, packaged, folder, exists = existsSync }: Place,
): string {
  const isShipped = packaged && !env.CUA_DRIVER_PATH && program === join(folder('resources'), 'cua-driver.exe')
  if (platform !== 'win32' || !isShipped) return program
  const twin = join(folder('resources'), 'cua-driver-background.exe')
  if (!exists(twin)) throw new Error('Packaged background CUA driver is missing; reinstall Marlzelk')
  return twin
}
