import { execFileSync } from 'node:child_process'
import { homedir, tmpdir } from 'node:os'
import { isAbsolute, join, relative } from 'node:path'
import type { Folder } from '../../life.ts'

/** Where this user's things lie, by the desktop's own conventions. */
export function createFolders({ userData, app, resources, env }: FolderNeeds): (folder: Folder) => string {
  const home = env.HOME || homedir()
  const known: { [Name in Folder]?: string } = {
    home,
    data: userData,
    caches: cachesOf(userData),
    logs: join(userData, 'logs'),
    temp: tmpdir(),
    app,
    resources,
  }

  return (folder) => {
    known[folder] ??= personal(folder.toUpperCase(), home, env)
    return known[folder]
  }
}

/** The engine has the caches of what lies in a folder apart from that, unless it isn't among the settings of this user's apps. */
export function cachesOf(folder: string, env = process.env): string {
  const below = relative(env.XDG_CONFIG_HOME || join(homedir(), '.config'), folder)
  return below.startsWith('..') ? folder : join(env.XDG_CACHE_HOME || join(homedir(), '.cache'), below)
}

interface FolderNeeds {
  readonly userData: string
  readonly app: string
  readonly resources: string
  readonly env: NodeJS.ProcessEnv
}

const absolute = (path: string | undefined) => (path && isAbsolute(path) ? path : undefined)

/** "Documents" and its kin have names in the person's own language, which this tool knows. */
function personal(name: string, home: string, env: NodeJS.ProcessEnv): string {
  try {
    const named = execFileSync('xdg-user-dir', [name === 'DOWNLOADS' ? 'DOWNLOAD' : name], {
      env,
      encoding: 'utf8',
      timeout: 1000,
      stdio: ['ignore', 'pipe', 'ignore'],
    }).trim()
    if (absolute(named) && named !== home) return named
  } catch {
    // Not installed: the usual English names.
  }
  return join(home, name.charAt(0) + name.slice(1).toLowerCase())
}
