// @ts-check
import { readdirSync, readlinkSync } from 'node:fs'
import { isOwn, socketTables } from './socket-table.js'

/** Far more than the person's browsers and tools need. */
const mostOthers = 500
/**
 * Who finds no place in a port's queue is heard a second later, or never while another user's program keeps the queue full.
 * So many is the most that the system allows, and each look at them takes about as long as one at a few.
 */
export const mostWaiting = 4096

/**
 * Lets nobody reach a server at a port of 127.0.0.1 but this user's programs and root's. Any other user's could keep it
 * busy with requests without end, or fill its memory. Nor can one of this user's, such as one in a sandbox, use up the
 * files that the server may have open: once there are many connections, only the app gets another.
 * @param {import('node:net').Server} server
 * @param {number} port
 * @param {number} app Its process: this one, where the app itself serves.
 */
export function admitOwnCallers(server, port, app = process.pid) {
  const { emit } = server
  /** @type {import('node:net').Socket[]} */
  let waiting = []
  /** The system's list leaves out some while others come and go. */
  let missed = new Set()
  /** When the next look may be. */
  let rested = 0
  let admitted = 0
  server.emit = (/** @type {string} */ name, /** @type {any[]} */ ...given) => {
    if (name !== 'connection') return emit.call(server, name, ...given)
    given[0].on('error', () => {})
    if (waiting.push(given[0]) === 1) setTimeout(look, Math.max(0, rested - performance.now()))
    else if (waiting.length > mostWaiting) look()
    return true
  }

  function look() {
    const begun = performance.now()
    const callers = waiting
    waiting = []
    const found = whoCalls(callers, port)
    const apps = admitted + callers.length > mostOthers ? socketsOf(app) : undefined
    for (const caller of callers) {
      // From another address of this computer, anybody can have the same port as one of the person's own programs.
      const from = caller.remoteAddress === '127.0.0.1' ? found.get(caller.remotePort ?? 0) : undefined
      if (!from && !missed.has(caller)) waiting.push(caller)
      else if (from && isOwn(from.user) && (admitted < mostOthers || apps?.has(from.socket))) admit(caller)
      else caller.resetAndDestroy()
    }
    // With thousands of connections a look takes long. Half of the time is the server's own.
    const now = performance.now()
    rested = now + now - begun
    missed = new Set(waiting)
    if (missed.size) setTimeout(look, now - begun)
  }

  /** @param {import('node:net').Socket} caller */
  function admit(caller) {
    admitted += 1
    caller.once('close', () => {
      admitted -= 1
    })
    emit.call(server, 'connection', caller)
  }
}

/**
 * Who has a connection to a port of 127.0.0.1 from within this computer: the user and the socket, by the caller's own port.
 * @param {import('node:net').Socket[]} callers
 * @param {number} port
 */
function whoCalls(callers, port) {
  const at = port.toString(16).toUpperCase().padStart(4, '0')
  // Of a connection that its program has closed, the system says that it is root's.
  const open = new RegExp(`0100007F:(\\w{4}) \\w*0100007F:${at} 01 \\S+ \\S+ \\S+ +(\\d+) +\\d+ (\\d+)`, 'g')
  /** @type {Map<number, { user: number, socket: string }>} */
  const found = new Map()
  for (const table of socketTables()) {
    for (const [, from = '', user, inode] of table.matchAll(open))
      found.set(Number.parseInt(from, 16), { user: Number(user), socket: `socket:[${inode}]` })
    // Only some programs, such as those in Java, use sockets for the newer kind of address for everything.
    if (callers.every(({ remotePort }) => found.has(remotePort ?? 0))) break
  }
  return found
}

/** @param {number} pid */
function socketsOf(pid) {
  const folder = `/proc/${pid}/fd`
  const links = () => readdirSync(folder).map((name) => linkOf(`${folder}/${name}`))
  try {
    return new Set(links())
  } catch {
    return new Set() // The app has ended.
  }
}

/** @param {string} path */
function linkOf(path) {
  try {
    return readlinkSync(path)
  } catch {
    return '' // Closed by now.
  }
}
