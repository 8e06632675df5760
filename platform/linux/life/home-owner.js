// @ts-check
import { statSync } from 'node:fs'
import { homedir } from 'node:os'

/**
 * Makes a process that runs as root one of the user whose home it is in, as `sudo` can leave it: root's files there would
 * keep that user's next start out of their own data.
 * @param {NodeJS.ProcessEnv} env
 */
export function becomeHomeOwner({ HOME: home = homedir() }) {
  if (process.getuid?.() !== 0) return
  const { uid, gid } = statSync(home, { throwIfNoEntry: false }) ?? { uid: 0, gid: 0 }
  if (uid === 0) return
  try {
    // @ts-expect-error: its types leave this one out.
    process.initgroups(uid, gid)
  } catch {
    process.setgroups?.([gid]) // In a container, some have no name.
  }
  process.setgid?.(gid)
  process.setuid?.(uid)
}
