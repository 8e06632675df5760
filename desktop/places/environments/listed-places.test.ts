import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import type { EnvironmentsState, RemoteEntry } from '../../ground/saved-places/environments.ts'
import { parseEnvironments, serializeEnvironments } from './environments-text.ts'
import { reconcileOwnClouds, reconcileTeams, withListedColors, withTeam } from './listed-places.ts'

let made = 0
const makeId = () => `new-${++made}`
const server = (id: string, more: Partial<RemoteEntry> = {}): RemoteEntry => ({
  id,
  kind: 'remote',
  name: id,
  origin: `https://${id}.example`,
  ...more,
})
const home = server('home', { home: true })
const hand = server('hand', { microphone: true, color: 'blue' })
const places: EnvironmentsState = { environments: [home, hand], activeId: 'home' }
const acme = { id: 'acme', role: 'admin', name: 'Acme', machine: { origin: 'https://acme.example/' } }
const reconciled = (state: EnvironmentsState, teams: Parameters<typeof reconcileTeams>[1]) =>
  reconcileTeams(state, teams, makeId, home.origin)

beforeEach(() => {
  made = 0
})

test('teams join the list with their Cloud, change with it, and leave it with their name', () => {
  const teams = [
    acme,
    { ...acme, id: 'later', machine: null },
    { ...acme, id: 'n', name: ' ', machine: { origin: 'https://n' } },
  ]
  const joined = reconciled(places, teams)
  const entry = { ...server('acme'), id: 'new-1', name: 'Acme', team: { id: 'acme', role: 'admin' } }
  assert.deepEqual(joined, { state: { environments: [home, hand, entry], activeId: 'home' }, left: [] })
  assert.equal(reconciled(joined.state, teams).state, joined.state)
  assert.equal(reconciled(joined.state, undefined).state, joined.state)

  const { state } = reconciled(joined.state, [{ ...acme, name: ' Acme  Inc ', role: 'owner' }])
  assert.deepEqual(state.environments[2], { ...entry, name: 'Acme Inc', team: { id: 'acme', role: 'owner' } })

  const onScreen = { ...state, activeId: 'new-1' }
  assert.deepEqual(reconciled(onScreen, []), { state: places, left: ['Acme Inc'] })
  const alone = { ...onScreen, environments: onScreen.environments.slice(1) }
  assert.equal(reconciled(alone, []).state.activeId, 'local')

  const moved = reconciled(onScreen, [{ ...acme, machine: { origin: 'https://new.example' } }])
  assert.deepEqual(moved.left, [], 'the person is still in a team whose Cloud moved')
  assert.deepEqual(moved.state.environments[2], { ...entry, id: 'new-2', origin: 'https://new.example' })
})

test('a server saved by hand becomes the team’s at its address, and is no other Cloud any more', () => {
  const before = {
    ...places,
    environments: [home, { ...hand, cloud: { id: 'c', role: 'owner' } as const }],
    activeId: 'hand',
  }
  const team = { ...acme, machine: { origin: hand.origin } }
  const { state } = reconciled(before, [team])
  assert.deepEqual(
    [state.environments[1], state.activeId],
    [{ ...hand, name: 'Acme', team: { id: 'acme', role: 'admin' } }, 'hand'],
  )
  assert.equal(reconcileOwnClouds(state, [], makeId, home.origin), state)
  assert.equal(withTeam(places, { ...acme, origin: home.origin }, makeId), places, 'My Cloud stays what it is')
})

test('other Clouds of the person’s own follow the list, and never take My Cloud’s or a team’s place', () => {
  const team = server('team', { team: { id: 'acme', role: 'member' } })
  const before = { environments: [home, team, hand], activeId: 'local' }
  const cloud = (id: string, color: string | null | undefined, origin = `https://${id}.example`) => ({
    ...{ id, role: 'owner', name: `The ${id}`, color, origin },
  })
  const clouds = [
    cloud('c1', null, hand.origin),
    cloud('c2', 'red'),
    cloud('c3', null, home.origin),
    cloud('c4', null, team.origin),
  ]
  const listed = (state: EnvironmentsState, list: typeof clouds | null) =>
    reconcileOwnClouds(state, list, makeId, home.origin)

  const joined = listed(before, clouds)
  const { color: _, ...plain } = hand
  const c2 = { ...server('c2'), id: 'new-1', name: 'The c2', color: 'red', cloud: { id: 'c2', role: 'owner' } }
  assert.deepEqual(joined, {
    environments: [home, team, { ...plain, name: 'The c1', cloud: { id: 'c1', role: 'owner' } }, c2],
    activeId: 'local',
  })
  assert.equal(listed(joined, clouds), joined)
  assert.equal(listed(joined, null), joined)
  assert.deepEqual(parseEnvironments(serializeEnvironments(joined)).state, joined)

  const fewer = listed({ ...joined, activeId: 'new-1' }, [{ ...cloud('c2', undefined), name: 'Studio' }])
  assert.deepEqual(fewer, { environments: [home, team, { ...c2, name: 'Studio' }], activeId: 'new-1' })
  assert.deepEqual(listed(fewer, []), { environments: [home, team], activeId: 'home' })
})

test('colours chosen at the hosted service replace or clear those of My Cloud and of teams', () => {
  const team = server('team', { color: 'blue', team: { id: 'acme', role: 'member' } })
  const before: EnvironmentsState = { environments: [hand, { ...home, color: 'purple' }, team], activeId: 'local' }
  const colours = (looks: Parameters<typeof withListedColors>[1], homeOrigin = home.origin) =>
    withListedColors(before, looks, homeOrigin).environments.map(({ color }) => color)
  assert.deepEqual(colours([{ home: true, color: 'red' }, { teamId: 'acme' }]), ['blue', 'red', undefined])
  assert.deepEqual(colours([{ teamId: 'other', color: 'red' }]), ['blue', 'purple', 'blue'])
  assert.equal(withListedColors(before, [], undefined), before)
})
