import { EventEmitter } from 'node:events'
import type { IncomingMessage, RequestListener, RequestOptions } from 'node:http'
import { syncBuiltinESMExports } from 'node:module'
import type { ListenOptions } from 'node:net'
import { PassThrough, Readable } from 'node:stream'
import { program, runAs } from './programs.ts'

type Hear = (answer: IncomingMessage) => void

/** Where a program answers that has a file in place of a port. No computer has two. */
const BY_FILE = 'http://localhost'

/** Programs of one computer reach each other by Node.js's plain servers and clients. Here that takes the way of all other requests. */
export function answerLocally() {
  globalThis.fetch = async (to, how) => outOf(to).reach(new Request(to, how))
  const http = process.getBuiltinModule('node:http')
  const request = (to: string | URL | RequestOptions, more?: RequestOptions | Hear, last?: Hear) => {
    const isAddress = typeof to === 'string' || to instanceof URL
    const options = { ...(isAddress ? more : to) } as RequestOptions
    const hear = isAddress ? last : (more as Hear | undefined)
    const { socketPath, port, path } = options
    const url = isAddress ? to : new URL(path ?? '/', socketPath ? BY_FILE : `http://127.0.0.1:${port}`)
    const called = new AbortController()
    const body = new PassThrough({ autoDestroy: false })
    const asking = Object.assign(body, {
      destroy(error?: Error) {
        called.abort(error)
        return body
      },
    })
    if (hear) asking.on('response', hear)
    const method = options.method ?? 'GET'
    const chunks: Buffer[] = []
    body.on('data', (chunk: Buffer) => chunks.push(chunk))
    body.on('end', async () => {
      const own = outOf(url)
      try {
        const answer = await own.reach(
          new Request(url, {
            method,
            headers: options.headers as Record<string, string>,
            signal: called.signal,
            ...(chunks.length && { body: Buffer.concat(chunks) }),
          }),
        )
        const said = answer.body ? Readable.fromWeb(answer.body as never) : Readable.from([])
        const headers = Object.fromEntries(answer.headers)
        const headersDistinct = Object.fromEntries([...answer.headers].map(([name, value]) => [name, [value]]))
        asking.emit('response', Object.assign(said, { statusCode: answer.status, headers, headersDistinct }))
      } catch (error) {
        if (asking.listenerCount('error')) asking.emit('error', error)
      }
    })
    return asking
  }
  const { createServer } = http
  Object.assign(http, {
    request,
    get(url: string, options: RequestOptions, hear?: Hear) {
      const asking = request(url, options, hear)
      asking.end()
      return asking
    },
    createServer: (hear: RequestListener) => (program()?.doors ? serverOf(hear) : createServer(hear)),
  })
  syncBuiltinESMExports()
}

/** Who asks. Outside the made-up world, nobody must be asked. */
function outOf(url: unknown) {
  const own = program()
  if (!own) throw new Error(`no program of this life asks for ${url}`)
  return own
}

function serverOf(hear: RequestListener) {
  const own = program()
  const events = new EventEmitter()
  let origin = ''
  return Object.assign(events, {
    listen({ port, path }: ListenOptions) {
      origin = path ? BY_FILE : `http://127.0.0.1:${port}`
      own?.doors?.set(origin, (request) => runAs(own, () => answerBy(hear, request)))
      process.nextTick(() => events.emit('listening'))
    },
    close: () => own?.doors?.delete(origin),
    closeAllConnections() {},
  })
}

const answerBy = (hear: RequestListener, request: Request) =>
  new Promise<Response>((answer, fail) => {
    const { method, url, headers, body } = request
    const { pathname, search } = new URL(url)
    const asked = Object.assign(Readable.from(body ?? [], { objectMode: false }), {
      ...{ method, url: pathname + search },
      headers: Object.fromEntries(headers),
    })
    const said = new PassThrough()
    const response = Object.assign(said, {
      headersSent: false,
      writeHead(status: number, headers: NonNullable<ResponseInit['headers']>) {
        response.headersSent = true
        answer(new Response(Readable.toWeb(said) as ReadableStream, { status, headers }))
      },
      flushHeaders() {},
    })
    said.once('close', () => fail(new TypeError('fetch failed', { cause: { code: 'ECONNRESET' } })))
    hear(asked as never, response as never)
  })
