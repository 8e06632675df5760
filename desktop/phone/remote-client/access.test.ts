import assert from 'node:assert/strict'
import { test } from 'node:test'
import { desktopCompanionAccess, normalizeDesktopCompanionEndpoint, withDesktopCompanionAccess } from './access.ts'

const managed = `c-${'0123456789abcdef'.repeat(2)}.computers.marlzelk.example`
const none = {}

test('a token that lasts goes only where nobody reads along', () => {
  const cases: readonly (readonly [given: string, endpoint: string])[] = [
    ['desk.tail1.ts.net', 'http://desk.tail1.ts.net:8810'],
    [' Desk.Tail1.ts.net:9000/ ', 'http://desk.tail1.ts.net:9000'],
    ['HTTP://desk.tail1.ts.net', 'http://desk.tail1.ts.net:8810'],
    [managed, `https://${managed}`],
    [`https://${managed}:443/`, `https://${managed}`],
    ['https://desk.tail1.ts.net', ''],
    [`http://${managed}`, ''],
    [`https://x.${managed}`, ''],
    ['https://d-1.computers.marlzelk.example', ''],
    ['https://computers.marlzelk.example', ''],
    ['http://192.168.1.20:8810', ''],
    ['https://127.0.2.3:4000', ''],
    ['desk.tail1.ts.net.example.org', ''],
    ['http://ada@desk.tail1.ts.net', ''],
    ['http://desk.tail1.ts.net/api', ''],
    ['http://desk.tail1.ts.net/?a', ''],
    ['http://desk.tail1.ts.net/#', ''],
    ['http://desk.tail1.ts.net:0', ''],
    ['http://desk.tail1.ts.net:70000', ''],
    ['ftp://desk.tail1.ts.net', ''],
    ['', ''],
  ]
  for (const [given, endpoint] of cases) {
    assert.equal(normalizeDesktopCompanionEndpoint(given, none), endpoint, given)
    if (endpoint) assert.equal(normalizeDesktopCompanionEndpoint(endpoint, none), endpoint, 'it stays what it is')
  }
  const plane = { KIV_CONTROL_PLANE_URL: 'https://127.0.2.3:443' }
  assert.equal(normalizeDesktopCompanionEndpoint('https://127.0.2.3:4000', plane), 'https://127.0.2.3:4000')
})

test('a saved access counts whole or not at all, and its computer has a name', () => {
  const access = {
    endpoint: 'http://desk.tail1.ts.net:8810',
    token: `kiv_companion_${'t'.repeat(43)}`,
    deviceId: 'ABCDEF01-0000-4000-8000-000000000001',
    serverName: 'Desk',
  }
  const read = (more: object) =>
    desktopCompanionAccess(withDesktopCompanionAccess({ other: 1 }, { ...access, ...more }), none)
  assert.deepEqual(read({}), access)
  assert.equal(read({ serverName: ` De\nsk${'k'.repeat(80)}` })?.serverName, `De sk${'k'.repeat(75)}`)
  assert.equal(read({ serverName: '\t' })?.serverName, 'desk.tail1.ts.net')
  for (const broken of [{ token: 'x' }, { deviceId: 'x' }, { endpoint: 'http://10.0.0.1' }, { token: undefined }])
    assert.equal(read(broken), undefined)
  assert.equal(desktopCompanionAccess({ desktopCompanionRemote: 'x' }), undefined)
})
