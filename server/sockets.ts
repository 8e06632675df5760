import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import type { Control } from './control.ts'
import { NOBODY } from './http.ts'
import { takeWebSocket } from './web-socket.ts'

export type AcceptSocket = (request: IncomingMessage, socket: Duplex) => void

/**
 * Takes a page's WebSocket and greets it, which is all that the desktop's development needs of one. `more` takes those that
 * are for something else, and answers whether it did.
 */
export function acceptSocket({
  origin,
  control,
  more = () => false,
}: {
  origin(): string
  control: Control
  more?: ((request: IncomingMessage, socket: Duplex) => boolean) | undefined
}): AcceptSocket {
  return (request, socket) => {
    const { headers, url = '/' } = request
    control.asked({ method: 'WEBSOCKET', url, headers }, NOBODY)
    socket.on('error', () => {})
    if (headers.origin !== origin()) return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
    if (!more(request, socket)) takeWebSocket(request, socket, () => socket.end()).send('hello')
  }
}
