import type { IncomingHttpHeaders } from 'node:http'
import { Readable } from 'node:stream'
import type { Handler } from './http.ts'

/** A Request that nobody holds is forgotten, however long its answer takes, and no longer hears its caller give up. */
const waiting = new Set<Request>()

/**
 * Asks a server without a socket, for a world whose time is made up. Answers as `fetch` does, and fails as it does; only
 * redirects are given and never followed.
 */
export const fetchFrom =
  (handlerOf: (origin: string) => Handler | undefined): typeof fetch =>
  async (input, init) => {
    const request = input instanceof Request && !init ? input : new Request(input, init)
    const { origin, host, pathname, search } = new URL(request.url)
    const handle = handlerOf(origin)
    if (!handle) throw new TypeError('fetch failed', { cause: { code: 'ECONNREFUSED' } })
    // Taken as given: a Request leaves out some headers that a program may send.
    const headers: IncomingHttpHeaders = {
      host,
      ...Object.fromEntries([...request.headers, ...(init?.headers ? new Headers(init.headers) : [])]),
    }
    const body = request.body ?? Readable.from([])
    const gone = new AbortController()
    const called = Promise.withResolvers<never>()
    request.signal.throwIfAborted()
    request.signal.addEventListener('abort', () => {
      gone.abort()
      called.reject(request.signal.reason)
    })
    const asked = { method: request.method, url: pathname + search, headers, body, gone: gone.signal }
    waiting.add(request)
    const answer = await Promise.race([handle(asked), called.promise]).finally(() => waiting.delete(request))
    const { status, fate } = answer
    const unwanted = request.redirect === 'error' && status >= 300 && status < 400
    if (unwanted || fate === 'lost') throw new TypeError('fetch failed', { cause: { code: 'ECONNRESET' } })

    const given = Object.entries(answer.headers).flatMap(([name, value]) =>
      [value].flat().map((one): [string, string] => [name, one]),
    )
    if (answer.body instanceof Readable)
      return new Response(Readable.toWeb(answer.body) as ReadableStream, { status, headers: given })
    const bytes = Buffer.from(answer.body)
    return new Response(fate === 'cut' ? halfOf(bytes) : bytes, { status, headers: given })
  }

const halfOf = (bytes: Uint8Array) =>
  new ReadableStream({
    start(stream) {
      stream.enqueue(bytes.subarray(0, bytes.length / 2))
    },
    pull: (stream) => stream.error(new TypeError('terminated')),
  })
