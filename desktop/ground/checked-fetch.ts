import type { IncomingMessage } from 'node:http'
import type { Socket } from 'node:net'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { connectChecked } from '../../platform/checked-connection.ts'

/**
 * Asks a program at a port of this computer, and nobody else: no proxy, nobody whom an answer names, and none for whom `allowed`
 * says no once the connection stands, since the port can have changed hands.
 */
export async function fetchChecked(
  asked: Request,
  {
    port,
    headers = Object.fromEntries(asked.headers),
    allowed,
  }: {
    readonly port: number
    /** In place of the request's own. */
    readonly headers?: Readonly<Record<string, string>>
    readonly allowed: (socket: Socket) => boolean
  },
): Promise<Response> {
  const { method, signal } = asked
  // Whoever says how long it is sends a file of any size, which goes as it is read.
  const file = asked.headers.has('content-length') ? asked.body : null
  const body = file || !asked.body ? undefined : Buffer.from(await asked.arrayBuffer())
  signal.throwIfAborted()
  // Imported by its name, the module loads a second HTTP client.
  const { request } = process.getBuiltinModule('node:http')
  return new Promise((done, fail) => {
    const asking = request(asked.url, {
      method,
      // By itself, a DELETE doesn't say that it has a body, and the server takes that for another request.
      headers: body ? { ...headers, 'content-length': String(body.length) } : headers,
      createConnection(_, connected) {
        connectChecked({ host: '127.0.0.1', port, allowed }, connected)
        return undefined
      },
    })
    asking.on('error', fail)
    asking.on('response', (answer) => done(responseOf(answer)))
    signal.addEventListener('abort', () => asking.destroy(signal.reason), { once: true })
    if (file) pipeline(Readable.fromWeb(file as ReadableStream), asking).catch(fail)
    else asking.end(body)
  })
}

const withoutBody = [204, 205, 304]

function responseOf(answer: IncomingMessage): Response {
  const status = answer.statusCode ?? 502
  const body = Readable.toWeb(answer) as ReadableStream<Uint8Array>
  const headers = Object.entries(answer.headersDistinct).flatMap(([name, values = []]) =>
    values.map((value): [string, string] => [name, value]),
  )
  return new Response(withoutBody.includes(status) ? null : body, { status, headers })
}
