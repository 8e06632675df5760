import { once } from 'node:events'
import { createServer } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'

/**
 * Opens a proxy by which a name that belongs to others leads to a server of this world. Everything else goes where it would
 * without one.
 */
export async function openNamedWay(name: string, server: () => { readonly ip: string; readonly port: number }) {
  const open = new Set<Socket>()
  const proxy = createServer((_, answer) => answer.writeHead(405).end())
  proxy.on('connect', ({ url = '' }, caller: Socket, head: Buffer) => {
    const { hostname, port } = new URL(`http://${url}`)
    const { ip, port: own } = server()
    const there = hostname === name ? connect(own, ip) : connect(Number(port) || 80, hostname.replace(/^\[|\]$/g, ''))
    for (const [one, other] of [
      [caller, there],
      [there, caller],
    ] as const) {
      open.add(one)
      one.on('error', () => other.destroy())
      one.on('close', () => {
        open.delete(one)
        other.destroy()
      })
    }
    there.once('connect', () => {
      caller.write('HTTP/1.1 200 Connected\r\n\r\n')
      there.write(head)
      caller.pipe(there).pipe(caller)
    })
  })
  proxy.listen(0, '127.0.0.1')
  await once(proxy, 'listening')
  return {
    address: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    async close() {
      proxy.close()
      for (const socket of open) socket.destroy()
    },
  }
}
