import { once } from 'node:events'
import { createServer, type Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import type { SiteEgress } from './egress.ts'
import type { StreamAnswer } from './link-mux.ts'

const VERSION = 5
const NO_PASSWORD = 0
const CONNECT = 1
const [NAME, IPV6] = [3, 4]
/** How many bytes an address has, by its kind. A name's own length comes first. */
const ADDRESS_BYTES: Readonly<Record<number, (first: number) => number>> = {
  1: () => 4,
  [NAME]: (length) => 1 + length,
  [IPV6]: () => 16,
}
const UNSUPPORTED = 7

/** Code 2: not allowed; 5: the site refused; 4: it can't be reached. */
const codeOf = ({ refused, failed }: StreamAnswer) => (refused !== undefined ? 2 : failed === 'refused' ? 5 : 4)
const reply = (code: number) => Buffer.from([VERSION, code, 0, 1, 0, 0, 0, 0, 0, 0])

/** A SOCKS5 server, for whoever has a port. Whether and how a client gets to a site is the word of `egress`. */
export function createSocksGate(egress: SiteEgress) {
  const sockets = new Set<Duplex>()
  function keep(socket: Duplex) {
    sockets.add(socket)
    socket.on('error', () => socket.destroy())
    socket.on('close', () => sockets.delete(socket))
  }

  async function serve(client: Socket) {
    const [version, methods = 0] = await take(client, 2)
    if (version !== VERSION || !(await take(client, methods)).includes(NO_PASSWORD))
      return void client.end(Buffer.from([VERSION, 255]))
    client.write(Buffer.from([VERSION, NO_PASSWORD]))

    const site = await readSite(client)
    const answer = site && (await egress.open(site).catch((): StreamAnswer => ({ failed: 'unreachable' })))
    if (!answer?.socket) return void client.end(reply(answer ? codeOf(answer) : UNSUPPORTED), () => client.destroy())
    const { socket } = answer
    if (client.destroyed) return void socket.destroy()
    keep(socket)
    client.write(reply(0))
    passOn(client, socket)
    passOn(socket, client)
  }

  const server = createServer({ allowHalfOpen: true, noDelay: true }, (client) => {
    keep(client)
    serve(client).catch(() => client.destroy())
  })
  server.on('error', () => {})
  return {
    server,
    /** Ends every connection that was made by it. */
    close() {
      server.close()
      for (const socket of sockets) socket.destroy()
    },
  }
}

function passOn(from: Duplex, to: Duplex) {
  from.pipe(to)
  // Whoever has said everything may close before the other has it all.
  from.on('close', () => from.readableEnded || to.destroy())
}

/** Where a client wants to. Nothing for anything else that it may ask. */
async function readSite(client: Socket) {
  const [version, command, reserved, kind = 0, first = 0] = await take(client, 5)
  const length = ADDRESS_BYTES[kind]?.(first)
  if (version !== VERSION || reserved !== 0 || length === undefined) return undefined
  const more = await take(client, length + 1)
  const address = Buffer.concat([Buffer.from([first]), more.subarray(0, -2)])
  const port = more.readUInt16BE(length - 1)
  return command === CONNECT && port > 0 ? { host: hostOf(kind, address), port } : undefined
}

function hostOf(kind: number, address: Buffer): string {
  if (kind === NAME) return address.toString('latin1', 1)
  if (kind !== IPV6) return address.join('.')
  return Array.from({ length: 8 }, (_, at) => address.readUInt16BE(2 * at).toString(16)).join(':')
}

/** So many bytes of what a client says. The rest waits where it is, so nobody fills this computer's memory. */
async function take(client: Socket, length: number): Promise<Buffer> {
  if (length === 0) return Buffer.alloc(0)
  for (;;) {
    const bytes: Buffer | null = client.read(length)
    if (bytes?.length === length) return bytes
    if (bytes || client.readableEnded) throw new Error('the client has ended')
    await once(client, 'readable')
  }
}
