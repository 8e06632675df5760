import { execFile } from 'node:child_process'
import type { LookupAddress } from 'node:dns'
import { lookup } from 'node:dns/promises'
import { isIP, type LookupFunction } from 'node:net'

const loopback: LookupAddress[] = [
  { address: '::1', family: 6 },
  { address: '127.0.0.1', family: 4 },
]
const asked = new Map<string, Promise<LookupAddress[]>>()

/**
 * Looks a host's name up as the system does, with its hosts file, search domains and names of the local network. Give
 * it as `lookup` to whatever connects.
 *
 * Node.js itself does it on the few threads that also read files, where two names that nobody answers for, or a dead
 * disk, hold up everybody else. Here each name has a process of its own.
 */
export const lookUp: LookupFunction = (host, { family = 0, all = false }, done) => {
  const wanted = Number(String(family).replace('IPv', ''))
  ask(host).then(
    (addresses) => {
      const fitting = addresses.filter((one) => !wanted || one.family === wanted)
      const [first] = fitting
      if (!first) return done(unknown(host), [])
      if (all) done(null, fitting)
      else done(null, first.address, first.family)
    },
    (error) => done(error, []),
  )
}

/** Whether a name leads anywhere now. */
export const isKnown = (host: string): Promise<boolean> =>
  ask(host).then(
    () => true,
    () => false,
  )

/** Everybody who asks for the same name meanwhile gets the same answer. That of this computer's own name stays. */
function ask(host: string) {
  const known = asked.get(host)
  if (known) return known
  const found =
    host === 'localhost' ? bySystem(host).catch(() => loopback) : bySystem(host).finally(() => asked.delete(host))
  asked.set(host, found)
  return found
}

function bySystem(host: string) {
  return new Promise<LookupAddress[]>((settle, fail) => {
    execFile('getent', ['ahosts', '--', host], (error, output) => {
      if (error?.code === 'ENOENT') return lookup(host, { all: true }).then(settle, fail)
      // Each address is there once for each kind of socket.
      const addresses = new Set(output.split('\n').map((line) => line.split(' ')[0] ?? ''))
      const found = [...addresses].flatMap((address) => (isIP(address) ? { address, family: isIP(address) } : []))
      if (found.length) settle(found)
      else fail(unknown(host))
    })
  })
}

/** In the words that Node.js has for it. */
function unknown(hostname: string): NodeJS.ErrnoException {
  const details = { code: 'ENOTFOUND', syscall: 'getaddrinfo', hostname }
  return Object.assign(new Error(`getaddrinfo ENOTFOUND ${hostname}`), details)
}
