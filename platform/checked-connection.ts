import { connect, type Socket } from 'node:net'
import { lookUp } from './look-up.ts'

/**
 * Connects to a port, and asks once more before a byte is sent whether it may be: since the request was made, another
 * program can have taken the port.
 */
export function connectChecked(
  {
    host,
    port,
    allowed,
  }: { readonly host: string; readonly port: number; readonly allowed: (socket: Socket) => boolean },
  done: (error: Error | null, socket: Socket) => void,
): Socket {
  const socket = connect({ host, port, lookup: lookUp, noDelay: true })
  const failed = (error: Error) => done(error, socket)
  socket.once('error', failed)
  socket.once('connect', () => {
    socket.off('error', failed)
    if (allowed(socket)) return done(null, socket)
    socket.destroy()
    failed(new Error(`port ${port} is no longer the one asked`))
  })
  return socket
}
