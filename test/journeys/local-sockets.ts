import type { IncomingMessage, RequestOptions } from 'node:http'
import { syncBuiltinESMExports } from 'node:module'
import { PassThrough, Readable } from 'node:stream'
import { program } from './programs.ts'

type Hear = (answer: IncomingMessage) => void

/** The app reaches its own server by Node.js's plain client. Here that takes the way of all other requests. */
export function answerLocally() {
  const http = process.getBuiltinModule('node:http')
  const request = (url: string | URL, options: RequestOptions = {}, hear?: Hear) => {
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
      const own = program()
      // Outside the made-up world, nobody must be asked.
      if (!own) throw new Error(`no program of this life asks for ${url}`)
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
        asking.emit('response', Object.assign(said, { statusCode: answer.status, headers: {} }))
      } catch (error) {
        if (asking.listenerCount('error')) asking.emit('error', error)
      }
    })
    return asking
  }
  Object.assign(http, {
    request,
    get(url: string, options: RequestOptions, hear?: Hear) {
      const asking = request(url, options, hear)
      asking.end()
      return asking
    },
  })
  syncBuiltinESMExports()
}
