import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http'
import { type AddressInfo, connect, createServer as createSocketServer } from 'node:net'
import { after, test } from 'node:test'
import { openLocalProxy } from './local-proxy.ts'
import { type ProxyServer, readProxyServer } from './proxy-server.ts'

const seen: string[] = []
const server = createServer(answer).on('upgrade', (incoming, socket) => {
  seen.push(`upgrade ${incoming.url}`)
  socket.write(
    `HTTP/1.1 101 Go\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nX-Got: ${incoming.headers['x-key']}\r\n\r\n`,
  )
  socket.pipe(socket)
})
const port = await listen(server)
let server5: ProxyServer | undefined
/** How often the rule still lets a request to "/gone" through. */
let goneAfter = 0
const proxy = await openLocalProxy({
  rule(user, { url }) {
    if (url.endsWith('/no') || (url.endsWith('/gone') && goneAfter-- <= 0)) return 'refuse'
    return { 'X-Key': `key of ${user}` }
  },
  pages: () => [],
  ownPorts: { hostFor: (host) => host, signedIn() {}, isTaken: () => false },
  through: () => server5,
  unanswered() {},
  refused: () => {},
})
const signedIn = `Basic ${Buffer.from(`me:${proxy.passwordOf('me')}`).toString('base64')}`
after(() => {
  proxy.close()
  server.close()
  server.closeAllConnections()
})

test('another program on this computer gets through with nothing, and learns nothing', async () => {
  const guesses = [
    undefined,
    'Basic',
    `Basic ${Buffer.from('me:').toString('base64')}`,
    `Basic ${Buffer.from('me:guess').toString('base64')}`,
    `Bearer ${proxy.passwordOf('me')}`,
  ]
  const at = `127.0.0.1:${port}`
  const requests = [
    `GET http://${at}/ HTTP/1.1\r\nHost: ${at}\r\n`,
    `GET http://${at}/ HTTP/1.1\r\nHost: ${at}\r\nAccept: text/html\r\n`,
    `GET http://127.0.0.1:${proxy.port}/ HTTP/1.1\r\nHost: ${at}\r\n`,
    `GET / HTTP/1.1\r\nHost: ${at}\r\n`,
    `POST http://${at}/ HTTP/1.1\r\nHost: ${at}\r\nContent-Length: 0\r\n`,
    `CONNECT ${at} HTTP/1.1\r\nHost: ${at}\r\n`,
    `GET http://${at}/ HTTP/1.1\r\nHost: ${at}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n`,
  ]
  seen.length = 0
  for (const text of requests)
    for (const guess of guesses) {
      const sign = guess ? `Proxy-Authorization: ${guess}\r\n` : ''
      const got = await say(`${text}${sign}\r\nGET / HTTP/1.1\r\nHost: ${at}\r\n\r\n`)
      assert.match(got, /^$|^HTTP\/1\.1 407 /, text)
      assert.doesNotMatch(got, /key of|hello| 200 | 101 /, text)
    }
  assert.deepEqual(seen, [])
})

test('another program that knocks without end keeps nobody out', async () => {
  const chatty = connect(proxy.port, '127.0.0.1')
  chatty.write(`GET http://127.0.0.1:${proxy.port}/ HTTP/1.1\r\nHost: x\r\n\r\n`.repeat(10))
  assert.equal((await chatty.toArray()).join('').match(/HTTP/g)?.length, 1)

  const first = connect(proxy.port, '127.0.0.1').resume()
  const silent = [first]
  while (!first.closed && silent.length < 3000) {
    const socket = connect(proxy.port, '127.0.0.1')
    silent.push(socket)
    await once(socket, 'connect')
  }
  assert.ok(first.closed)
  assert.equal(await bodyOf(await ask('/')), 'hello')
  for (const socket of silent) socket.destroy()
})

test('adds what the rule gives, in place of what a page sends, and keeps our own sign-in from the server', async () => {
  const { headers } = JSON.parse(await bodyOf(await ask('/echo', { 'x-key': 'forged', 'X-Other': 'kept' })))
  assert.equal(headers['x-key'], 'key of me')
  assert.equal(headers['x-other'], 'kept')
  assert.equal(headers['proxy-authorization'], undefined)

  await assert.rejects(ask('/no'))
  await assert.rejects(ask('/', { Origin: 'https://server.example' }), 'from a page elsewhere')
  assert.equal((await ask('/asks-for-a-password')).statusCode, 502)
  assert.equal(Buffer.from(String((await ask('/name')).headers['x-name']), 'latin1').toString(), 'Grüße')
  await assert.rejects(ask('/odd'), 'a status that is none')
  await assert.rejects(ask('/x', {}, `127.0.0.1:${proxy.port}`), 'not to itself')
  await assert.rejects(ask('/', {}, '127.0.0.1:1'), 'a server that is not there')
})

test('a port that changed hands while the connection was made gets nothing', async () => {
  seen.length = 0
  for (const method of ['GET', 'PUT']) {
    goneAfter = 1
    const asking = request({ ...options('/gone', { 'X-Method': method }), method }).end(method === 'PUT' ? 'a key' : '')
    await assert.rejects(once(asking, 'response'))
  }
  const socket = connect(proxy.port, '127.0.0.1')
  goneAfter = 1
  const sign = `Proxy-Authorization: ${signedIn}\r\nConnection: Upgrade\r\nUpgrade: websocket`
  socket.write(`GET http://127.0.0.1:${port}/gone HTTP/1.1\r\nHost: x\r\nOrigin: http://localhost\r\n${sign}\r\n\r\n`)
  await once(socket.resume(), 'close')
  assert.deepEqual([seen, goneAfter], [[], -1])
})

test('streams both ways: events at once, a body as it comes', async () => {
  const events = await ask('/events')
  assert.equal(String((await once(events, 'data'))[0]), 'data: first\n\n')
  events.destroy()
  await once(server, 'gone')

  const sent = request(options('/length', {}))
  sent.write('a'.repeat(300_000))
  sent.end('b')
  const [answered] = (await once(sent, 'response')) as [IncomingMessage]
  assert.equal(await bodyOf(answered), '300001')

  const refused = request({ ...options('/length', {}), path: `http://127.0.0.1:${port}/too-large` })
  refused.on('error', () => {}).end('a'.repeat(30_000_000))
  const [answer] = (await once(refused, 'response')) as [IncomingMessage]
  assert.equal(answer.statusCode, 413)
})

test('WebSockets pass through a tunnel, with the headers of the rule', async () => {
  const socket = connect(proxy.port, '127.0.0.1')
  socket.write(`CONNECT 127.0.0.1:${port} HTTP/1.1\r\nProxy-Authorization: ${signedIn}\r\n\r\n`)
  assert.match(String((await once(socket, 'data'))[0]), / 200 /)
  const path = '//127.0.0.1:1/socket' // no other host's
  const asks = 'Connection: Upgrade\r\nUpgrade: websocket\r\nOrigin: http://localhost\r\nX-Key: forged'
  socket.write(`GET ${path} HTTP/1.1\r\nHost: x\r\n${asks}\r\n\r\n`)
  assert.match(String((await once(socket, 'data'))[0]), / 101 .*x-got: key of me/is)
  socket.write('ping')
  assert.equal(String((await once(socket, 'data'))[0]), 'ping')
  socket.destroy()
})

test('a session with a SOCKS server of its own goes by that', async (t) => {
  const asked: string[] = []
  const socks = createSocketServer((socket) => {
    socket.once('data', () => {
      socket.write(Uint8Array.of(5, 0))
      socket.once('data', (bytes: Buffer) => {
        asked.push(bytes.subarray(3, 8).join(' '))
        const onward = connect(bytes.readUInt16BE(bytes.length - 2), '127.0.0.1')
        socket.write(Uint8Array.of(5, 0, 0, 1, 0, 0, 0, 0, 0, 0))
        socket.pipe(onward).pipe(socket)
      })
    })
  })
  t.after(() => socks.close())
  server5 = readProxyServer(`socks5://127.0.0.1:${await listen(socks)}`)
  assert.equal(await bodyOf(await ask('/')), 'hello')
  assert.deepEqual(asked, ['1 127 0 0 1'])
  server5 = undefined
})

function answer(incoming: IncomingMessage, response: ServerResponse) {
  seen.push(`${incoming.method} ${incoming.url}`)
  if (incoming.url === '/echo') return response.end(JSON.stringify({ headers: incoming.headers }))
  if (incoming.url === '/asks-for-a-password') return response.writeHead(407).end()
  if (incoming.url === '/too-large') return response.writeHead(413).end()
  if (incoming.url === '/name') return incoming.socket.end('HTTP/1.1 200 OK\r\nX-Name: Grüße\r\n\r\n')
  if (incoming.url === '/odd') return incoming.socket.end('HTTP/1.1 099 Odd\r\n\r\n')
  if (incoming.url === '/events') {
    response.on('close', () => server.emit('gone'))
    return response.writeHead(200, { 'Content-Type': 'text/event-stream' }).write('data: first\n\n')
  }
  if (incoming.url === '/length') {
    let length = 0
    incoming.on('data', (chunk) => {
      length += chunk.length
    })
    return incoming.on('end', () => response.end(String(length)))
  }
  response.end('hello')
}

async function listen(listening: ReturnType<typeof createSocketServer>) {
  await once(listening.listen(0, '127.0.0.1'), 'listening')
  return (listening.address() as AddressInfo).port
}

function options(path: string, headers: Record<string, string>, at = `127.0.0.1:${port}`) {
  return {
    host: '127.0.0.1',
    port: proxy.port,
    method: path === '/length' ? 'POST' : 'GET',
    path: `http://${at}${path}`,
    headers: { Host: at, 'Proxy-Authorization': signedIn, 'Sec-Fetch-Site': 'same-origin', ...headers },
    agent: false as const,
  }
}

async function ask(path: string, headers: Record<string, string> = {}, at?: string): Promise<IncomingMessage> {
  const [response] = await once(request(options(path, headers, at)).end(), 'response')
  return response
}

async function bodyOf(response: IncomingMessage) {
  return (await response.toArray()).join('')
}

/** Says something to the proxy and reads until it has no more to say. */
async function say(text: string) {
  const socket = connect(proxy.port, '127.0.0.1')
  let got = ''
  socket.on('data', (chunk) => {
    got += chunk
    socket.end()
  })
  socket.on('error', () => {})
  socket.write(text)
  await once(socket, 'close')
  return got
}
