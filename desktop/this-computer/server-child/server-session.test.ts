import assert from 'node:assert/strict'
import { createServer } from 'node:http'
import { test } from 'node:test'
import type { Child } from '../../../platform/children.ts'
import type { LocalRequest, Profile, Profiles } from '../../../platform/profiles.ts'
import { addOwnListeners, reportOwnListeners } from './own-listeners.ts'
import { installServerSessions, targetsServer } from './server-session.ts'

test('the server’s port is recognised in every spelling of this computer', () => {
  const hosts =
    '127.0.0.1 127.1.2.3 localhost LOCALHOST localhost. app.localhost [::1] [::ffff:127.0.0.1] 0.0.0.0 2130706433'
  for (const host of hosts.split(' '))
    for (const scheme of ['http', 'ws', 'https', 'wss'])
      assert.ok(targetsServer(`${scheme}://${host}:8799/x`, 8799), host)
  for (const other of [
    'http://127.0.0.1:8800/',
    'http://192.168.1.2:8799/',
    'http://notlocalhost:8799/',
    'data:,x',
    'no url',
  ])
    assert.ok(!targetsServer(other, 8799), other)
})

test('only the window’s session, and in it only the server’s own pages, act as the owner', () => {
  type Rule = Parameters<Profile['localRequests']>[0]
  const rules = new Map<unknown, Rule>()
  const profile = () => {
    const made = { localRequests: (rule: Rule) => rules.set(made, rule) } as unknown as Profile
    return made
  }
  const [own, other] = [profile(), profile()]
  let token: string | undefined
  let ready = true
  let port = 8799
  installServerSessions({
    profiles: {
      get: () => own,
      onMade: (run: (made: Profile) => void) => [own, other].forEach(run),
    } as unknown as Profiles,
    serverPort: () => port,
    isServing: () => ready,
    ownerToken: () => token,
  })
  const ask = (who: Profile, url: string, headers: LocalRequest['headers']) => rules.get(who)?.({ url, headers })
  const local = { origin: 'http://127.0.0.1:8799' }

  assert.equal(ask(own, 'http://127.0.0.1:8799/', local), undefined, 'no token, no header')
  token = 't'.repeat(43)
  const header = { 'X-Marlzelk-Desktop-Owner': token }
  const cases: [string, LocalRequest['headers'], unknown][] = [
    ['http://127.0.0.1:8799/api', local, header],
    ['ws://127.0.0.1:8799/live', local, header],
    ['http://127.0.0.1:8799/', { 'sec-fetch-site': 'none' }, header],
    ['http://127.0.0.1:8799/api', { 'sec-fetch-site': 'same-origin' }, header],
    ['http://127.0.0.1:8799/api', { origin: 'https://hostile.example', 'sec-fetch-site': 'cross-site' }, undefined],
    ['http://127.0.0.1:8799/api', { 'sec-fetch-site': 'cross-site' }, undefined],
    ['http://127.0.0.1:8799/api', { 'sec-fetch-site': 'same-site' }, undefined],
    ['ws://127.0.0.1:8799/live', { origin: 'null' }, undefined],
    ['http://127.0.0.1:8799/api', {}, undefined],
    ['http://localhost:8799/', { 'sec-fetch-site': 'none' }, undefined],
    ['http://127.0.0.1:8800/', local, undefined],
    ['https://127.0.0.1:8799/', local, undefined],
  ]
  for (const [url, headers, expected] of cases) assert.deepEqual(ask(own, url, headers), expected, url)
  assert.equal(ask(other, 'ws://app.localhost:8799/', local), 'refuse')
  assert.equal(ask(other, 'http://127.0.0.1:9000/', local), undefined)

  ready = false
  assert.equal(ask(own, 'http://localhost:8799/', local), 'refuse', 'whoever answers there now is not the server')
  assert.equal(ask(own, 'http://127.0.0.1:9000/', local), undefined)

  ready = true
  assert.equal(ask(own, 'http://127.0.0.1:18799/', local), 'refuse', 'the server may be there at the next start')
  port = 18799
  assert.equal(ask(own, 'http://127.0.0.1:8799/', local), 'refuse', 'the server left this port to somebody else')
  assert.deepEqual(ask(own, 'http://127.0.0.1:18799/', { 'sec-fetch-site': 'none' }), header)
})

test('the server hears of every port that this app opens', async () => {
  const posts: { ports: number[] }[] = []
  const child = { post: (message: never) => void posts.push(message) } as unknown as Child
  reportOwnListeners(child)
  addOwnListeners([1234])
  const server = createServer().listen(0, '127.0.0.1')
  await new Promise((done) => server.once('listening', done))
  const { port } = server.address() as { port: number }
  server.close()
  const [first, last] = [posts.at(1), posts.at(-1)].map((post) => new Set(post?.ports))
  assert.ok(first?.has(1234))
  assert.deepEqual(last, first?.add(port))
})
