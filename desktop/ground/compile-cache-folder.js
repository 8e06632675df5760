// @ts-check
import { join } from 'node:path'

// Plain JavaScript, like all that the entry loads before its cache is on.

const MAIN_COMPILE_CACHE = 'main-compile-cache'

/**
 * The runtime keys its entries by full path: an app whose path changes at every launch would never find them again.
 * @param {string} resourcesPath
 * @param {NodeJS.ProcessEnv} env
 */
export function pathChangesEachLaunch(resourcesPath, env) {
  return Boolean(env.APPIMAGE) || resourcesPath.includes('/AppTranslocation/')
}

/**
 * Where the main process keeps its compiled modules, if that pays.
 * @param {{ packaged: boolean, userData: string | undefined, resourcesPath: string, env: NodeJS.ProcessEnv }} launch
 * @returns {string | undefined}
 */
export function mainCompileCacheDir({ packaged, userData, resourcesPath, env }) {
  if (!packaged || !userData || pathChangesEachLaunch(resourcesPath, env)) return undefined
  return join(userData, MAIN_COMPILE_CACHE)
}
