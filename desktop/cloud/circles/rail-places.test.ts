import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { EnvironmentEntry } from '../../ground/saved-places/environments.ts'
import type { Circle } from '../../places/rail/circle.ts'
import { parseCloudList } from '../clouds/cloud-list.ts'
import { placeLook } from './place-look.ts'
import { railPlaces } from './rail-places.ts'

const mine = 'https://home.example'
const saved: readonly EnvironmentEntry[] = [
  { id: 'vps', kind: 'remote', name: 'Office', origin: 'https://vps.example' },
  { id: 'acme', kind: 'remote', name: 'Acme', origin: 'https://acme.example', team: { id: 't', role: 'member' } },
  { id: 'lab', kind: 'local', name: 'Folder', dataDir: '/secret/folder' },
  {
    id: 'a',
    kind: 'remote',
    name: 'Lab',
    origin: 'https://a.example',
    color: 'teal',
    cloud: { id: 'c', role: 'owner' },
  },
  { id: 'home', kind: 'remote', name: 'Studio', origin: mine, color: 'purple', home: true },
]
const cloud = (id: string, more: object = {}) => ({
  id,
  name: id,
  role: 'owner',
  runsOn: 'cloud',
  status: 'ready',
  origin: `https://${id}.example`,
  primary: false,
  ...more,
})
const own = [cloud('home', { primary: true }), cloud('a', { id: 'c', color: 'green' })]
const acme = cloud('acme', { color: 'amber', role: 'member', teamId: 't' })

function rail({ clouds = [...own, acme], session = {}, activeId = 'home', ...facts }: Record<string, unknown> = {}) {
  const state = { status: 'connected', clouds: clouds && parseCloudList(clouds), ...(session as object) }
  return railPlaces({
    saved: { environments: saved, activeId },
    home: undefined,
    mine,
    state,
    accounts: [],
    profiles: [],
    waiting: () => false,
    reach: () => undefined,
    offers: () => false,
    ...facts,
  } as unknown as Parameters<typeof railPlaces>[0])
}
const ids = (circles: readonly Circle[]) => circles.map(({ id }) => id).join(' ')
const one = (circles: readonly Circle[], id: string) => circles.find((circle) => circle.id === id) as Circle

test('the rail has every place in order, with its look, and no address', () => {
  const circles = rail({ home: mine })
  assert.deepEqual(circles, [
    {
      id: 'home',
      name: 'Studio',
      color: 'purple',
      kind: 'cloud',
      opens: true,
      paint: { swatch: 'violet' },
      active: true,
    },
    { id: 'a', name: 'Lab', color: 'teal', kind: 'cloud', opens: true, paint: { swatch: 'green' } },
    {
      id: 'acme',
      name: 'Acme',
      color: 'yellow',
      kind: 'team',
      opens: true,
      paint: { swatch: 'amber', locked: 'member' },
    },
    {
      ...{ id: 'vps', name: 'Office', color: null, kind: 'server', opens: true, paint: { swatch: null } },
      ...{ removable: true, forget: true, renames: true },
    },
  ])
  assert.doesNotMatch(JSON.stringify(circles), /example|secret/)
  assert.equal(ids(rail({ activeId: 'local' })), 'local home a acme vps')
})

test('My Cloud’s circle goes only when a connected session lists it no more', () => {
  const rest = 'local a acme vps'
  assert.equal(ids(rail({ clouds: [own[1], acme] })), rest)
  const stays = [
    { clouds: undefined, session: { clouds: undefined } },
    { clouds: [own[1], acme], session: { status: 'unavailable' } },
    // Listed in a way that this app can't read yet.
    { clouds: [own[1], acme], session: { unread: ['home'] } },
  ]
  for (const facts of stays) assert.match(ids(rail(facts)), /^local home/)
})

test('Clouds in the making come last, and signed-in servers stand once', () => {
  const server = { runsOn: 'server', managed: false }
  const clouds = [
    ...own,
    cloud('buying', { status: 'checkout', origin: null, color: 'violet' }),
    cloud('made', { status: 'setting_up', origin: null, setup: { progress: 0.4 } }),
    cloud('vps', { ...server, version: '0.1.118' }),
    cloud('attic', { ...server, status: 'offline', origin: null, lastSeenAt: 5 }),
    cloud('shed', { ...server, color: 'rose' }),
  ]
  const circles = rail({ clouds, session: { latestVersion: '0.1.130' } })
  assert.equal(ids(circles), 'local home a acme vps signed-in:attic signed-in:shed pending:buying pending:made')
  assert.deepEqual(one(circles, 'vps').update, { version: '0.1.118', latest: '0.1.130' })
  const { ownNetwork, offline, opens, lastSeenAt } = one(circles, 'signed-in:attic')
  assert.deepEqual([ownNetwork, offline, opens, lastSeenAt], [true, true, false, 5])
  assert.deepEqual([one(circles, 'signed-in:shed').pairs, one(circles, 'signed-in:shed').color], [true, 'red'])
  const buying = { id: 'pending:buying', name: 'buying', color: 'purple', kind: 'cloud', opens: true, progress: 0 }
  assert.deepEqual(one(circles, 'pending:buying'), { ...buying, waiting: true, cloudId: 'buying' })
  assert.equal(one(circles, 'pending:made').progress, 0.4)
})

test('a circle says what needs the person, what has ended and what can’t be reached', () => {
  const unpaid = { status: 'payment_problem' }
  const ended = cloud('a', { id: 'c', status: 'ended', removable: true })
  const circles = rail({
    clouds: [{ ...own[0], ...unpaid }, ended, { ...acme, ...unpaid }],
    waiting: (id: string) => id === 'local',
    reach: () => ({ state: 'cantReach', cause: 'refused' }),
  })
  assert.deepEqual(
    circles.map(({ attention }) => attention),
    [true, true, undefined, undefined, undefined],
  )
  const { ended: over, removable, cloudId } = one(circles, 'a')
  assert.deepEqual([over, removable, cloudId], [true, true, 'c'])
  assert.deepEqual([one(circles, 'vps').reach, one(circles, 'vps').offline], ['not-running', true])
  const signedOut = one(rail({ reach: () => ({ state: 'signedOut' }) }), 'vps')
  assert.deepEqual([signedOut.reach, signedOut.offline], ['access-removed', undefined])
  // A service without the list says it of the machines.
  const machine = { origin: mine, status: 'payment-problem' }
  const teams = [{ id: 't', machine: { status: 'provisioning', setup: { step: 'starting' } } }]
  const older = rail({ clouds: undefined, session: { clouds: undefined, machine, teams } })
  assert.deepEqual([one(older, 'home').attention, one(older, 'acme').progress], [true, 0.65])
})

test('with another home, this computer is there through its workspaces alone', () => {
  const profiles = [
    { id: 'default', name: null, color: null, swatch: null },
    { id: 'work', name: 'Work', color: 'teal', swatch: 'green', active: true },
  ]
  const together = { on: false, profile: 'default' }
  const away = rail({ home: mine, activeId: 'local', profiles, together })
  assert.equal(ids(away), 'profile:default profile:work home a acme vps')
  assert.deepEqual(away.map(({ active, named, together }) => [active, named, together]).slice(0, 3), [
    [undefined, undefined, false],
    [true, true, undefined],
    [undefined, undefined, false],
  ])
  const here = rail({ activeId: 'local', profiles: [profiles[1]], computerSettling: '' })
  assert.deepEqual([one(here, 'local').active, one(here, 'local').settling], [undefined, ''])
})

test('who keeps a place’s colour: this app, the service, or others', () => {
  const session = { clouds: parseCloudList([...own, { ...acme, role: 'admin' }]), homeOrigin: mine }
  const change = (id: string, known: Parameters<typeof placeLook>[1]) => {
    const look = placeLook(saved.find((place) => place.id === id) as EnvironmentEntry, known)
    return look.change === 'admin' ? look.cloudId : (look.change ?? look.reason)
  }
  const places = ['home', 'a', 'acme', 'vps', 'lab']
  assert.deepEqual(
    places.map((id) => change(id, session)),
    ['home', 'c', 'acme', 'local', 'local'],
  )
  assert.deepEqual(
    places.map((id) => change(id, {})),
    ['local', 'signed-out', 'member', 'local', 'local'],
  )
})
