import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { parseCloudList } from '../clouds/cloud-list.ts'
import { type Home, homeOf, type KeptCloud, orClean, placeOf, routeOf } from './home.ts'

const [here, old, other] = ['https://a.example', 'https://old.example', 'https://other.example']
const state = (change: object = {}): CloudAccountState => ({
  status: 'connected',
  account: { id: 'ana', email: 'ana@example.com' },
  machine: { status: 'ready', origin: here },
  ...change,
})
const moved = (change: Partial<KeptCloud> = {}): KeptCloud => ({ origin: here, account: 'ana', ...change })
const hold = { status: 'stopped', origin: here, hold: { until: 9 } }
const listed = { name: 'Lab', role: 'owner', runsOn: 'cloud', status: 'ready', primary: false }

test('home is where the bots went, for whoever they belong to, and never the copy that stayed here', () => {
  const elsewhere = { account: { id: 'bo', email: 'bo@example.com' } }
  const cases: [string, KeptCloud | undefined, CloudAccountState | undefined, Home][] = [
    ['nothing moved', undefined, state(), { kind: 'computer' }],
    ['moved', moved(), state(), { kind: 'cloud', origin: here }],
    [
      'the service is silent',
      moved(),
      state({ status: 'unavailable', machine: undefined }),
      { kind: 'cloud', origin: here },
    ],
    ['the sign-in ended', moved(), state({ status: 'reauth-required' }), { kind: 'cloud', origin: here }],
    ['signed out', moved(), { status: 'signed-out' }, { kind: 'signin' }],
    ['nobody yet', moved(), undefined, { kind: 'signin' }],
    ['the Cloud ended', moved(), state({ machine: hold }), { kind: 'computer' }],
    [
      'it has another address now',
      moved({ origin: old }),
      state({ machine: { status: 'ready', origin: here, formerOrigins: [old] } }),
      { kind: 'cloud', origin: here },
    ],
    ['another account, same Cloud', moved(), state(elsewhere), { kind: 'signin', other: true }],
    [
      'another account with its own',
      moved({ origin: other }),
      state(elsewhere),
      { kind: 'cloud', origin: here, otherAccount: true },
    ],
    [
      'another account, its own ended',
      moved({ origin: other }),
      state({ ...elsewhere, machine: hold }),
      { kind: 'signin', other: true },
    ],
    [
      'only the marker, of nobody’s Cloud',
      moved({ origin: other, account: undefined }),
      state(),
      { kind: 'signin', other: true },
    ],
    [
      'only the marker, without an address',
      moved({ origin: undefined, account: undefined }),
      state(),
      { kind: 'cloud', origin: here },
    ],
  ]
  for (const [name, kept, now, home] of cases) assert.deepEqual(homeOf(kept, now), home, name)

  const clean: Home = { kind: 'computer', clean: true }
  const strangers: [Home, CloudAccountState | undefined, Home][] = [
    [{ kind: 'signin' }, undefined, clean],
    [{ kind: 'signin' }, { status: 'signed-out' }, clean],
    [{ kind: 'signin' }, state({ status: 'connecting' }), clean],
    [{ kind: 'signin' }, state(), clean],
    [{ kind: 'signin', other: true }, state({ status: 'unavailable' }), { ...clean, other: true }],
  ]
  for (const [home, now, expected] of strangers) assert.deepEqual(orClean(home, now), expected)
  const waiting = [state({ status: 'signed-out', message: 'restoring' }), state({ status: 'unavailable' })]
  for (const now of waiting) assert.deepEqual(orClean({ kind: 'signin' }, now), { kind: 'signin' })
})

test('a place is one that the account lists, or the one that was saved while nobody can say', () => {
  const team = { id: 't', name: 'Acme', role: 'member', machine: null }
  const clouds = parseCloudList([{ ...listed, id: 'lab', origin: other }])
  const away = state({ status: 'unavailable' })
  const saved = { team: 't', name: 'Acme', origin: other }
  const placed = (...given: Parameters<typeof placeOf>) => {
    const place = placeOf(...given)
    return 'id' in place ? [place.kind, place.id, place.role, place.origin] : place
  }
  assert.deepEqual(placed({ team: 't' }, undefined, state({ teams: [team] })), ['team', 't', 'member', undefined])
  assert.deepEqual(placed('cloud', saved, state({ teams: [team] })), { kind: 'cloud' })
  assert.deepEqual(placed(undefined, saved, state()), { kind: 'cloud', left: 'Acme' })
  assert.deepEqual(placed(undefined, saved, away), ['team', 't', undefined, other])
  assert.deepEqual(placed({ team: 't' }, undefined, away), { kind: 'cloud' })
  assert.deepEqual(placed({ cloud: 'lab' }, undefined, state({ clouds })), ['own', 'lab', 'owner', other])
  assert.deepEqual(placed({ cloud: 'gone' }, undefined, state({ clouds })), { kind: 'cloud' })
  assert.deepEqual(placed(undefined, { profile: 'work' }, state()), { kind: 'cloud' })
  const unread = state({ clouds: [], teams: [team], unread: ['t', 'lab'] })
  assert.deepEqual(placed(saved, undefined, unread), ['team', 't', undefined, other])
  assert.deepEqual(placed({ cloud: 'lab', origin: other }, undefined, unread), ['own', 'lab', undefined, other])
})

test('only a route of the place itself is come back to', () => {
  const routes: [string, string | undefined][] = [
    ['/chats/b1?view=2#x', '/chats/b1?view=2'],
    ['/pair?next=%2Fchats%2Fb1%3Fview%3D2#code=1', '/chats/b1?view=2'],
    ['/', undefined],
    ['/pair#code=1', undefined],
    ['/pair?next=%2Fpair', undefined],
    [`/pair?next=${other}/chats`, undefined],
  ]
  for (const [path, route] of routes) assert.equal(routeOf(here + path, here), route, path)
  assert.deepEqual([routeOf(`${other}/chats`, here), routeOf('', here)], [undefined, undefined])
})
