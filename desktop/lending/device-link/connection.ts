import type { Socket } from 'node:net'
import type { Clock } from '../../ground/clock.ts'

const CONNECT_MS = 10_000

/** Settles once a socket is connected, or with why it is not. Then it is destroyed. */
export function whyNotConnected(
  socket: Socket,
  clock: Clock,
): Promise<'refused' | 'unreachable' | 'timeout' | undefined> {
  return new Promise((settle) => {
    const callOff = clock.after(CONNECT_MS, () => {
      socket.destroy()
      settle('timeout')
    })
    socket.once('connect', () => {
      callOff()
      settle(undefined)
    })
    // It stays: whoever gets the socket listens a moment later.
    socket.on('error', (error: NodeJS.ErrnoException) => {
      callOff()
      socket.destroy()
      settle(error.code === 'ECONNREFUSED' ? 'refused' : 'unreachable')
    })
  })
}
