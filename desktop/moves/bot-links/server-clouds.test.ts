import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ControlState } from '../../../server/control.ts'
import { serverKey } from '../../places/places-together/listed-bots.ts'
import { createLinkedPlaces, HOUR, MINUTE } from './made-up-linked-places.ts'

type Places = Awaited<ReturnType<typeof createLinkedPlaces>>
const WHO = 'GET /.well-known/marlzelk/environment'
const DAY = 24 * HOUR

/** Office is linked with this computer, and does not link My Cloud yet. */
async function withOffice(t: Parameters<typeof createLinkedPlaces>[0]) {
  const all = await createLinkedPlaces(t)
  const { links, places, look } = all
  await links.look()
  await look()
  const id = places.office.identity()
  return {
    ...all,
    id,
    status: () => links.placeLink(serverKey(id), id)?.cloud,
    dials: async () => (await all.ask('office', '/api/bot-link/dial')).on as boolean,
  }
}

test('a server links My Cloud with an invitation, and nothing else of the person’s sign-in reaches it', async (t) => {
  const { facts, links, clock, id, status, guests, kept, sent } = await createOffice(t)
  assert.deepEqual(sent(), [
    `Office: ${WHO}`,
    'Office: GET /api/bot-link/dial signed in',
    `Office: ${WHO}`,
    `My Cloud: ${WHO}`,
    'My Cloud: POST /api/bot-link/pair signed in',
    'Office: PUT /api/bot-link/dial signed in',
  ])
  assert.deepEqual(kept(), { [id]: { cloud: facts.origin, account: 'ana', at: clock.now() } })
  assert.deepEqual(await guests('cloud'), ['computer', 'server'])
  await links.lookAnew()
  assert.equal(status(), 'linked')
})

test('a link outlives restarts, silence and whatever else isn’t the person’s word', async (t) => {
  const { places, facts, links, launch, look, clock, dials, guests, kept, sent, id } = await createOffice(t)
  links.close()
  sent()
  // The app starts hidden: nothing reads the list, and for a while nobody knows who is signed in.
  const { origin } = facts
  Object.assign(facts, { origin: undefined, account: undefined })
  const next = launch()
  await clock.pass(MINUTE)
  Object.assign(facts, { origin, account: 'ana' })
  await clock.pass(5 * MINUTE)
  places.office.wish({ wishes: [{ answer: { proxy: 502 } }] })
  await clock.pass(10 * MINUTE)
  await next.links.lookAnew()
  places.office.wish({})
  next.links.close()
  // The list of places can't be read.
  const { environments } = facts
  Object.assign(facts, { environments: [], whole: false })
  await look(launch())
  Object.assign(facts, { environments, whole: true })
  assert.deepEqual(
    sent().filter((one) => /PUT|DELETE/.test(one)),
    [],
  )
  assert.deepEqual([await dials(), await guests('cloud'), Object.keys(kept())], [true, ['computer', 'server'], [id]])
})

test('a link ends when the person says so, at the server and at My Cloud', async (t) => {
  const reasons: [string, (places: Places) => unknown][] = [
    ['the switch or the flag is off', ({ turn }) => turn(false)],
    [
      'that server is no longer linked here',
      ({ facts, places }) => facts.off.push(serverKey(places.office.identity())),
    ],
    ['that server is no longer linked here', ({ facts }) => Object.assign(facts, { environments: [] })],
  ]
  for (const [why, change] of reasons) {
    const all = await createOffice(t)
    change(all)
    await all.clock.pass(MINUTE)
    await all.look()
    const left = (await all.guests('cloud')).filter((kind) => kind === 'server')
    assert.deepEqual([await all.dials(), left, all.kept()], [false, [], {}], why)
    assert.ok(all.seen.log.includes(`bot link: a server's link to My Cloud ends (${why})`))
  }
})

test('a server links the My Cloud of the next account only once that lets its bots work with theirs', async (t) => {
  const { facts, world, window, clock, look, seen, launch, ask } = await createOffice(t)
  const his = await world.cloud({ name: 'Ben’s Cloud', wakesMs: 0 })
  await window.signIn(his)
  Object.assign(facts, { origin: his.origin, account: 'ben', since: 2 })
  async function dialled(app?: ReturnType<typeof launch>) {
    for (let minutes = 0; minutes < 3; minutes += 1) {
      await look(app)
      await clock.pass(MINUTE)
    }
    return (await ask('office', '/api/bot-link/dial')).origin
  }
  assert.deepEqual([await dialled(), seen.questions.length], [undefined, 1])
  facts.presses = 0
  assert.equal(await dialled(launch()), his.origin)
})

test('an end that somebody can’t hear yet is told later, through restarts too', async (t) => {
  const { places, facts, links, launch, clock, turn, guests, kept, id, seen } = await createOffice(t)
  clock.sleep(60 * DAY)
  await links.lookAnew()
  await places.office.stop()
  Object.assign(facts, { asleep: true, since: 2 })
  turn(false)
  await links.lookAnew()
  const { cloud, ending } = kept()[id]
  assert.deepEqual([cloud, ending, (await guests('cloud')).includes('server')], [facts.origin, true, true])
  const next = launch()
  await clock.pass(3 * MINUTE)
  assert.equal(seen.log.filter((line) => line.includes('link to My Cloud ends')).length, 1)
  Object.assign(facts, { asleep: false, since: 3 })
  await next.links.lookAnew()
  await clock.pass(2 * MINUTE)
  assert.deepEqual([kept(), (await guests('cloud')).includes('server')], [{}, false])
})

test('nobody tries for longer than a Cloud keeps a link that isn’t used', async (t) => {
  const { facts, links, clock, kept } = await createOffice(t)
  Object.assign(facts, { signedOut: true, account: undefined })
  await links.lookAnew()
  assert.equal(Object.keys(kept()).length, 1)
  clock.sleep(30 * DAY + 1)
  await links.lookAnew()
  assert.deepEqual(kept(), {})
})

test('whoever doesn’t take part is left alone for as long, and no half of a link stays', async (t) => {
  const dial = 'PUT /api/bot-link/dial'
  const pair = 'POST /api/bot-link/pair'
  const refusals: [string, number, 'office' | 'cloud', NonNullable<ControlState['wishes']>[number]][] = [
    ['server-refused', 6 * HOUR, 'office', { at: dial, answer: { status: 502 } }],
    ['server-outdated', DAY, 'office', { at: dial, answer: { status: 404 } }],
    ['unreached', 5 * MINUTE, 'office', { at: dial, fate: 'lost' }],
    ['cloud-refused', 6 * HOUR, 'cloud', { at: pair, answer: { status: 403 } }],
    ['cloud-outdated', DAY, 'cloud', { at: pair, answer: { status: 404 } }],
    ['cloud-unreached', 5 * MINUTE, 'cloud', { at: pair, answer: { status: 401 } }],
    ['cloud-unreached', 5 * MINUTE, 'cloud', { at: WHO, answer: { proxy: 502 } }],
  ]
  for (const [word, waits, name, wish] of refusals) {
    const { places, links, clock, status, guests, sent } = await withOffice(t)
    places[name].wish({ wishes: [wish] })
    await links.lookAnew()
    assert.deepEqual([status(), await guests('cloud')], [word, ['computer']])
    places[name].wish({})
    sent()
    clock.sleep(waits - 1)
    await links.lookAnew()
    assert.deepEqual(sent(), [], word)
    await clock.pass(2 * MINUTE)
    await links.lookAnew()
    assert.deepEqual(await guests('cloud'), ['computer', 'server'], word)
  }
})

test('a Cloud that sleeps, or is about to, is no reason and costs no time', async (t) => {
  const { places, facts, links, clock, status, sent, guests } = await withOffice(t)
  sent()
  places.cloud.power().doze()
  await links.lookAnew()
  Object.assign(facts, { asleep: true, since: 2 })
  await clock.pass(10 * MINUTE)
  assert.equal(status(), 'pairing')
  assert.deepEqual([places.cloud.power().state(), sent().some((one) => one.includes('POST'))], ['asleep', false])
  void places.cloud.power().wake()
  Object.assign(facts, { asleep: false, since: 3 })
  await clock.pass(2 * MINUTE)
  assert.ok((await guests('cloud')).includes('server'))
})

test('a server hears of My Cloud’s sleep, and never what is older than what it knows', async (t) => {
  const { facts, links, clock, ask } = await createOffice(t)
  const sleeps = async () => (await ask('office', '/api/bot-link/dial')).asleep
  await clock.pass(MINUTE)
  Object.assign(facts, { asleep: true, since: 2 })
  clock.sleep(1_000)
  await links.lookAnew()
  assert.equal(await sleeps(), true)
  Object.assign(facts, { asleep: false, since: 3 })
  clock.sleep(2 * MINUTE)
  await links.lookAnew()
  assert.equal(await sleeps(), false)
})

test('a server that links another Cloud leaves it first', async (t) => {
  const { world, facts, window, links, clock, ask, dials } = await createOffice(t)
  const other = await world.cloud({ name: 'Other', wakesMs: 0 })
  await window.signIn(other)
  Object.assign(facts, { origin: other.origin, account: 'ben', presses: 0 })
  await links.lookAnew()
  await clock.pass(3 * MINUTE)
  assert.deepEqual([await dials(), (await ask('office', '/api/bot-link/dial')).origin], [true, other.origin])
})

test('what one Cloud refuses, another account’s doesn’t wait for', async (t) => {
  const { world, places, facts, window, links, clock, turn, ask, dials, status } = await withOffice(t)
  turn(false)
  await links.lookAnew()
  places.cloud.wish({ wishes: [{ at: 'POST /api/bot-link/pair', answer: { status: 404 } }] })
  turn(true)
  await links.lookAnew()
  await clock.pass(2 * MINUTE)
  assert.equal(status(), 'cloud-outdated')
  const other = await world.cloud({ name: 'Other', wakesMs: 0 })
  await window.signIn(other)
  Object.assign(facts, { origin: other.origin, account: 'ben', presses: 0 })
  await clock.pass(3 * MINUTE)
  assert.deepEqual([await dials(), (await ask('computer', '/api/bot-link')).origin], [true, other.origin])
})

/** Office links My Cloud. */
async function createOffice(t: Parameters<typeof createLinkedPlaces>[0]) {
  const all = await withOffice(t)
  all.sent()
  await all.links.lookAnew()
  return all
}
