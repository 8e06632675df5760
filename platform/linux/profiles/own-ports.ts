import { readFileSync } from 'node:fs'
import { isIP } from 'node:net'
import { listenersOn } from '../children/listening-socket.ts'
import { isOwn } from '../children/socket-table.js'
import { writeWhole } from '../write-whole.ts'
import { portOf } from './cookies.ts'

const [anyOlder, anyNewer] = ['0'.repeat(8), '0'.repeat(32)]

/**
 * The ports of this computer at which the person is signed in to a server that runs as themselves, or as root. While it
 * is away, another user's program can take its port, and would be sent the sign-in: it is asked for nothing.
 */
export function createOwnPorts({ file, log }: { file: string; log: (line: string) => void }) {
  const ports = new Set(read(file))
  /** A look at the system's list takes a millisecond or two. */
  const looked = new Set(ports)
  let saving = Promise.resolve()

  function save() {
    saving = saving
      .then(() => writeWhole(file, JSON.stringify([...ports])))
      .catch((error) => log(`own ports not kept: ${error.message}`))
  }

  return {
    /** A sign-in is about to be sent there. */
    signedIn(url: URL) {
      const port = portOf(url)
      if (looked.has(port)) return
      const users = usersAt(url.hostname, port)
      if (!users.length) return
      looked.add(port)
      if (!users.every(isOwn)) return
      ports.add(port)
      save()
    },
    /** Whether another user's program answers there now, in place of the person's own. */
    isTaken(url: URL): boolean {
      const port = portOf(url)
      return ports.has(port) && !usersAt(url.hostname, port).every(isOwn)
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

/** Whose programs may get a connection to this host. A name can lead to either kind of address. */
function usersAt(host: string, port: number): number[] {
  const listeners = listenersOn(port)
  const at = (...addresses: string[]) =>
    listeners.filter(({ address }) => addresses.includes(address)).map(({ user }) => user)
  const byNewer = at('00000000000000000000000001000000', anyNewer)
  if (host === '[::1]') return byNewer
  const byOlder = at(written(isIP(host) ? host : '127.0.0.1'), anyOlder)
  // Who listens on all newer addresses hears the older ones too, unless somebody is there.
  return isIP(host) && byOlder.length ? byOlder : [...byOlder, ...byNewer]
}

/** As the system's list has it. */
const written = (address: string) => Buffer.from(address.split('.').reverse().map(Number)).toString('hex').toUpperCase()

function read(file: string): number[] {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return []
  }
}
