import { BoundSocket } from 'node:net'
import type { KeepPort } from '../../children.ts'

/** The socket stays open here, whatever becomes of the programs that listen on it. */
export const keepPort: KeepPort = (wanted) => {
  try {
    const socket = new BoundSocket({ host: '127.0.0.1', port: wanted })
    return { number: socket.address().port, descriptor: socket.fd(), release: () => socket.close() }
  } catch {
    return undefined
  }
}
