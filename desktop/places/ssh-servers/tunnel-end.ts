import { connect } from 'node:net'
import { join } from 'node:path'
import { pipeline } from 'node:stream'
import type { ServePort } from '../../../platform/children.ts'

interface TunnelEnd {
  /** Where ssh is to listen. */
  socket(): string
  close(): void
}
export type OpenTunnelEnd = (port: number) => TunnelEnd | undefined

/**
 * This computer's ends of tunnels. The server there takes whoever comes by one for its owner, and ssh lets in every user of
 * this computer. So it has a socket that only this user reaches, and the app has the port, also while the server is away.
 */
export const createTunnelEnds =
  ({ folder, servePort }: { folder: () => string; servePort: ServePort }): OpenTunnelEnd =>
  (port) => {
    let path = ''
    const server = servePort(port, (caller) => {
      const way = connect({ path, allowHalfOpen: true })
      pipeline(caller, way, () => {})
      pipeline(way, caller, () => {})
    })
    return (
      server && {
        socket() {
          path = join(folder(), String(port))
          return path
        },
        close: () => server.close(),
      }
    )
  }
