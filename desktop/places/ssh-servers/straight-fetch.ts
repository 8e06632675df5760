import { Readable } from 'node:stream'
import type { ReadableStream } from 'node:stream/web'
import type { Fetch } from '../../ground/requests.ts'

// Imported by its name, the module loads a second HTTP client.
const { request } = process.getBuiltinModule('node:http')

/** Asks at a port of this computer. Node.js's own would ask a proxy that the person's shell names, which can't. */
export const straightFetch: Fetch = (url, { method = 'GET', headers, body, signal }) =>
  new Promise((done, fail) => {
    const about = { agent: false, method, headers: Object.fromEntries(new Headers(headers)) }
    const asking = request(url, { ...about, ...(signal && { signal }) }, (answer) =>
      done(new Response(Readable.toWeb(answer) as ReadableStream<Uint8Array>, { status: answer.statusCode ?? 500 })),
    )
    asking.on('error', fail)
    asking.end(body)
  })
