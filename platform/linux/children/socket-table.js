// @ts-check
import { readFileSync } from 'node:fs'

const root = 0

/** The system's own list of its TCP sockets, with a line for each. Not every computer has both kinds of address. */
export const socketTable = () =>
  ['tcp', 'tcp6']
    .map((kind) => {
      try {
        return readFileSync(`/proc/net/${kind}`, 'latin1')
      } catch {
        return ''
      }
    })
    .join('')

/**
 * Whether a socket or a file is this user's or root's, who are trusted alike.
 * @param {number | undefined} user
 */
export const isOwn = (user) => user === process.getuid?.() || user === root
