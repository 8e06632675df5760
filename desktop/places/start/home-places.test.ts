import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { EnvironmentsState } from '../../ground/saved-places/environments.ts'
import { createHomePlaces, type ListedClouds } from './home-places.ts'

const acme = {
  id: 'a',
  kind: 'remote',
  name: 'Acme',
  origin: 'https://acme.example',
  team: { id: 't', role: 'member' },
}
const lab = { id: 'b', kind: 'remote', name: 'Lab', origin: 'https://lab.example', cloud: { id: 'c', role: 'owner' } }

function kept(stored: unknown, isFull = false) {
  const written: unknown[] = []
  let state = { environments: [acme, lab], activeId: 'local' } as unknown as EnvironmentsState
  let saves = 0
  const lines: string[] = []
  const places = createHomePlaces({
    file: {
      read() {
        if (stored instanceof Error) throw stored
        return stored
      },
      write(value) {
        if (isFull) throw new Error('disk full')
        written.push(value)
      },
    },
    places: {
      current: () => state,
      persistEnvironments(next) {
        state = next
        saves += 1
      },
    },
    log: (line) => lines.push(line),
  })
  const show = (activeId: string) => {
    state = { ...state, activeId }
  }
  return { ...places, written, lines, show, state: () => state, saves: () => saves }
}

test('a remembered Cloud has the name and address of its saved place; what can’t be read is nothing', () => {
  const cases: [stored: unknown, place: unknown][] = [
    [
      { profile: 'work', team: 't' },
      { team: 't', name: 'Acme', origin: 'https://acme.example' },
    ],
    [{ cloud: 'c' }, { cloud: 'c', name: 'Lab', origin: 'https://lab.example' }],
    [{ team: 'gone' }, { team: 'gone' }],
    [{ team: null, server: 's' }, { server: 's' }],
    [{ profile: 7 }, undefined],
    [{ profile: '' }, undefined],
    ['work', undefined],
    [new Error('no file'), undefined],
  ]
  for (const [stored, place] of cases) assert.deepEqual(kept(stored).remembered(), place)
})

test('one place is remembered, and written only when it changes', () => {
  const places = kept({ team: 't' })
  places.remember({ team: 't', name: 'Acme' })
  places.remember({ profile: 'work' })
  places.remember({ server: 's' })
  places.remember(undefined)
  places.remember(undefined)
  assert.deepEqual(places.written, [{ profile: 'work' }, { server: 's' }, { team: null }])

  const full = kept(undefined, true)
  full.remember({ profile: 'work' })
  assert.deepEqual([full.remembered(), full.lines], [{ profile: 'work' }, ['home places: could not save (disk full)']])
})

const listed: ListedClouds = {
  teams: [{ id: 't', role: 'member', name: 'Acme', machine: { origin: acme.origin } }],
  own: [{ id: 'c', role: 'owner', name: 'Lab', origin: lab.origin }],
  colors: [{ teamId: 't', color: 'yellow' }],
  home: undefined,
  unread: [],
}

test('the saved Clouds follow the account; a team that the person left is told once, and opens no more', () => {
  const places = kept({ team: 't' })
  places.follow(listed)
  places.follow(listed)
  assert.equal(places.saves(), 1)
  assert.equal(places.state().environments[0]?.color, 'yellow')

  places.show('a')
  // Listed in words that are newer than this app: it is still the person's.
  places.follow({ ...listed, teams: [], own: [], unread: ['t', 'c'] })
  assert.deepEqual([places.state().environments.length, places.state().activeId], [2, 'a'])
  places.follow({ ...listed, teams: [], own: undefined })
  assert.deepEqual([places.state().environments.map(({ name }) => name), places.state().activeId], [['Lab'], 'local'])
  assert.deepEqual(
    [places.line(), places.line(), places.remembered()],
    [{ kind: 'left', name: 'Acme' }, undefined, undefined],
  )
})

test('a Cloud that the service refuses goes at once, and My Cloud has the screen then', () => {
  const places = kept({ cloud: 'c' })
  places.show('b')
  places.drop({ kind: 'own', id: 'c', name: 'Lab' }, acme.origin)
  assert.deepEqual([places.state().environments.length, places.state().activeId], [1, 'a'])
  assert.deepEqual([places.remembered(), places.line()], [undefined, undefined])
})
