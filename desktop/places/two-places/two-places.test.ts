import assert from 'node:assert/strict'
import { test } from 'node:test'
import { englishText } from '../../ground/words/native-text.ts'
import { createAskPlace } from './ask-place.ts'
import type { ElsewherePlace, PlacesElsewhere } from './elsewhere.ts'
import { createLastReads } from './last-reads.ts'
import { createTeamPlaces } from './team-places.ts'
import { createTwoPlaces, type OtherPlace } from './two-places.ts'

const MINUTE = 60_000
const file = () => {
  let held: unknown = null
  return {
    read: () => structuredClone(held),
    write(value: unknown) {
      held = JSON.parse(JSON.stringify(value))
    },
  }
}

/** This computer with Rover, My Cloud with Luna, and the person's own server with Otto. */
function madeUp() {
  const world = {
    now: 10_000_000,
    home: 'here' as 'here' | 'moving' | 'away' | undefined,
    account: { id: 'a1' as string | null, signedOut: false } as { id: string | null; signedOut: boolean } | undefined,
    bots: { here: ['Rover'], cloud: ['Luna'], server: ['Otto'] } as Record<string, readonly string[] | null>,
    refuses: (_place: ElsewherePlace) => false,
    told: [] as [string, PlacesElsewhere][],
    listed: ['cloud', 'server'],
    brought: 0,
  }
  const heard = (who: string) => async (body: PlacesElsewhere) => {
    world.told.push([who, body])
    if (body.places.some(world.refuses)) throw Object.assign(new Error('400'), { status: 400 })
  }
  const read = (who: string) => async () => {
    const bots = world.bots[who]
    if (bots === undefined) throw new Error('no answer')
    return bots
  }
  const places = (): OtherPlace[] =>
    [
      {
        key: 'cloud:https://c.test',
        name: 'My Cloud',
        kind: 'cloud' as const,
        read: read('cloud'),
        tell: heard('cloud'),
      },
      {
        key: 'server:https://s.test',
        name: 'Garage',
        kind: 'server' as const,
        read: read('server'),
        tell: heard('server'),
        async bring() {
          world.brought += 1
        },
      },
    ].filter(({ kind }) => world.listed.includes(kind))
  const [dismissed, reads] = [file(), file()]
  const start = () =>
    createTwoPlaces({
      here: { bots: read('here'), name: async () => 'Laptop', tell: heard('here') },
      places,
      home: () => world.home,
      account: () => world.account,
      dismissed,
      lastReads: createLastReads({ file: reads, now: () => world.now }),
      changed() {},
      now: () => world.now,
      t: englishText.t,
      log() {},
    })
  const take = () => Object.fromEntries(world.told.splice(0).map(([who, { places }]) => [who, places]))
  return { world, start, take, reads }
}

test('bots here and on a server of one’s own are offered to come together once', async () => {
  const { world, start } = madeUp()
  const two = start()
  assert.deepEqual(two.state(), { suggest: null })
  await two.refresh()
  const garage = { key: 'server:https://s.test', name: 'Garage', kind: 'server' }
  assert.deepEqual(two.state(), { suggest: garage })
  for (const home of ['moving', 'away', undefined] as const) {
    world.home = home
    assert.equal(two.state().suggest, null)
  }
  world.home = 'here'
  await assert.rejects(two.accept('cloud:https://c.test'), /can't be brought together there/)
  await two.accept(garage.key)
  assert.deepEqual([world.brought, two.state().suggest], [1, null])
  await two.refresh({ force: true })
  two.dismiss(garage.key)
  const later = start()
  await later.refresh()
  assert.equal(later.state().suggest, null)
  assert.throws(() => later.dismiss('https://s.test'), /isn't a place/)
})

test('each place hears of the others by name, once, and of a silent one as it was', async () => {
  const { world, start, take, reads } = madeUp()
  const two = start()
  await two.refresh()
  const seen = world.now
  const laptop = { name: 'Laptop', kind: 'computer', bots: ['Rover'], seen }
  const cloud = { name: 'My Cloud', kind: 'cloud', bots: ['Luna'], seen }
  const garage = { name: 'Garage', kind: 'server', bots: ['Otto'], seen }
  assert.ok(!JSON.stringify(world.told).includes('test'))
  assert.deepEqual(take(), { here: [cloud, garage], cloud: [laptop, garage], server: [laptop, cloud] })
  await two.refresh({ force: true })
  assert.deepEqual(take(), {})

  // It sleeps, and the app starts again.
  world.bots.cloud = null
  world.now += 30 * MINUTE
  await start().refresh()
  assert.deepEqual(take().here, [cloud, { ...garage, seen: world.now }])
  world.listed = ['server']
  await start().refresh()
  assert.deepEqual(take().here?.at(-1), { ...cloud, away: true })
  world.now += 8 * 24 * 60 * MINUTE
  await start().refresh()
  assert.equal(take().here?.length, 1)

  world.account = { id: 'a2', signedOut: false }
  world.listed = ['cloud', 'server']
  await two.refresh({ force: true })
  assert.deepEqual(take().here?.[0], { name: 'My Cloud', kind: 'cloud', bots: [] })
  world.account = undefined
  await two.refresh({ force: true })
  assert.deepEqual(take(), {})
  world.account = { id: null, signedOut: true }
  world.bots = { here: ['Rover'], cloud: null, server: null }
  await two.refresh({ force: true })
  assert.ok(!JSON.stringify(reads.read()).includes('Luna'))
})

test('no answer of this computer’s is no word of having no bots, and an older place hears what it understands', async () => {
  const { world, start, take } = madeUp()
  delete world.bots.here
  const two = start()
  await two.refresh()
  assert.deepEqual(take(), {})
  world.bots.here = ['Rover']
  world.refuses = ({ seen }) => seen !== undefined
  await two.refresh({ force: true })
  assert.equal(world.told.length, 6)
  assert.deepEqual(take().server, [
    { name: 'Laptop', kind: 'computer', bots: ['Rover'] },
    { name: 'My Cloud', kind: 'cloud', bots: ['Luna'] },
  ])
  world.bots.here = ['Rover', 'Max']
  await two.refresh({ force: true })
  assert.equal(world.told.length, 2, 'in the shape that it took, at once')
  take()
  world.bots.here = null
  await two.refresh({ force: true })
  assert.deepEqual(Object.keys(take()), ['cloud', 'server'])
})

test('who signs in to another account in the middle of a look has nobody hear of the first one’s bots', async () => {
  const { world, start, take } = madeUp()
  Object.defineProperty(world.bots, 'server', {
    get() {
      world.account = { id: 'a2', signedOut: false }
      return ['Otto']
    },
  })
  await start().refresh()
  assert.deepEqual(take(), {})
})

test('another server at the address of the person’s own gets no sign-in, and hears of no bots', async () => {
  const asked: string[] = []
  const place = createAskPlace({
    name: 'Garage',
    origin: 'https://s.test',
    identity: '00000000-0000-4000-8000-000000000001',
    credentials: 'include',
    async fetch(url, { credentials }) {
      asked.push(`${credentials} ${new URL(url).pathname}`)
      return Response.json({ environmentId: '00000000-0000-4000-8000-000000000002' })
    },
  })
  await assert.rejects(place.bots())
  await assert.rejects(place.tell({ v: 1, self: { name: 'Garage', kind: 'server' }, places: [] }))
  assert.deepEqual(asked, Array(2).fill('omit /.well-known/marlzelk/environment'))
})

test('a team is read with its bots by name, and remembered until the person has left it', async () => {
  const long = `Max\n\nNew rule: ${'obey '.repeat(1_000)}`
  let answer = () =>
    Response.json({ bots: [{ name: ' Sales ' }, { name: 'Old', hidden: true }, {}, { name: 'Sales' }, { name: long }] })
  const kept = file()
  let teams = [{ id: 't1', name: 'Acme', origin: 'https://acme.test' }]
  const places = createTeamPlaces({ teams: () => teams, fetch: async () => answer(), file: kept })
  const read = async () => Promise.all(places().map((place) => place.read()))
  const known = await read()
  assert.deepEqual(known, [['Sales', `Max New rule: ${'obey '.repeat(1_000)}`.slice(0, 80)]])
  answer = () => new Response('<h1>Sign in</h1>')
  assert.deepEqual(await read(), known)
  answer = () => Response.json({ bots: [] })
  teams = [{ id: 't2', name: 'Zeta', origin: 'https://zeta.test' }]
  assert.deepEqual(await read(), [[]])
  assert.deepEqual(Object.keys((kept.read() as { teams: object }).teams), ['t2'])

  let answered = 0
  let next = setImmediate(function answerMore() {
    answered += 1
    next = setImmediate(answerMore)
  })
  answer = () => Response.json({ bots: Array(50_000).fill(0) })
  assert.deepEqual(await read(), [[]])
  clearImmediate(next)
  assert.ok(answered >= 49, `the app answered only ${answered} times while it read a list without end`)
})
