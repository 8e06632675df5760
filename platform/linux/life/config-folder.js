// @ts-check
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'

/**
 * Where this user's apps keep their settings, each in a folder of its own.
 * @param {NodeJS.ProcessEnv} env
 */
export function configFolder({ XDG_CONFIG_HOME: named, HOME: home = homedir() }) {
  return named && isAbsolute(named) ? named : join(home, '.config')
}
