import assert from 'node:assert/strict'
import { once } from 'node:events'
import { type AddressInfo, connect, createServer, Socket } from 'node:net'
import type { NetworkInterfaceInfo } from 'node:os'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { ownAddresses, ownTailnetAddresses } from './address-classes.ts'
import { createDeviceEgress, type EgressNeeds, homeNetworks, refusalOf } from './egress.ts'

const entry = (address: string, bits: number, family: 'IPv4' | 'IPv6' = 'IPv4', cidr = `${address}/${bits}`) =>
  ({ address, cidr, family }) as NetworkInterfaceInfo
const interfaces = {
  lan: [entry('192.168.1.20', 24), entry('2a02:8109:aa:bb::20', 64, 'IPv6')],
  vpn: [entry('203.0.113.9', 0, 'IPv4', '0.0.0.0/0')],
  tailscale0: [entry('100.101.102.103', 32), entry('fd7a:115c:a1e0::5', 128, 'IPv6')],
}
const SEEN_AS = '198.51.100.7'
const OWN_PORTS = [8799, 9222]

const AT_HOME = [
  ...['127.0.0.1', '::1', '::ffff:127.0.0.1', '10.0.0.8', '172.16.4.4', '192.168.1.1', '192.168.1.20', '100.64.3.3'],
  ...['fd7a:115c:a1e0::1', '203.0.113.9', '2a02:8109:aa:bb::99', SEEN_AS, '64:ff9b::10.0.0.1', '2002:c0a8:101::'],
]
const PUBLIC = ['93.184.215.14', '2606:2800:21f:cb07::1', '203.0.113.10']
const NEVER = {
  'link-local': ['169.254.10.1', 'fe80::1', 'fe80::1%eth0'],
  metadata: ['169.254.169.254', 'fd00:ec2::254', '100.100.100.200', '64:ff9b::a9fe:a9fe', '::ffff:169.254.169.254'],
  reserved: ['0.0.0.0', '224.0.0.251', '198.18.0.1', '::', 'ff02::1', '2001::1', '64:ff9b:1::1', 'no address'],
}

test('sites at home are reached on any port but the app’s, those elsewhere on the web’s, and some never', () => {
  const refusal = (port: number, addresses: string[], isNamed = false) =>
    refusalOf(port, addresses, {
      own: ownAddresses(interfaces),
      home: homeNetworks(interfaces, SEEN_AS),
      tailnet: ownTailnetAddresses(interfaces),
      ownPorts: OWN_PORTS,
      isNamed,
    })
  const expected = (address: string, cases: Record<number, string | undefined>, isNamed = false) => {
    for (const [port, why] of Object.entries(cases))
      assert.equal(refusal(Number(port), [address], isNamed), why, `${address} on ${port}`)
  }
  for (const address of AT_HOME) {
    expected(address, { 80: undefined, 443: undefined, 5173: undefined, 8799: 'port', 9222: 'port' })
    expected(address, { 443: 'home-network', 8799: 'home-network' }, true)
  }
  // The person's other computers open the app's server there, on a port of Tailscale's.
  for (const address of ['100.101.102.103', '::ffff:100.101.102.103', 'fd7a:115c:a1e0::5'])
    expected(address, { 443: 'port', 8443: 'port', 5173: 'port' })
  for (const address of PUBLIC) {
    const cases = { 80: undefined, 443: undefined, 22: 'port', 8443: 'port', 8799: 'port' }
    expected(address, cases)
    expected(address, cases, true)
  }
  for (const [why, addresses] of Object.entries(NEVER))
    for (const address of addresses) expected(address, { 80: why, 443: why, 5173: why })
  assert.equal(refusal(3100, ['93.184.215.14', '10.0.0.8']), 'port', 'every address must pass')
})

const NAMES: Readonly<Record<string, string[]>> = {
  'home.example': ['192.168.1.1'],
  'both.example': ['93.184.215.14', '10.0.0.8'],
  'web.example': ['93.184.215.14'],
}

function open(more: Partial<EgressNeeds> = {}) {
  const asked: string[] = []
  const dialled: object[] = []
  const clock = createMadeUpClock()
  const egress = createDeviceEgress({
    ownPorts: async () => OWN_PORTS,
    seenAs: () => undefined,
    interfaces: () => interfaces,
    async resolve(host) {
      asked.push(host)
      return NAMES[host] ?? []
    },
    connect: ((options: object) => {
      dialled.push(options)
      return new Socket()
    }) as typeof connect,
    clock,
    ...more,
  })
  return { egress, asked, dialled, clock }
}

test('only what was judged is connected, and no name leads home but localhost', async () => {
  const { egress, asked, dialled } = open()
  for (const [host, port, answer] of [
    ['home.example', 443, { refused: 'home-network' }],
    ['both.example', 443, { refused: 'home-network' }],
    ['web.example', 8080, { refused: 'port' }],
    ['localhost', 8799, { refused: 'port' }],
    ['127.0.0.1', 9222, { refused: 'port' }],
    ['nobody.example', 443, { failed: 'unreachable' }],
    ['', 443, { refused: 'reserved' }],
    ['x'.repeat(256), 443, { refused: 'reserved' }],
    ['web.example', 443.5, { refused: 'reserved' }],
    [['web.example'], 443, { refused: 'reserved' }],
  ] as const)
    assert.deepEqual(await egress.open({ host, port }), answer, `${host}:${port}`)
  assert.deepEqual(asked, ['home.example', 'both.example', 'web.example', 'nobody.example'])
  assert.deepEqual(dialled, [])

  const unreadable = open({ ownPorts: () => Promise.reject(new Error('no room')) })
  assert.deepEqual(await unreadable.egress.open({ host: 'localhost', port: 5173 }), { refused: 'port' })
  const late = unreadable.egress.open({ host: 'web.example', port: 443 })
  await unreadable.clock.pass(10_000)
  assert.deepEqual(await late, { failed: 'timeout' })
  const [{ lookup }] = unreadable.dialled as [{ lookup: (host: string, options: object, found: unknown) => void }]
  lookup('web.example', { all: true }, (_: null, found: object[]) =>
    assert.deepEqual(found, [{ address: '93.184.215.14', family: 4 }]),
  )
})

test('a site on this computer is reached by its name, and may go on after it has heard everything', async () => {
  const site = createServer({ allowHalfOpen: true }, (client) => {
    client.resume().on('end', () => client.end('heard'))
  })
  site.listen(0, '127.0.0.1')
  await once(site, 'listening')
  const { port } = site.address() as AddressInfo
  const { egress } = open({ connect })
  const { socket } = await egress.open({ host: 'app.localhost.', port })
  assert.ok(socket)
  assert.equal((await socket.end().toArray()).join(''), 'heard')
  const { egress: wary } = open({ connect, isAnothers: (address) => address === '127.0.0.1' })
  assert.deepEqual(await wary.open({ host: '127.0.0.1', port }), { refused: 'port' }, 'another user took it')
  assert.deepEqual(await wary.open({ host: 'localhost', port }), { failed: 'refused' })
  site.close()
  await once(site, 'close')
  assert.deepEqual(await egress.open({ host: 'localhost', port }), { failed: 'refused' })
})
