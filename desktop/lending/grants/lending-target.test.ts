import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpAccounts } from '../../cloud/accounts/made-up-accounts.ts'
import type { CloudAccountState } from '../../cloud/clouds/account-state.ts'
import type { CloudListEntry } from '../../cloud/clouds/cloud-list.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { createLendingTarget } from './lending-target.ts'

const at = (id: string) => `https://${id}.example`
const place = (id: string, more: Partial<RemoteEntry> = {}): RemoteEntry => ({
  ...{ id, kind: 'remote', name: id, origin: at(id) },
  ...more,
})
const listed = { id: 'listed', role: 'owner' as const }
const places = [
  place('office'),
  place('member', { cloud: listed }),
  place('studio', { cloud: listed }),
  place('acme', { team: listed }),
  place('mine', { home: true }),
  place('dropped', { cloud: listed }),
]
const cloud = (id: string, more: object = {}) =>
  ({ id, origin: at(id), teamId: null, role: 'owner', managed: true, primary: false, ...more }) as CloudListEntry
const clouds = [
  cloud('mine', { primary: true }),
  cloud('studio'),
  cloud('acme', { teamId: 'team' }),
  cloud('member', { role: 'member' }),
  cloud('office', { managed: false }),
]
const account = { id: 'ana', email: 'ana@example.com' }
const connected = {
  status: 'connected',
  account,
  machine: { origin: at('mine'), status: 'ready' },
  clouds,
} as CloudAccountState

function open() {
  const now = {
    state: undefined as CloudAccountState | undefined,
    home: undefined as { origin: string; environmentId: string } | undefined,
    stranded: false,
  }
  const target = createLendingTarget({
    client: () => now.state && { state: () => now.state as CloudAccountState, isQuiet: () => false },
    places: () => places,
    ownHome: () => now.home,
    isStranded: () => now.stranded,
  })
  const find = (id: string) => places.find((one) => one.id === id) as RemoteEntry
  return {
    now,
    target,
    lentTo: () => target.ownClouds().map(({ id }) => id),
    signIn: (id: string) => Object.values(target.signIn(find(id)) ?? {}),
  }
}

test('only the person’s own Clouds are lent to by themselves, and each is known by its own address', () => {
  const { now, target, lentTo, signIn } = open()
  assert.deepEqual([lentTo(), target.myCloud(), target.signIn()], [[], undefined, undefined])
  now.state = { status: 'signed-out', message: 'restoring' }
  assert.deepEqual(target.signIn(), { status: 'restoring', accountId: null, origin: null })

  now.state = connected
  assert.deepEqual(lentTo(), ['mine', 'studio'])
  assert.deepEqual(signIn('studio'), ['connected', 'ana', at('studio')])
  for (const id of ['mine', 'office', 'acme', 'member', 'dropped'])
    assert.deepEqual(signIn(id), ['connected', 'ana', at('mine')], id)

  now.stranded = true
  assert.deepEqual([lentTo(), signIn('mine')], [[], []])
  now.stranded = false
  // Whoever is only in a team has no Cloud of their own.
  now.state = {
    ...connected,
    account: { ...account, id: 'bo' },
    machine: undefined,
    clouds: [clouds[2] as CloudListEntry],
  }
  assert.deepEqual([lentTo(), target.myCloud()], [[], undefined])
})

test('what the service leaves out, or says illegibly, ends nothing for the same account', () => {
  const { now, lentTo, signIn } = open()
  now.state = connected
  lentTo()
  now.state = { ...connected, clouds: undefined }
  assert.deepEqual(
    [lentTo(), signIn('studio')],
    [
      ['mine', 'studio'],
      ['connected', 'ana', at('studio')],
    ],
  )
  const [mine] = clouds as [CloudListEntry]
  now.state = { ...connected, clouds: [mine], unread: ['studio'] }
  assert.deepEqual(lentTo(), ['mine', 'studio'])
  now.state = { status: 'unavailable', account }
  assert.deepEqual(lentTo(), ['mine', 'studio'])
  now.state = { ...connected, clouds: [mine] }
  assert.deepEqual([lentTo(), signIn('studio')], [['mine'], ['connected', 'ana', at('mine')]])
  now.state = { status: 'unavailable', account: { ...account, id: 'bo' } }
  assert.deepEqual(lentTo(), [])
})

test('the server that is their bots’ home is lent to like a Cloud, whoever is signed in', () => {
  const { now, lentTo, signIn } = open()
  now.state = connected
  now.home = { origin: at('office'), environmentId: 'E' }
  assert.deepEqual(
    [lentTo(), signIn('office')],
    [
      ['mine', 'studio', 'office'],
      ['connected', 'own:E', at('office')],
    ],
  )
  now.stranded = true
  assert.deepEqual([lentTo(), signIn('office')], [['office'], ['connected', 'own:E', at('office')]])
  now.home = undefined
  now.stranded = false
  assert.deepEqual(
    [lentTo(), signIn('office')],
    [
      ['mine', 'studio'],
      ['connected', 'ana', at('mine')],
    ],
  )
})

test('while one account makes way for another, this computer is lent in the name of neither', async (t) => {
  const { launch, facts, seen } = await createMadeUpAccounts(t)
  const { client, accounts, add, id } = await launch()
  await add('one')
  await add('two')
  const { signIn } = createLendingTarget({
    client: () => client,
    places: () => [],
    ownHome: () => undefined,
    isStranded: () => false,
  })
  const inUse = new Map<string, string | null | undefined>()
  facts.look = () => inUse.set(seen().at(-1) ?? '', signIn()?.accountId)
  await accounts.switchTo(id('one'))
  const steps = ['note two', 'stop two', 'take away two', 'bring back one', 'window']
  assert.deepEqual(
    steps.map((step) => inUse.get(step)),
    [id('two'), undefined, undefined, undefined, id('one')],
  )
})
