import assert from 'node:assert/strict'
import { test } from 'node:test'
import { allowedServerOrigin, isPrivateHost, serverTransport } from './server-address.ts'
import { parseServerInput } from './server-input.ts'
import { onTailnet } from './tailnet.ts'

const code = 'ABCD-EFGH-JKMN'
const credential = `kiv_pairing_${'a'.repeat(43)}`

test('an address leads to where its server may be, with the code in it or beside it', () => {
  const cases: [address: string, typed: string, candidates: string[], code?: string | null, credential?: string][] = [
    ['192.168.1.20:8799', 'abcd efgh jkmn', ['https://192.168.1.20:8799', 'http://192.168.1.20:8799'], code],
    [' HTTPS://Pro.example/ ', '', ['https://pro.example']],
    ['pro.example', '', ['https://pro.example']],
    ['nas.t.ts.net', '', ['https://nas.t.ts.net', 'http://nas.t.ts.net', 'http://nas.t.ts.net:8799']],
    ['100.64.0.1', '', ['https://100.64.0.1', 'http://100.64.0.1', 'http://100.64.0.1:8799']],
    ['mini.tail1.ts.net:18799', '', ['https://mini.tail1.ts.net:18799', 'http://mini.tail1.ts.net:18799']],
    ['http://[::1]:8799/pair#code=abcd%2Defgh%2Djkmn', '', ['http://[::1]:8799'], code],
    ['https://pro.example/pair/?code=abcdefghjkmn', '', ['https://pro.example'], code],
    [`https://pro.example/pair#x=1&code=${credential}`, '', ['https://pro.example'], null, credential],
    [`https://pro.example/pair#code=%`, code, ['https://pro.example'], code],
    [`marlzelk://pair?address=https%3A%2F%2Fpro.example&code=${code}`, '', ['https://pro.example'], code],
    [`marlzelk://pair?address=http://nas:8799&token=${credential}`, '', ['http://nas:8799'], null, credential],
  ]
  for (const [address, typed, candidates, code = null, credential = null] of cases)
    assert.deepEqual(parseServerInput(address, typed), { candidates, code, credential }, address)
})

test('what leads to no server is told apart by what the person can do about it', () => {
  const cases: [address: string, typed: string, problem: string, more?: object][] = [
    ['  ', code, 'empty'],
    ['abcdefghjkmn', '', 'codeOnly', { code }],
    ['1234 5678', '', 'emailCode'],
    ['pro.example', '123456', 'oldCode'],
    ['kiv_session_x', '', 'scriptKey'],
    ['pro.example', 'word', 'notACode'],
    ['https://pro.example/pair#code=', '', 'notACode'],
    ['https://pro.example/pair?code=abcdefghjkmn#code=%', '', 'notACode'],
    ['marlzelk://pair?address=192.168.1.20&port=8810&token=x', '', 'phoneLink'],
    ['http://203.0.113.9:8799', '', 'publicHttp', { host: '203.0.113.9:8799' }],
    ['marlzelk://pair?address=http://pro.example', '', 'publicHttp', { host: 'pro.example' }],
    ...['two words', 'https:pro.example', 'ftp://nas', 'https://me:x@nas', 'https://nas/x', 'nas\\pair'].map(
      (address): [string, string, string] => [address, '', 'notAnAddress'],
    ),
  ]
  for (const [address, typed, problem, more] of cases)
    assert.deepEqual(parseServerInput(address, typed), { problem, ...more }, address)
})

test('plain http goes only to hosts that the open internet can’t stand in for', () => {
  const own = 'localhost a.localhost 127.9.9.9 [::1] 10.0.0.5 172.31.255.1 192.168.1.20 169.254.10.2 100.127.255.255'
  const named = '[fd12:3456::1] [fe80::1] mini.tail1.ts.net nas.local nas.home.arpa nas'
  const open = '8.8.8.8 172.32.0.1 100.63.255.255 100.128.0.1 192.169.0.1 [2001:db8::1] a.ts.net.example nas.example'
  const isPrivate = (hosts: string) =>
    hosts.split(' ').filter((host) => isPrivateHost(new URL(`http://${host}`).hostname))
  assert.equal(isPrivate(`${own} ${named} ${open}`).join(' '), `${own} ${named}`)

  const origins = ['https://a.example', 'http://mini.tail1.ts.net:8799', 'http://100.64.0.1', 'http://127.0.0.1:8799']
  assert.deepEqual(origins.map(serverTransport), ['https', 'tailscale', 'private-http', 'loopback'])
  const unsafe = ['http://nas.example', 'https://me:secret@a.example', 'ftp://a.example', 'a.example']
  assert.deepEqual([...origins, ...unsafe].filter(allowedServerOrigin), origins)
})

test('an address that other networks use too proves a tailnet only on Tailscale’s own interface', () => {
  const shared = { address: '100.101.102.103' }
  assert.equal(onTailnet({ lo: [{ address: '127.0.0.1' }], wwan0: [shared], tailscale1: undefined }), false)
  assert.equal(onTailnet({ Tailscale: [shared] }), true)
  assert.equal(onTailnet({ utun4: [shared, { address: 'fd7a:115c:a1e0::1' }] }), true)
})
