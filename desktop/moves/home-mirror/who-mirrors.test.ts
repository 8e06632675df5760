import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Phase } from '../one-home/phases.ts'
import { anotherComputer } from './another-computer.ts'
import { openMirrorState } from './mirror-state.ts'
import { type MirrorFacts, type Mirrors, mirrorsHere } from './who-mirrors.ts'

const ORIGIN = 'https://ana.example'
const CLOUD = { account: 'ana', origin: ORIGIN, verified: true, ended: false }
const KEEPS: MirrorFacts = {
  signedOut: false,
  cloud: CLOUD,
  journal: null,
  keeps: true,
  mirrors: false,
  mirrored: false,
  ownCopy: true,
  origin: ORIGIN,
  chosen: false,
  shared: false,
  strangers: false,
}
type Case = [Mirrors, string, Partial<MirrorFacts>]
const journal = (phase: Phase, account = 'ana', more = {}) => ({ phase, cloud: { origin: ORIGIN, account }, ...more })

test('a computer mirrors when the bots’ home is here and nothing about My Cloud is in doubt', () => {
  const cases: Case[] = [
    ['yes', 'keeps the bots', {}],
    ['yes', 'bots came back', { journal: journal('back') }],
    ['yes', 'mirrored before, and copies for a move', { keeps: false, mirrors: true, journal: journal('copy') }],
    ['no', 'never kept them', { keeps: false }],
    ['no', 'signed out', { cloud: null, signedOut: true }],
    ['answers', 'a sign-in that is not restored yet', { cloud: null }],
    ['wait', 'a way home whose account is not restored yet', { cloud: null, journal: journal('keeping') }],
    ['no', 'a move of another account', { journal: journal('back', 'ben') }],
    [
      'apart',
      'chosen bots live there, whatever the service says',
      { chosen: true, cloud: { ...CLOUD, verified: false } },
    ],
    ['no', 'chosen bots, but never a home', { chosen: true, keeps: false }],
    ['no', 'no Cloud', { cloud: { ...CLOUD, origin: null } }],
    ['no', 'an ended Cloud', { cloud: { ...CLOUD, ended: true } }],
    ['no', 'a Cloud that waits for its payment', { mirrors: true, cloud: { ...CLOUD, stopped: true } }],
    ['no', 'a second account, and never mirrored', { shared: true }],
    ['yes', 'a second account, and mirrored before', { shared: true, mirrored: true }],
    ['answers', 'no word of the service', { cloud: { ...CLOUD, verified: false } }],
    ['answers', 'the window is at another Cloud', { origin: 'https://team.example' }],
    ['wait', 'another folder runs', { ownCopy: false }],
    ['wait', 'a stranger’s Cloud may run the same', { strangers: true, keeps: false }],
    ['answers', 'still switching on here', { journal: journal('back', 'ana', { switchBack: { 'routine:r1': true } }) }],
    ['wait', 'a Cloud that may not be gone after all', { journal: journal('back', 'ana', { gone: 'deleted' }) }],
    ...(['switch', 'done', 'home-again'] as const).map((phase): Case => ['no', phase, { journal: journal(phase) }]),
    ...(['freeze', 'final', 'check', 'keeping'] as const).map(
      (phase): Case => ['wait', phase, { journal: journal(phase), mirrors: true }],
    ),
  ]
  for (const [answer, name, facts] of cases) assert.equal(mirrorsHere({ ...KEEPS, ...facts }), answer, name)
})

test('bots are another account’s while that one waits, and never while it is in use, whatever became of its Cloud', () => {
  const [ana, ben] = ['https://ana.example', 'https://ben.example']
  const state = openMirrorState({ file: { read: () => null, write() {} } })
  state.know({ origin: ana, account: 'ana' })
  assert.equal(state.isAnothers(ben, [ana]), true)
  assert.equal(state.isAnothers(undefined, [ana]), true)
  assert.equal(state.isAnothers(ana, [ben]), false)
  assert.equal(state.isAnothers(undefined, [ben]), false)
})

test('whose copies are on a Cloud is still known once they have left, also where an earlier version had noted the Cloud alone', () => {
  const ana = 'https://ana.example'
  const state = openMirrorState({ file: { read: () => ({ v: 1, clouds: { [ana]: { on: false } } }), write() {} } })
  state.know({ origin: ana, account: 'ana' })
  assert.deepEqual([state.knowsOther('ana'), state.knowsOther('ben')], [false, true])
  assert.deepEqual([state.areOf('ana'), state.areOf('ben')], [true, false], 'also once another Cloud is My Cloud')
})

test('a folder that came alone says whose Cloud runs the same, until that one was told to stop', () => {
  const memory = (value: unknown = null) => ({
    read: () => value,
    write(next: unknown) {
      value = next
    },
  })
  const [folder, cloud] = [memory(), { origin: 'https://ana.example', account: 'ana' }]
  const first = openMirrorState({ file: memory(), folder })
  first.turnOn(cloud)
  const isStrangers = (account: string) => openMirrorState({ file: memory(), folder }).areStrangers(account)
  assert.deepEqual([isStrangers('ben'), isStrangers('ana'), first.areStrangers('ben')], [true, false, false])
  openMirrorState({ file: memory(), folder }).partFromStranger()
  assert.equal(isStrangers('ben'), false, 'what is his by then must not be taken for hers')
  folder.write(cloud)
  first.turnOff(cloud.origin)
  assert.equal(isStrangers('ben'), false)
})

test('another computer is known by its install id, and by its name only where no id is known', () => {
  const me = { holder: 'h1', environmentId: 'e1', names: ['Laptop', 'Ana’s laptop'] }
  const cases: [string | null, object | null][] = [
    [null, null],
    [null, { held: false }],
    [
      null,
      {
        home: { holder: 'h1', computer: 'Old name' },
        computers: [{ name: 'New name', environments: ['e1'] }, { name: 'Only a name' }],
        movers: [{ environmentId: 'e1', computer: 'Laptop' }],
        movedFrom: 'Tower',
      },
    ],
    ['Tower', { home: { holder: 'h2', computer: '  Tower ' } }],
    ['Laptop', { computers: [{ name: 'Laptop', environments: ['e2'] }] }],
    [
      'Tower',
      {
        movers: [
          { environmentId: 'e2', computer: 'Tower' },
          { environmentId: 'e1', computer: 'Laptop' },
        ],
      },
    ],
    ['', { movers: [{ environmentId: 'e2' }] }],
    ['Tower', { computers: [{ name: 'Laptop' }, { name: 'Tower' }] }],
    [null, { computers: [{ name: 'Laptop' }], movedFrom: 'Ana’s laptop' }],
    ['Tower', { movedFrom: 'Tower' }],
  ]
  for (const [answer, lease] of cases) assert.equal(anotherComputer(lease, me), answer, JSON.stringify(lease))
})
