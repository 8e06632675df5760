import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { EnvironmentEntry } from '../../ground/saved-places/environments.ts'
import { hasNeighbour as hasOne } from './neighbours.ts'

const hasNeighbour = (...[places, origin, localOrigin]: [Parameters<typeof hasOne>[0], string, string]) =>
  hasOne(places, origin, localOrigin, (host) => host === 'desk')

test('a server has a neighbour where another place’s cookies are within its reach', () => {
  const saved = (...origins: string[]): { environments: EnvironmentEntry[]; activeId: string } => ({
    environments: origins.map((origin) => ({ id: origin, name: origin, kind: 'remote', origin })),
    activeId: 'local',
  })
  const cases: [string, string, boolean][] = [
    ['https://box.lan', 'https://box.lan:8443', true],
    ['http://10.0.0.7:80', 'http://10.0.0.7:8080', true],
    ['http://10.0.0.7', 'http://10.0.1.7', false],
    ['https://ana.example.com', 'https://ben.example.com', true],
    ['https://ana.example.com', 'https://example.com', true],
    ['https://example.com', 'https://example.org', false],
    ['http://[fd00::1]', 'http://[fd00::2]', false],
    ['http://127.0.0.1:9000', 'https://example.org', true],
    ['http://localhost:9000', 'https://example.org', true],
    ['http://127.0.0.1:8000', 'http://127.0.0.1:9000', false],
    ['http://desk:9000', 'https://example.org', true],
    ['https://desk:9000', 'https://example.org', false],
  ]
  for (const [one, other, expected] of cases)
    assert.equal(hasNeighbour(saved(one, other), one, 'http://127.0.0.1:8000'), expected, `${one} ${other}`)

  const { environments, activeId } = saved('https://ana.example.com')
  const home: EnvironmentEntry = {
    id: 'h',
    name: 'My Cloud',
    kind: 'remote',
    origin: 'https://my.example.com',
    home: true,
  }
  const both = { environments: [...environments, home], activeId }
  assert.equal(hasNeighbour(both, 'https://ana.example.com', 'http://127.0.0.1:8000'), true)
  assert.equal(hasNeighbour(both, home.origin, 'http://127.0.0.1:8000'), false)

  const team: EnvironmentEntry = { ...home, home: undefined, team: { id: 't', role: 'member' } }
  assert.equal(hasNeighbour({ environments: [team], activeId }, team.origin, 'http://127.0.0.1:8000'), true)
})
