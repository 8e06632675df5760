import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  activeEnvironment,
  type EnvironmentsState,
  type RemoteEntry,
  savedPlace,
} from '../../ground/saved-places/environments.ts'
import {
  withActive,
  withEnvironment,
  withEnvironmentLook,
  withLocalEnvironment,
  withMicrophone,
  withoutEnvironment,
  withPlaceColor,
  withPlaceName,
  withSsh,
} from './edits.ts'
import { noEnvironments } from './environments-text.ts'

let made = 0
const makeId = () => `new-${++made}`
const never = () => assert.fail('no entry was added')
const cab: RemoteEntry = { id: 'cab', kind: 'remote', name: 'Cab', origin: 'https://cab.example' }
const places: EnvironmentsState = { environments: [cab], activeId: 'cab' }

test('a server saved by hand is kept at its bare origin, once', () => {
  const added = withEnvironment(noEnvironments, { origin: 'https://box.example/pair#code=secret', name: '' }, makeId)
  const [entry] = added.environments
  assert.deepEqual(entry, { id: entry?.id, kind: 'remote', name: 'box.example', origin: 'https://box.example' })
  const renamed = withEnvironment(added, { origin: 'https://box.example', name: 'Box' }, never)
  assert.deepEqual([renamed.environments, renamed.activeId], [[{ ...entry, name: 'Box' }], 'local'])
  assert.equal(withEnvironment(places, { origin: 'no address' }, never), places)
})

test('the active place is always one that is there', () => {
  assert.equal(withActive(places, 'unknown'), places)
  const here = withActive(places, 'local')
  assert.deepEqual([activeEnvironment(here), activeEnvironment(withActive(here, 'cab'))], [undefined, cab])
  const coloured = { ...places, localColor: 'teal' } as const
  assert.deepEqual(withoutEnvironment(coloured, 'cab'), { environments: [], activeId: 'local', localColor: 'teal' })
  assert.equal(withoutEnvironment(places, 'other').activeId, 'cab')
})

test('no folder is added that is another’s, holds another’s, or lies in one', () => {
  const add = (state: EnvironmentsState, dataDir: string, { name = 'Work', own = '/home/me/.marlzelk' } = {}) => {
    const result = withLocalEnvironment(state, { name, dataDir }, makeId, own)
    return result.ok ? 'added' : result.error
  }
  const having = (dataDir: string): EnvironmentsState => ({
    ...places,
    environments: [cab, { id: 'f', kind: 'local', name: 'F', dataDir }],
  })
  const unix = having('/home/me/a/b')
  const windows = having('D:\\Bots\\Play')
  const cases: [EnvironmentsState, string, string, { name?: string; own?: string }?][] = [
    [places, '/home/me/.marlzelk-work', 'added'],
    [places, '/home/me', 'added'],
    [places, 'work', 'path'],
    [places, '/x', 'name', { name: ' ' }],
    [places, '/x', 'name', { name: 'x'.repeat(61) }],
    [places, '/home/me/.marlzelk/', 'nested'],
    [places, '/home/me/.marlzelk/deep', 'nested'],
    [unix, '/home/me/a/b/', 'duplicate'],
    [unix, '/home/me/a/b/c', 'nested'],
    [unix, '/home/me/a', 'nested'],
    [unix, '/', 'nested'],
    [unix, '/home/me/a/bc', 'added'],
    [unix, '/home/me/a/c', 'added'],
    [windows, 'd:/bots/play/', 'duplicate'],
    [windows, 'D:\\BOTS\\PLAY\\x', 'nested'],
    [windows, 'c:/users/me/.marlzelk/x', 'nested', { own: 'C:\\Users\\Me\\.marlzelk' }],
    [windows, '\\\\NAS\\own\\x', 'nested', { own: '\\\\nas\\own' }],
    [windows, '\\\\nas\\other', 'added', { own: '\\\\nas\\own' }],
  ]
  for (const [state, dataDir, expected, more] of cases) assert.equal(add(state, dataDir, more), expected, dataDir)
})

test('an install reached through SSH stays one place, and never lands on another’s address', () => {
  const install = 'a'.repeat(32)
  const ssh = { target: 'me@box', remotePort: 8799, localPort: 18_801, folder: 'kept', install }
  const at = (localPort: number) => ({ origin: `http://127.0.0.1:${localPort}`, ssh: { ...ssh, localPort } })
  const one = withSsh(places, { id: 'box', name: 'Box', ...at(18_801) }, never)
  assert.deepEqual(one.environments[1], { id: 'box', kind: 'remote', name: 'Box', ...at(18_801) })

  const moved = withSsh(one, { ...at(18_802), ssh: { ...ssh, localPort: 18_802, target: '10.0.0.7' } }, never)
  const [, box] = moved.environments as RemoteEntry[]
  assert.deepEqual(
    [box?.id, box?.name, box?.origin, box?.ssh?.target],
    ['box', 'Box', 'http://127.0.0.1:18802', '10.0.0.7'],
  )

  const two = withSsh(one, { id: 'cab', ...at(18_803), ssh: { ...ssh, localPort: 18_803, folder: 'other' } }, never)
  assert.equal(two.environments.length, 2, 'an id that is given names its entry')
  const both = withSsh(one, { ...at(18_803), ssh: { ...ssh, localPort: 18_803, folder: 'other' } }, makeId)
  assert.equal(both.environments.length, 3, 'another folder is another install')
  assert.equal(withSsh(both, { id: 'box', ...at(18_803) }, never), both, 'that address is taken')

  assert.equal(withSsh(one, { ...at(18_801), origin: 'http://127.0.0.1:18804' }, never), one)
  const folder = { id: 'f', kind: 'local', name: 'F', dataDir: '/f' } as const
  const beside = withSsh({ ...places, environments: [folder] }, { id: 'f', ...at(18_801) }, () => 'fresh')
  assert.deepEqual(
    beside.environments.map(({ id }) => id),
    ['f', 'fresh'],
  )
})

test('names, colours and the microphone change what they should, and nothing when they are already so', () => {
  const first = (state: EnvironmentsState | undefined) => state?.environments[0]
  const red = withPlaceColor(places, 'cab', 'red')
  assert.deepEqual(first(red), { ...cab, color: 'red' })
  assert.deepEqual(withPlaceColor(red, 'cab', null), places)
  const teal = withPlaceColor(places, 'local', 'teal')
  assert.deepEqual([teal.environments, savedPlace(teal, 'local')?.color], [[cab], 'teal'])
  assert.deepEqual(withPlaceColor(teal, 'local', null), places)

  const long = withPlaceName(places, 'cab', `  Home   server ${'x'.repeat(80)}`)
  assert.deepEqual([first(long)?.name.slice(0, 12), first(long)?.name.length], ['Home server ', 60])
  const folder = { ...places, environments: [{ id: 'f', kind: 'local', name: 'F', dataDir: '/f' } as const] }
  for (const refused of [
    withPlaceName(places, 'cab', ' '),
    withPlaceName(folder, 'f', 'G'),
    withPlaceName(places, 'x', 'G'),
  ])
    assert.equal(refused, undefined)

  const look = { name: 'Studio', color: 'red' }
  const looked = withEnvironmentLook(places, 'https://cab.example/', look)
  assert.deepEqual(first(looked), { ...cab, ...look })
  assert.equal(first(withEnvironmentLook(looked, cab.origin, { color: null }))?.color, 'red', 'a look clears no colour')
  assert.deepEqual(first(withMicrophone(places, 'cab')), { ...cab, microphone: true })

  const unchanged: [EnvironmentsState, EnvironmentsState | undefined][] = [
    [red, withPlaceColor(red, 'cab', 'red')],
    [teal, withPlaceColor(teal, 'local', 'teal')],
    [red, withPlaceColor(red, 'cab', 'url(x)')],
    [red, withPlaceColor(red, 'cab', undefined)],
    [red, withPlaceColor(red, 'unknown', 'blue')],
    [places, withPlaceName(places, 'cab', ' Cab ')],
    [looked, withEnvironmentLook(looked, cab.origin, look)],
    [places, withEnvironmentLook(places, 'https://other.example', look)],
    [places, withEnvironmentLook(places, cab.origin, undefined)],
    [places, withMicrophone(places, 'unknown')],
  ]
  for (const [index, [before, after]] of unchanged.entries()) assert.equal(after, before, `case ${index}`)
})
