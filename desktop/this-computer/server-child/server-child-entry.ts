import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { pathChangesEachLaunch } from '../../ground/compile-cache-folder.js'
import { DESKTOP_PORTS } from './local-server.ts'

export interface ServerChildLaunch {
  readonly entry: string
  readonly compileCacheDir: string | null
}

/** Which file the server starts from, and where it may keep its compiled modules. */
export function serverChildLaunch({
  resourcesPath,
  userData,
  env = process.env,
  exists = existsSync,
}: {
  resourcesPath: string
  userData: string
  env?: NodeJS.ProcessEnv
  exists?: (path: string) => boolean
}): ServerChildLaunch {
  const bootstrap = join(resourcesPath, 'server', 'desktop-entry.js')
  if (!exists(bootstrap)) return { entry: join(resourcesPath, 'server', 'index.ts'), compileCacheDir: null }
  const cache = pathChangesEachLaunch(resourcesPath, env) ? null : join(userData, 'server-compile-cache')
  return { entry: bootstrap, compileCacheDir: cache }
}

/** What its process begins with while it isn't known yet on which data the server will run. */
export function serverAhead(app: Parameters<typeof serverChildLaunch>[0]) {
  const first = join(app.resourcesPath, 'server', 'desktop-ahead.js')
  const { compileCacheDir } = serverChildLaunch(app)
  return {
    ports: DESKTOP_PORTS,
    ...(existsSync(first) && { first, env: { KIV_SERVER_COMPILE_CACHE: compileCacheDir ?? undefined } }),
  }
}
