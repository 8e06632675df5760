// @ts-check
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

export const startCommand = startCommandIn(process.env)
