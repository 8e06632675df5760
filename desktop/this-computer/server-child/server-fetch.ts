import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { Readable } from 'node:stream'
import type { ReadableStream } from 'node:stream/web'
import { connectChecked } from '../../../platform/checked-connection.ts'
import type { Fetch } from '../../ground/requests.ts'
import { ownerToken } from './desktop-mutation-token.ts'
import { desktopServerHeaders } from './desktop-server-auth.ts'
import { isServing, type LocalServer } from './local-server.ts'

/**
 * Asks this computer's server as its owner, and nobody else: no proxy, nobody whom an answer names, and no program that
 * has taken the server's port since.
 */
export function createServerFetch({ server, packaged }: { server: LocalServer; packaged: boolean }): Fetch {
  // Imported by its name, the module loads a second HTTP client.
  const { request } = process.getBuiltinModule('node:http')

  return async (url, init) => {
    const { proc, port } = server
    const serves = () => server.proc === proc && isServing(server)
    if (!serves()) throw new Error('not running')
    const { method, headers, body, signal } = new Request(url, init)
    const asking = request(url, {
      method,
      headers: desktopServerHeaders(Object.fromEntries(headers), { packaged, token: proc ? ownerToken(proc) : '' }),
      createConnection(_, done) {
        connectChecked({ host: '127.0.0.1', port, allowed: serves }, done)
        return undefined
      },
    })
    const stop = () => asking.destroy(signal.reason)
    signal.addEventListener('abort', stop, { once: true })
    if (signal.aborted) stop()
    asking.end(body ? Buffer.from(await new Response(body).arrayBuffer()) : undefined)
    const [answer] = (await once(asking, 'response')) as [IncomingMessage]
    return new Response(Readable.toWeb(answer) as ReadableStream<Uint8Array>, { status: answer.statusCode ?? 502 })
  }
}
