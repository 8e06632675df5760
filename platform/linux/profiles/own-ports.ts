import { readFileSync } from 'node:fs'
import { isIPv6 } from 'node:net'
import { isHeldOutside, listenersOn } from '../children/listening-socket.ts'
import { isOwn } from '../children/socket-table.js'
import { writeWhole } from '../write-whole.ts'
import { portOf } from './cookies.ts'
import { reachable } from './loopback.ts'

const [anyOlder, anyNewer] = ['0'.repeat(8), '0'.repeat(32)]
/** Whose program answers: another user's, one that the person may keep in a sandbox, or one that can read all of theirs. */
const [strange, inSandbox, near] = [0, 1, 2] as const
type Trust = typeof strange | typeof inSandbox | typeof near

/**
 * The ports of this computer at which the person is signed in to a server of their own. While it is away, a program that
 * is trusted less than it, such as another user's, can take its port, and would be sent the sign-in: it is asked for nothing.
 */
export function createOwnPorts({ file, log }: { file: string; log: (line: string) => void }) {
  const known = read(file)
  const ports = new Map(known.map((one) => (typeof one === 'number' ? [one, inSandbox] : one)))
  /** A look at the system's list takes a millisecond or two. Earlier versions didn't look for sandboxes. */
  const looked = new Set(known.flatMap((one) => (typeof one === 'number' ? [] : one[0])))
  let saving = Promise.resolve()

  function save() {
    saving = saving
      .then(() => writeWhole(file, JSON.stringify([...ports])))
      .catch((error) => log(`own ports not kept: ${error.message}`))
  }

  return {
    /** A sign-in is about to be sent there. */
    signedIn(host: string, port: number) {
      if (looked.has(port)) return
      const trust = trustAt(trustedHost(host, port), port)
      if (trust === undefined) return
      looked.add(port)
      if (trust <= (ports.get(port) ?? strange)) return
      ports.set(port, trust)
      save()
    },
    /** Whether a program answers there now that is trusted less than the person's server. */
    isTaken(host: string, port: number): boolean {
      const trust = trustAt(host, port)
      return trust !== undefined && trust < (ports.get(port) ?? strange)
    },
    /** The person has done with the server there. */
    forget(origin: string) {
      const port = portOf(new URL(origin))
      looked.delete(port)
      if (ports.delete(port)) save()
    },
  }
}
export type OwnPorts = ReturnType<typeof createOwnPorts>

/**
 * The host to connect to for one of this computer's. A name leads to two addresses, and where a server listens at one of
 * them only, anybody can wait for its callers at the other.
 */
export function trustedHost(host: string, port: number): string {
  const name = reachable(host)
  if (name !== 'localhost') return name
  const [older = -1, newer = -1] = [trustAt('127.0.0.1', port), trustAt('::1', port)]
  if (older === newer) return name
  return older > newer ? '127.0.0.1' : '::1'
}

/** Of the programs that may get a connection to this host, how far the least trusted one is. */
function trustAt(host: string, port: number): Trust | undefined {
  const listeners = listenersOn(port)
  const at = (...addresses: string[]) => listeners.filter(({ address }) => addresses.includes(address))
  const byNewer = at('00000000000000000000000001000000', anyNewer)
  const byOlder = at(written(host === 'localhost' ? '127.0.0.1' : host), anyOlder)
  // Who listens on all newer addresses hears the older ones too, unless somebody is there.
  const older = byOlder.length ? byOlder : at(anyNewer)
  const heard = host === 'localhost' ? [...byOlder, ...byNewer] : isIPv6(host) ? byNewer : older
  return heard.map(trustIn).sort()[0]
}

function trustIn({ user, socket }: ReturnType<typeof listenersOn>[number]): Trust {
  if (!isOwn(user)) return strange
  return user === process.getuid?.() && !isHeldOutside(socket) ? inSandbox : near
}

/** As the system's list has it. */
const written = (address: string) => Buffer.from(address.split('.').reverse().map(Number)).toString('hex').toUpperCase()

function read(file: string): (number | [number, Trust])[] {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return []
  }
}
