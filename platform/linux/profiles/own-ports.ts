import { readFileSync } from 'node:fs'
import { isIPv6 } from 'node:net'
import { isHeldOutside, listenersOn } from '../children/listening-socket.ts'
import { isOwn } from '../children/socket-table.js'
import { writeWhole } from '../write-whole.ts'
import { portOf } from './cookies.ts'
import { reachable } from './loopback.ts'

const [anyOlder, anyNewer] = ['0'.repeat(8), '0'.repeat(32)]
/** Whose program answers: one of the person's own (or root's), one that they keep in a sandbox, or another user's. */
type Who = 'own' | 'sandboxed' | number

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
      const heard = whoHears(address, port, listeners)
      return heard.length > 0 && heard.every(fits(port))
    })
    return (fitting.length === 1 && fitting[0]) || name
  }

  return {
    hostFor,
    /** A sign-in is about to be sent there. */
    signedIn(host: string, port: number) {
      if (looked.has(port)) return
      const heard = whoHears(hostFor(host, port), port)
      if (!heard.length) return
      looked.add(port)
      const who = heard.find((one) => one !== 'own') ?? 'own'
      if (ports.has(port) && !fits(port)(who)) return
      ports.set(port, who)
      save()
    },
    /** Whether somebody else's program answers there now, in place of the server. */
    isTaken: (host: string, port: number) => ports.has(port) && !whoHears(host, port).every(fits(port)),
    /** The person has done with the server there. */
    forget(origin: string) {
      const port = portOf(new URL(origin))
      looked.delete(port)
      if (ports.delete(port)) save()
    },
  }
}
export type OwnPorts = ReturnType<typeof createOwnPorts>

/** Whose programs may get a connection to this host. */
function whoHears(host: string, port: number, listeners = listenersOn(port)): Who[] {
  const at = (...addresses: string[]) => listeners.filter(({ address }) => addresses.includes(address))
  const byNewer = at('00000000000000000000000001000000', anyNewer)
  const byOlder = at(written(host === 'localhost' ? '127.0.0.1' : host), anyOlder)
  // Who listens on all newer addresses hears the older ones too, unless somebody is there.
  const older = byOlder.length ? byOlder : at(anyNewer)
  return (host === 'localhost' ? [...byOlder, ...byNewer] : isIPv6(host) ? byNewer : older).map(whoHas)
}

function whoHas({ user, socket }: ReturnType<typeof listenersOn>[number]): Who {
  if (!isOwn(user)) return user
  return user === process.getuid?.() && !isHeldOutside(socket) ? 'sandboxed' : 'own'
}

/** As the system's list has it. */
const written = (address: string) => Buffer.from(address.split('.').reverse().map(Number)).toString('hex').toUpperCase()

function read(file: string): (number | [number, Who])[] {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return []
  }
}
