import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isNamedFromNear } from './near.ts'

test('a private address is taken for the way here only from a network that it can lead from', () => {
  const own = [
    { address: '::1', cidr: '::1/128', family: 'IPv6', internal: true },
    { address: '198.51.100.7', cidr: '198.51.100.7/24', family: 'IPv4' },
    { address: '2001:db8:0:a01::7', cidr: '2001:db8:0:a01::7/64', family: 'IPv6' },
  ]
  const interfaces = () => ({ eth0: own }) as never
  const isNear = (host: string, from?: string, before?: string) =>
    isNamedFromNear({ host, ...(before && { 'x-forwarded-for': before }) }, from, interfaces)

  const near = ['::ffff:192.168.1.9', '127.0.0.1', 'fe80::1%eth0', '100.70.1.2', '198.51.100.9', '2001:db8:0:2::9']
  const far = ['203.0.113.9', '::ffff:203.0.113.9', '2001:db8:1:a01::9']
  for (const host of ['192.168.1.20:8799', 'garage.local', 'garage.tail1234.ts.net', '[fd00::1]:8799']) {
    for (const from of near) assert.ok(isNear(host, from) && isNear(host, '127.0.0.1', `10.0.0.3, ${from}`), from)
    for (const from of far) assert.ok(!isNear(host, from) && !isNear(host, '127.0.0.1', `10.0.0.3, ${from}`), from)
  }
  assert.ok(isNear('garage.example', '203.0.113.9'), 'that leads here from anywhere')
  assert.ok(isNear('192.168.1.20'), 'it came by no socket')
})
