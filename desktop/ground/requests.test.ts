import assert from 'node:assert/strict'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { after, test } from 'node:test'
import { createMadeUpClock } from '../../test/support/made-up-clock.ts'
import { wait } from './clock.ts'
import { ask, type Fetch, readJson, send } from './requests.ts'

const server = createServer((request, response) => routes[request.url ?? '']?.(request, response))
server.listen(0, '127.0.0.1')
await new Promise((listening) => server.once('listening', listening))
const at = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
after(() => {
  server.close()
  server.closeAllConnections()
})

/** JSON of exactly so many bytes. */
const sized = (bytes: number) => `"${'x'.repeat(bytes - 2)}"`
const endless = Promise.withResolvers<void>()

const routes: Record<string, (request: IncomingMessage, response: ServerResponse) => unknown> = {
  '/refused': (_, response) => response.writeHead(429, { 'retry-after': '120' }).end('{"error":"rate_limited"}'),
  '/largest': (_, response) => response.end(sized(65_536)),
  '/larger': (_, response) => response.end(sized(65_537)),
  '/page': (_, response) => response.writeHead(403, { 'retry-after': '5' }).end('<h1>Sign in to the hotel'),
  '/empty': (_, response) => response.end(),
  '/moved': (_, response) => response.writeHead(302, { location: '/largest' }).end(),
  '/cut': (_, response) =>
    response.writeHead(200, { 'content-length': '100' }).write('{"a":', () => response.destroy()),
  '/gone': (request) => request.socket.destroy(),
  '/silent': () => {},
  '/half': (_, response) => response.write('{"a":'),
  '/endless': (_, response) => {
    const more = () => response.write('x'.repeat(10_000), (error) => (error ? endless.resolve() : setImmediate(more)))
    more()
  },
  '/echo': async (request, response) => {
    const { accept, cookie, 'content-type': type } = request.headers
    response.end(JSON.stringify([request.method, accept, cookie, type, await text(request)]))
  },
}

test('an answer, a page from in between and nothing are told apart', async () => {
  const cases: [path: string, outcome: object][] = [
    ['/refused', { outcome: 'answer', ok: false, status: 429, json: { error: 'rate_limited' } }],
    ['/largest', { outcome: 'answer', ok: true, status: 200, json: 'x'.repeat(65_534) }],
    ['/larger', { outcome: 'in-between', ok: true, status: 200, why: 'too large' }],
    ['/endless', { outcome: 'in-between', ok: true, status: 200, why: 'too large' }],
    ['/page', { outcome: 'in-between', ok: false, status: 403, why: 'not JSON' }],
    ['/empty', { outcome: 'in-between', ok: true, status: 200, why: 'empty' }],
    ['/moved', { outcome: 'nothing' }],
    ['/cut', { outcome: 'nothing' }],
    ['/gone', { outcome: 'nothing' }],
  ]
  for (const [path, outcome] of cases) assert.partialDeepStrictEqual(await ask(at + path, { fetch }), outcome, path)
  await endless.promise // The server notices that nobody reads on.

  const refused = await ask(`${at}/refused`, { fetch })
  assert.equal(refused.outcome !== 'nothing' && refused.headers.get('retry-after'), '120')
  const followed = await ask(`${at}/moved`, { fetch, redirect: 'follow' })
  assert.equal(followed.outcome, 'answer')
  const sent = await ask(`${at}/echo`, { fetch, method: 'POST', json: {} })
  assert.deepEqual(sent.outcome === 'answer' && sent.json, ['POST', 'application/json', null, 'application/json', '{}'])
})

test('a long answer that is hardly more than objects is never read, whatever its texts say', async () => {
  const read = async (json: unknown) => typeof (await readJson(Response.json(json), 10_000_000))
  const many = (one: unknown) => Array.from({ length: 50_000 }, () => one)
  assert.deepEqual(await Promise.all([many({}), many([])].map(read)), ['string', 'string'])
  const honest = [many({ id: 'a bot', tasks: [] }), many(1), many('{"[\\'), '{['.repeat(50_000)]
  assert.deepEqual(
    await Promise.all(honest.map(read)),
    honest.map(() => 'object'),
  )
})

test('silence ends a request, before the answer and in the middle of it, and so does the caller', async () => {
  const cases: [path: string, limits: object, ended: string][] = [
    ['/silent', { silenceMs: 50 }, 'TimeoutError'],
    ['/half', { silenceMs: 50 }, 'TimeoutError'],
    ['/endless', { wholeMs: 50, maxBytes: Number.POSITIVE_INFINITY }, 'TimeoutError'],
    ['/half', { signal: AbortSignal.timeout(50) }, 'TimeoutError'],
    ['/largest', { signal: AbortSignal.abort() }, 'AbortError'],
  ]
  for (const [path, limits, ended] of cases) {
    const answer = await ask(at + path, { fetch, ...limits })
    assert.equal(answer.outcome === 'nothing' && answer.error.name, ended, path)
  }
})

test('what keeps coming or going takes as long as it takes, and a slow reader is no silence', async () => {
  const clock = createMadeUpClock()
  /** A byte every 20 seconds. */
  const slow = (bytes: number) =>
    new ReadableStream<Uint8Array>(
      {
        async pull(stream) {
          await wait(clock, 20_000)
          if (bytes-- > 0) stream.enqueue(Buffer.from('x'))
          else stream.close()
        },
      },
      { highWaterMark: 0 },
    )
  const echo: Fetch = async (_, { body }) => new Response(await new Response(body).text())
  const uploaded = send(at, { fetch: echo, clock, method: 'POST', body: slow(10) })
  await clock.pass(300_000)
  assert.equal(await (await uploaded).text(), 'xxxxxxxxxx')

  const download = await send(at, { fetch: async () => new Response(slow(10)), clock })
  await clock.pass(300_000)
  const read = download.text()
  await clock.pass(300_000)
  assert.equal(await read, 'xxxxxxxxxx')
  assert.deepEqual(clock.waits(), [])
})
