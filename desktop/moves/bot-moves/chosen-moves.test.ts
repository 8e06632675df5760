import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createBlade, surviveCuts } from '../../../test/support/cuts.ts'
import { openHereAndCloud } from '../../../test/support/to-my-cloud.ts'
import { jsonFile } from '../../ground/json-file.ts'

type Both = Awaited<ReturnType<typeof openHereAndCloud>>
type Place = Both['here']

const MINUTE = 60_000
const named = (id: string) => ({ id, name: id[0]?.toUpperCase() + id.slice(1) })
const [atlas, juno, miso] = [named('atlas'), named('juno'), named('miso')]

const ask = async (place: Place, at: string, body?: object) => {
  const [method = '', route = ''] = at.split(' ')
  const answer = await place.call(method, route, body)
  return { status: answer.status, ...Object(answer.body) }
}

/** Three bots, each with a routine of its own, of which the first two have more to take along. */
async function fill({ here }: Both) {
  const automation = (botId: string) => ({ botId, title: 'Call', prompt: 'Answer.', changedAt: 1, enabled: true })
  for (const { id, name } of [atlas, juno, miso]) {
    await ask(here, 'POST /api/bots', {
      id,
      name,
      threadId: `${id}-chat`,
      soul: `I am ${name}.`,
      cwd: `/projects/${id}`,
    })
    await ask(here, 'POST /api/routines', { id, botId: id, title: 'Look', prompt: 'Look.', every: 10_000 })
  }
  for (const key of ['webhook:w1', 'app-event:e1'])
    await ask(here, 'PUT /api/cloud-send/kind', { v: 1, key, record: automation('atlas') })
  await ask(here, 'PATCH /api/webhooks/w1', { enabled: true })
  await ask(here, 'PATCH /api/app-triggers/e1', { enabled: true })
  await ask(here, 'POST /api/bots/atlas/messages', { text: 'Hello', threadId: 'trip', sendId: 'm1' })
}

/** Lets time pass until the first move stands where it should. */
async function until({ clock, moves }: Both, phase: string) {
  for (let minutes = 0; minutes < 60 && moves()[0]?.phase !== phase; minutes += 1) await clock.pass(MINUTE)
  assert.equal(moves()[0]?.phase, phase, JSON.stringify(moves()[0]))
}

/** Each due time ran once, and each bot in one place after the other. */
function neverInTwoPlaces({ world }: Both) {
  const started = world.runs().filter(({ what }) => what === 'started')
  const due = started.map(({ automation, due }) => `${automation} ${due}`)
  assert.equal(new Set(due).size, due.length, 'no due time ran twice')
  for (const runs of Map.groupBy(started, ({ automation }) => automation).values()) {
    const places = runs.map(({ place }) => place.name)
    assert.ok(
      !places.includes('My Cloud') || places.lastIndexOf('Here') < places.indexOf('My Cloud'),
      'worked here again',
    )
  }
}

const onAt = async (place: Place) =>
  (await ask(place, 'GET /api/cloud-send/manifest')).automations
    .filter(({ on }: { on: boolean }) => on)
    .map(({ key }: { key: string }) => key)
    .sort()
const lineAt = async (place: Place, bot: string) => (await ask(place, `GET /api/bot-moves/${bot}`)).movedTo?.state

test('chosen bots live on My Cloud whole, and in one place all the while, wherever the app was cut off', () =>
  surviveCuts({
    async prepare(home) {
      const both = await openHereAndCloud(home)
      await both.clock.pass(1_000)
      await fill(both)
      await both.clock.pass(5_000)
      await both.world.close()
    },
    async open(home) {
      const both = await openHereAndCloud(home)
      const { clock, world, here, there, moves } = both
      await clock.pass(5_000)
      return {
        async run(blade) {
          const chosen = await both.start({ blade })
          if (chosen.moving().length) void chosen.kick()
          else if (!chosen.view()) chosen.start([atlas, juno])
          await until(both, 'done')
          chosen.close()
        },
        change: () => clock.pass(MINUTE),
        async ends() {
          await clock.pass(MINUTE)
          neverInTwoPlaces(both)
          const { bots } = await ask(there, 'GET /api/bots?messages=0')
          const { messages } = await ask(there, 'GET /api/threads/trip/messages')
          return {
            there: bots.map(({ id, soul }: Record<string, unknown>) => [id, soul]).sort(),
            trip: messages.map(({ text }: { text: string }) => text),
            on: [await onAt(here), await onAt(there)],
            lines: [await lineAt(here, 'atlas'), await lineAt(here, 'juno'), await lineAt(here, 'miso')],
            moves: moves().map(({ phase, error, held, bots, lend }) => [phase, error, held, bots, lend]),
          }
        },
        close: world.close,
      }
    },
  }))

async function both(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'chosen-moves-'))
  const there = await openHereAndCloud(home)
  t.after(async () => {
    await there.world.close()
    rmSync(home, { recursive: true, force: true })
  })
  await there.clock.pass(1_000)
  await fill(there)
  await there.clock.pass(5_000)
  return there
}

/** What a place was asked to change of a bot's way, in its order. */
const asked = ({ asked }: Both['from'], bot: string) =>
  asked()
    .filter(({ method, url }) => method !== 'GET' && url === `/api/bot-moves/${bot}`)
    .map(({ method }) => method)

test('a bot that came from My Cloud goes back onto its line, which is let go of whenever a try fails', async (t) => {
  const two = await both(t)
  const { here, there, to, clock, moves } = two
  const laptop = { id: 'computer-laptop', name: 'Here' }
  await ask(there, 'POST /api/bots', { ...atlas, soul: 'I was Atlas.' })
  for (const state of ['moving', 'moved']) await ask(there, 'POST /api/bot-moves/atlas', { v: 1, state, team: laptop })

  // This computer's server is silent as the switch begins.
  let isSilent = true
  const chosen = await two.start({
    async installation() {
      const isKnown = !isSilent || moves()[0]?.phase !== 'switch'
      if (!isKnown) isSilent = false
      return isKnown ? 'laptop' : null
    },
  })
  to.wish({ wishes: [{ at: 'POST /api/bot-moves/atlas', times: 1, answer: { status: 503 } }] })
  chosen.start([atlas, juno])
  await clock.pass(1)
  assert.partialDeepStrictEqual(moves()[0], { phase: 'copy', failing: true, error: 'My Cloud did not answer.' })
  assert.deepEqual(asked(two.from, 'atlas'), [], 'it was never held here')

  to.wish({ wishes: [{ at: 'GET /api/cloud-send/manifest', times: 1, answer: { status: 400 } }] })
  await clock.pass(2 * MINUTE)
  assert.partialDeepStrictEqual(moves()[0], { phase: 'copy', tries: 2, linesThere: ['atlas'] })
  assert.deepEqual([moves()[0]?.returning, await lineAt(there, 'atlas')], [undefined, 'moved'])
  assert.deepEqual([await lineAt(here, 'atlas'), await lineAt(here, 'juno')], [undefined, undefined])

  await until(two, 'done')
  assert.deepEqual([await lineAt(there, 'atlas'), await lineAt(here, 'atlas')], [undefined, 'moved'])
  const { bots } = await ask(there, 'GET /api/bots?messages=0')
  assert.equal(bots.find(({ id }: { id: string }) => id === 'atlas').soul, 'I am Atlas.')
  await clock.pass(MINUTE)
  neverInTwoPlaces(two)
})

test('while one bot answers, those before it are held; once everything moves instead, all are free at once', async (t) => {
  const two = await both(t)
  const { here, there, clock, moves } = two
  await ask(here, 'POST /api/bots/juno/messages', { text: 'wait 900' })
  const chosen = await two.start()
  chosen.start([atlas, juno, miso])
  await clock.pass(20_000)
  const held = () => Promise.all(['atlas', 'juno', 'miso'].map((bot) => lineAt(here, bot)))
  assert.deepEqual([moves()[0]?.phase, await held()], ['freeze', ['moving', undefined, undefined]])
  assert.equal(chosen.start([juno]), null)
  assert.deepEqual(chosen.moving(), ['atlas', 'juno', 'miso'])

  await chosen.drop()
  assert.deepEqual([moves(), await held()], [[], [undefined, undefined, undefined]])
  assert.deepEqual(await onAt(there), [])
  assert.ok((await onAt(here)).includes('routine:atlas'))
})

test('without room for its files a bot works on here, and the person reads why and can call it off', async (t) => {
  const two = await both(t)
  const folder = join(two.from.dataDir, 'workspaces/atlas')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'plan.md'), 'the plan')
  const answer = { status: 200, body: { files: [], space: { freeBytes: 0, volumeBytes: 1 } } }
  two.to.wish({ wishes: [{ at: 'GET /api/cloud-send/files', answer }] })
  const chosen = await two.start()
  chosen.start([atlas])
  await two.clock.pass(MINUTE)
  assert.partialDeepStrictEqual(chosen.view(), { phase: 'failed', cancel: true })
  assert.match(String(chosen.view()?.error), /^My Cloud does not have enough space/)
  assert.deepEqual(asked(two.from, 'atlas'), [])

  assert.deepEqual([chosen.callOff(), chosen.view()], [true, null])
  await two.clock.pass(MINUTE)
  assert.deepEqual(two.moves(), [])
})

test('what was called off during its check never switches', async (t) => {
  const two = await both(t)
  const { here, there, clock, moves } = two
  const chosen = await two.start()
  two.to.wish({ wishes: [{ at: 'GET /api/cloud-send/manifest', times: 1, after: 10_000 }] })
  chosen.start([atlas])
  await clock.pass(5_000)
  assert.equal(moves()[0]?.phase, 'check')
  const dropped = chosen.drop()
  assert.deepEqual(chosen.ending(), ['atlas'])
  await clock.pass(10_000)
  await dropped
  assert.deepEqual([moves(), await lineAt(here, 'atlas'), await onAt(there)], [[], undefined, []])
  assert.deepEqual(chosen.ending(), [])
})

test('bots go to their own Cloud alone, work here while it can’t be asked, and only its verified word stops them', async (t) => {
  const two = await both(t)
  const { here, to, clock, moves, say, mine } = two
  to.wish({ wishes: [{ at: 'GET /api/cloud-send/manifest', answer: { status: 503 } }] })
  // The app is killed in the middle of its check, and starts offline.
  let killed = false
  const blade = createBlade()
  const first = await two.start({
    blade: { ...blade, request: (name, ask) => (killed ? new Promise(() => {}) : blade.request(name, ask)) },
  })
  first.start([atlas])
  await clock.pass(1_000)
  assert.deepEqual([moves()[0]?.phase, await lineAt(here, 'atlas')], ['check', 'moving'])
  killed = true
  first.close()
  say({ origin: null, verified: false, ready: false, moves: false })
  const chosen = await two.start()
  void chosen.kick()
  await clock.pass(1_000)
  assert.deepEqual([moves()[0]?.phase, await lineAt(here, 'atlas')], ['copy', undefined])
  const before = to.asked().length
  for (const [state, isMoving] of [
    [{ account: 'bea' }, false],
    [{ origin: 'https://other.test' }, false],
    [{ ready: false }, true],
    [null, false],
  ] as const) {
    say(state)
    void chosen.kick()
    await clock.pass(10 * MINUTE)
    assert.deepEqual([moves()[0]?.stopped, to.asked().length], [undefined, before], JSON.stringify(state))
    assert.equal(chosen.underWay(), isMoving, JSON.stringify(state))
  }
  say({ moves: false })
  await chosen.kick()
  assert.equal(moves()[0]?.stopped, true)
  to.wish({})
  say(mine)
  void chosen.retry()
  await until(two, 'done')

  // One that waits for a Cloud that isn't My Cloud any more keeps no bot from going.
  for (const state of [{ ready: false }, { ready: false, account: 'bea' }]) {
    say(state)
    assert.notEqual(chosen.start([juno]), null)
  }
  assert.deepEqual(
    moves().map(({ account }) => account),
    ['ada', 'bea'],
  )
})

test('a Cloud that ended gives back the bots that live on it, also in the middle of their switch', async (t) => {
  const two = await both(t)
  const { here, to, clock, moves, say } = two
  const lent: unknown[] = []
  let isLeaving = false
  const chosen = await two.start({
    lend: async (folders) => lent.push(folders),
    elsewhere: (id) => (isLeaving ? { id, name: id, to: 'Acme', isHeld: true } : undefined),
  })
  chosen.start([atlas, juno])
  await until(two, 'done')
  await clock.pass(1)
  assert.deepEqual([lent, moves()[0]?.lend], [[['/projects/atlas', '/projects/juno']], undefined])
  to.wish({ wishes: [{ at: 'PATCH /api/routines/miso', answer: { status: 500 } }] })
  chosen.start([miso], { commandsError: 'No.' })
  await clock.pass(1)
  assert.partialDeepStrictEqual(chosen.view(), { phase: 'moving', bots: 1, commandsError: 'No.' })
  assert.deepEqual([moves()[1]?.phase, await lineAt(here, 'miso')], ['switch', 'moving'])
  assert.deepEqual([chosen.view()?.cancel, chosen.callOff()], [undefined, false])

  say({ account: 'bea', ended: true })
  await chosen.kick()
  assert.equal(moves().length, 2)
  chosen.forget('juno')
  say({ ended: true })
  isLeaving = true
  void chosen.kick()
  await clock.pass(3 * MINUTE)
  assert.equal(await lineAt(here, 'atlas'), 'moved', 'it may live in the team by now')
  isLeaving = false
  await clock.pass(3 * MINUTE)
  const lines = await Promise.all(['atlas', 'juno', 'miso'].map((bot) => lineAt(here, bot)))
  assert.deepEqual(lines, [undefined, 'moved', undefined])
  assert.deepEqual(
    moves().map(({ stopped }) => stopped),
    [true],
  )
})

test('bots whose folder alone came to a computer are here again once their Cloud has ended, for its owner alone', async (t) => {
  const two = await both(t)
  const { here, to, clock, say } = two
  const first = await two.start()
  first.start([atlas])
  await until(two, 'done')
  first.close()
  for (const [state, said, line] of [
    [{ account: 'bea', origin: 'https://hers.test' }, null, 'moved'],
    [{ account: 'bea', origin: 'https://hers.test', ended: true }, null, 'moved'],
    [{}, null, 'moved'],
    [{ ended: true }, null, undefined],
    [{ origin: 'https://next.test' }, 'deleted', undefined],
  ] as const) {
    rmSync(two.path, { force: true })
    say(state)
    const chosen = await two.start({ gone: async (origin) => (origin === to.origin ? said : null) })
    await chosen.kick()
    assert.equal(await lineAt(here, 'atlas'), line, JSON.stringify(state))
    chosen.close()
    if (line) continue
    const team = { id: 'my-cloud', name: 'My Cloud' }
    for (const way of ['moving', 'moved'])
      await ask(here, 'POST /api/bot-moves/atlas', { v: 1, state: way, team, cloud: to.origin })
  }

  say({ ended: true })
  const before = await two.start()
  before.forget('atlas')
  await clock.pass(1)
  rmSync(two.path, { force: true })
  await (await two.start()).kick()
  assert.equal(await lineAt(here, 'atlas'), 'moved', 'it went on into a team')
})

test('the fifty-first move finds room, and every bot that lives on My Cloud stays known', async (t) => {
  const two = await both(t)
  const { clock, moves, mine, path } = two
  const old = (at: number) => ({
    bot: { id: `bots-${at}`, name: 'B' },
    team: { id: 'my-cloud', name: 'My Cloud' },
    phase: 'done',
    bots: [{ id: `b${at % 49}`, name: 'B' }],
    account: 'ada',
    cloud: { origin: at ? mine.origin : 'https://old.test' },
  })
  jsonFile(path).write({ v: 1, moves: Array.from({ length: 50 }, (_, at) => old(at)) })
  const chosen = await two.start()
  chosen.start([atlas])
  await clock.pass(1_000)
  assert.deepEqual(
    moves().map(({ bots, phase }) => [bots?.length, phase]),
    [
      [1, 'done'],
      [49, 'done'],
      [1, 'done'],
    ],
  )
})
