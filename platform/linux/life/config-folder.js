// @ts-check
import { chmodSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'

/**
 * Where this user's apps keep their settings, each in a folder of its own.
 * @param {NodeJS.ProcessEnv} env
 */
export function configFolder({ XDG_CONFIG_HOME: named, HOME: home = homedir() }) {
  return named && isAbsolute(named) ? named : join(home, '.config')
}

/**
 * Keeps everybody else out of an app's folder, whatever this session allows them: who can write there can exchange the
 * person's keys, and the compiled code that the app runs.
 * @param {string} folder
 */
export function makePrivate(folder) {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    chmodSync(folder, 0o700)
  } catch {
    // On a disk that can't be written, whoever needs the folder says so.
  }
}
