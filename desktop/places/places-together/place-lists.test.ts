import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpList } from './made-up-list.ts'

/** The list with its switch on, before anything was read. */
async function listOn(...[t, given]: Parameters<typeof createMadeUpList>) {
  const list = await createMadeUpList(t, given)
  list.file.write({ v: 1, on: true })
  list.asked('cloud')
  list.asked('computer')
  return list
}
const names = (told: { other: { bots: readonly { name: string }[] } | null }) =>
  told.other?.bots.map(({ name }) => name)

test('each page lists the other place’s bots, read as the window and in the background', async (t) => {
  const { together, told, seen, asked, bot } = await listOn(t)
  await bot('cloud', { name: 'Nova', id: 'same' })
  await bot('computer', { name: 'Ledger', id: 'same', section: 'Finance' })
  asked('cloud')
  asked('computer')

  assert.deepEqual(together.state('computer').other, { home: 'cloud', state: 'loading', bots: [] })
  const here = await told()
  assert.deepEqual([here.other?.state, here.other?.newBot, names(here)], ['ready', true, ['Zelk', 'Nova']])
  assert.deepEqual([seen.changes, seen.checks], [1, 1])
  const [read, ...more] = asked('cloud')
  assert.deepEqual(
    [read?.url, read?.who, read?.headers['x-kiv-background'], more],
    ['/api/bots?messages=3', 'owner', '1', []],
  )
  assert.deepEqual(asked('computer'), [])

  const there = await told('cloud')
  assert.deepEqual([there.here, there.home, names(there)], ['cloud', 'cloud', ['Zelk', 'Ledger']])
  assert.deepEqual([there.other?.home, there.other?.sections], ['computer', ['Finance']])
  assert.deepEqual([asked('computer').length, asked('cloud').length], [1, 0])
})

test('My Cloud is asked once a minute at most, after a quiet start, and only while the person is at the window', async (t) => {
  const { told, facts, seen, asked, clock, settled } = await listOn(t, { startQuietMs: 15_000 })
  facts.focused = false
  await clock.pass(14_900)
  facts.focused = true
  await told()
  assert.deepEqual([asked('cloud'), seen.checks], [[], 0])
  facts.focused = false
  await clock.pass(600)
  await told()
  assert.equal(seen.checks, 0)
  facts.focused = true
  await told()
  assert.deepEqual([asked('cloud').length, seen.checks], [1, 1])

  for (let second = 0; second < 54; second += 9) {
    await clock.pass(9_000)
    await told()
  }
  assert.deepEqual([asked('cloud').length, seen.checks], [0, 1])
  // Nobody asks any more: the list looks by itself.
  await clock.pass(30_000)
  await settled()
  assert.deepEqual([asked('cloud').length, seen.checks], [1, 2])
})

test('a Cloud that sleeps is left alone, keeps its bots, and is read at once when it is awake again', async (t) => {
  const { told, facts, seen, asked, places } = await listOn(t)
  await told()
  asked('cloud')
  facts.asleep = true
  const asleep = await told()
  assert.deepEqual([asleep.other?.state, names(asleep)], ['asleep', ['Zelk']])
  assert.deepEqual([asked('cloud'), seen.checks], [[], 1])

  const awake = await listOn(t)
  awake.facts.asleep = true
  await awake.told()
  awake.facts.asleep = false
  assert.equal((await awake.told()).other?.state, 'ready', 'a look that asked nobody uses up no minute')

  const clicked = await listOn(t)
  clicked.facts.word = 'asleep'
  await clicked.told()
  const { changes } = clicked.seen
  Object.assign(clicked.facts, { asleep: false, waking: true, word: 'awake' })
  clicked.together.scopeChanged()
  clicked.asked('cloud')
  assert.deepEqual([(await clicked.told()).other?.state, clicked.asked('cloud')], ['waking', []], 'it can’t answer yet')
  clicked.facts.waking = false
  await clicked.clock.pass(6_000)
  await clicked.settled()
  assert.equal(clicked.together.state('computer').other?.state, 'ready')
  assert.equal(clicked.seen.changes, changes + 2, 'the page hears of both')

  const dozing = await listOn(t)
  dozing.places.cloud.power().doze()
  assert.equal((await dozing.told()).other?.state, 'asleep')
  assert.equal(dozing.facts.asleep, true, 'everybody knows')
  assert.equal(places.cloud.power().state(), 'awake')
})

test('what can’t be read keeps the bots that it gave last', async (t) => {
  const { told, facts, places, clock, asked } = await listOn(t)
  const next = async (what: string) => {
    await clock.pass(60_000)
    const { other } = await told()
    assert.deepEqual([other?.state, other?.bots.length], ['offline', 1], what)
  }
  await told()
  places.cloud.wish({ wishes: [{ answer: { status: 502 } }] })
  await next('refused')
  places.cloud.wish({ wishes: [{ answer: { proxy: 200 } }] })
  await next('no JSON')
  places.cloud.wish({ wishes: [{ fate: 'cut' }] })
  await next('broken off')
  places.cloud.wish({})
  asked('cloud')
  facts.word = undefined
  await next('the service says nothing')
  assert.deepEqual(asked('cloud'), [])

  const first = await listOn(t)
  first.places.cloud.wish({ wishes: [{ fate: 'lost' }] })
  assert.deepEqual((await first.told()).other, { home: 'cloud', state: 'offline', bots: [] })
})

test('a Cloud that turns the window away isn’t asked again before its own page has loaded', async (t) => {
  const { together, told, facts, places, clock, asked } = await listOn(t)
  await told()
  places.cloud.wish({ wishes: [{ answer: { status: 401 } }] })
  await clock.pass(60_000)
  assert.deepEqual((await told()).other, { home: 'cloud', state: 'signin', bots: [] })
  places.cloud.wish({})
  asked('cloud')
  await clock.pass(120_000)
  await told()
  together.arrived()
  await told()
  assert.deepEqual(asked('cloud'), [])
  facts.shown = 'cloud'
  together.arrived()
  assert.equal((await told()).other?.state, 'ready')
})

test('a list is never shown for another account, Cloud or workspace, whoever told of the change', async (t) => {
  const { together, told, facts, seen, settled } = await listOn(t)
  await told()
  const { changes } = seen
  facts.account = 'a2'
  assert.deepEqual(together.state('computer').other, { home: 'cloud', state: 'loading', bots: [] })
  assert.equal(seen.changes, changes + 1)
  // Its own read is under way: it ends for an account that is gone, even if that comes back meanwhile.
  facts.account = undefined
  together.scopeChanged()
  facts.account = 'a2'
  facts.focused = false
  await settled()
  assert.equal(together.state('computer').other?.state, 'loading')

  facts.focused = true
  await told()
  facts.workspace = 'profile:work'
  assert.equal(together.state('computer').other?.state, 'loading')
  facts.workspace = undefined
  const { available, on, other } = await told()
  assert.deepEqual([available, on, other, together.on()], [false, true, null, false])
})

test('a page that asked before the sign-in was restored hears that there is a list', async (t) => {
  const { together, facts, seen, file } = await listOn(t)
  file.write({ v: 1, choices: { a1: true } })
  facts.account = facts.origin = undefined
  together.scopeChanged()
  assert.deepEqual([together.state('computer').available, seen.changes], [false, 0])
  facts.account = 'a1'
  facts.origin = 'https://cloud.example'
  together.scopeChanged()
  together.scopeChanged()
  assert.equal(seen.changes, 1)
})

test('the list looks by itself while somebody sees it, and stops with the switch', async (t) => {
  const { together, told, facts, clock, asked, settled } = await listOn(t)
  assert.deepEqual(clock.waits(), [], 'nobody has asked')
  await told('cloud')
  await clock.pass(3_000)
  await told('cloud')
  assert.equal(asked('computer').length, 1, 'read just now')
  const tick = async (place: typeof facts.shown) => {
    facts.shown = place
    await clock.pass(20_000)
    await settled()
    return asked('computer').length
  }
  assert.deepEqual([await tick('cloud'), await tick(undefined), await tick('waking')], [1, 0, 0])
  facts.focused = false
  assert.equal(await tick('cloud'), 0)
  together.set('cloud', false)
  assert.deepEqual(clock.waits(), [])
})

test('rows carry the addresses of the link as it is now, and stay without one', async (t) => {
  const link = {
    addressing:
      (home: string): ((bot: string) => string) | undefined =>
      (bot) =>
        `${home}/${bot}`,
  }
  const links = {
    addressing: (home: string) => link.addressing(home),
    place: () => undefined,
    commands: () => undefined,
  }
  const { together, told, seen, bot } = await listOn(t, { links })
  await bot('cloud', { name: 'Nova', id: 'nova' })
  assert.equal((await told()).other?.bots[1]?.address, 'cloud/nova')
  link.addressing = () => {
    throw new Error('no link')
  }
  const { changes } = seen
  together.linkChanged()
  assert.equal(seen.changes, changes + 1)
  assert.deepEqual([(await told()).other?.bots[1]?.name, (await told()).other?.bots[1]?.address], ['Nova', undefined])
})

test('links look again when the places that can be used change, and not for every word that a bot writes', async (t) => {
  const { together, told, seen, bot, clock, facts } = await listOn(t)
  await told()
  const { joinings, changes } = seen
  await bot('cloud', { name: 'Nova' })
  await clock.pass(60_000)
  await told()
  assert.deepEqual([seen.joinings, seen.changes], [joinings, changes + 1])
  facts.account = 'a2'
  together.scopeChanged()
  assert.equal(seen.joinings, joinings + 1)
})

test('only a word from the hosted service says that My Cloud is awake', async (t) => {
  const { together, facts, asked } = await listOn(t)
  assert.deepEqual([await together.cloudAwake('computer'), await together.cloudAwake('cloud')], [true, false])
  facts.word = 'asleep'
  assert.equal(await together.cloudAwake('computer'), false)
  facts.word = undefined
  facts.asleep = false
  assert.equal(await together.cloudAwake('computer'), false)
  assert.deepEqual(asked('cloud'), [])
})
