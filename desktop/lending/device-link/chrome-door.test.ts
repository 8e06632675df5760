import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createChromeDoor } from './chrome-door.ts'
import { rewriteHandshake } from './handshake.ts'

const lines = (...all: string[]) => all.join('\r\n')
const UPGRADE = ['Upgrade: websocket', 'Connection: keep-alive, Upgrade']

test('a browser is told only of sockets that drive it, at its own address and from nowhere', () => {
  const target = { port: 9222, path: '/devtools/browser/REAL' }
  const rewrite = (...head: string[]) => rewriteHandshake(lines(...head), target)
  const asked = lines('Host: 127.0.0.1:9222', ...UPGRADE, '', '')
  for (const [from, to] of [
    ['/devtools/browser/TOKEN', '/devtools/browser/REAL'],
    ['/devtools/browser?x=1', '/devtools/browser/REAL'],
    ['/devtools/page/AB12', '/devtools/page/AB12'],
  ])
    assert.equal(
      rewrite(`GET ${from} HTTP/1.1`, 'host: cloud.example', 'Origin: https://cloud.example', ...UPGRADE),
      `GET ${to} HTTP/1.1\r\n${asked}`,
    )
  const first = 'GET /devtools/browser/x HTTP/1.1'
  for (const head of [
    ['GET /json/new?https://a.example HTTP/1.1', ...UPGRADE],
    ['GET /devtools/browsers HTTP/1.1', ...UPGRADE],
    ['GET /devtools/page/AB12?x=1 HTTP/1.1', ...UPGRADE],
    ['POST /devtools/browser/x HTTP/1.1', ...UPGRADE],
    ['GET /devtools/browser/x HTTP/1.0', ...UPGRADE],
    [first, 'Connection: Upgrade'],
    [first, 'Upgrade: websocket'],
    [first, 'Upgrade: websocket', 'Connection: close'],
    [first, ...UPGRADE, 'X-A: 1\nOrigin: https://a.example'],
    [first, ...UPGRADE, 'X-A: 1\rOrigin: https://a.example'],
    [first, ...UPGRADE, ' folded: 1'],
    [first, ...UPGRADE, 'no colon'],
  ])
    assert.equal(rewrite(...head), undefined, head.join(' | '))
})

/** A browser that answers a request so, says bye to whatever follows, and the door to it. */
async function openBrowser(t: TestContext, answer: string, isAnothers = () => false) {
  const folder = mkdtempSync(join(tmpdir(), 'door-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const heard: string[] = []
  const server = createServer((client) => {
    client.on('error', () => {})
    client.on('data', (bytes) => {
      heard.push(bytes.toString())
      if (heard.length > 1 || !answer) client.end('bye')
      else client.write(answer)
    })
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const profile = (name: string, at: number) => {
    mkdirSync(join(folder, name))
    writeFileSync(join(folder, name, 'DevToolsActivePort'), `${at}\n/devtools/browser/REAL`)
    return join(folder, name)
  }
  t.after(() => server.close())
  return {
    heard,
    /** One browser left its file behind as it ended. */
    door: createChromeDoor([join(folder, 'none'), profile('yesterday', 1), profile('now', port)], { isAnothers }),
    head: lines('GET /devtools/browser/REAL HTTP/1.1', `Host: 127.0.0.1:${port}`, ...UPGRADE, '', ''),
  }
}
const asking = lines('GET /devtools/browser/x HTTP/1.1', 'Host: a.example', ...UPGRADE, '', '')

test('the browser hears nothing but an accepted request, and what follows only once it has agreed', async (t) => {
  const agreed = 'HTTP/1.1 101 Switching Protocols\r\n\r\n'
  const REFUSED = 'HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\nConnection: close\r\n\r\n'
  const missing = 'HTTP/1.1 404 Not Found\r\n\r\n'
  /** `hears` is what the browser hears behind the head, if it hears anything. */
  for (const { says, ends, answer = agreed, hears, gets } of [
    { says: `${asking}more`, hears: 'more', gets: `${agreed}bye` },
    { says: `${asking}GET /json/list HTTP/1.1\r\n\r\n`, answer: missing, hears: '', gets: missing },
    { says: asking, answer: '', hears: '', gets: 'bye' },
    { says: 'GET /json/new?x HTTP/1.1\r\nHost: a\r\n\r\n', gets: REFUSED },
    { says: `${asking.slice(0, -2)}X: ${'x'.repeat(16_384)}\r\n\r\n`, gets: REFUSED },
    { says: 'GET /devtools/browser/x HTT', ends: true, gets: '' },
  ]) {
    const browser = await openBrowser(t, answer)
    const { socket } = await browser.door.open()
    assert.ok(socket)
    if (ends) socket.end(says)
    else socket.write(says)
    assert.equal((await socket.toArray()).join(''), gets)
    if (!socket.closed) await once(socket, 'close')
    assert.equal(browser.heard.join(''), hears === undefined ? '' : browser.head + hears)
  }

  const { door, heard } = await openBrowser(t, agreed)
  const { socket } = await door.open()
  socket?.write(Buffer.alloc(16_385, 'x'))
  await assert.rejects(async () => socket?.toArray(), /Premature close/)
  assert.deepEqual(heard, [])
  assert.deepEqual(await createChromeDoor(['/nowhere']).open(), { failed: 'no-chrome' })
  const taken = await openBrowser(t, agreed, () => true)
  assert.deepEqual(await taken.door.open(), { failed: 'no-chrome' }, 'another user has its port')
})
