import { createHash } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import type { Control } from './control.ts'
import { NOBODY } from './http.ts'

const PROTOCOL_ID = '258EAFA5-E914-47DA-95CA-C5AB0DC85B11'

export type AcceptSocket = (request: IncomingMessage, socket: Duplex) => void

/** Takes a page's WebSocket and greets it, which is all that the desktop's development needs of one. */
export function acceptSocket({ origin, control }: { origin(): string; control: Control }): AcceptSocket {
  return ({ headers, url = '/' }, socket) => {
    control.asked({ method: 'WEBSOCKET', url, headers }, NOBODY)
    socket.on('error', () => {})
    if (headers.origin !== origin()) return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')

    const accept = createHash('sha1').update(`${headers['sec-websocket-key']}${PROTOCOL_ID}`).digest('base64')
    socket.write(
      `HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accept}\r\n\r\n`,
    )
    const greeting = Buffer.from('hello')
    socket.write(Buffer.concat([Buffer.from([0x81, greeting.length]), greeting]))
    socket.on('data', () => socket.end())
  }
}
