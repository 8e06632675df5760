import { readFileSync } from 'node:fs'
import { isIPv6, type Socket } from 'node:net'
import { join } from 'node:path'
import { connectChecked } from '../../checked-connection.ts'
import type { IsAnothers } from '../../children.ts'
import { isHeldOutside, listenersOn } from '../children/listening-socket.ts'
import { isOwn } from '../children/socket-table.js'
import { writeWhole } from '../write-whole.ts'
import { portOf } from './cookies.ts'
import { isLoopback, isOwnHost, reachable } from './loopback.ts'

const [anyOlder, anyNewer] = ['0'.repeat(8), '0'.repeat(32)]
/** Where a program listens at an older address by its newer spelling, such as ::ffff:127.0.0.1. */
const spelledNewer = '0000000000000000FFFF0000'
/** Milliseconds for a connection within this computer. Who takes no more of them would have the start wait for minutes. */
const patience = 1000
/** Whose program answers: one of the person's own (or root's), one that they keep in a sandbox, or another user's. */
type Who = 'own' | 'sandboxed' | number
type Connection = Pick<Socket, 'remoteAddress' | 'localAddress' | 'remotePort'>

/** Where the app with this data folder keeps them. Its server judges by them, too. */
export const ownPortsFile = (data: string) => join(data, 'engine', 'Own Ports')

/**
 * The ports of this computer at which the person is signed in to a server. While it is away, anybody's program can take its
 * port, and would be sent the sign-in: unless it is one of the person's own, or of the same kind as the server, it is asked
 * for nothing.
 */
export function createOwnPorts({ file, log }: { file: string; log: (line: string) => void }) {
  const known = read(file)
  // Earlier versions didn't look for sandboxes.
  const ports = new Map<number, Who>(known.map((one) => (typeof one === 'number' ? [one, 'sandboxed'] : one)))
  /** A look at the system's list takes a millisecond or two. */
  const looked = new Set(known.flatMap((one) => (typeof one === 'number' ? [] : one[0])))
  let saving = Promise.resolve()

  function save() {
    saving = saving
      .then(() => writeWhole(file, JSON.stringify([...ports])))
      .catch((error) => log(`own ports not kept: ${error.message}`))
  }

  const fits = (port: number) => (who: Who) => who === 'own' || who === ports.get(port)

  /**
   * The host to connect to for one of this computer's. A name leads to two addresses, and where a server listens at one of
   * them only, anybody can wait for its callers at the other.
   */
  function hostFor(host: string, port: number): string {
    const name = reachable(host)
    if (name !== 'localhost') return name
    const listeners = listenersOn(port)
    const fitting = ['127.0.0.1', '::1'].filter((address) => {
      const heard = whoListens(address, port, listeners)
      return heard.length > 0 && heard.every(fits(port))
    })
    return (fitting.length === 1 && fitting[0]) || name
  }

  /** Whether somebody else's program is at the other end of it, in place of the server. */
  function isTaken(connection: Connection): boolean {
    const { remotePort: port = 0 } = connection
    const address = ports.has(port) && addressHere(connection)
    if (!address) return false
    const heard = whoListens(address, port)
    // Who took the connection can have stopped listening at once, so as not to be seen.
    return !heard.length || !heard.every(fits(port))
  }

  /** Whether somebody else's program answers there now, in place of the server. */
  function isTakenAt(origin: string): Promise<boolean> {
    const url = new URL(origin)
    const [name, port] = [reachable(url.hostname), portOf(url)]
    const { promise, resolve } = Promise.withResolvers<boolean>()
    if (!ports.has(port) || !(isLoopback(name) || isOwnHost(name))) return Promise.resolve(false)
    let taken = false
    const allowed = (socket: Socket) => {
      taken = isTaken(socket)
      return false
    }
    const connection = connectChecked({ host: hostFor(name, port), port, allowed }, () => resolve(taken))
    const tooLate = setTimeout(() => {
      connection.destroy()
      resolve(!listenersOn(port).map(whoHas).every(fits(port)))
    }, patience)
    return promise.finally(() => clearTimeout(tooLate))
  }

  return {
    hostFor,
    isTaken,
    isTakenAt,
    /** A sign-in is sent by this connection. */
    signedIn(connection: Connection) {
      const { remotePort: port = 0 } = connection
      const address = !looked.has(port) && addressHere(connection)
      const heard = address ? whoListens(address, port) : []
      if (!heard.length) return
      looked.add(port)
      const who = heard.find((one) => one !== 'own') ?? 'own'
      if (ports.has(port) && !fits(port)(who)) return
      ports.set(port, who)
      save()
    },
    /**
     * The person has done with the server there. Only who has its port by now gets it: while nobody does, the app may still
     * have to tell that server that its sessions and links are over.
     */
    async forget(origin: string) {
      const port = portOf(new URL(origin))
      looked.delete(port)
      if ((await isTakenAt(origin)) && ports.delete(port)) save()
    },
  }
}
export type OwnPorts = ReturnType<typeof createOwnPorts>

/** Where a connection leads, if that is this computer: by a network address, it has the same one at both ends. */
function addressHere({ remoteAddress, localAddress }: Connection): string | undefined {
  const isHere = remoteAddress && (remoteAddress === localAddress || isLoopback(remoteAddress))
  return isHere ? olderSpelling(remoteAddress) : undefined
}
const olderSpelling = (address: string) => address.replace(/^::ffff:(?=.*\.)/, '')

/** Whose programs may get a connection to this address. */
function whoListens(address: string, port: number, listeners = listenersOn(port)): Who[] {
  const isNewer = isIPv6(address)
  const at = (...addresses: string[]) => listeners.filter((one) => addresses.includes(one.address))
  const older = () => [written(address), anyOlder].flatMap((one) => [one, spelledNewer + one])
  const there = at(...(isNewer ? [written(address), anyNewer] : older()))
  // Who listens on all newer addresses hears the older ones too, unless somebody is there.
  return (there.length || isNewer ? there : at(anyNewer)).map(whoHas)
}

/** By the numbers that systems give to people. All others are those of services. */
export const isAnothers: IsAnothers = (address, port) =>
  whoListens(olderSpelling(address), port).some((who) => typeof who === 'number' && who >= 1_000 && who < 60_000)

function whoHas({ user, socket }: ReturnType<typeof listenersOn>[number]): Who {
  if (!isOwn(user)) return user
  return user === process.getuid?.() && !isHeldOutside(socket) ? 'sandboxed' : 'own'
}

/** As the system's list has it. */
function written(address: string) {
  const bytes = isIPv6(address) ? Buffer.from(inFull(address), 'hex') : Buffer.from(address.split('.').map(Number))
  return bytes.swap32().toString('hex').toUpperCase()
}

/** All digits of a newer address. */
function inFull(address: string): string {
  const [before = [], after = []] = address
    .replace(/%.*/, '')
    .split('::')
    .map((part) => part.split(':').flatMap((digits) => (digits ? digits.padStart(4, '0') : [])))
  return before.join('') + '0000'.repeat(8 - before.length - after.length) + after.join('')
}

function read(file: string): (number | [number, Who])[] {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return []
  }
}
