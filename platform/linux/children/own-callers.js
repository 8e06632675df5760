// @ts-check
import { isOwn, socketTable } from './socket-table.js'

/**
 * Lets nobody reach a server at a port of 127.0.0.1 but this user's programs and root's. Any other user's could keep it
 * busy with requests without end, or fill its memory.
 * @param {import('node:net').Server} server
 * @param {number} port
 */
export function admitOwnCallers(server, port) {
  const { emit } = server
  /** @type {import('node:net').Socket[]} */
  let waiting = []
  let rest = 0
  server.emit = (/** @type {string} */ name, /** @type {any[]} */ ...given) => {
    if (name !== 'connection') return emit.call(server, name, ...given)
    given[0].on('error', () => {})
    if (waiting.push(given[0]) === 1) setTimeout(look, rest)
    return true
  }

  function look() {
    const begun = performance.now()
    const callers = waiting
    waiting = []
    const users = callersOf(port)
    for (const caller of callers) {
      if (isOwn(users.get(caller.remotePort ?? 0))) emit.call(server, 'connection', caller)
      else caller.resetAndDestroy()
    }
    // With thousands of connections a look takes long. Half of the time is the server's own.
    rest = performance.now() - begun
  }
}

/**
 * Who has a connection to a port of 127.0.0.1 from within this computer: the user, by the caller's own port.
 * @param {number} port
 * @returns {Map<number, number>}
 */
export function callersOf(port) {
  const at = port.toString(16).toUpperCase().padStart(4, '0')
  // Of a connection that its program has closed, the system says that it is root's. Some programs, such as those in Java,
  // use sockets for the newer kind of address for everything.
  const open = new RegExp(`0100007F:(\\w{4}) \\w*0100007F:${at} 01 \\S+ \\S+ \\S+ +(\\d+)`, 'g')
  const rows = socketTable().matchAll(open)
  return new Map(Array.from(rows, ([, from = '', user]) => [Number.parseInt(from, 16), Number(user)]))
}
