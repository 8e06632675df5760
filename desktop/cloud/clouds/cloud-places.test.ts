import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { EnvironmentsState } from '../../ground/saved-places/environments.ts'
import type { CloudAccountState } from './account-state.ts'
import { parseCloudList } from './cloud-list.ts'
import { cloudHomeConnectUrl, listedClouds, withCloudHome, withoutOldCloudHome } from './cloud-places.ts'

const [now, old] = ['https://now.example', 'https://old.example']
const listed = {
  id: 'c1',
  name: 'Studio',
  color: 'rose',
  role: 'owner',
  runsOn: 'cloud',
  status: 'ready',
  primary: true,
}
const account = (machine: object = {}, clouds?: object[]): CloudAccountState => ({
  status: 'connected',
  machine: { status: 'ready', origin: now, ...machine },
  clouds: clouds && parseCloudList(clouds.map((cloud) => ({ ...listed, origin: now, ...cloud }))),
})
const home = { id: 'h', kind: 'remote', name: 'Mine', origin: old, home: true, color: 'blue' } as const
const saved: EnvironmentsState = { environments: [home], activeId: 'h' }

test('a Cloud that moves house stays the same place; one that ended goes; the rest is left alone', () => {
  const moved = withoutOldCloudHome(saved, account({ formerOrigins: [old] }))
  assert.deepEqual(moved, { environments: [{ ...home, origin: now }], activeId: 'h' })
  assert.equal(
    withCloudHome(moved, account().machine, () => 'new', undefined),
    moved,
  )

  const ended = { id: 'c0', origin: old, status: 'ended', primary: false }
  for (const clouds of [[{}], [{}, ended]]) {
    assert.deepEqual(withoutOldCloudHome(saved, account({}, clouds)), { environments: [], activeId: 'local' })
  }
  const { home: _, ...ordinary } = home
  for (const clouds of [undefined, [{}, { ...ended, status: 'ready' }]]) {
    assert.deepEqual(withoutOldCloudHome(saved, account({}, clouds)).environments, [ordinary])
  }
  for (const state of [account({ status: 'provisioning' }), { ...account(), status: 'unavailable' } as const]) {
    assert.equal(withoutOldCloudHome(saved, state), saved)
  }
})

test('My Cloud is listed once, as the person named it, and others beside it', () => {
  const none: EnvironmentsState = { environments: [], activeId: 'local' }
  const first = withCloudHome(none, account().machine, () => 'id', { name: 'Studio', color: 'red' })
  assert.deepEqual(first.environments, [
    { id: 'id', kind: 'remote', name: 'Studio', origin: now, color: 'red', home: true },
  ])
  const lab = { id: 'c2', name: 'Lab', color: 'green', origin: 'https://lab.example', primary: false }
  const mac = { id: 'mac', runsOn: 'server', managed: false, color: 'blue', primary: false }
  assert.deepEqual(listedClouds(account({}, [{}, lab, mac])), {
    teams: [],
    own: [{ id: 'c2', role: 'owner', name: 'Lab', color: 'teal', origin: 'https://lab.example' }],
    colors: [{ home: true, color: 'red' }],
    home: { origin: now, name: 'Studio' },
    unread: [],
  })
  assert.equal(listedClouds({ status: 'unavailable' }), undefined)
})

test('the code that opens a Cloud stands where no request carries it, and no route leads elsewhere', () => {
  const grant = { origin: now, code: 'AAAA-BBBB-CCCC', expiresAt: 11 }
  const cases: [Parameters<typeof cloudHomeConnectUrl>, string][] = [
    [[{ origin: now, grant }, 10], '/pair#code=AAAA-BBBB-CCCC'],
    [
      [{ origin: now, grant }, 10, { route: '/chats/b1?view=2' }],
      '/pair?next=%2Fchats%2Fb1%3Fview%3D2#code=AAAA-BBBB-CCCC',
    ],
    [[{ origin: now, grant }, 11], ''],
    [[{ origin: now, grant: { ...grant, origin: old } }, 10, { open: 'phone' }], '/?desktop-settings=phone&pair=open'],
    [[{ origin: now }, 10, { route: '/chats' }], '/chats'],
    [[{ origin: now }, 10, { route: '//evil.example' }], ''],
    [[{ origin: now }, 10, { route: '/\\evil.example/x' }], ''],
  ]
  for (const [given, address] of cases) assert.equal(cloudHomeConnectUrl(...given), now + address)
})
