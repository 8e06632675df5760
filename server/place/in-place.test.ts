import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { test } from 'node:test'
import { until } from '../../platform/linux/display/test-screen.ts'
import { createOwnPorts, ownPortsFile } from '../../platform/linux/profiles/own-ports.ts'
import { openAuthority } from '../certificates.ts'
import type { Answer, Asked } from '../http.ts'
import { createAppFetch } from './app-fetch.ts'
import type { Place } from './place.ts'
import { rows } from './rows/in-place.ts'
import { createSignedRequests } from './signed-requests.ts'

const endless = () =>
  Readable.from(
    (function* () {
      for (;;) yield Buffer.alloc(2 ** 20)
    })(),
  )

test('a place that is asked in place can’t have this computer’s server ask somebody else, nor fill the page’s memory', async (t) => {
  const asked: string[] = []
  const server = createServer(({ url = '', method }, response) => {
    if (method === 'GET') return void endless().pipe(response)
    asked.push(url)
    response.writeHead(307, { location: '/of-another-program' }).end()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close().closeAllConnections())
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  const elsewhere = { at: () => ({ origin, token: 't' }) }
  const askSigned = createSignedRequests(fetch)
  const all = rows({ kind: 'computer', elsewhere, askSigned } as unknown as Place)
  const ask = async (method: string, rest: string, body = '') =>
    (await all
      .find(({ at }) => at.startsWith(method))
      ?.answer({
        path: { place: 's1', rest },
        query: new URLSearchParams(),
        headers: {},
        body: Buffer.from(body),
        gone: new AbortController().signal,
      } as unknown as Asked<never>)) as Answer
  assert.deepEqual([(await ask('POST', 'api/bots/b/messages', '{}')).status, asked], [502, ['/api/bots/b/messages?']])

  const read = async (rest: string) => {
    let size = 0
    for await (const part of (await ask('GET', rest)).body as Readable) {
      size += part.length
      if (size > 2 ** 26) return 'goes on'
    }
    return 'ends'
  }
  await assert.rejects(read('api/threads/t/messages'), /sent this page more than 64 MB/)
  assert.equal(await read('api/events'), 'goes on')
})

test('no sign-in at another place goes to whoever has its address in the next network', async () => {
  const [HOME, STRANGER] = ['a', 'b'].map((sign) => `${sign.repeat(8)}-0000-4000-8000-000000000001`)
  let there = HOME
  const heard: unknown[] = []
  const askSigned = createSignedRequests(async (_, init) => {
    if (new Headers(init?.headers).has('authorization')) heard.push(there)
    return Response.json({ environmentId: there })
  })
  const ask = (origin: string) => askSigned({ origin, token: 't', isIt: (who) => who === HOME }, '/api/events')
  await ask('http://192.168.1.20:8799')
  there = STRANGER
  await assert.rejects(ask('http://192.168.1.20:8799'), /another place/)
  await ask('https://cloud.example')
  assert.deepEqual(heard, [HOME, STRANGER])
})

test('no sign-in at another place on this computer goes to another user who takes its port', {
  skip: process.getuid?.() !== 0 && 'only root can be another user',
}, async (t) => {
  const server = createServer((_, response) => response.end('home')).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const origin = `http://localhost:${port}`
  const data = mkdtempSync(join(tmpdir(), 'app-'))
  t.after(() => rmSync(data, { recursive: true }))
  const file = ownPortsFile(data)
  const app = createOwnPorts({ file, log: assert.fail })
  /** The person signs in there with the app. */
  async function signIn(noted: string) {
    app.signedIn({ remoteAddress: '127.0.0.1', localAddress: '127.0.0.1', remotePort: port })
    await until(() => existsSync(file) && readFileSync(file, 'utf8').includes(noted), Boolean)
  }
  const start = () => createSignedRequests(createAppFetch(data))
  const ask = async (askSigned = start()) =>
    (await askSigned({ origin, token: 't', isIt: () => true }, '/api/events')).text()
  await signIn('own')
  const running = start()
  assert.equal(await ask(running), 'home')
  server.close().closeAllConnections()
  await once(server, 'close')

  const listen = `require('http').createServer((_, answer) => answer.end('moved')).listen(${port}, '127.0.0.1', () => console.log('there'))`
  const other = spawn('setpriv', ['--reuid=65534', '--clear-groups', process.execPath, '-e', listen], { cwd: '/' })
  t.after(() => other.kill())
  await once(other.stdout, 'data')
  for (const askSigned of [running, start()]) await assert.rejects(ask(askSigned), /fetch failed/)
  await app.forget(origin)
  await signIn('65534')
  assert.equal(await ask(running), 'moved', 'the person connected to the one who is there now')
})

test('no sign-in at another place goes to whoever is in between', async (t) => {
  const data = mkdtempSync(join(tmpdir(), 'app-'))
  const certificate = await (await openAuthority(data)).certify('127.0.0.1')
  const server = createSecureServer(certificate, (_, response) => response.end()).listen(0, '127.0.0.1')
  const proxied: (string | undefined)[] = []
  const proxy = createServer().on('connect', ({ url }, socket) => {
    proxied.push(url)
    socket.end('HTTP/1.1 403 No\r\n\r\n')
  })
  await Promise.all([once(server, 'listening'), once(proxy.listen(0, '127.0.0.1'), 'listening')])
  const at = (one: Pick<typeof server, 'address'>) => `127.0.0.1:${(one.address() as AddressInfo).port}`
  const { env } = process
  const before = { ...env }
  t.mock.method(process, 'emitWarning', () => {})
  Object.assign(env, { NODE_TLS_REJECT_UNAUTHORIZED: '0', https_proxy: `http://${at(proxy)}`, no_proxy: '' })
  t.after(() => {
    process.env = before
    for (const one of [server, proxy]) one.close().closeAllConnections()
    rmSync(data, { recursive: true })
  })
  const ask = createAppFetch(data)
  const headers = { authorization: 'Bearer t' }
  await assert.rejects(ask(`https://${at(server)}`, { headers }), /fetch failed/, 'the person’s tools trust anybody')
  await assert.rejects(ask('https://cloud.example', { headers }))
  assert.deepEqual(proxied, ['cloud.example:443'], 'as the app does, by the person’s proxy')
})
