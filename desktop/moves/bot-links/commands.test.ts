import assert from 'node:assert/strict'
import { test } from 'node:test'
import { serverKey } from '../../places/places-together/listed-bots.ts'
import { createLinkedPlaces, MINUTE } from './made-up-linked-places.ts'

const COMMANDS = 'GET /api/bot-link/commands'

/** Office and My Cloud are linked with each other, and Settings shows their switches. */
async function withSwitches(t: Parameters<typeof createLinkedPlaces>[0]) {
  const all = await createLinkedPlaces(t)
  const { links, places, look, sent } = all
  assert.equal(links.commands(), undefined)
  await links.look()
  await look()
  await links.lookAnew()
  await links.lookAnew()
  const commands = links.commands()
  assert.ok(commands)
  sent()
  return { ...all, key: serverKey(places.office.identity()), commands }
}

test('each place keeps its own switch, and is asked only when somebody looks', async (t) => {
  const { key, commands, clock, sent } = await withSwitches(t)
  const [there, back] = [
    { from: 'cloud', to: key },
    { from: key, to: 'cloud' },
  ]
  const off = [there, back].map((one) => ({ ...one, on: false, state: 'ready' }))
  assert.deepEqual(await Promise.all([commands.read(), commands.read()]), [off, off])
  assert.deepEqual(sent().toSorted(), [
    `My Cloud: ${COMMANDS} signed in`,
    'Office: GET /.well-known/marlzelk/environment',
    `Office: ${COMMANDS} signed in`,
  ])
  await commands.read()
  assert.deepEqual(sent(), [])

  assert.deepEqual(await commands.set('cloud', key, true), [{ ...off[0], on: true }, off[1]])
  const both = off.map((one) => ({ ...one, on: true }))
  assert.deepEqual(await commands.set(key, 'cloud', true), both)
  await clock.pass(20_000)
  assert.deepEqual(await commands.read(), both)
  for (const [from, to] of [
    ['cloud', 's00000000'],
    [key, key],
  ] as const)
    await assert.rejects(commands.set(from, to, true), { message: 'That place does not work with My Cloud now.' })
})

test('a switch that can’t be read or set says why, and no Cloud wakes for it', async (t) => {
  const { places, facts, links, key, commands, clock, ask, seen } = await withSwitches(t)
  const refused = { wishes: [{ at: COMMANDS, answer: { status: 403 } }] }
  const old = { environmentId: places.office.identity(), capabilities: { botLink: 3, botLinkDial: 1 } }
  const outdated = { wishes: [{ at: 'GET /.well-known', answer: { status: 200, body: old } }] }
  const stranger = { identity: 'a3f1c2d4-0000-4000-8000-000000000001' }
  const states = async () => {
    clock.sleep(20_000)
    return (await commands.read()).map(({ state }) => state)
  }
  for (const [wish, state] of [
    [refused, 'refused'],
    [outdated, 'outdated'],
    [stranger, 'unreached'],
  ] as const) {
    places.office.wish(wish)
    assert.deepEqual(await states(), [state, 'ready'])
  }
  places.office.wish({ wishes: [{ at: 'PUT /api/bot-link/commands', answer: { status: 403 } }] })
  await assert.rejects(commands.set('cloud', key, true), { message: 'refused' })
  assert.ok(seen.log.includes('bot link: running commands between places was not changed (refused)'))

  places.office.wish({})
  await ask('cloud', `/api/bot-link/pair?computer=${places.office.identity()}`, { method: 'DELETE' })
  assert.deepEqual(await states(), ['ready'], 'My Cloud lists that link no longer')
  places.cloud.power().sleep()
  facts.asleep = true
  assert.deepEqual(await states(), ['ready', 'asleep'])
  await assert.rejects(commands.set(key, 'cloud', false), { message: 'asleep' })
  assert.equal(places.cloud.power().state(), 'asleep')

  const body = { features: { placesWorkTogether: true, allPlaces: false } }
  places.computer.wish({ wishes: [{ at: 'GET /api/config', answer: { status: 200, body } }] })
  clock.sleep(MINUTE)
  await links.lookAnew()
  assert.equal(links.commands(), undefined)
})
