import assert from 'node:assert/strict'
import { rmSync } from 'node:fs'
import { test } from 'node:test'
import type { ControlState } from '../../../server/control.ts'
import { TWINS } from '../../../test/support/twin-identities.ts'
import { serverKey } from '../../places/places-together/listed-bots.ts'
import { createLinkedPlaces, HOUR, MINUTE } from './made-up-linked-places.ts'
import { dropLinksTo, openThisServer } from './this-server.ts'

const ANOTHER = 'a3f1c2d4-0000-4000-8000-000000000001'
const PAIR = 'POST /api/bot-link/pair'
type Wish = NonNullable<ControlState['wishes']>[number]
type Places = Awaited<ReturnType<typeof createLinkedPlaces>>

/** The same without a My Cloud. */
async function withoutCloud(t: Parameters<typeof createLinkedPlaces>[0]) {
  const all = await createLinkedPlaces(t)
  all.facts.origin = undefined
  const { links, places } = all
  const id = places.office.identity()
  return { ...all, status: () => links.placeLink(serverKey(id), id)?.link }
}

test('a server of the person’s own is linked once, and whoever answers there later hears only who they are asked to be', async (t) => {
  const { places, local, turn, look, clock, asked, linked, guests, status } = await withoutCloud(t)
  assert.equal(status(), undefined)
  await look()
  assert.deepEqual(asked('office').slice(1), ['GET who', `${PAIR} signed in`])
  assert.deepEqual([await linked(), await guests('office'), status()], [['server'], ['computer'], 'linked'])
  asked('office')
  await clock.pass(MINUTE)
  await look()
  assert.deepEqual(asked('office').slice(1), [], 'the list alone asks who it is')
  assert.deepEqual(asked('cloud'), [])

  await dropLinksTo(places.office.origin, openThisServer({ local, clock }))
  assert.deepEqual([await linked(), asked('office')], [[], []], 'another program has its port')
  await clock.pass(MINUTE)
  await look()
  assert.deepEqual([await linked(), asked('office').includes(`${PAIR} signed in`)], [['server'], true])

  places.office.wish({ identity: ANOTHER })
  turn(false)
  await look()
  assert.deepEqual([await linked(), asked('office')], [[], ['GET who']])
})

test('no server is linked on its own word: the person is asked once, and what they say holds', async (t) => {
  const { places, facts, entry, files, seen, turn, clock, asked, linked, ...all } = await withoutCloud(t)
  all.links.close()
  rmSync(files.answers)
  facts.inUse = false
  let app = all.launch()
  function restart() {
    app.links.close()
    app = all.launch()
  }
  /** How often they were asked meanwhile, and whether the server is linked then. */
  async function comesTo(presses = -1) {
    facts.presses = presses
    await all.look(app)
    await clock.pass(2 * MINUTE)
    return [seen.questions.splice(0).length, (await linked()).length]
  }
  const [YES, NO] = [0, 1]

  assert.deepEqual(await comesTo(YES), [0, 0], 'nobody is there')
  assert.ok(!asked('office').includes(`${PAIR} signed in`))
  Object.assign(facts, { inUse: true, busy: true })
  assert.deepEqual(await comesTo(YES), [0, 0], 'another question stands there')
  Object.assign(facts, { busy: false, presses: -1 })
  await clock.pass(MINUTE)
  const [question] = seen.questions.splice(0)
  assert.deepEqual([question?.message, question?.preferred], ['Let the bots on Office work with yours?', NO])
  assert.ok(question?.detail?.includes(new URL(places.office.origin).host))
  assert.deepEqual(await comesTo(YES), [0, 0], 'closed, so for this launch')
  restart()
  assert.deepEqual(await comesTo(NO), [1, 0])
  restart()
  assert.deepEqual(await comesTo(YES), [0, 0])

  facts.account = 'ben'
  assert.deepEqual(await comesTo(NO), [1, 0], 'another account')
  facts.environments = [{ ...entry, id: 'again' }]
  assert.deepEqual(await comesTo(NO), [1, 0], 'taken off the list and added again')
  turn(false)
  await comesTo()
  turn(true)
  assert.deepEqual(await comesTo(YES), [1, 1], 'the switch was off')
  turn(false)
  assert.deepEqual(await comesTo(), [0, 0])
  restart()
  turn(true)
  assert.deepEqual(await comesTo(), [0, 1])
})

test('a server that says it is My Cloud, or goes by the same key, isn’t linked beside it', async (t) => {
  const [cloud, twin] = TWINS
  const linkedAs = async (identity: string) => {
    const { places, facts, look, linked, clock } = await createLinkedPlaces(t)
    facts.presses = 0
    places.cloud.wish({ identity: cloud })
    const session = { kind: 'session', own: true, environmentId: identity }
    places.office.wish({ identity, ...answering('GET /api/auth/session', session) })
    await look()
    await clock.pass(MINUTE)
    await look()
    return linked()
  }
  assert.deepEqual(await linkedAs(ANOTHER), ['cloud', 'server'])
  assert.deepEqual([await linkedAs(cloud), await linkedAs(twin)], [['cloud'], ['cloud']])
})

test('a link ends for every reason that the person gives, at both ends', async (t) => {
  const reasons: [string, (places: Places) => unknown][] = [
    ['the switch is off', ({ turn }) => turn(false)],
    ['the flag is off', ({ places }) => places.computer.wish(offering({ placesWorkTogether: false, allPlaces: true }))],
    ['the list of places is off', ({ places }) => places.computer.wish(offering({ placesWorkTogether: true }))],
    ['it is turned off', ({ facts, places }) => facts.off.push(serverKey(places.office.identity()))],
    [
      'it is no longer listed as yours',
      ({ places }) => places.office.wish(answering('GET /api/auth/session', NOT_OWN)),
    ],
  ]
  for (const [why, change] of reasons) {
    const all = await withoutCloud(t)
    await all.look()
    change(all)
    await all.clock.pass(MINUTE)
    await all.look()
    assert.deepEqual([await all.linked(), await all.guests('office')], [[], []], why)
    assert.deepEqual(all.seen.log, [`bot link: the link to a server of your own ended (${why})`])
  }
})

test('a link outlives whatever says nothing about it', async (t) => {
  const { places, facts, own, links, look, launch, asked, linked, clock } = await withoutCloud(t)
  await look()
  asked('office')
  own.forget()
  await links.lookAnew()
  places.computer.wish({ wishes: [{ at: 'GET /api/config', fate: 'lost' }] })
  const next = launch()
  await next.links.lookAnew()
  facts.unreadable = true
  await look(next)
  await places.office.stop()
  facts.unreadable = false
  await clock.pass(10 * MINUTE)
  await look(next)
  assert.deepEqual([await linked(), asked('office').filter((one) => one.includes('pair'))], [['server'], []])

  facts.environments = []
  places.computer.wish({})
  await clock.pass(MINUTE)
  await look(next)
  assert.deepEqual(await linked(), [], 'its saved entry is gone')
})

test('a server that isn’t linked says why, and is left alone for as long', async (t) => {
  const old = { environmentId: '', capabilities: { botLink: 2 } }
  const refusals: [string, number, Wish][] = [
    ['refused', 6 * HOUR, { at: PAIR, answer: { status: 403 } }],
    ['outdated', 24 * HOUR, { at: PAIR, answer: { status: 404 } }],
    ['unreached', 5 * MINUTE, { at: PAIR, fate: 'lost' }],
    ['outdated', 24 * HOUR, { at: 'GET /.well-known', answer: { status: 200, body: old } }],
  ]
  for (const [word, waits, wish] of refusals) {
    const { places, clock, look, asked, linked, status } = await withoutCloud(t)
    old.environmentId = places.office.identity()
    places.office.wish({ wishes: [wish] })
    await look()
    assert.deepEqual([await linked(), status()], [[], word])
    places.office.wish({})
    asked('office')
    clock.sleep(waits - MINUTE)
    await look()
    assert.ok(!asked('office').includes(`${PAIR} signed in`), word)
    await clock.pass(MINUTE)
    await look()
    assert.deepEqual([await linked(), status()], [['server'], 'linked'])
  }
})

test('no server keeps a sign-in that nobody here holds', async (t) => {
  const { places, look, links, turn, clock, linked, guests } = await withoutCloud(t)
  places.computer.wish({ wishes: [{ at: 'PUT /api/bot-link', answer: { status: 500, body: { error: 'full' } } }] })
  await look()
  assert.deepEqual([await linked(), await guests('office')], [[], []])

  places.computer.wish({})
  places.office.wish({ wishes: [{ at: PAIR, after: 20_000 }] })
  await clock.pass(5 * MINUTE)
  const looked = links.lookAnew()
  await clock.pass(1_000)
  turn(false)
  await clock.pass(20_000)
  await looked
  assert.deepEqual(
    [await linked(), await guests('office')],
    [[], []],
    'the switch went off while the server took its time',
  )
})

test('a server that takes the link’s sign-in no longer is linked anew, and one that became another isn’t', async (t) => {
  const { places, look, clock, ask, asked, linked, guests, status } = await withoutCloud(t)
  await look()
  await ask('office', `/api/bot-link/pair?computer=${places.computer.identity()}`, { method: 'DELETE' })
  await clock.pass(MINUTE)
  await look()
  assert.deepEqual([await guests('office'), status()], [['computer'], 'linked'])

  places.office.wish({ identity: ANOTHER })
  await clock.pass(30_000)
  asked('office')
  await look()
  assert.deepEqual([await linked(), asked('office')], [[], []])
})

test('nothing goes through a tunnel that is down, or that leads to somebody else', async (t) => {
  const { places, facts, entry, look, links, clock, ask, asked, linked, status } = await withoutCloud(t)
  const ssh = { target: 'me@office', remotePort: 8799, localPort: 20000, folder: 'marlzelk' }
  // Set up over their own sign-in, it is theirs without a question.
  facts.environments = [{ ...entry, id: 'over-ssh', ssh }]
  await look()
  assert.deepEqual(asked('office'), [])
  facts.tunnel = 'up'
  await clock.pass(MINUTE)
  await look()
  const isHeld = async () => (await ask('computer', '/api/bot-link')).links[0].held
  assert.deepEqual([await linked(), await isHeld()], [['server'], false])

  asked('office')
  asked('computer')
  facts.tunnel = 'down'
  for (let at = 0; at < 3; at += 1) links.tunnelsChanged()
  await clock.pass(1)
  assert.deepEqual([asked('computer'), status()], [['PUT /api/bot-link signed in'], 'held'])
  await look()
  assert.deepEqual([await isHeld(), asked('office')], [true, []])

  places.office.wish({ identity: ANOTHER })
  facts.tunnel = 'up'
  await links.lookAnew()
  assert.deepEqual([await isHeld(), asked('office')], [true, ['GET who']])
  places.office.wish({})
  links.tunnelsChanged()
  await links.lookAnew()
  assert.equal(await isHeld(), false)
})

const NOT_OWN = { kind: 'session', own: false, environmentId: null }
const answering = (at: string, body: unknown) => ({ wishes: [{ at, answer: { status: 200, body } }] })
const offering = (features: object) => answering('GET /api/config', { features })
