import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { ListenOptions } from 'node:net'
import type { Duplex } from 'node:stream'

const AGAIN_MS = 5_000

/** What awaits those who come in. */
export interface Room {
  answer(request: IncomingMessage, response: ServerResponse): unknown
  /** Takes a WebSocket. Without this, nobody has one. */
  connect?(request: IncomingMessage, socket: Duplex): void
}

export type Door = ReturnType<typeof createDoor>

/** A place where others come in, as long as it is open. Where somebody else has its port, it opens once they are gone. */
export function createDoor({ answer, connect }: Room, at: ListenOptions) {
  let server: Server | undefined
  let again: NodeJS.Timeout | undefined
  let trouble: string | undefined

  function open() {
    if (server) return
    const opened = createServer(async (request, response) => {
      try {
        await answer(request, response)
      } catch {
        // Whoever asked is gone, or asked for nothing.
        response.destroy()
      }
    })
    if (connect) opened.on('upgrade', connect)
    server = opened
    opened.on('error', (error: NodeJS.ErrnoException) => {
      if (server !== opened) return
      server = undefined
      trouble = error.code === 'EADDRINUSE' ? `port ${at.port} is taken by another program` : error.message
      again = setTimeout(open, AGAIN_MS)
    })
    opened.on('listening', () => {
      trouble = undefined
    })
    opened.listen(at)
  }

  return {
    open,
    /** Whoever is inside goes too. */
    close() {
      clearTimeout(again)
      server?.close()
      server?.closeAllConnections()
      server = trouble = undefined
    },
    trouble: () => trouble,
  }
}
