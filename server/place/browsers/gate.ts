import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'

const CONNECT = 1
const [DONE, REFUSED, UNREACHABLE] = [0, 2, 4]
/** How the rest of an answer goes: bound to no address that anybody needs to know. */
const answer = (code: number) => Buffer.from([5, code, 0, 1, 0, 0, 0, 0, 0, 0])

/**
 * The way of one browser into the network: a SOCKS5 proxy on this computer. It leads everywhere but to this server, whose
 * pages act for the person.
 */
export async function openGate({ isOwn }: { isOwn: (host: string, port: number) => boolean }) {
  const gate = createServer((client) => {
    client.on('error', () => client.destroy())
    void serve(client).catch(() => client.destroy())
  })
  gate.listen(0, '127.0.0.1').unref()
  await once(gate, 'listening')
  return { port: (gate.address() as AddressInfo).port, close: () => void gate.close() }

  async function serve(client: Socket) {
    const read = reader(client)
    const [, methods = 0] = await read(2)
    await read(methods)
    client.write(Buffer.from([5, 0]))
    const [, command, , kind] = await read(4)
    const host = await readHost(kind, read)
    const port = (await read(2)).readUInt16BE()
    if (command !== CONNECT || isOwn(host, port)) return client.end(answer(REFUSED))
    const site = connect({ host, port })
    site.on('error', () => (site.connecting || !site.bytesRead ? client.end(answer(UNREACHABLE)) : client.destroy()))
    await once(site, 'connect')
    client.write(answer(DONE))
    client.pipe(site).pipe(client)
    client.on('close', () => site.destroy())
  }
}

async function readHost(kind: number | undefined, read: (count: number) => Promise<Buffer>): Promise<string> {
  if (kind === 1) return (await read(4)).join('.')
  if (kind === 3) return (await read((await read(1))[0] ?? 0)).toString()
  const parts = await read(16)
  return Array.from({ length: 8 }, (_, at) => parts.readUInt16BE(at * 2).toString(16)).join(':')
}

/** Gives so many bytes once they have come. */
const reader = (socket: Socket) => async (count: number) => {
  for (;;) {
    const bytes = count ? socket.read(count) : Buffer.alloc(0)
    if (bytes) return bytes as Buffer
    if (socket.readableEnded || socket.destroyed) throw new Error('the browser is gone')
    await Promise.race([once(socket, 'readable'), once(socket, 'end')])
  }
}
