import { BoundSocket, createServer } from 'node:net'
import type { ServePort } from '../../children.ts'
import { admitOwnCallers } from './own-callers.js'

export const servePort: ServePort = (port, answer) => {
  const server = createServer({ allowHalfOpen: true, noDelay: true }, answer)
  admitOwnCallers(server, port)
  try {
    return server.listen(new BoundSocket({ host: '127.0.0.1', port }))
  } catch {
    return undefined
  }
}
