import { execFile } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { dirname, isAbsolute, join } from 'node:path'
import { promisify } from 'node:util'
import { startCommandIn } from '../../app/launch/start-command.js'
import type { LauncherSystem, Run } from './launcher-system.ts'
import { linuxLaunchers } from './linux-launchers.ts'
import { bundleIdIn, macosLaunchers } from './macos-launchers.ts'
import { type Shortcuts, windowsLaunchers } from './windows-launchers.ts'

/** A picture tool of a busy computer takes its time. */
const PROGRAM_MS = 20_000

interface Needs {
  readonly home: string
  readonly env: NodeJS.ProcessEnv
  /** The installer's own, in the app's data. */
  readonly folder: string
  readonly work: string
  /** Windows only, and there only where the layer below can write them. */
  readonly shortcuts?: Shortcuts
}

const systems: { readonly [Name in NodeJS.Platform]?: (needs: Needs) => LauncherSystem } = {
  linux({ home, env }) {
    const { XDG_DATA_HOME = '' } = env
    const dataHome = isAbsolute(XDG_DATA_HOME) ? XDG_DATA_HOME : join(home, '.local/share')
    return linuxLaunchers({ dataHome, command: startCommandIn(env) })
  },
  darwin: ({ home, work }) => macosLaunchers({ home, work, hostBundleId: ownBundleId(), run: runProgram }),
  win32: ({ home, env, folder, shortcuts }) =>
    windowsLaunchers({
      appData: env.APPDATA ?? join(home, 'AppData', 'Roaming'),
      icons: join(folder, 'icons'),
      executable: process.execPath,
      shortcuts,
    }),
}

/** How launchers are made here, and whether they can be. */
export function launchersHere(platform: NodeJS.Platform, needs: Needs) {
  const make = systems[platform]
  return {
    system: (make ?? systems.linux)?.(needs) as LauncherSystem,
    works: make !== undefined && (platform !== 'win32' || needs.shortcuts !== undefined),
  }
}

export const runProgram: Run = async (program, args) =>
  (await promisify(execFile)(program, args, { timeout: PROGRAM_MS, windowsHide: true })).stdout

function ownBundleId(): string | undefined {
  try {
    return bundleIdIn(readFileSync(join(dirname(dirname(process.execPath)), 'Info.plist'), 'utf8'))
  } catch {
    return undefined
  }
}
