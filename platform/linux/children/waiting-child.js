// @ts-check
import { spawn } from 'node:child_process'
import { createServer, Server } from 'node:net'
import { pathToFileURL } from 'node:url'
import { admitOwnCallers, mostWaiting } from './own-callers.js'

// What every child runs first. Its program comes with the first message, since a child can be started before it is known
// what it will run; the program finds all as if it had been started by itself. Later messages wait until it listens.
const [, , socket, first] = process.argv
// Where a program crashes, many systems keep its memory and its environment, in files or in a log that others read, too. Those
// of the app and its children hold the person's keys. With a limit of one byte, the system keeps nothing.
const limit = 'for each; do prlimit --core=1: --pid "$each"; done'
spawn('sh', ['-c', limit, 'sh', `${process.pid}`, `${process.ppid}`], { stdio: 'ignore' })
  .on('error', () => {})
  .unref()
if (socket) await offerPort(Number(socket))
process.once('message', (/** @type {import('./child-ahead.ts').Program} */ { entry, args, env }) => {
  for (const name of Object.keys(process.env)) if (!(name in env)) delete process.env[name]
  Object.assign(process.env, env)
  process.argv.splice(1, process.argv.length, entry, ...args)
  import(pathToFileURL(entry).href)
})
// What fails there fails again in the program, which says so.
if (first) import(pathToFileURL(first).href).catch(() => {})

/**
 * Has the program listen on the socket that the app keeps for it, once it asks for that port. Whoever comes before that is
 * turned away: what was asked of an earlier program is not this one's to answer.
 * @param {number} fd
 */
async function offerPort(fd) {
  let came = false
  const door = createServer((caller) => {
    came = true
    caller.destroy()
  })
  door.on('error', () => {}) // Somebody was quicker. The program hears of it when it listens itself.
  door.listen({ fd })
  door.unref() // A child that waits in vain, since the app has ended, ends too.
  let port = /** @type {import('node:net').AddressInfo | null} */ (door.address())?.port
  const { listen } = Server.prototype
  Server.prototype.listen = function (/** @type {any[]} */ ...asked) {
    const [first] = asked
    if (port === undefined || Number(first?.port ?? first) !== port)
      return listen.apply(this, /** @type {any} */ (asked))
    admitOwnCallers(this, port, process.ppid)
    port = undefined
    door.ref()
    const told = asked.findLast((each) => typeof each === 'function')
    return listen.apply(this, /** @type {any} */ ([door, mostWaiting, told]))
  }
  // The loop takes one caller at a time. No more than these can have waited, whoever still comes.
  for (let turn = 0; turn <= mostWaiting; turn += 1) {
    came = false
    await new Promise(setImmediate)
    if (!came) return
  }
}
