// @ts-check
import { readFileSync } from 'node:fs'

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
