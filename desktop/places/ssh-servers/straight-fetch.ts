import { Readable } from 'node:stream'
import type { ReadableStream } from 'node:stream/web'
import type { Fetch } from '../../ground/requests.ts'

// Imported by its name, the module loads a second HTTP client.
const { get } = process.getBuiltinModule('node:http')

/** Reads from a port of this computer. Node.js's own would ask a proxy that the person's shell names, which can't. */
export const straightFetch: Fetch = (url, { signal }) =>
  new Promise((done, fail) => {
    const asking = get(url, { agent: false, ...(signal && { signal }) }, (answer) => {
      const body = Readable.toWeb(answer) as ReadableStream<Uint8Array>
      done(new Response(body, { status: answer.statusCode ?? 500 }))
    })
    asking.on('error', fail)
  })
