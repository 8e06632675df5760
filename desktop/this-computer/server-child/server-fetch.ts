import type { IncomingMessage } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { connectChecked } from '../../../platform/checked-connection.ts'
import type { Fetch } from '../../ground/requests.ts'
import { ownerToken } from './desktop-mutation-token.ts'
import { desktopServerHeaders } from './desktop-server-auth.ts'
import { isServing, type LocalServer } from './local-server.ts'

const SILENCE_MS = 10_000

/**
 * Asks this computer's server as its owner, and nobody else: no proxy, nobody whom an answer names, and no program that
 * has taken the server's port since.
 */
export function createServerFetch({
  server,
  packaged,
  unanswered = () => {},
}: {
  server: LocalServer
  packaged: boolean
  /** A request has waited long for its answer to begin, whether or not somebody still waits. */
  unanswered?: () => void
}): Fetch {
  // Imported by its name, the module loads a second HTTP client.
  const { request } = process.getBuiltinModule('node:http')

  return async (url, init) => {
    const { proc, port } = server
    const serves = () => server.proc === proc && isServing(server)
    if (!serves()) throw new Error('not running')
    const asked = new Request(url, init)
    const { method, signal } = asked
    const token = proc ? ownerToken(proc) : ''
    const headers = desktopServerHeaders(Object.fromEntries(asked.headers), { packaged, token })
    // Whoever says how long it is sends a file of any size, which goes as it is read.
    const file = asked.headers.has('content-length') ? asked.body : null
    const body = file || !asked.body ? undefined : Buffer.from(await asked.arrayBuffer())
    signal.throwIfAborted()
    return new Promise((done, fail) => {
      const asking = request(url, {
        method,
        // By itself, a DELETE doesn't say that it has a body, and the server takes that for another request.
        headers: body ? { ...headers, 'content-length': String(body.length) } : headers,
        createConnection(_, connected) {
          connectChecked({ host: '127.0.0.1', port, allowed: serves }, connected)
          return undefined
        },
      })
      asking.on('error', fail)
      const silence = setTimeout(unanswered, SILENCE_MS).unref()
      asking.on('response', (answer) => {
        clearTimeout(silence)
        done(responseOf(answer))
      })
      signal.addEventListener('abort', () => asking.destroy(signal.reason), { once: true })
      if (file) pipeline(Readable.fromWeb(file as ReadableStream), asking).catch(fail)
      else asking.end(body)
    })
  }
}

const withoutBody = [204, 205, 304]

function responseOf(answer: IncomingMessage): Response {
  const status = answer.statusCode ?? 502
  const body = Readable.toWeb(answer) as ReadableStream<Uint8Array>
  return new Response(withoutBody.includes(status) ? null : body, { status })
}
