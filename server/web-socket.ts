import { createHash } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'

const PROTOCOL_ID = '258EAFA5-E914-47DA-95CA-C5AB0DC85B11'
const [TEXT, BYTES, CLOSE] = [1, 2, 8]
const LAST = 0x80

/** One end of a WebSocket that somebody opened here. */
export interface Line {
  send(message: string | Uint8Array): void
  /** Says why, in a number. */
  close(code: number): void
}

/** Takes a WebSocket. Whoever opens one here sends each message in one piece. */
export function takeWebSocket(
  { headers }: Pick<IncomingMessage, 'headers'>,
  socket: Duplex,
  heard: (message: string | Buffer) => void,
): Line {
  const accept = createHash('sha1').update(`${headers['sec-websocket-key']}${PROTOCOL_ID}`).digest('base64')
  socket.write(
    `HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accept}\r\n\r\n`,
  )
  let came: Buffer = Buffer.alloc(0)
  socket.on('data', (bytes: Buffer) => {
    came = Buffer.concat([came, bytes])
    for (let frame = readFrame(came); frame; frame = readFrame(came)) {
      came = frame.rest
      if (frame.kind === CLOSE) return void socket.end()
      heard(frame.kind === TEXT ? frame.data.toString() : frame.data)
    }
  })
  // The server itself leaves its half open.
  socket.on('end', () => socket.end())
  return {
    send: (message) => void socket.write(frameOf(typeof message === 'string' ? TEXT : BYTES, Buffer.from(message))),
    close: (code) => void socket.end(frameOf(CLOSE, Buffer.from([code >> 8, code & 255]))),
  }
}

function frameOf(kind: number, data: Buffer): Buffer {
  const { length } = data
  const head = Buffer.alloc(length < 126 ? 2 : length < 65_536 ? 4 : 10)
  head[0] = LAST | kind
  head[1] = length < 126 ? length : length < 65_536 ? 126 : 127
  if (head.length === 4) head.writeUInt16BE(length, 2)
  if (head.length === 10) head.writeBigUInt64BE(BigInt(length), 2)
  return Buffer.concat([head, data])
}

/** The first message, once all of it is there. */
function readFrame(bytes: Buffer) {
  const [first = 0, second = 0] = bytes
  const size = second & 127
  const mask = size === 126 ? 4 : size === 127 ? 10 : 2
  const start = mask + 4
  if (bytes.length < start) return undefined
  const length = mask === 2 ? size : mask === 4 ? bytes.readUInt16BE(2) : Number(bytes.readBigUInt64BE(2))
  if (bytes.length < start + length) return undefined
  const data = Buffer.from(bytes.subarray(start, start + length))
  for (let at = 0; at < length; at += 1) data[at] = (data[at] ?? 0) ^ (bytes[mask + (at & 3)] ?? 0)
  return { kind: first & 15, data, rest: bytes.subarray(start + length) }
}
