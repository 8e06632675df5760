import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Circle } from '../rail/circle.ts'
import type { CommandSwitch } from './command-switches.ts'
import type { OwnServer, OwnServers } from './listed-bots.ts'
import { createMadeUpList } from './made-up-list.ts'
import { noServers, noSessions } from './made-up-neighbours.ts'

const KEY = 's0a1b2c3d'
const studio: OwnServer = {
  key: KEY,
  kind: 'own-server',
  name: 'Studio',
  environmentId: 'e1',
  state: 'ready',
  lastSeenAt: 5,
  bots: [{ home: KEY, id: 'b1', threadId: 't1', name: 'Muse' }],
  sections: [],
  newBot: true,
}
const circle = (id: string, kind: Circle['kind'], more: Partial<Circle> = {}): Circle => ({
  id,
  name: id,
  color: null,
  kind,
  opens: true,
  ...more,
})

/** The list with a server of the person's own beside the two places, and a circle on the rail for each. */
async function withServer(...[t, given]: Parameters<typeof createMadeUpList>) {
  const rail = {
    circles: [
      circle('local', 'computer', { active: true }),
      circle('home', 'cloud', { cloudId: 'c1', email: 'ada@example.com', group: 'g' }),
      circle('studio', 'server', { renames: true }),
    ],
  }
  const did: string[] = []
  const flag = { on: true }
  const list = await createMadeUpList(t, {
    circles: () => rail.circles,
    cloudCircle: () => 'home',
    servers({ placeOff, switchedOn }): OwnServers {
      const on = () => flag.on && switchedOn()
      const now = (): OwnServer =>
        placeOff(KEY) ? { ...studio, state: 'offline', bots: [], newBot: false, off: true } : studio
      return {
        ...noServers,
        on,
        knows: (key) => key === KEY,
        places: () => (on() ? [now()] : null),
        place: (key) =>
          on() && key === KEY && !placeOff(KEY)
            ? { ...studio, id: 'studio', origin: 'https://studio.example', reachable: () => true }
            : null,
        forget: () => void did.push('forget'),
        switchedOff: () => void did.push('switched off'),
      }
    },
    sessions: () => ({ ...noSessions, close: (place = 'cloud') => void did.push(`close ${place}`) }),
    ...given,
  })
  list.file.write({ v: 1, on: true, later: 1 })
  return { ...list, rail, did, flag }
}

test('this computer’s page lists every place of the person’s own, and no other page hears of a server', async (t) => {
  const { told, flag, together } = await withServer(t)
  const { places = [], other } = await told()
  assert.deepEqual(
    places.map(({ key, kind, state, here, home }) => [key, kind, state, here, home]),
    [
      ['computer', 'this-computer', 'ready', true, undefined],
      ['cloud', 'my-cloud', 'ready', undefined, true],
      [KEY, 'own-server', 'ready', undefined, undefined],
    ],
  )
  assert.deepEqual([places[1]?.bots, places[2]], [other?.bots, studio])
  const { places: elsewhere, railAside } = await told('cloud')
  assert.deepEqual([elsewhere, railAside], [undefined, undefined])
  flag.on = false
  assert.equal((await told()).places, undefined)
  assert.equal(together.placeOnRail('computer', 'cloud'), null)
})

test('a place that is off keeps its name in the list alone; My Cloud’s own rows and reads go on', async (t) => {
  const { told, together, file, did } = await withServer(t)
  await told()
  did.length = 0
  const { places, other } = together.setPlace('computer', 'cloud', false)
  assert.deepEqual([places?.[1]?.off, places?.[1]?.bots, other?.bots.length], [true, [], 1])
  assert.deepEqual(did, ['close cloud', 'forget'])
  together.setPlace('computer', KEY, false)
  assert.deepEqual(file.read(), { v: 1, on: true, later: 1, places: { cloud: false, [KEY]: false } })
  together.setPlace('computer', 'cloud', true)
  together.setPlace('computer', KEY, true)
  assert.deepEqual(file.read().places, {})

  const refused = { message: "Turn a place on or off from this computer's page." }
  for (const key of ['computer', 's00000000', 'https://studio.example'])
    assert.throws(() => together.setPlace('computer', key, false), refused)
  assert.throws(() => together.setPlace('cloud', 'cloud', false), refused)
  together.set('computer', false)
  assert.ok(did.includes('switched off'))
  assert.throws(() => together.setPlace('computer', 'cloud', false), refused)
})

test('the rail stands aside while this computer’s page lists all that it shows', async (t) => {
  const { told, together, facts, rail } = await withServer(t)
  const all = rail.circles
  assert.equal((await told()).railAside, true)
  facts.shown = undefined
  assert.equal(together.railCovered(), true, 'a page loads')
  facts.shown = 'cloud'
  assert.equal(together.railCovered(), false)
  facts.shown = 'computer'

  for (const more of [circle('team', 'team'), circle('other', 'cloud', { account: 'a2' })]) {
    rail.circles = [...all, more]
    assert.deepEqual([together.railCovered(), together.listsCircle(more.id)], [false, false], more.id)
  }
  rail.circles = all.slice(0, 2)
  assert.equal(together.railCovered(), false, 'a listed place without a circle')
  rail.circles = all
  together.setPlace('computer', KEY, false)
  assert.equal((await told()).railAside, undefined)
  assert.deepEqual(['studio', 'home', '', undefined].map(together.listsCircle), [false, true, false, false])
})

test('a listed place’s circle comes to this computer’s page without its Cloud or account', async (t) => {
  const { together, rail } = await withServer(t)
  const { cloudId, email, group, ...seen } = rail.circles[1] ?? circle('', 'cloud')
  assert.deepEqual(together.placeOnRail('computer', 'cloud'), seen)
  assert.equal(together.placeOnRail('computer', 'computer')?.id, 'local')
  assert.deepEqual(together.placeOnRail('computer', KEY), rail.circles[2])
  assert.deepEqual(
    [together.placeOnRail('computer', 's00000000'), together.placeOnRail('cloud', 'cloud')],
    [null, null],
  )
})

test('commands between places are set from this computer’s page, at the place that keeps the switch', async (t) => {
  const lent = { on: false, asked: 0 }
  const set: unknown[] = []
  const rows: CommandSwitch[] = [{ from: 'cloud', to: KEY, on: true, state: 'ready' }]
  const { together, seen } = await withServer(t, {
    lending: {
      turnedOn() {},
      commands: () => ({
        on: () => lent.on,
        async set(on) {
          lent.asked += 1
          lent.on = on && lent.asked > 1
        },
        setUnasked: async (on) => void set.push(on),
      }),
    },
    links: {
      addressing: () => undefined,
      place: () => ({ link: 'linked' }),
      commands: () => ({
        read: async () => rows,
        async set(...change) {
          set.push(change)
          return rows
        },
      }),
    },
  })
  assert.deepEqual(together.state('computer').places?.[2]?.link, { link: 'linked' })
  assert.equal(await together.setCommands('computer', true), false, 'the person said no')
  assert.equal(await together.setCommands('computer', true), true)
  assert.equal(together.state('computer').commands, true)
  await assert.rejects(together.setCommands('cloud', false), { message: "Turn this from this computer's page." })
  const { changes } = seen
  together.commandsChanged(true)
  together.commandsChanged(true)
  assert.equal(seen.changes, changes + 1)

  assert.deepEqual([await together.commandsBetween('computer'), await together.commandsBetween('cloud')], [rows, []])
  await together.setCommandsBetween('computer', 'cloud', 'computer', true)
  await together.setCommandsBetween('computer', KEY, 'cloud', false)
  assert.deepEqual(set, [true, [KEY, 'cloud', false]])
  const refused = { message: "Choose this from Settings on this computer's page." }
  for (const [from, to] of [
    ['cloud', 'cloud'],
    [KEY, KEY],
    ['cloud', 's00000000'],
    ['computer', 'cloud'],
  ] as const)
    await assert.rejects(together.setCommandsBetween('computer', from, to, true), refused)
  await assert.rejects(together.setCommandsBetween('cloud', 'cloud', KEY, true), refused)
  together.setPlace('computer', KEY, false)
  await assert.rejects(together.setCommandsBetween('computer', 'cloud', KEY, true), refused)
})

test('servers are looked at for as long as the list is used, also by who has no My Cloud', async (t) => {
  const facts = { on: true, looks: 0 }
  const look = () => {
    facts.looks += 1
  }
  const list = await withServer(t, { servers: () => ({ ...noServers, on: () => facts.on, look }) })
  list.facts.origin = undefined
  await list.told()
  const first = facts.looks
  await list.clock.pass(60_000)
  assert.equal(facts.looks, first + 3)
  facts.on = false
  await list.clock.pass(60_000)
  assert.deepEqual([facts.looks, list.clock.waits()], [first + 3, []])
})
