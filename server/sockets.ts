import { createHash } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import type { Record } from './control.ts'

const PROTOCOL_ID = '258EAFA5-E914-47DA-95CA-C5AB0DC85B11'

/** Takes a page's WebSocket and greets it, which is all that the desktop's development needs of one. */
export function acceptSocket({ port, record }: { port: number; record: Record }) {
  return (request: IncomingMessage, socket: Duplex) => {
    const { headers, url } = request
    record('request', { method: 'WEBSOCKET', url, headers })
    socket.on('error', () => {})
    if (headers.origin !== `http://127.0.0.1:${port}`) return socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')

    const accept = createHash('sha1').update(`${headers['sec-websocket-key']}${PROTOCOL_ID}`).digest('base64')
    socket.write(
      `HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accept}\r\n\r\n`,
    )
    const greeting = Buffer.from('hello')
    socket.write(Buffer.concat([Buffer.from([0x81, greeting.length]), greeting]))
    socket.on('data', () => socket.end())
  }
}
