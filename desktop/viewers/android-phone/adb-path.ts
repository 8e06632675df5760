import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { posix, win32 } from 'node:path'

/** The Android debug bridge of this computer, if it has one. */
export function resolveAdbBinary({
  platform = process.platform,
  env = process.env,
  homeDir = homedir(),
  resourcesPath,
  exists = existsSync,
}: {
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
  homeDir?: string
  /** What the app brings along. */
  resourcesPath?: string
  exists?: (path: string) => boolean
} = {}): string | undefined {
  const { join, delimiter } = platform === 'win32' ? win32 : posix
  const name = platform === 'win32' ? 'adb.exe' : 'adb'
  const usual: Partial<Record<NodeJS.Platform, readonly string[]>> = {
    darwin: [join(homeDir, 'Library/Android/sdk/platform-tools', name), '/opt/homebrew/bin/adb', '/usr/local/bin/adb'],
    linux: [join(homeDir, 'Android/Sdk/platform-tools', name)],
  }
  const places = [
    env.KIV_ADB_PATH,
    resourcesPath && join(resourcesPath, 'android-platform-tools', platform, name),
    ...(env.PATH ?? '').split(delimiter).map((folder) => folder && join(folder, name)),
    ...(usual[platform] ?? []),
  ]
  return places.find((path): path is string => Boolean(path) && exists(path as string))
}
