import { createServer, type Socket } from 'node:net'

/** More than the system lets wait at once, so that whoever speaks soon is heard. */
const mostSilent = 2000

/**
 * A port of this computer that every local program can find. Whoever knocks is heard for its first words alone, and of
 * those who say nothing the first ones go: no program can keep the others out, or us busy with what it has to say.
 */
export function createDoor(knocked: (socket: Socket, words: Buffer) => void) {
  const silent = new Set<Socket>()
  const door = createServer({ allowHalfOpen: true, noDelay: true }, (socket) => {
    const gone = () => silent.delete(socket)
    silent.add(socket)
    if (silent.size > mostSilent) for (const first of silent.values().take(1)) first.destroy()
    socket.on('error', () => {}).once('close', gone)
    socket.once('readable', () => {
      gone()
      socket.off('close', gone)
      const words: Buffer | null = socket.read()
      if (words) knocked(socket, words)
      else socket.destroy()
    })
  })
  return {
    door,
    close() {
      door.close()
      for (const socket of silent) socket.destroy()
    },
  }
}
