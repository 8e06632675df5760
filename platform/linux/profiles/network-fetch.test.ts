import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer as createProxy } from 'node:http'
import { createServer } from 'node:https'
import { type AddressInfo, connect, Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { openAuthority } from '../../../server/certificates.ts'
import { createNetworkFetch } from './network-fetch.ts'

const ownPorts = { hostFor: (host: string) => host, isTaken: () => false }

test('the app reaches what its pages reach: by the proxy, at whoever the system trusts', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'network-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const authority = await openAuthority(folder)
  process.env.SSL_CERT_FILE = authority.file
  const certificate = await authority.certify('service.example', '127.0.0.1')
  const server = createServer(certificate, ({ url }, response) =>
    url === '/events' ? response.write('\n') : response.end('hello'),
  ).listen(0, '127.0.0.1')
  const proxied: string[] = []
  let connections = 0
  server.on('secureConnection', () => {
    connections += 1
  })
  let addresses = ['127.0.0.1']
  let isTaken = false
  const proxy = createProxy().on('connect', ({ url = '' }, socket) => {
    proxied.push(url)
    if (!url.startsWith('service.')) return socket.end('HTTP/1.1 403 No\r\n\r\n')
    socket.write('HTTP/1.1 200 Go\r\n\r\n')
    socket.pipe(connect(port(server), '127.0.0.1')).pipe(socket)
  })
  proxy.listen(0, '127.0.0.1')
  await Promise.all([once(server, 'listening'), once(proxy, 'listening')])
  t.after(() => {
    proxy.close()
    server.close()
    server.closeAllConnections()
  })

  const corp = { kind: 'http', host: '127.0.0.1', port: port(proxy), auth: 'ana:secret' } as const
  const way = (host: string) => (['127.0.0.1', 'localhost'].includes(host) ? undefined : corp)
  const fetch = createNetworkFetch({
    way: Promise.resolve(way),
    ownPorts: { ...ownPorts, isTaken: () => isTaken },
    addresses: () => addresses,
    log: assert.fail,
  })
  for (const address of ['https://service.example', `https://127.0.0.1:${port(server)}`])
    assert.equal(await (await fetch(address)).text(), 'hello')
  await assert.rejects(fetch('http://closed.example'), { cause: new Error('the proxy refused the connection (403)') })
  assert.deepEqual(proxied, ['service.example:443', 'closed.example:80'])

  const here = `https://127.0.0.1:${port(server)}`
  const before = connections
  addresses = ['127.0.0.1', '192.168.1.7']
  const waiting = assert.rejects((await fetch(`${here}/events`)).text())
  await (await fetch(here)).text()
  addresses = ['192.168.1.7']
  await (await fetch(here)).text()
  await waiting
  assert.equal(connections - before, 2, 'a connection from an address that is gone hears nothing')

  isTaken = true
  server.closeAllConnections()
  await assert.rejects(fetch(here, { method: 'POST' }))
  for (const headers of [{ cookie: 'session=ana' }, { Authorization: 'Bearer ana' }])
    await assert.rejects(fetch(here, { headers }), 'whoever has the port of the person’s server')
  assert.equal(await (await fetch(here)).text(), 'hello', 'anybody may say who they are')
  proxied.length = 0
  await assert.rejects(fetch('https://service.example/other'))
  assert.deepEqual(proxied, [], 'whoever has the port of the person’s proxy gets no password')
  t.mock.method(process, 'emitWarning', () => {})
  process.env.NODE_TLS_REJECT_UNAUTHORIZED = '0'
  await assert.rejects(fetch(`https://localhost:${port(server)}`), /fetch failed/, 'somebody else answers')
})

test('a proxy that takes no connection, as from another network, is given up after half a minute', async (t) => {
  t.mock.method(Socket.prototype, 'connect', function connect(this: Socket) {
    return this
  })
  const { setTimeout: limit } = Socket.prototype
  t.mock.method(Socket.prototype, 'setTimeout', function shorter(this: Socket, ms: number, late?: () => void) {
    return limit.call(this, ms / 1000, late)
  })
  const awake = setInterval(() => {}, 1000)
  t.after(() => clearInterval(awake))
  const way = () => ({ kind: 'http', host: '10.0.0.1', port: 3128 }) as const
  const fetch = createNetworkFetch({ way: Promise.resolve(way), ownPorts, log: assert.fail })
  await assert.rejects(fetch('http://service.example'), { cause: new Error('the proxy did not answer') })
})

test('the app answers in between when it asks hundreds of places at once', async () => {
  let turn = 0
  let going = true
  const count = () => {
    turn += 1
    if (going) setImmediate(count)
  }
  count()
  const begun: number[] = []
  const way = () => {
    begun.push(turn)
    return undefined
  }
  const fetch = createNetworkFetch({ way: Promise.resolve(way), ownPorts, log: assert.fail })
  const asked = Array.from({ length: 200 }, (_, n) => fetch(`http://127.0.3.${n + 1}:8443`))
  await Promise.allSettled(asked)
  going = false
  assert.equal(begun.length, asked.length)
  const most = Math.max(
    ...Map.groupBy(begun, (at) => at)
      .values()
      .map(({ length }) => length),
  )
  assert.ok(most <= 2, `${most} began in one turn`)
})

const port = (server: { address(): unknown }) => (server.address() as AddressInfo).port
