// @ts-check
import { existsSync, statSync } from 'node:fs'
import { homedir, userInfo } from 'node:os'
import { join } from 'node:path'

/**
 * Makes a process that runs as root one of the person who started it so, as with `sudo`. Where the home is theirs, root's
 * files there would keep their next start out of their own data. Where it is root's, that start would find nothing of what
 * they begin now; but who has things of this app there already goes on with them, and who names a place for them means it.
 * @param {NodeJS.ProcessEnv} env
 * @param {string} app
 */
export function becomePerson(env, app) {
  if (process.getuid?.() !== 0) return
  const home = env.HOME ?? homedir()
  const { uid, gid } = statSync(home, { throwIfNoEntry: false }) ?? { uid: 0, gid: 0 }
  if (uid !== 0) return become(uid, gid)
  const [person, group] = [Number(env.SUDO_UID), Number(env.SUDO_GID)]
  if (!person || !group || env.XDG_CONFIG_HOME || existsSync(join(home, '.config', app))) return
  become(person, group)
  env.HOME = userInfo().homedir
  const session = `/run/user/${person}`
  if (existsSync(session)) env.XDG_RUNTIME_DIR ??= session
}

/**
 * @param {number} uid
 * @param {number} gid
 */
function become(uid, gid) {
  try {
    // @ts-expect-error: its types leave this one out.
    process.initgroups(uid, gid)
  } catch {
    process.setgroups?.([gid]) // In a container, some have no name.
  }
  process.setgid?.(gid)
  process.setuid?.(uid)
}
