import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { ControlState } from '../../../server/control.ts'
import { linkedAddress } from '../../ground/place-key.ts'
import { createLinkedPlaces, HOUR, MINUTE } from './made-up-linked-places.ts'

const PAIR = 'POST /api/bot-link/pair'
const SIGNED_PAIR = `${PAIR} signed in`

/** This computer and My Cloud alone. */
async function two(...[t, given]: Parameters<typeof createLinkedPlaces>) {
  const all = await createLinkedPlaces(t, given)
  all.facts.environments = []
  return all
}

test('every place works out the same address of a bot', () => {
  assert.equal(linkedAddress('abc', 'my-scout'), 'link-ba7816bf-my-scout')
})

test('this computer and My Cloud are linked once, and bots get addresses for as long as the link is this account’s', async (t) => {
  const { places, facts, seen, links, look, clock, turn, asked, linked, guests } = await two(t)
  const { cloud, computer } = places
  assert.equal(links.addressing('cloud')?.('scout'), undefined)
  await look()
  assert.deepEqual([asked('cloud'), await linked(), await guests('cloud')], [[SIGNED_PAIR], ['cloud'], ['computer']])
  const [pairing] = cloud.asked().filter(({ url }) => url === '/api/bot-link/pair')
  assert.equal(pairing?.headers['x-kiv-background'], '1')
  const addresses = () => [links.addressing('cloud')?.('scout'), links.addressing('computer')?.('scout')]
  const linkedNow = [linkedAddress(cloud.identity(), 'scout'), linkedAddress(computer.identity(), 'scout')]
  assert.deepEqual(addresses(), linkedNow)
  assert.ok(seen.changes > 0)

  asked('cloud')
  await clock.pass(10 * MINUTE)
  assert.deepEqual(asked('cloud'), [])
  const { origin } = facts
  for (const other of [{ account: 'ben' }, { origin: 'https://other.test' }, { signedOut: true }]) {
    Object.assign(facts, other)
    assert.deepEqual(addresses(), [undefined, undefined])
    Object.assign(facts, { account: 'ana', origin, signedOut: false })
  }

  facts.origin = undefined
  await links.lookAnew()
  Object.assign(facts, { origin, unreadable: true })
  await links.lookAnew()
  assert.deepEqual([await linked(), addresses()], [['cloud'], linkedNow], 'out of sight for a moment')
  facts.unreadable = false
  turn(false)
  await links.lookAnew()
  assert.deepEqual(
    [asked('cloud').at(-1), await linked(), addresses()[0]],
    [forgets(computer.identity()), [], undefined],
  )

  await clock.pass(MINUTE)
  asked('computer')
  await clock.pass(HOUR)
  assert.deepEqual(asked('computer'), [], 'nobody looks while there is nothing to look for')
})

test('a link ends with its account, and that Cloud hears nothing over another one’s sign-in', async (t) => {
  const changes = [{ account: 'ben' }, { signedOut: true, account: undefined }, { origin: 'https://other.test' }]
  for (const change of changes) {
    const { facts, look, links, asked, linked } = await createLinkedPlaces(t)
    await look()
    asked('cloud')
    Object.assign(facts, change)
    await links.lookAnew()
    const told = asked('cloud').filter((one) => one.startsWith('DELETE'))
    assert.deepEqual([await linked(), told], [['server'], []], 'the server is the person’s all the same')
  }
})

test('a Cloud that refuses is left alone, unless the person turns the switch on again', async (t) => {
  const refusals: [number, NonNullable<ControlState['wishes']>[number]][] = [
    [6 * HOUR, { at: PAIR, answer: { status: 409 } }],
    [24 * HOUR, { at: PAIR, answer: { status: 404 } }],
    [5 * MINUTE, { at: PAIR, answer: { status: 401 } }],
  ]
  for (const [waits, wish] of refusals) {
    const { places, links, clock, turn, asked, linked } = await two(t)
    places.cloud.wish({ wishes: [wish] })
    await links.lookAnew()
    clock.sleep(waits - MINUTE)
    asked('cloud')
    await links.lookAnew()
    assert.deepEqual(asked('cloud'), [])
    clock.sleep(2 * MINUTE)
    await links.lookAnew()
    assert.deepEqual(asked('cloud'), [SIGNED_PAIR])
    places.cloud.wish({})
    turn(false)
    await links.lookAnew()
    turn(true)
    await links.lookAnew()
    assert.deepEqual(await linked(), ['cloud'])
  }
})

test('no Cloud keeps a sign-in that this computer’s server didn’t take', async (t) => {
  const refusals = [
    { answer: { status: 500, body: { error: 'disk full' } }, why: 'disk full' },
    { answer: { status: 200, body: { on: false } }, why: 'it keeps no link' },
  ]
  for (const { answer, why } of refusals) {
    const { places, seen, links, clock, asked, guests } = await two(t)
    places.computer.wish({ wishes: [{ at: 'PUT /api/bot-link', answer }] })
    await links.lookAnew()
    assert.deepEqual(asked('cloud'), [SIGNED_PAIR, forgets(places.computer.identity())])
    assert.deepEqual(await guests('cloud'), [])
    asked('cloud')
    await clock.pass(30 * MINUTE)
    assert.deepEqual(asked('cloud'), [])
    assert.deepEqual(seen.log, [
      `bot link: this computer's server did not take the link (${why})`,
      'bot link: not linked to My Cloud (no-server)',
    ])
  }
})

test('only the person’s own click wakes a Cloud for a link', async (t) => {
  const { facts, seen, links, clock, turn, asked, linked } = await two(t, { quietMs: 15_000 })
  await links.lookAnew()
  assert.deepEqual([await linked(), seen.asked], [[], 0], 'a launch is left alone')
  facts.serviceAnswers = false
  await clock.pass(15_000)
  await links.lookAnew()
  await links.lookAnew()
  assert.deepEqual([await linked(), seen.asked], [[], 1], 'nobody says that it is awake')
  Object.assign(facts, { serviceAnswers: true, asleep: true })
  await clock.pass(2 * MINUTE)
  assert.deepEqual([asked('cloud'), seen.asked], [[], 1])

  turn(false)
  await links.lookAnew()
  turn(true)
  await links.lookAnew()
  assert.deepEqual(await linked(), ['cloud'])
})

test('a switch that was on all along wasn’t just turned on, whoever has signed in since', async (t) => {
  const { facts, links, asked } = await two(t)
  Object.assign(facts, { account: undefined, chosen: undefined, asleep: true })
  await links.lookAnew()
  Object.assign(facts, { account: 'ana', chosen: true })
  await links.lookAnew()
  assert.deepEqual(asked('cloud'), [])
})

test('each side’s word of My Cloud’s sleep reaches the other, and the newest counts', async (t) => {
  const { places, facts, seen, links, clock, ask, linked } = await two(t)
  await links.lookAnew()
  const sleeps = async () => (await ask('computer', '/api/bot-link')).asleep
  Object.assign(facts, { asleep: true, since: 2 })
  await clock.pass(MINUTE)
  assert.equal(await sleeps(), true)
  Object.assign(facts, { asleep: false, since: 3 })
  await clock.pass(MINUTE)
  assert.deepEqual([await sleeps(), seen.naps], [false, 0])

  // The link hears it from My Cloud itself, which the gate then holds for asleep.
  places.cloud.power().doze()
  await clock.pass(30_000)
  await links.lookAnew()
  await links.lookAnew()
  assert.equal(seen.naps, 1)
  Object.assign(facts, { asleep: true, since: 4 })
  await clock.pass(10 * MINUTE)
  assert.deepEqual([places.cloud.power().state(), seen.naps, await linked()], ['asleep', 1, ['cloud']])
})

test('an end that a sleeping Cloud couldn’t hear reaches it once it is awake', async (t) => {
  const { facts, links, clock, turn, ask, guests } = await two(t)
  await links.lookAnew()
  Object.assign(facts, { asleep: true, since: 2 })
  await clock.pass(MINUTE)
  turn(false)
  await clock.pass(MINUTE)
  assert.deepEqual(
    [(await ask('computer', '/api/bot-link')).ended, await guests('cloud')],
    [[facts.origin], ['computer']],
  )
  Object.assign(facts, { asleep: false, since: 3 })
  await clock.pass(2 * MINUTE)
  assert.deepEqual([(await ask('computer', '/api/bot-link')).ended, await guests('cloud')], [[], []])
})

test('what was meant for one workspace never reaches the next', async (t) => {
  const { places, world, window, facts, links, clock, ask, guests } = await two(t)
  const studio = await world.server({ name: 'Studio' })
  await window.signIn(studio)
  places.cloud.wish({ wishes: [{ at: PAIR, after: 20_000, times: 1 }] })
  const looked = links.lookAnew()
  await clock.pass(1_000)
  facts.here = studio
  const changed = links.serverChanged()
  assert.equal(links.addressing('computer')?.('scout'), undefined)
  await clock.pass(20_000)
  await Promise.all([looked, changed])
  assert.deepEqual(await guests('cloud'), [], 'the credential for the first was given back')
  await clock.pass(MINUTE)
  const answer = await window.fetch(`${studio.origin}/api/bot-link`, { credentials: 'include' })
  assert.deepEqual([JSON.parse(await answer.text()).on, (await ask('computer', '/api/bot-link')).on], [true, false])
  assert.equal(links.addressing('computer')?.('scout'), linkedAddress(studio.identity(), 'scout'))
  assert.doesNotMatch(readFileSync(join(studio.dataDir, 'development-server.log'), 'utf8'), /kiv_link_/)
})

const forgets = (id: string) => `DELETE /api/bot-link/pair?computer=${id} signed in`
