import assert from 'node:assert/strict'
import { subscribe, unsubscribe } from 'node:diagnostics_channel'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, request } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createCodes } from './codes.ts'
import { openDevices } from './devices.ts'
import { createDoor } from './door.ts'
import { phoneRequests } from './phone-requests.ts'
import { createVisits } from './visits.ts'

test('a code lets one device in, the one before a fresh one still does, and guessing ends both', () => {
  let now = 0
  const codes = createCodes({ now: () => now })
  const shown = () => codes.shown()?.code
  const token = () => codes.shown()?.token
  codes.open()
  const [first, firstToken] = [shown(), token()]
  codes.renew()
  assert.notEqual(token(), firstToken)
  codes.close(firstToken)
  assert.ok(codes.redeem(first), 'an older one closes no newer one')
  assert.deepEqual([codes.shown(), codes.redeem(first)], [null, false])

  codes.open()
  for (let guesses = 0; guesses < 10; guesses += 1) codes.redeem('no code')
  assert.equal(codes.shown(), null)
  codes.open()
  now += 600_000
  assert.deepEqual([codes.shown(), codes.redeem(undefined)], [null, false])
})

test('devices stay known, none by its own secret, and a list that can’t be read stays until the next one begins', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'devices-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'companion/devices.json')
  let now = 5
  const open = () => openDevices(path, () => now)
  const { device, token } = open().add({ name: 'Phone', platform: 'ios' })
  assert.equal(statSync(path).mode & 0o777, 0o600)
  assert.ok(!readFileSync(path, 'utf8').includes(token))
  writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, 'utf8')), more: 'kept' }))

  const devices = open()
  assert.equal(devices.of(`${token}x`), undefined)
  now += 60_000
  devices.of(token)
  assert.equal(open().find(device.id)?.lastSeenAt, now)
  assert.equal(JSON.parse(readFileSync(path, 'utf8')).more, 'kept')
  devices.remove(device.id)
  assert.equal(open().of(token), undefined)

  writeFileSync(path, '{not json')
  const damaged = open()
  assert.ok(damaged.isUnreadable())
  assert.throws(() => damaged.remove(device.id), /could not be read/)
  assert.equal(readFileSync(path, 'utf8'), '{not json')
  const next = damaged.add({ name: 'Phone', platform: 'ios' })
  assert.ok(open().of(next.token))
  assert.equal(readFileSync(`${path}.kept-${now}`, 'utf8'), '{not json')
})

test('phones reach this computer’s server as themselves, until they are taken off', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'companion-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const asked: unknown[] = []
  const server = createServer(({ url, headers }, response) => {
    asked.push([url, headers['x-marlzelk-companion'], headers.cookie])
    // Whoever listens does so without an end.
    const status = url === '/api/early' ? 401 : 200
    response.writeHead(status, { 'content-type': 'text/plain', 'set-cookie': 'a=b' }).write('first')
    if (url !== '/api/events') response.end()
  })
  server.on('upgrade', ({ headers }, socket) => {
    socket.write(
      `HTTP/1.1 101 Yes\r\nupgrade: websocket\r\nconnection: upgrade\r\n\r\n${headers['x-marlzelk-companion']}`,
    )
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')

  const [devices, codes, visits] = [openDevices(join(folder, 'devices.json')), createCodes(), createVisits()]
  const room = (from: 'near' | 'anywhere') =>
    phoneRequests({
      ...{ from, devices, codes, visits, version: '1' },
      saveKey: async (patch) => ({ status: 200, body: patch }),
      server: { port: (server.address() as AddressInfo).port, token: () => 'companion' },
    })
  const doors = (['near', 'anywhere'] as const).map((from) => {
    const path = join(folder, `${from}.sock`)
    const door = createDoor(room(from), { path })
    door.open()
    return { door, path }
  })
  t.after(() => {
    for (const { door } of doors) door.close()
    server.close()
    server.closeAllConnections()
  })
  const [near, anywhere] = doors.map(({ path }) => path)
  const { device, token } = devices.add({ name: 'Phone', platform: 'ios' })
  async function ask(socketPath: string | undefined, path: string, more: object = {}, method = 'GET') {
    const headers = { authorization: `Bearer ${token}`, cookie: 'c=d', ...more }
    const asking = request({ socketPath, path, headers, method }).end()
    const [answer] = (await once(asking, 'response')) as [IncomingMessage]
    return answer
  }

  // Whoever breaks off leaves the door open.
  const half = connect(near as string)
  half.write('POST /api/pair HTTP/1.1\r\nhost: x\r\ncontent-length: 9\r\n\r\n{')
  await once(half, 'connect')
  half.destroy()
  const { statusCode, headers } = await ask(near, '/api/bots?all=1')
  assert.deepEqual([statusCode, headers['set-cookie']], [200, undefined])
  assert.deepEqual(asked, [['/api/bots?all=1', 'companion', undefined]])
  assert.equal((await ask(near, '/api/bots', { authorization: 'Bearer other' })).statusCode, 401)
  assert.equal(
    (await ask(near, '/api/early')).statusCode,
    502,
    'a server that doesn’t know the companion yet unpairs no phone',
  )

  const desktop = connect(near as string)
  const wish = `authorization: Bearer ${token}\r\nconnection: upgrade\r\nupgrade: websocket`
  desktop.write(`GET /vps-viewer/1 HTTP/1.1\r\nhost: x\r\n${wish}\r\n\r\n`)
  let said = ''
  for await (const part of desktop.setEncoding('utf8')) {
    said += part
    if (said.endsWith('companion')) break
  }
  assert.match(said, /^HTTP\/1\.1 101 /)

  const before = asked.length
  for (const path of ['/api/%63onfig', '/api/bots%2F..%2Fconfig/', '/api//Config']) await ask(near, path, {}, 'PUT')
  assert.equal(asked.length, before, 'other settings than keys can only be changed at the computer')
  const broken = connect(near as string)
  broken.end('GET http://[ HTTP/1.1\r\nhost: x\r\nconnection: upgrade\r\nupgrade: websocket\r\n\r\n')
  await broken.toArray()
  assert.equal((await ask(near, '/vps-viewer/')).statusCode, 200)
  devices.change(device.id, { cloudDesktop: false })
  assert.equal((await ask(near, '/vps-viewer/')).statusCode, 403)
  const barred = asked.length
  for (const path of ['/vps-viewer/..%2Fapi/', '/vps-viewer/../api/']) await ask(near, path)
  assert.doesNotMatch(JSON.stringify(asked.slice(barred)), /viewer/, 'nor by an address written otherwise')

  const listening = await ask(anywhere, '/api/events')
  assert.deepEqual(visits.devices(), [device.id])
  const cut = once(listening, 'error')
  visits.end(device.id)
  await cut
  // Where it is shown out just as the server answers it, all others go on.
  const showOut = (told: unknown) => Object(told).request.path === '/api/late' && visits.end(device.id)
  subscribe('http.client.response.finish', showOut)
  await assert.rejects(ask(near, '/api/late'))
  unsubscribe('http.client.response.finish', showOut)
  devices.change(device.id, { routes: 'local' })
  assert.equal((await ask(anywhere, '/api/bots')).statusCode, 403)
  assert.equal((await ask(near, '/api/bots')).statusCode, 200)
})
