import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { Duplex } from 'node:stream'
import { type TestContext, test } from 'node:test'
import { createNetworkSockets } from '../../../platform/linux/profiles/network-fetch.ts'
import { type Line, takeWebSocket } from '../../../server/web-socket.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { runDeviceLink } from './device-link.ts'
import type { SiteEgress } from './egress.ts'
import { createLinkMux, type LinkMux } from './link-mux.ts'

const openSocket = createNetworkSockets({
  way: Promise.resolve(() => undefined),
  ownPorts: { hostFor: (host) => host, isTaken: () => false } as Parameters<typeof createNetworkSockets>[0]['ownPorts'],
  log: assert.fail,
})

/** A Cloud that takes this computer's link, unless it is to answer otherwise, and the link. */
async function open(t: TestContext, answer: 'takes' | 'refuses' | 'nothing' = 'takes') {
  const clock = createMadeUpClock()
  const server = createServer()
  const connections = new Set<Socket>()
  const cloud: { headers?: IncomingHttpHeaders; line?: Line; mux?: LinkMux } = {}
  server.on('connection', (socket) => {
    connections.add(socket)
    socket.on('close', () => connections.delete(socket))
  })
  server.on('upgrade', (request, socket) => {
    cloud.headers = request.headers
    if (answer === 'refuses') socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
    if (answer !== 'takes') return void socket.resume().on('end', () => socket.end())
    const line = takeWebSocket(request, socket, (message) => mux.receive(message))
    const mux = createLinkMux({ send: line.send })
    Object.assign(cloud, { line, mux })
    line.send('{"t":"hello","seenAs":"198.51.100.7"}')
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  t.after(() => {
    for (const socket of connections) socket.destroy()
    server.close()
  })

  const lent = { internet: true, chrome: true, botBrowser: true }
  const visits: string[] = []
  const opened: string[] = []
  const stop = new AbortController()
  const site = () => new Duplex({ read() {}, write: (_bytes, _encoding, done) => done() })
  let pages: SiteEgress | undefined
  const run = () =>
    runDeviceLink(
      {
        url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}/link`,
        headers: { cookie: 'session=1', 'x-kiv-computer-secret': 's'.repeat(64) },
        signal: stop.signal,
        account: 'ana',
        lends: () => lent,
        opened: () => void opened.push('opened'),
        visited: ({ host = 'chrome', refused = 'ok' }) => void visits.push(`${host} ${refused}`),
        traffic() {},
      },
      {
        openSocket,
        egress: {
          ownPorts: async () => [8799],
          resolve: async (host) => [host === 'home.example' ? '198.51.100.7' : '93.184.215.14'],
          connect: (() => {
            const socket = site()
            process.nextTick(() => socket.emit('connect'))
            return socket
          }) as unknown as NonNullable<Parameters<typeof runDeviceLink>[1]['egress']['connect']>,
        },
        chrome: { open: async () => ({ socket: site() }) },
        browsers: {
          async open(_profile, egress) {
            pages = egress
            return { socket: site() }
          },
        },
        clock,
      },
    )
  return { cloud, clock, connections, lent, visits, opened, stop, run, pages: () => pages as SiteEgress }
}

async function until(isSo: () => unknown) {
  while (!isSo()) await settle()
}

test('a Cloud reaches only what is lent at that moment, and each site is noted', async (t) => {
  const { cloud, lent, visits, opened, stop, run, pages } = await open(t)
  const ended = run()
  await until(() => opened.length)
  const { mux, headers } = cloud
  assert.ok(mux)
  assert.deepEqual([headers?.cookie, headers?.['x-kiv-computer-secret']], ['session=1', 's'.repeat(64)])
  const ask = async (target: Parameters<LinkMux['open']>[0]) => {
    const answer = await mux.open(target)
    return 'join' in answer ? 'ok' : Object.values(answer)[0]
  }
  const all = () =>
    Promise.all([
      ask({ host: 'web.example', port: 443 }),
      ask({ host: 'home.example', port: 443 }),
      ask({ chrome: true }),
      ask({ browser: 'bot-a' }),
    ])
  const visit = async (host: string, port: number) => Object.keys(await pages().open({ host, port }))[0]
  assert.deepEqual(await all(), ['ok', 'home-network', 'ok', 'ok'])
  assert.deepEqual(visits.splice(0).sort(), ['chrome ok', 'home.example home-network', 'web.example ok'])
  const { socket: page } = await pages().open({ host: 'localhost', port: 3100 })
  assert.ok(page)
  assert.equal(await visit('localhost', 8799), 'refused')
  assert.deepEqual(visits.splice(0), ['localhost ok', 'localhost port'])

  lent.internet = lent.botBrowser = false
  assert.deepEqual(await all(), ['not-lent', 'not-lent', 'ok', 'not-lent'])
  assert.equal(await visit('localhost', 3100), 'refused')
  lent.botBrowser = true
  stop.abort()
  assert.deepEqual(await ended, { code: 1000, reason: 'stopped' })
  assert.equal(page.destroyed, true, 'a page goes on')
  assert.equal(await visit('localhost', 3100), 'refused')
  assert.deepEqual(await run(), { code: 1000, reason: 'stopped' })
})

test('a link ends as the Cloud says, or once that says nothing, and leaves no connection behind', async (t) => {
  const asleep = await open(t)
  const sleeps = asleep.run()
  await until(() => asleep.opened.length)
  asleep.cloud.line?.close(4001)
  assert.equal((await sleeps).code, 4001)

  const refusing = await open(t, 'refuses')
  assert.equal((await refusing.run()).code, 1006)

  const silent = await open(t)
  const mute = await open(t, 'nothing')
  for (let tries = 0; tries < 3; tries += 1) {
    const [falls, never] = [silent.run(), mute.run()]
    await until(() => silent.opened.length > tries && mute.connections.size === 1)
    // All that it had to say has come.
    for (let turns = 0; turns < 20; turns += 1) await settle()
    await silent.clock.pass(30_000)
    await mute.clock.pass(15_000)
    assert.deepEqual(await falls, { code: 1006, reason: 'silent' })
    assert.deepEqual(await never, { code: 1006, reason: 'timeout' })
    await until(() => silent.connections.size + mute.connections.size === 0)
  }
})
