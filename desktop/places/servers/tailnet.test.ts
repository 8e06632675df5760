import assert from 'node:assert/strict'
import { test } from 'node:test'
import { sameTailnet, tailnetHosts, tailnetInterfaceAddresses, tailnetMismatch, tailnetSuffix } from './tailnet.ts'

test('a name tells its tailnet, unless it is that tailnet’s own', () => {
  const names: readonly (readonly [string, string | undefined])[] = [
    ['Desk.Tail1.ts.net.', 'tail1.ts.net'],
    ['tail1.ts.net', undefined],
    ['ts.net', undefined],
    ['desk.example.org', 'example.org'],
    ['example.org', undefined],
    ['100.64.0.1', undefined],
  ]
  for (const [name, tailnet] of names) assert.equal(tailnetSuffix(name), tailnet, name)

  const pairs: readonly (readonly [string, string, boolean])[] = [
    ['desk.tail1.ts.net', 'tail1.ts.net.', true],
    ['desk.tail1.ts.net', 'Attic.tail1.ts.net', true],
    ['desk.tail1.ts.net', 'desk.tail2.ts.net', false],
    // Under any other name nothing tells where the tailnet's begins.
    ['desk.example.org', 'attic.example.org', false],
    ['', '', false],
  ]
  for (const [one, other, same] of pairs) assert.equal(sameTailnet(one, other), same, `${one} ${other}`)

  const there = 'http://office.tail2.ts.net:8799'
  assert.deepEqual(tailnetMismatch(there, 'desk.tail1.ts.net'), {
    targetTailnet: 'tail2.ts.net',
    activeTailnet: 'desk.tail1.ts.net',
  })
  for (const [origin, active] of [
    [there, 'tail2.ts.net'],
    [there, 'attic.tail2.ts.net'],
    [there, undefined],
    ['https://example.org', 'tail1.ts.net'],
    [undefined, 'tail1.ts.net'],
  ])
    assert.equal(tailnetMismatch(origin, active), undefined, `${origin} ${active}`)
})

test('only Tailscale’s own interface has addresses of the tailnet, IPv4 ones first', () => {
  const both = [
    { address: 'fe80::1%utun4' },
    { address: 'FD7A:115C:A1E0::1%utun4' },
    { address: '::ffff:100.101.102.103' },
  ]
  const own = ['100.101.102.103', 'fd7a:115c:a1e0::1']
  assert.deepEqual(tailnetInterfaceAddresses({ utun4: both, lo: [{ address: '127.0.0.1' }] }), own)
  assert.deepEqual(tailnetInterfaceAddresses({ Tailscale: [{ address: '100.64.0.1' }, { address: '10.0.0.1' }] }), [
    '100.64.0.1',
  ])
  // Carriers use the same range.
  assert.deepEqual(tailnetInterfaceAddresses({ wwan0: [{ address: '100.64.0.1' }] }), [])
})

test('a server answers under its own name and addresses there, and no others', () => {
  const at = { addresses: ['100.64.0.1', '', '[FD7A:115C:A1E0::1]'], port: 8799 }
  const bare = ['100.64.0.1:8799', '[fd7a:115c:a1e0::1]:8799']
  assert.deepEqual([...tailnetHosts({ name: 'Desk.tail1.ts.net.', ...at })], ['desk.tail1.ts.net:8799', ...bare])
  assert.deepEqual([...tailnetHosts({ name: 'desk.example.org', ...at })], bare)
  const custom = tailnetHosts({ name: 'desk.example.org', port: 80, allowCustomDomain: true })
  assert.deepEqual([...custom], ['desk.example.org:80'])
})
