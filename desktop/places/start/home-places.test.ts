import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createHomePlaces } from './home-places.ts'

function kept(stored: unknown, isFull = false) {
  const written: unknown[] = []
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
      current: () => ({
        environments: [
          { id: 'a', kind: 'remote', name: 'Acme', origin: 'https://acme.example', team: { id: 't', role: 'member' } },
          { id: 'b', kind: 'remote', name: 'Lab', origin: 'https://lab.example', cloud: { id: 'c', role: 'owner' } },
        ],
        activeId: 'local',
      }),
    },
    log: (line) => lines.push(line),
  })
  return { ...places, written, lines }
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
