import { createServer, type RequestListener, type Server } from 'node:http'
import type { ListenOptions } from 'node:net'

const AGAIN_MS = 5_000

export type Door = ReturnType<typeof createDoor>

/** A place where others come in, as long as it is open. Where somebody else has its port, it opens once they are gone. */
export function createDoor(answer: RequestListener, at: ListenOptions) {
  let server: Server | undefined
  let again: NodeJS.Timeout | undefined
  let trouble: string | undefined

  function open() {
    if (server) return
    const opened = createServer(answer)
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
