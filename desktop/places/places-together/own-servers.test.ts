import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Wish } from '../../../server/control.ts'
import type { RunningPlace } from '../../../server/machine.ts'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { TWINS } from '../../../test/support/twin-identities.ts'
import { openWorldWindow } from '../../../test/support/world-window.ts'
import { jsonFile } from '../../ground/json-file.ts'
import type { EnvironmentEntry, RemoteEntry } from '../../ground/saved-places/environments.ts'
import { type OwnServer, serverKey } from './listed-bots.ts'
import { createOwnServers } from './own-servers.ts'
import type { TunnelState } from './way-to-server.ts'

const entryOf = ({ name, origin }: RunningPlace): RemoteEntry => ({ id: name, kind: 'remote', name, origin })
const ANOTHER = 'a3f1c2d4-0000-4000-8000-000000000001'

/** Real servers of the person's own, the window with its sign-ins there, and the reader of their bots. */
async function household(t: TestContext, names: readonly string[] = ['Office']) {
  const home = mkdtempSync(join(tmpdir(), 'servers-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  t.after(world.close)
  const window = openWorldWindow(world)
  const servers = await Array.fromAsync(names, (name) => world.server({ name }))
  const path = join(home, 'places-seen.json')
  const facts = {
    environments: servers.map(entryOf) as EnvironmentEntry[],
    offered: true,
    on: true,
    off: [] as string[],
    account: 'ana',
    focused: true,
    tunnels: {} as Record<string, TunnelState>,
    told: 0,
    self: 'this-computer',
  }
  const here: Record<string, () => unknown> = {
    '/api/config': () => ({ features: { allPlaces: facts.offered } }),
    '/.well-known/marlzelk/environment': () => ({ environmentId: facts.self }),
  }
  const launch = () =>
    createOwnServers({
      environments: () => facts.environments,
      isWhole: () => true,
      fetch: world.fetch,
      cookieFetch: window.fetch,
      local: async (route) => Response.json(here[route]?.()),
      tunnel: (id) => facts.tunnels[id],
      mine: () => 'https://cloud.test',
      home: () => 'Attic',
      file: jsonFile(path),
      account: () => facts.account,
      switchedOn: () => facts.on,
      placeOff: (key) => facts.off.includes(key),
      focused: () => facts.focused,
      changed() {
        facts.told += 1
      },
      log: (line) => t.diagnostic(line),
      clock,
      date: clock.now,
    })
  const own = launch()
  /** The next look that is due, and all that it asks. */
  const minute = async (reader = own) => {
    await clock.pass(60_000)
    reader.look()
    await reader.settled()
    await reader.settled()
  }
  return {
    servers,
    world,
    window,
    clock,
    facts,
    own,
    launch,
    minute,
    path,
    kept: () => JSON.parse(readFileSync(path, 'utf8')),
    states: (reader = own) =>
      reader.places()?.map(({ name, state, bots }) => `${name} ${state} ${bots.map(({ name }) => name)}`),
  }
}
/** The bot there gets a colour, and hears something that is nobody else's business. */
async function confide({ origin }: RunningPlace, { fetch }: ReturnType<typeof openWorldWindow>) {
  const ask = async (method: string, path: string, body?: object) => {
    const answer = await fetch(origin + path, { method, credentials: 'include', body: body && JSON.stringify(body) })
    return JSON.parse(await answer.text())
  }
  const [{ id }] = (await ask('GET', '/api/bots')).bots
  await ask('PATCH', `/api/bots/${id}`, { color: 'teal' })
  await ask('POST', `/api/bots/${id}/messages`, { text: 'Between us' })
}
const asked = (server: RunningPlace) =>
  server.asked().map(({ url, headers }) => (headers.cookie ? `${url} signed in` : url))
const WHO = '/.well-known/marlzelk/environment'

test('only a server that is the person’s own is listed, and another one at its address hears nothing of theirs', async (t) => {
  const { servers, window, own, states, minute, kept, path } = await household(t, ['Office', 'Club', 'Attic'])
  const [office, club, attic] = servers as [RunningPlace, RunningPlace, RunningPlace]
  await window.signIn(office)
  await window.signIn(club, { role: 'member' })
  await window.signIn(attic)
  await confide(office, window)
  const first = asked(office).length
  await minute()
  assert.deepEqual(states(), ['Office ready Zelk', 'Attic ready Zelk'])
  assert.deepEqual(asked(office).slice(first), [WHO, '/api/auth/session signed in', '/api/bots?messages=3 signed in'])
  assert.deepEqual(asked(club).slice(1), [WHO, '/api/auth/session signed in'])
  assert.deepEqual(
    own.places()?.map(({ home, bots }) => [home, bots[0]?.preview]),
    [
      [undefined, 'Between us'],
      [true, undefined],
    ],
  )

  const before = asked(attic).length
  attic.wish({ identity: ANOTHER })
  await minute()
  await minute()
  assert.deepEqual(states(), ['Office ready Zelk'])
  assert.deepEqual(asked(attic).slice(before), [WHO, WHO])
  assert.deepEqual(Object.keys(kept().seen.ana), [own.places()?.[0]?.key])
  assert.deepEqual(kept().pins, { Office: office.identity(), Attic: kept().pins.Attic })
  assert.notEqual(kept().pins.Attic, ANOTHER)

  // It was set up anew, and the person has followed its link.
  own.letIn('Attic', ANOTHER)
  own.letIn('Office', office.identity())
  await minute()
  assert.deepEqual(states(), ['Office ready Zelk', 'Attic ready Zelk'])
  assert.deepEqual(kept().pins, { Office: office.identity(), Attic: ANOTHER })
  assert.equal(statSync(path).mode & 0o777, 0o600)
  assert.doesNotMatch(readFileSync(path, 'utf8'), /https|127\.|Between us/)
})

test('no server takes the place of another by saying that it is that one, unless that has moved there', async (t) => {
  const { servers, window, facts, own, minute, launch } = await household(t, ['Eve', 'Office'])
  const [eve, office] = servers as [RunningPlace, RunningPlace]
  await window.signIn(office)
  const [identity, twin] = TWINS
  const leadsTo = (reader = own) => reader.place(serverKey(identity))?.name
  const eveSaysSheIs = (environmentId: string) => {
    const session = { kind: 'session', own: true, environmentId }
    const wishes = [{ at: 'GET /api/auth/session', answer: { status: 200, body: session } }]
    eve.wish({ identity: environmentId, wishes })
  }
  office.wish({ identity })
  await minute()
  for (const said of [twin, identity]) {
    eveSaysSheIs(said)
    await minute()
    assert.equal(leadsTo(), 'Office')
    office.wish({ identity, wishes: [{ answer: { status: 503 } }] })
    await minute()
    assert.equal(leadsTo(), 'Office')
  }

  office.wish({ identity: ANOTHER })
  await minute()
  assert.equal(leadsTo(), 'Eve')

  facts.self = twin
  const next = launch()
  await minute(next)
  assert.equal(leadsTo(next), undefined, 'it goes by this computer’s key')
})

test('whatever keeps a server from telling its bots, they stay listed, through a restart too', async (t) => {
  const { servers, window, facts, minute, states, launch } = await household(t)
  const [office] = servers as [RunningPlace]
  await window.signIn(office)
  await confide(office, window)
  await minute()
  const session = 'GET /api/auth/session'
  const bots = 'GET /api/bots'
  const cases: [OwnServer['state'], Wish['at'], Wish['answer']][] = [
    ['signed-out', session, { status: 401 }],
    ['signed-out', session, { status: 200, body: { kind: 'loopback' } }],
    ['reconnecting', session, { proxy: 502 }],
    ['signed-out', bots, { status: 403 }],
    ['outdated', bots, { status: 404 }],
    ['outdated', bots, { status: 200, body: { bots: 3 } }],
    ['reconnecting', bots, { status: 200, body: { bots: [] }, headers: { 'content-length': String(2 ** 24 + 1) } }],
    ['ready', 'GET /nothing', { status: 500 }],
  ]
  for (const [state, at, answer] of cases) {
    office.wish({ wishes: [{ at, answer }] })
    await minute()
    assert.deepEqual(states(), [`Office ${state} Zelk`], `${at} ${JSON.stringify(answer)}`)
  }

  await office.stop()
  await minute()
  await minute()
  assert.deepEqual(states(), ['Office reconnecting Zelk'])
  const { told } = facts
  await minute()
  assert.deepEqual([states(), facts.told], [['Office offline Zelk'], told + 1])

  facts.focused = false
  facts.account = ''
  const next = launch()
  await minute(next)
  const early = facts.told
  facts.account = 'ana'
  next.look()
  assert.deepEqual([states(next), facts.told], [['Office reconnecting Zelk'], early + 1], 'the page asked too early')
  const [{ bots: [row] = [], lastSeenAt } = {}] = next.places() ?? []
  assert.deepEqual([row?.color, row?.preview, lastSeenAt], ['teal', undefined, 60_000])
})

test('a slow server holds up no other, and is listed once it answers', async (t) => {
  const { servers, window, own, clock, states } = await household(t, ['Garage', 'Office'])
  const [garage, office] = servers as [RunningPlace, RunningPlace]
  await window.signIn(garage)
  await window.signIn(office)
  garage.wish({ wishes: [{ at: 'GET /api/auth', after: 5_000 }] })
  await clock.pass(60_000)
  own.look()
  await own.settled()
  await clock.pass(1_000)
  assert.deepEqual(states(), ['Office ready Zelk'])

  await confide(office, window)
  await own.again(serverKey(office.identity()))
  assert.equal(own.places()?.[0]?.bots[0]?.preview, 'Between us')
  await clock.pass(5_000)
  await own.settled()
  assert.deepEqual(states(), ['Garage ready Zelk', 'Office ready Zelk'])
})

test('a server behind a tunnel is asked only while that is up, and waits for as long as it connects', async (t) => {
  const { servers, window, facts, minute, states, own } = await household(t)
  const [office] = servers as [RunningPlace]
  const ssh = { target: 'me@office', remotePort: 8799, localPort: 20000, folder: 'marlzelk' }
  facts.environments = [{ ...entryOf(office), ssh }]
  await window.signIn(office)
  const before = asked(office).length
  await minute()
  assert.deepEqual([states(), asked(office).length], [[], before])
  facts.tunnels = { Office: 'up' }
  await minute()
  const server = own.place(own.places()?.[0]?.key ?? '')
  assert.deepEqual([states(), server?.reachable()], [['Office ready Zelk'], true])
  const all = asked(office).length
  facts.tunnels = { Office: 'connecting' }
  for (let at = 0; at < 4; at++) await minute()
  assert.deepEqual(states(), ['Office reconnecting Zelk'])
  facts.tunnels = { Office: 'down' }
  for (let at = 0; at < 3; at++) await minute()
  assert.deepEqual([states(), server?.reachable(), asked(office).length], [['Office offline Zelk'], false, all])
})

test('nobody is asked who needn’t be, and what is turned off is forgotten as far as the person said', async (t) => {
  const { servers, window, facts, minute, states, own, kept } = await household(t, ['Office', 'Attic'])
  const [office, attic] = servers as [RunningPlace, RunningPlace]
  await window.signIn(office)
  await window.signIn(attic)
  const count = () => asked(office).length + asked(attic).length
  const quiet = async (why: string, work: () => unknown) => {
    const before = count()
    await work()
    assert.equal(count(), before, why)
  }
  facts.on = false
  await quiet('the switch is off', minute)
  Object.assign(facts, { on: true, offered: false })
  await quiet('the list isn’t offered', minute)
  facts.offered = true
  await minute()
  await quiet('asked a moment ago', async () => {
    own.look()
    await own.settled()
  })
  facts.focused = false
  await quiet('the window isn’t used', minute)
  const key = serverKey(office.identity())
  const before = count()
  await own.again(key)
  assert.equal(count(), before + 3, 'a bot was made there just now')

  const reading = own.again(key)
  facts.off = [key]
  own.forget()
  await reading
  assert.deepEqual(states(), [], 'what was asked before changes nothing')
  facts.focused = true
  const asksOfOffice = asked(office).length
  await minute()
  assert.deepEqual(states(), ['Office offline ', 'Attic ready Zelk'])
  assert.deepEqual([asked(office).length, own.place(key), own.knows(key)], [asksOfOffice, null, true])
  assert.equal(own.places()?.[0]?.lastSeenAt, 180_000)

  const { told } = facts
  facts.account = 'ben'
  await minute()
  assert.ok(facts.told > told, 'the page shows another account’s')
  const { pins, seen } = kept()
  assert.deepEqual(Object.keys(seen), ['ana', 'ben'])
  facts.offered = false
  await minute()
  assert.deepEqual([own.places(), kept()], [null, { v: 1, pins, seen }])
  facts.offered = true
  await minute()
  facts.on = false
  own.switchedOff()
  assert.deepEqual(kept(), { v: 1, pins, seen: { ana: seen.ana } })
  const ways = servers.map((one) => [own.place(serverKey(one.identity())), own.proved(one.identity())?.origin])
  assert.deepEqual(
    ways,
    [
      [null, undefined],
      [null, attic.origin],
    ],
    'a bot that went to one is still found there',
  )

  Object.assign(facts, { on: true, off: [], environments: [entryOf(attic), { ...entryOf(attic), id: 'again' }] })
  await minute()
  assert.deepEqual(states(), ['Attic ready Zelk'])
  assert.deepEqual(Object.keys(kept().pins), ['Attic'], 'a server that was forgotten takes its pin along')
})
