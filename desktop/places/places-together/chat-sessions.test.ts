import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Wish } from '../../../server/control.ts'
import type { RunningPlace } from '../../../server/machine.ts'
import { createSessionsElsewhere } from '../../../server/place/sessions-elsewhere.ts'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { openWorldWindow } from '../../../test/support/world-window.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { createChatSessions } from './chat-sessions.ts'
import { type ServerKey, type ServerState, serverKey } from './listed-bots.ts'

const ANOTHER = 'a3f1c2d4-0000-4000-8000-000000000001'
const PAIR = 'POST /api/auth/pair'
const SESSION = 'GET /api/auth/session'

/** My Cloud and the person's Office and Attic, the window that is signed in there, and this computer's server. */
async function household(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'sessions-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  t.after(world.close)
  const cloud = await world.cloud({ name: 'My Cloud' })
  const [office, attic] = [await world.server({ name: 'Office' }), await world.server({ name: 'Attic' })]
  const window = openWorldWindow(world)
  for (const place of [cloud, office, attic]) await window.signIn(place)
  const path = join(home, 'place-sessions.json')

  const facts = { account: 'ana', asleep: false, grants: 0, wakes: 0, reachable: true }
  const listed = new Map([office, attic].map((place) => [keyOf(place), { place, state: 'ready' as ServerState }]))
  const identities = new Map([...listed].map(([key, { place }]) => [key, place.identity()]))
  const lines: string[] = []
  const launch = () => {
    const elsewhere = createSessionsElsewhere()
    const sessions = createChatSessions({
      cloud: () => ({ origin: cloud.origin, ...facts }),
      async grant() {
        facts.grants += 1
        return { origin: cloud.origin, code: cloud.admit() }
      },
      async wake() {
        facts.wakes += 1
      },
      server: () => ({ post: elsewhere.learn }),
      fetch: world.fetch,
      cookieFetch: window.fetch,
      servers: {
        place(key) {
          const found = listed.get(key as ServerKey)
          if (!found) return null
          const { name, origin } = found.place
          const environmentId = identities.get(key as ServerKey) ?? ''
          return { id: name, name, origin, environmentId, state: found.state, reachable: () => facts.reachable }
        },
      },
      file: jsonFile(path),
      signIns: window.onSignedOut,
      clock,
      log: (line) => lines.push(line),
    })
    return {
      ...sessions,
      /** As whom this computer's server is known at a place now. */
      async forwards(place: string) {
        const { origin, token } = elsewhere.at(place) ?? {}
        const headers = { authorization: `Bearer ${token}` }
        return token ? (await world.fetch(`${origin}/api/auth/session`, { headers })).status : 'nobody'
      },
    }
  }

  return {
    cloud,
    office,
    attic,
    window,
    clock,
    facts,
    listed,
    lines,
    launch,
    ...launch(),
    kept: () => (existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : undefined),
    /** The devices that a place lists, besides the window itself. */
    async devices({ origin }: RunningPlace) {
      const answer = await window.fetch(`${origin}/api/auth/sessions`, { credentials: 'include' })
      const { sessions } = (await answer.json()) as { sessions: { id: string; label: string }[] }
      return sessions.filter(({ label }) => label !== 'The window')
    },
  }
}
const keyOf = (place: RunningPlace) => serverKey(place.identity())
const asked = (place: RunningPlace) =>
  place.asked().map(({ method, url, headers }) => `${method} ${url}${headers.cookie ? ' signed in' : ''}`)
const OK = { ok: true }
const NO = { ok: false }

test('the first click on a bot of My Cloud opens a session there, and every click tells this computer’s server of it', async (t) => {
  const { cloud, facts, clock, ensure, forwards, devices, close, lines, kept } = await household(t)
  assert.deepEqual([facts.grants, await forwards('cloud')], [0, 'nobody'])
  facts.asleep = true
  cloud.wish({ wishes: [{ at: PAIR, times: 2, answer: { proxy: 502 } }] })
  const clicks = Promise.all([ensure(), ensure()])
  await clock.pass(2_000)
  await clock.pass(4_000)
  assert.deepEqual(await clicks, [OK, OK])
  assert.deepEqual([facts.wakes, facts.grants, await forwards('cloud')], [1, 1, 200])
  assert.deepEqual(await ensure(), OK)
  assert.equal(facts.wakes, 2, 'the session outlives a sleep')
  const [session, ...others] = await devices(cloud)
  assert.deepEqual([session?.label, others, facts.grants], ["This computer's window", [], 1])

  // The second time, My Cloud refuses what it has just given.
  for (const _ of 'ab') assert.deepEqual(await ensure({ fresh: true }), OK)
  facts.account = 'ben'
  assert.deepEqual(await ensure(), OK)
  const [now, ...before] = await devices(cloud)
  assert.deepEqual([now?.id === session?.id, before, facts.grants], [false, [], 3])
  await close()
  assert.deepEqual([await devices(cloud), await forwards('cloud'), kept()], [[], 'nobody', undefined])

  // The service gives ten codes in ten minutes, and this one has let somebody in.
  cloud.wish({ wishes: [{ at: PAIR, times: 1, fate: 'lost' }] })
  const again = ensure()
  for (let second = 0; second < 20; second++) await clock.pass(1_000)
  assert.deepEqual([await again, facts.grants], [OK, 5])
  await close()

  cloud.wish({ wishes: [{ at: PAIR, answer: { status: 403 } }] })
  assert.deepEqual(await ensure(), NO)
  cloud.wish({ wishes: [{ at: PAIR, answer: { proxy: 502 } }] })
  const click = ensure()
  for (let second = 0; second < 70; second++) await clock.pass(1_000)
  assert.deepEqual([await click, facts.grants], [NO, 7])
  assert.deepEqual(lines, [
    'place chat: no session (pair refused (403))',
    'place chat: no session (pair refused (502))',
  ])
})

test('a session that is let go while it is being opened is signed out as soon as it is there', async (t) => {
  const { cloud, office, clock, ensure, forwards, devices, close } = await household(t)
  for (const [place, key] of [
    [cloud, 'cloud'],
    [office, keyOf(office)],
  ] as const) {
    place.wish({ wishes: [{ at: PAIR, after: 5_000 }] })
    const click = ensure({ place: key })
    await clock.pass(1_000)
    await close(key)
    for (let second = 0; second < 15; second++) await clock.pass(1_000)
    assert.deepEqual([await click, await forwards(key), await devices(place)], [NO, 'nobody', []], place.name)
  }
})

test('a server gives a session only to its owner, and one that a killed app left open is ended', async (t) => {
  const { office, attic, window, launch, ensure, forwards, devices, kept, listed } = await household(t)
  const [atOffice, atAttic] = [keyOf(office), keyOf(attic)]
  assert.deepEqual(await ensure({ place: atOffice }), OK)
  const [first] = await devices(office)
  assert.deepEqual([await forwards(atOffice), kept()], [200, { v: 1, made: { [atOffice]: [first?.id] } }])

  const next = launch()
  assert.deepEqual(await next.ensure({ place: atOffice }), OK)
  const [second, ...others] = await devices(office)
  assert.deepEqual([second?.id === first?.id, others, kept().made], [false, [], { [atOffice]: [second?.id] }])
  const last = launch()
  const offices = listed.get(atOffice)
  if (offices) offices.state = 'reconnecting'
  await last.reconcile()
  assert.equal((await devices(office)).length, 1)
  if (offices) offices.state = 'ready'
  await last.reconcile()
  assert.deepEqual([await devices(office), kept()], [[], { v: 1, made: {} }])

  const before = asked(attic).length
  attic.wish({ identity: ANOTHER })
  assert.deepEqual(await ensure({ place: atAttic }), NO)
  assert.deepEqual(asked(attic).slice(before), ['GET /.well-known/marlzelk/environment'])
  attic.wish({})
  await window.signIn(attic, { role: 'member' })
  assert.deepEqual(await ensure({ place: atAttic }), NO)
  assert.equal(asked(attic).at(-1), `${SESSION} signed in`)
  for (const place of ['computer', 's123', `${atAttic}0`, atAttic.toUpperCase()])
    assert.deepEqual(await ensure({ place: place as ServerKey }), NO, place)
})

test('a server that can’t be told hears of the end later, and only if it is still the same one', async (t) => {
  const { office, facts, listed, ensure, forwards, devices, reconcile, kept, close } = await household(t)
  const key = keyOf(office)
  const tokens = () => office.asked().filter(({ headers }) => headers.authorization).length
  assert.deepEqual(await ensure({ place: key }), OK)
  facts.reachable = false
  await reconcile()
  await reconcile()
  assert.deepEqual([await forwards(key), tokens(), await ensure({ place: key })], ['nobody', 0, NO])

  listed.delete(key)
  facts.reachable = true
  office.wish({ identity: ANOTHER })
  await reconcile()
  assert.equal(tokens(), 0, 'another server answers there')
  office.wish({})
  await reconcile()
  await reconcile()
  assert.deepEqual([tokens(), await devices(office), kept()], [1, [], { v: 1, made: {} }])

  listed.set(key, { place: office, state: 'ready' })
  assert.deepEqual(await ensure({ place: key }), OK)
  office.wish({ identity: ANOTHER })
  await close()
  assert.equal(tokens(), 1, 'the app ends in another network')
})

test('whoever takes the address of a server never hears of the session there', async (t) => {
  const { office, ensure, forwards, drop, reconcile, close } = await household(t)
  assert.deepEqual(await ensure({ place: keyOf(office) }), OK)
  const before = asked(office).length
  drop(office.origin)
  await Promise.all([reconcile(), close()])
  const heard = asked(office).slice(before)
  assert.deepEqual([await forwards(keyOf(office)), heard.filter((one) => one.includes('logout'))], ['nobody', []])
})

test('a session ends with the window’s own sign-in at that server, and with no other', async (t) => {
  const { cloud, office, attic, window, clock, ensure, forwards } = await household(t)
  const keys = [keyOf(office), keyOf(attic)]
  for (const place of keys) assert.deepEqual(await ensure({ place }), OK)
  assert.deepEqual(await ensure(), OK)
  const before = asked(office).length
  window.signOut(cloud)
  await clock.pass(1_000)
  assert.equal(asked(office).length, before)
  window.signOut(office)
  await clock.pass(500)
  for (let step = 0; step < 5; step++) await clock.pass(0)
  assert.deepEqual(await Promise.all([...keys, 'cloud'].map(forwards)), ['nobody', 200, 200])
})

test('a conversation at a server goes on however often its session ends there', async (t) => {
  const { office, window, clock, ensure, forwards, devices } = await household(t)
  const key = keyOf(office)
  assert.deepEqual(await ensure({ place: key }), OK)
  for (let times = 0; times < 2; times += 1) {
    for (const { id } of await devices(office))
      await window.fetch(`${office.origin}/api/auth/sessions/${id}`, { method: 'DELETE', credentials: 'include' })
    assert.notEqual(await forwards(key), 200)
    await clock.pass(10_000)
    assert.deepEqual([await ensure({ fresh: true, place: key }), await forwards(key)], [OK, 200])
  }
})

test('a session that is opened while old ones are being ended is remembered', async (t) => {
  const { office, launch, clock, ensure, devices, kept } = await household(t)
  const key = keyOf(office)
  assert.deepEqual(await ensure({ place: key }), OK)
  const next = launch()
  const wish: Wish = { at: 'DELETE /api/auth/sessions', nth: 1, times: 1, after: 5_000 }
  office.wish({ wishes: [wish] })
  const swept = next.reconcile()
  await clock.pass(1_000)
  assert.deepEqual(await next.ensure({ place: key }), OK)
  await clock.pass(5_000)
  await swept
  const [session, ...others] = await devices(office)
  assert.deepEqual([others, kept().made[key]], [[], [session?.id]])
})
