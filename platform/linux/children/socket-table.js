// @ts-check
import { readFileSync } from 'node:fs'

const root = 0

/**
 * The system's own lists of its TCP sockets, with a line for each: those for the older kind of address, then the newer. Each
 * takes some milliseconds, however few there are: the more memory a computer has, the longer.
 */
export function* socketTables() {
  for (const kind of ['tcp', 'tcp6']) {
    try {
      yield readFileSync(`/proc/net/${kind}`, 'latin1')
    } catch {
      // Not every computer has both kinds.
    }
  }
}

/**
 * Whether a socket or a file is this user's or root's, who are trusted alike.
 * @param {number | undefined} user
 */
export const isOwn = (user) => user === process.getuid?.() || user === root
