import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer, type IncomingMessage, request, type Server } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { type TestContext, test } from 'node:test'
import type { AskThere } from './ask-there.ts'
import { pairDesktopCompanion } from './pairing.ts'
import { startDesktopCompanionRelay } from './relay.ts'

const access = {
  endpoint: 'http://desk.tail1.ts.net:8810',
  token: `kiv_companion_${'t'.repeat(43)}`,
  deviceId: 'abcdef01-0000-4000-8000-000000000001',
  serverName: 'Desk',
}
const ownerToken = 'o'.repeat(43)

async function listening(t: TestContext, server: Server) {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => {
    server.close()
    server.closeAllConnections()
  })
  return (server.address() as AddressInfo).port
}

/** The other computer, wherever it is, and how this one reaches it. */
async function openThere(t: TestContext, silentMs = 10_000) {
  const there = createServer()
  const port = await listening(t, there)
  const ask: AskThere = (_, path, { method, headers, silent }) => {
    const asking = request({ port, path, method, headers, agent: false, timeout: silentMs })
    asking.on('timeout', () => {
      silent?.()
      asking.destroy()
    })
    return asking
  }
  return { there, ask }
}

async function openRelay(t: TestContext, ports = [0], silentMs?: number) {
  const { there, ask } = await openThere(t, silentMs)
  const pages: Readonly<Record<string, string>> = { '/index': 'the page', '/app.js': 'its script' }
  const pageFile = (path: string) =>
    pages[path] === undefined
      ? undefined
      : { headers: { 'content-type': path === '/index' ? 'text/html' : 'text/javascript' }, body: pages[path] }
  const relay = await startDesktopCompanionRelay({ access, ownerToken, ask, pageFile, ports })
  t.after(relay.close)
  const { port } = relay
  const own = { 'x-marlzelk-desktop-owner': ownerToken }
  async function get(path: string, headers: object = own, method = 'GET', body = '') {
    const asking = request({ port, path, method, headers: { ...headers }, agent: false }).end(body)
    const [answer] = (await once(asking, 'response')) as [IncomingMessage]
    const text = async () => Buffer.concat(await answer.toArray()).toString()
    return { status: answer.statusCode, headers: answer.headers, text }
  }
  return { there, port, get, own }
}

test('the window asks the other computer, and nothing but what was asked goes there or comes back', async (t) => {
  const { there, get, own } = await openRelay(t)
  there.on('request', async (asked: IncomingMessage, answer) => {
    const { method, url, headers } = asked
    const body = (await asked.toArray()).join('')
    answer.writeHead(201, { 'content-type': 'application/json', 'set-cookie': 'a=b', 'x-more': '1' })
    answer.end(JSON.stringify({ method, url, headers, body }))
  })
  const sent = { ...own, cookie: 'c=d', 'content-type': 'text/plain', 'content-length': '5', 'x-more': '1' }
  const answer = await get('/api/a%20b?c=//d', sent, 'POST', 'hello')
  const { headers, ...asked } = JSON.parse(await answer.text())
  assert.deepEqual([answer.status, asked], [201, { method: 'POST', url: '/api/a%20b?c=//d', body: 'hello' }])
  const { host: _, connection: __, ...given } = headers
  assert.deepEqual(given, {
    accept: '*/*',
    authorization: `Bearer ${access.token}`,
    'content-type': 'text/plain',
    'content-length': '5',
  })
  assert.deepEqual([answer.headers['set-cookie'], answer.headers['x-more']], [undefined, undefined])
  // As a document it would have all that this computer's own pages have.
  assert.equal(answer.headers['content-security-policy'], 'sandbox')
})

test('nobody else on this computer gets through, nor does a page that was led here', async (t) => {
  const { there, port, get, own } = await openRelay(t)
  const came: unknown[] = []
  there.on('request', ({ url }, answer) => {
    came.push(url)
    answer.end()
  })
  there.on('upgrade', ({ url }) => came.push(url))
  const at = `127.0.0.1:${port}`
  const cases: readonly (readonly [status: number, path: string, headers: object])[] = [
    [403, '/api/bots', {}],
    [403, '/api/bots', { 'x-marlzelk-desktop-owner': 'o' }],
    [403, '/.well-known/marlzelk/environment', {}],
    [403, '/api/bots', { ...own, host: 'desk.example' }],
    [403, '/', { host: '127.0.0.1.example' }],
    [403, '/api/bots', { ...own, host: at, origin: `http://localhost:${port}` }],
    [200, '/', { host: `localhost:${port}`, origin: `http://localhost:${port}` }],
    [200, '/', { host: `[::1]:${port}` }],
  ]
  for (const [status, path, headers] of cases)
    assert.equal((await get(path, headers)).status, status, JSON.stringify([path, headers]))

  const wish = 'connection: upgrade\r\nupgrade: websocket'
  const secret = `x-marlzelk-desktop-owner: ${ownerToken}`
  for (const [path, more] of [
    ['/vps-viewer/1', 'x: y'],
    ['/api/1', secret],
  ]) {
    const socket = connect(port, '127.0.0.1')
    socket.write(`GET ${path} HTTP/1.1\r\nhost: ${at}\r\n${wish}\r\n${more}\r\n\r\n`)
    assert.equal((await socket.toArray()).join(''), '')
  }
  assert.deepEqual(came, [])
})

test('pages are this app’s own, whatever their address, and the other computer’s desktops come by WebSocket', async (t) => {
  const { there, port, get } = await openRelay(t)
  const shown = async (path: string, method?: string) => {
    const { status, headers, text } = await get(path, {}, method)
    return [status, headers['cache-control'], await text()]
  }
  assert.deepEqual(await shown('/chats/1'), [200, 'no-store', 'the page'])
  assert.deepEqual(await shown('/app.js'), [200, undefined, 'its script'])
  assert.equal((await shown('/', 'POST'))[0], 404)

  there.on('upgrade', ({ headers }, socket) => {
    const isIn = headers.authorization === `Bearer ${access.token}` && headers.origin === undefined
    socket.write(`HTTP/1.1 101 Yes\r\nupgrade: websocket\r\nconnection: upgrade\r\nset-cookie: a=b\r\n\r\n${isIn}`)
    socket.on('data', (data) => socket.end(`you said ${data}`))
  })
  const socket = connect(port, '127.0.0.1')
  const heads = `host: 127.0.0.1\r\nconnection: upgrade\r\nupgrade: websocket\r\nx-marlzelk-desktop-owner: ${ownerToken}`
  socket.write(`GET /vps-viewer/1 HTTP/1.1\r\n${heads}\r\n\r\nhello`)
  assert.equal(
    (await socket.toArray()).join(''),
    'HTTP/1.1 101 Yes\r\nupgrade: websocket\r\nconnection: upgrade\r\n\r\ntrueyou said hello',
  )
})

test('the app may close just as another desktop comes', async (t) => {
  const { there, ask } = await openThere(t)
  const left = new Promise((done) => {
    there.on('upgrade', (_, socket) => {
      socket.on('error', done).once('end', done).resume()
      socket.write('HTTP/1.1 101 Yes\r\nconnection: upgrade\r\nupgrade: websocket\r\n\r\n')
    })
  })
  const relay = await startDesktopCompanionRelay({
    ...{ access, ownerToken, pageFile: () => undefined, ports: [0] },
    ask: (...asked) => ask(...asked).once('upgrade', () => relay.close()),
  })
  const headers = { 'x-marlzelk-desktop-owner': ownerToken, connection: 'upgrade', upgrade: 'websocket' }
  await assert.rejects(once(request({ port: relay.port, path: '/vps-viewer/1', headers }).end(), 'upgrade'))
  await left
})

test('a computer that is silent or gone is told in words, one that has begun may take its time, and ports give way', async (t) => {
  const other = createServer()
  const taken = await listening(t, other)
  const { there, get, port } = await openRelay(t, [taken, 0], 100)
  assert.notEqual(port, taken)
  there.on('request', ({ url }, answer) => {
    if (url !== '/api/events') return
    answer.write('first ')
    setTimeout(() => answer.end('last'), 200)
  })
  const silent = await get('/api/silent')
  assert.deepEqual([silent.status, await silent.text()], [502, '{"error":"The remote computer did not answer"}'])
  assert.equal(await (await get('/api/events')).text(), 'first last')
  there.close()
  there.closeAllConnections()
  const gone = await get('/api/gone')
  assert.deepEqual([gone.status, await gone.text()], [502, '{"error":"Could not reach the remote computer"}'])

  const more = { access, ownerToken, pageFile: () => undefined }
  await assert.rejects(startDesktopCompanionRelay({ ...more, ports: [taken, port] }), /port is already in use$/)
})

test('a code earns an access, and what is wrong is said before the code is spent', async (t) => {
  const { there, ask } = await openThere(t)
  const asked: unknown[] = []
  let reply: readonly [status: number, body: string] = [200, '']
  there.on('request', async (request: IncomingMessage, answer) => {
    asked.push(JSON.parse((await request.toArray()).join('')))
    answer.writeHead(reply[0]).end(reply[1])
  })
  const pair = (address: string, code: string) =>
    pairDesktopCompanion({ address, code, deviceName: 'Laptop desktop', env: {}, ask, requestId: 'r1' })
  await assert.rejects(pair('http://192.168.1.2:8810', '123456'), /address or full Tailscale name ending in \.ts\.net$/)
  for (const code of ['12345', '1234567', '12345a'])
    await assert.rejects(pair(access.endpoint, code), /^Error: Enter the six-digit code/)
  assert.deepEqual(asked, [])

  const { token, deviceId, serverName } = access
  const good = { token, device: { id: deviceId }, serverName }
  reply = [200, JSON.stringify(good)]
  assert.deepEqual(await pair('desk.tail1.ts.net', ' 123456 '), access)
  const about = { deviceName: 'Laptop desktop', platform: process.platform, pairRequestId: 'r1' }
  assert.deepEqual(asked, [{ code: '123456', ...about }])

  const refusals: readonly (readonly [number, string, RegExp])[] = [
    [403, '{"error":" too old "}', /^Error: too old$/],
    [500, '<p>', /answered HTTP 500$/],
    [200, '<p>', /invalid pairing response$/],
    [200, JSON.stringify({ ...good, token: 'other' }), /invalid pairing response$/],
  ]
  for (const [status, body, words] of refusals) {
    reply = [status, body]
    await assert.rejects(pair(access.endpoint, '123456'), words)
  }
})
