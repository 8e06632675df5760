// @ts-check
import { fileURLToPath } from 'node:url'

/** What starts this very app again, without its arguments. */
export const startCommand = [
  fileURLToPath(new URL('../../../scripts/own-options', import.meta.url)),
  process.execPath,
  ...process.execArgv,
  ...process.argv.slice(1, 2),
]
