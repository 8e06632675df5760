import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, get, type IncomingMessage, request } from 'node:http'
import { type AddressInfo, connect, createServer as createPort } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openGateway } from './gateway.ts'

/** A companion that answers by its socket, and the gateway before it. */
async function openBoth(t: TestContext, { silenceMs = 30_000 } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'gateway-'))
  const companion = createServer()
  const socketPath = join(folder, 'origin.sock')
  await once(companion.listen(socketPath), 'listening')
  const port = await freePort()
  const facts = { isAlive: true }
  const gateway = await openGateway({ target: { pid: 1, socketPath }, port, isAlive: () => facts.isAlive, silenceMs })
  t.after(async () => {
    await gateway.close()
    companion.closeAllConnections()
    companion.close()
    rmSync(folder, { recursive: true })
  })
  return { companion, port, facts, gateway, url: `http://127.0.0.1:${port}` }
}

async function freePort() {
  const server = createPort().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  await new Promise((done) => server.close(done))
  return port
}

const heads = ({ method, url, headers }: IncomingMessage) => ({ method, url, headers })

test('a request goes on as it came but for what is said to the next hop alone, and so does its answer', async (t) => {
  const { companion, url } = await openBoth(t)
  companion.on('request', async (asked: IncomingMessage, answer) => {
    const body = Buffer.concat(await asked.toArray()).toString()
    answer.writeHead(201, { 'x-kept': '1', 'x-hop': '1', connection: 'x-hop', 'set-cookie': ['a=1', 'b=2'] })
    answer.end(JSON.stringify({ ...heads(asked), body }))
  })
  const asking = request(`${url}/a%20b?c=//d`, {
    method: 'GET',
    headers: {
      host: 'phone.example',
      connection: 'x-mine',
      'x-mine': '1',
      'x-own': '2',
      'transfer-encoding': 'chunked',
    },
  })
  asking.end('GET /other HTTP/1.1\r\n\r\n')
  const [answer] = (await once(asking, 'response')) as [IncomingMessage]
  const came = JSON.parse(Buffer.concat(await answer.toArray()).toString())
  assert.deepEqual([came.method, came.url, came.headers.host], ['GET', '/a%20b?c=//d', 'phone.example'])
  assert.deepEqual([came.headers['x-own'], came.headers['x-mine']], ['2', undefined])
  // What a body says is never taken for a request of its own.
  assert.equal(came.body, 'GET /other HTTP/1.1\r\n\r\n')
  assert.deepEqual([answer.statusCode, answer.headers['x-kept'], answer.headers['x-hop']], [201, '1', undefined])
  assert.deepEqual(answer.headers['set-cookie'], ['a=1', 'b=2'])
})

test('nothing gets through once the companion is gone or silent, or the gateway refuses', async (t) => {
  const { companion, url, facts, gateway, port } = await openBoth(t, { silenceMs: 50 })
  const refused = async () => {
    const [answer] = (await once(get(url, { agent: false }), 'response')) as [IncomingMessage]
    return [answer.statusCode, answer.headers['cache-control'], JSON.parse((await answer.toArray()).join(''))]
  }
  const refusal = [503, 'private, no-store', { error: 'companion origin unavailable' }]
  assert.deepEqual(await refused(), refusal)
  companion.on('request', (_, answer) => answer.end('hello'))
  assert.equal(await (await fetch(url)).text(), 'hello')
  facts.isAlive = false
  assert.deepEqual(await refused(), refusal)
  facts.isAlive = true
  await assert.rejects(openGateway({ target: { pid: 1, socketPath: '/none' }, port, isAlive: () => true }), {
    code: 'EADDRINUSE',
  })
  gateway.refuse()
  assert.deepEqual(await refused(), refusal)
})

test('an answer arrives also where its body wasn’t wanted, and one that breaks off doesn’t look whole', async (t) => {
  const { companion, url } = await openBoth(t)
  companion.once('request', (_, answer) => answer.writeHead(413).end('too big'))
  const big = await fetch(url, { method: 'POST', body: new Uint8Array(2 ** 22) })
  assert.deepEqual([big.status, await big.text()], [413, 'too big'])
  companion.on('request', (_, answer) => {
    answer.write('half')
    setImmediate(() => answer.destroy())
  })
  await assert.rejects(fetch(url).then((answer) => answer.text()))
})

test('a WebSocket goes both ways until the gateway refuses, and nothing else is taken for one', async (t) => {
  const { companion, port, gateway } = await openBoth(t)
  companion.on('upgrade', (asked, socket, head) => {
    if (asked.url === '/no') return socket.end('HTTP/1.1 403 Forbidden\r\ncontent-length: 0\r\n\r\n')
    socket.write('HTTP/1.1 101 Yes\r\nupgrade: websocket\r\nconnection: Upgrade\r\nset-cookie: a=1\r\n\r\nfirst ')
    socket.write(head)
    socket.pipe(socket)
  })
  const open = (line: string, kind = 'websocket') => {
    const socket = connect(port, '127.0.0.1')
    socket
      .setEncoding('utf8')
      .write(`${line} HTTP/1.1\r\nhost: a\r\nconnection: Upgrade\r\nupgrade: ${kind}\r\n\r\nhead `)
    return socket
  }
  for (const socket of [open('POST /'), open('GET /', 'h2c'), open('GET /no')])
    assert.equal((await socket.toArray()).join(''), '')

  const socket = open('GET /')
  let heard = ''
  socket.on('data', (part) => {
    heard += part
  })
  while (!heard.endsWith('head ')) await once(socket, 'data')
  assert.equal(heard, 'HTTP/1.1 101 Yes\r\nupgrade: websocket\r\nconnection: Upgrade\r\n\r\nfirst head ')
  socket.write('again')
  while (!heard.endsWith('again')) await once(socket, 'data')
  gateway.refuse()
  await once(socket, 'close')
})
