import { connect, isIP, type Socket } from 'node:net'
import { connectChecked } from '../../checked-connection.ts'
import { lookUp } from '../../look-up.ts'
import { request } from './http.ts'
import type { OwnPorts } from './own-ports.ts'

/** A proxy that connections go through, on the network or on this computer. */
export interface ProxyServer {
  readonly kind: 'socks5' | 'http'
  readonly host: string
  readonly port: number
  /** Name and password, for one that asks. */
  readonly auth?: string
}

/** Milliseconds that a proxy may take to open a connection. */
const limit = 30_000

/** Reads "socks5://host:port" or "http://name:password@host:port". */
export function readProxyServer(address: string): ProxyServer {
  const [, scheme, rest] = /^(socks(?:5h?)?|http):\/\/(.+)$/.exec(address) ?? []
  const url = URL.parse(`http://${rest}`)
  if (!scheme || !url) throw new Error('not the address of a SOCKS5 or HTTP proxy')
  const kind = scheme === 'http' ? 'http' : 'socks5'
  const auth = url.username && `${decodeURIComponent(url.username)}:${decodeURIComponent(url.password)}`
  const port = Number(url.port || (kind === 'http' ? 80 : 1080))
  return { kind, host: url.hostname.replace(/^\[|\]$/g, ''), port, ...(auth && { auth }) }
}

/** Who has the proxy's port on this computer: while it is away, nobody else gets the person's password for it. */
export type ProxyPorts = Pick<OwnPorts, 'hostFor' | 'isTaken'> & Partial<Pick<OwnPorts, 'signedIn'>>

/** Connects to a host by way of a proxy, which also looks up its name. */
export function connectThrough(server: ProxyServer, host: string, port: number, ports: ProxyPorts): Promise<Socket> {
  return server.kind === 'http' ? connectByHttp(server, host, port, ports) : connectBySocks(server, host, port)
}

function connectByHttp(server: ProxyServer, host: string, port: number, ports: ProxyPorts): Promise<Socket> {
  const path = `${isIP(host) === 6 ? `[${host}]` : host}:${port}`
  const headers = {
    Host: path,
    ...(server.auth && { 'Proxy-Authorization': `Basic ${Buffer.from(server.auth).toString('base64')}` }),
  }
  const way = {
    host: ports.hostFor(server.host, server.port),
    port: server.port,
    allowed: (socket: Socket) => !server.auth || !ports.isTaken(socket),
  }
  const createConnection = (_: object, done: Parameters<typeof connectChecked>[1]) => {
    // Until it is connected, the request has no socket whose time it could limit.
    const socket = connectChecked(way, done)
    socket.setTimeout(limit, () => socket.destroy(new Error('the proxy did not answer')))
    return undefined
  }
  return new Promise((done, fail) => {
    const asking = request({ method: 'CONNECT', path, headers, createConnection })
    asking.on('error', fail)
    asking.on('connect', ({ statusCode }, socket, head) => {
      if (statusCode !== 200) {
        socket.destroy()
        return fail(new Error(`the proxy refused the connection (${statusCode})`))
      }
      if (server.auth) ports.signedIn?.(socket as Socket)
      socket.setTimeout(0)
      if (head.length) socket.unshift(head)
      done(socket as Socket)
    })
    asking.end()
  })
}

async function connectBySocks(server: ProxyServer, host: string, port: number): Promise<Socket> {
  const socket = connect({ port: server.port, host: server.host, lookup: lookUp })
  socket.setTimeout(limit, () => socket.destroy(new Error('the proxy did not answer')))
  const read = reader(socket)
  try {
    socket.write(Uint8Array.of(5, 1, 0))
    if ((await read(2))[1] !== 0) throw new Error('the proxy asks for a sign-in')
    socket.write(Buffer.concat([Uint8Array.of(5, 1, 0), addressOf(host), Uint8Array.of(port >> 8, port & 255)]))
    const [, refusal, , kind] = await read(4)
    if (refusal) throw new Error(`the proxy refused the connection (${refusal})`)
    await read((kind === 1 ? 4 : kind === 4 ? 16 : (await read(1)).readUInt8()) + 2)
    socket.setTimeout(0).removeAllListeners('timeout')
    return socket
  } catch (error) {
    socket.destroy()
    throw error
  }
}

function addressOf(host: string): Buffer {
  if (isIP(host) === 4) return Buffer.from([1, ...host.split('.').map(Number)])
  if (isIP(host) !== 6) return Buffer.from([3, Buffer.byteLength(host), ...Buffer.from(host)])
  const [head = '', tail] = host.split('::')
  const groups = (text: string | undefined) => (text ? text.split(':').map((group) => Number.parseInt(group, 16)) : [])
  const [before, after] = [groups(head), groups(tail)]
  const all = [...before, ...Array<number>(8 - before.length - after.length).fill(0), ...after]
  return Buffer.from([4, ...all.flatMap((group) => [group >> 8, group & 255])])
}

/** Reads so many bytes and leaves the rest in the socket. */
function reader(socket: Socket) {
  const failed = new Promise<never>((_, fail) => {
    socket.once('error', fail)
    socket.once('close', () => fail(new Error('the proxy closed the connection')))
  })
  failed.catch(() => {})
  return (count: number) => Promise.race([take(socket, count), failed])
}

async function take(socket: Socket, count: number): Promise<Buffer> {
  for (;;) {
    const bytes: Buffer | null = socket.read(count)
    if (bytes) return bytes
    await new Promise((done) => socket.once('readable', done))
  }
}
