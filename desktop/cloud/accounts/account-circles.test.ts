import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { EnvironmentsState, RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { Circle } from '../../places/rail/circle.ts'
import { circlesToKeep, type WaitingAccount, withAccounts } from './account-circles.ts'

const place = (id: string, at = id): RemoteEntry => ({ id, kind: 'remote', name: id, origin: `https://${at}.test` })
const circle = (id: string, more: Partial<Circle> = {}): Circle => ({
  id,
  name: id,
  color: null,
  kind: 'cloud',
  opens: true,
  ...more,
})
const circles = [
  circle('local', { kind: 'computer' }),
  circle('studio', { color: 'red', active: true, progress: 0.5, removable: true, cloudId: 'c1', ended: true }),
  circle('acme', { kind: 'team', attention: true }),
  circle('office', { kind: 'server', forget: true }),
  circle('signed-in:x', { kind: 'server', opens: false }),
]
const saved: EnvironmentsState = {
  environments: [place('studio'), place('acme'), place('office')],
  activeId: 'studio',
}
const waits = (id: string, ...rows: [id: string, at?: string][]): WaitingAccount => ({
  id,
  email: `${id}@example.org`,
  places: rows.map(([row, at]) => place(row, at)),
  rows: circlesToKeep(rows.map(([row]) => circle(row))),
})
const shown = (accounts: WaitingAccount[], email = 'm@example.org') =>
  withAccounts(circles, { saved, email, accounts }).map(({ id, group = '' }) => `${group} ${id}`.trim())

test('a waiting account keeps its own Clouds as they looked, with nothing that would be out of date', () => {
  assert.deepEqual(circlesToKeep(withAccounts(circles, { saved, email: 'm', accounts: [waits('z', ['lab'])] })), [
    { id: 'studio', name: 'studio', color: 'red', kind: 'cloud', opens: true, ended: true },
    { id: 'acme', name: 'acme', color: null, kind: 'team', opens: true },
  ])
})

test('each account’s circles stand together, in an order that no change of account touches', () => {
  assert.equal(withAccounts(circles, { saved, email: 'm', accounts: [] }), circles)
  const active = ['active studio', 'active acme', 'active signed-in:x']
  const z = waits('z', ['lab'], ['team', 'acme'])
  assert.deepEqual(shown([z]), ['local', ...active, 'z lab', 'hand office'])
  // By the addresses: whoever is in use.
  assert.deepEqual(shown([z], 'zz@example.org'), ['local', 'z lab', ...active, 'hand office'])
  // A Cloud that two accounts reach shows once; the one that has nothing left is still there to be clicked.
  assert.deepEqual(shown([waits('y', ['lab']), waits('z', ['same', 'lab'])]).slice(4), [
    'y lab',
    'z account:z',
    'hand office',
  ])
  const [ended] = withAccounts([], { saved, email: undefined, accounts: [{ ...z, signIn: true }] })
  assert.deepEqual(ended, {
    ...circlesToKeep([circle('lab')])[0],
    account: 'z',
    group: 'z',
    email: 'z@example.org',
    signIn: true,
  })
})
