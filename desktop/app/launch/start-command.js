// @ts-check
import { fileURLToPath } from 'node:url'

/** What starts this very app again, without its arguments. */
export const startCommand = [
  fileURLToPath(new URL('../../../scripts/own-options', import.meta.url)),
  process.execPath,
  ...process.execArgv,
  ...process.argv.slice(1, 2),
]

/**
 * The same for whoever starts it later on. An AppImage runs from a place that is gone after a restart: its own file stays.
 * @returns {readonly string[]}
 */
export const lastingCommand = (/** @type {NodeJS.ProcessEnv} */ { APPIMAGE } = process.env) =>
  APPIMAGE ? [APPIMAGE] : startCommand
