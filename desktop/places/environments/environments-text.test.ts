import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { EnvironmentsState } from '../../ground/saved-places/environments.ts'
import { noEnvironments, parseEnvironments, serializeEnvironments } from './environments-text.ts'

const read = (elements: unknown[], more = {}) =>
  parseEnvironments(JSON.stringify({ version: 2, environments: elements, ...more }))
const server = (fields: object) => ({ id: 'a', origin: 'https://a.example', name: 'A', ...fields })
const folder = (dataDir: unknown, id = 'a') => ({ id, kind: 'local', name: 'Work', dataDir })
const ssh = { target: 'me@box', remotePort: 8799, localPort: 18_801, folder: '.marlzelk/server' }
const tunnel = { origin: 'http://127.0.0.1:18801' }

test('a list from before there were kinds reads as servers, and comes back the same from the new form', () => {
  const old = '\uFEFF{"environments":[{"id":"a","name":"Cab","origin":"https://cab.example/"}],"activeId":"a"}'
  const { state, whole } = parseEnvironments(old)
  assert.deepEqual(state, {
    environments: [{ id: 'a', kind: 'remote', name: 'Cab', origin: 'https://cab.example' }],
    activeId: 'a',
  })
  const text = serializeEnvironments({ ...state, localColor: 'teal' })
  assert.match(text, /^{\n {2}"version": 2,\n {2}"environments": \[[\s\S]*"localColor": "teal"\n}\n$/)
  assert.deepEqual([parseEnvironments(text).state, whole], [{ ...state, localColor: 'teal' }, true])
})

test('what can’t be understood as a whole gives no places, and says so', () => {
  const known = [server({})]
  for (const text of [
    '{not json',
    '',
    '[]',
    'null',
    '{}',
    ...[3, '2'].map((version) => JSON.stringify({ version, known })),
  ])
    assert.deepEqual(parseEnvironments(text), { state: noEnvironments, whole: false }, text)
  const lone = read(known, { activeId: 'gone', localColor: 'url(x)' })
  assert.deepEqual([lone.state.activeId, 'localColor' in lone.state], ['local', false])
})

test('malformed places are left out alone', () => {
  const { state, whole } = read([
    { id: 'a', name: '  Cab   mini ', origin: 'https://cab.example/pair#code=secret' },
    { id: 'local', name: 'Sneaky', origin: 'https://local.example' },
    { id: 'b', name: 'Again', origin: 'https://CAB.example:443' },
    { id: 'bad id!', origin: 'https://b.example' },
    { id: 'c', origin: 'ftp://c.example' },
    { id: 'c', origin: 'https://me:secret@c.example' },
    { id: 'c', kind: null, origin: 'https://c.example' },
    { id: 'd', origin: 'http://10.0.0.5:8799' },
    { id: 'd', origin: 'https://d.example' },
    null,
  ])
  const names = state.environments.map(({ id, name }) => [id, name])
  assert.deepEqual(names, [
    ['a', 'Cab mini'],
    ['d', '10.0.0.5:8799'],
  ])
  assert.ok(!whole && !serializeEnvironments(state).includes('secret'))
})

test('folders are absolute on some system, and each is there once', () => {
  const kept = (...dirs: unknown[]) => read(dirs.map((dir, i) => folder(dir, `f${i}`))).state.environments.length
  for (const dir of ['/home/me/bots', 'D:\\Bots', 'd:/bots', '\\\\nas\\bots']) assert.equal(kept(dir), 1, dir)
  for (const dir of ['bots', 'C:bots', '~/bots', '\\bots', './x', '', undefined])
    assert.equal(kept(dir), 0, String(dir))
  assert.equal(kept('/a/b', '/a/b/', '/a/B', '/a/bc'), 3)
  assert.equal(kept('D:\\Bots', 'd:/bots/'), 1)
  const [named] = read([{ ...folder('/home/me/bots/'), name: ' ' }]).state.environments
  assert.equal(named?.name, 'bots')
})

test('a server is one thing at most, and a damaged mark leaves one saved by hand', () => {
  const team = { id: 't1', role: 'admin' }
  const cases: [given: object, marks: object | undefined][] = [
    [{ home: true, team, cloud: team }, { home: true }],
    [{ home: 'yes', team: { ...team, extra: 1 }, cloud: team }, { team }],
    [{ team: { ...team, role: 'boss' }, cloud: team }, { cloud: team }],
    [{ cloud: { ...team, id: 'a.b' } }, {}],
    [{ microphone: 'yes', color: 'url(x)' }, {}],
    [
      { microphone: true, color: 'red' },
      { microphone: true, color: 'red' },
    ],
    [{ ...tunnel, ssh }, { ssh }],
    [{ ...tunnel, ssh: { ...ssh, sshPort: 22, install: 'short' } }, { ssh: { ...ssh, sshPort: 22 } }],
    [{ ...tunnel, ssh: { ...ssh, sshPort: null } }, {}],
    [{ ...tunnel, ssh: { ...ssh, target: '-oProxyCommand=x' } }, {}],
    [{ ...tunnel, ssh: { ...ssh, folder: '../etc' } }, {}],
    [{ origin: 'http://127.0.0.1:18802', ssh }, undefined],
  ]
  for (const [given, marks] of cases) {
    const { environments } = read([server(given)]).state
    const {
      id: _,
      kind: _kind,
      name: _name,
      origin: _origin,
      ...rest
    } = { ...environments[0] } as Record<string, unknown>
    assert.deepEqual(environments.length ? rest : undefined, marks, JSON.stringify(given))
  }
  const after = read([server({ ...tunnel, ssh: { ...ssh, localPort: 9000 } }), server({ ...tunnel, id: 'b' })])
  assert.deepEqual<EnvironmentsState['environments']>(after.state.environments, [], 'its address stays taken')
})
