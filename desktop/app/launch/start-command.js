// @ts-check
import { realpathSync } from 'node:fs'
import { sep } from 'node:path'
import { fileURLToPath } from 'node:url'

/**
 * What starts this very app again, without its arguments: at once, at login, or for a link. An AppImage runs from a place that
 * is gone once it ends. Its own file stays, and is the new version's after an update.
 * @returns {readonly string[]}
 */
export const startCommandIn = (/** @type {NodeJS.ProcessEnv} */ { APPIMAGE }) =>
  APPIMAGE
    ? [APPIMAGE]
    : [
        fileURLToPath(new URL('../../../scripts/own-options', import.meta.url)),
        process.execPath,
        ...process.execArgv,
        ...process.argv.slice(1, 2),
      ]

/**
 * Forgets the file of another program. A terminal or an editor that is an AppImage hands its own down to all that is started
 * in it, and this app would open that one again instead of itself, also at each login.
 * @param {NodeJS.ProcessEnv} env
 * @param {string} root Where this app lies.
 */
export function forgetOthersAppImage(env, root) {
  if (env.APPIMAGE && env.APPDIR && !isWithin(env.APPDIR, root)) delete env.APPIMAGE
}

function isWithin(/** @type {string} */ folder, /** @type {string} */ path) {
  try {
    return `${realpathSync(path)}${sep}`.startsWith(`${realpathSync(folder)}${sep}`)
  } catch {
    return false // That program has ended.
  }
}
