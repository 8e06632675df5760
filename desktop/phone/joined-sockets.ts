import type { IncomingMessage } from 'node:http'
import { type Duplex, pipeline } from 'node:stream'
import { headerLines } from '../../platform/hop-headers.ts'

/** All that a client needs to hear when its WebSocket is taken. */
const ACCEPTANCE = [
  'upgrade',
  'connection',
  'sec-websocket-accept',
  'sec-websocket-protocol',
  'sec-websocket-extensions',
]

/** Whether a client wants a WebSocket, and nothing else that a connection can become. */
export const isWebSocket = ({ method, headers }: IncomingMessage) =>
  method === 'GET' && headers.upgrade?.toLowerCase() === 'websocket'

/** Tells a client that its WebSocket was taken, and has both sides talk to each other from there on. */
export function joinSockets(
  client: { readonly socket: Duplex; readonly head: Buffer },
  server: { readonly answer: IncomingMessage; readonly socket: Duplex; readonly head: Buffer },
) {
  // It left at this very moment.
  if (client.socket.destroyed) return void server.socket.destroy()
  const { statusCode = 101, statusMessage = 'Switching Protocols', headers } = server.answer
  const told = ACCEPTANCE.flatMap((name) => (headers[name] === undefined ? [] : [name, String(headers[name])]))
  client.socket.write(`HTTP/1.1 ${statusCode} ${statusMessage}\r\n${headerLines(told)}\r\n`)
  if (client.head.length) server.socket.write(client.head)
  if (server.head.length) client.socket.write(server.head)
  pipeline(client.socket, server.socket, () => {})
  pipeline(server.socket, client.socket, () => {})
}

/** Those that are open now, until all are ended together. */
export function createOpenSockets() {
  const open = new Set<Duplex>()
  return {
    add(socket: Duplex) {
      open.add(socket)
      socket.once('close', () => open.delete(socket))
    },
    end() {
      for (const socket of open) socket.destroy()
    },
  }
}
