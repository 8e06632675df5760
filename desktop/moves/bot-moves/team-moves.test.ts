import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { surviveCuts } from '../../../test/support/cuts.ts'
import { openCloudAndTeam } from '../../../test/support/into-team.ts'

type Both = Awaited<ReturnType<typeof openCloudAndTeam>>

const MINUTE = 60_000
const atlas = { id: 'atlas', name: 'Atlas' }

async function fill({ atHome, inTeam }: Both) {
  const asked = [
    ['POST /api/bots', { ...atlas, threadId: 'atlas-chat', soul: 'Carry the sky.' }],
    ['POST /api/bots/atlas/skill-template', { name: 'maps', text: 'Read maps.', enabled: true }],
    ['POST /api/routines', { id: 'r1', botId: 'atlas', title: 'Look', prompt: 'Look.', every: 10_000 }],
    [
      'PUT /api/cloud-send/kind',
      { v: 1, key: 'webhook:w1', record: { botId: 'atlas', title: 'Call', prompt: 'Answer.', changedAt: 1 } },
    ],
    ['PATCH /api/webhooks/w1', { enabled: true }],
    ['POST /api/bots/atlas/messages', { text: 'Hello', threadId: 'trip', sendId: 'm1' }],
    ['PATCH /api/config', { profile: { name: 'Ada' } }],
  ] as const
  for (const [at, body] of asked) {
    const [method = '', route = ''] = at.split(' ')
    const answer = await atHome.call(method, route, body)
    assert.ok(answer.ok, `${at} ${JSON.stringify(answer.body)}`)
  }
  await inTeam.call('POST', '/api/bots', { id: 'theirs', name: 'Atlas' })
}

/** Lets time pass until the move stands where it should. */
async function until({ clock, moves }: Both, phase: string) {
  for (let minutes = 0; minutes < 60 && moves()[0]?.phase !== phase; minutes += 1) await clock.pass(MINUTE)
  assert.equal(moves()[0]?.phase, phase, JSON.stringify(moves()[0]))
}

const json = async ({ call }: Both['atHome'], route: string) => Object((await call('GET', route)).body)

test('a bot moves into a team whole, works in exactly one place, and is there once, wherever the app was cut off', () =>
  surviveCuts({
    async prepare(home) {
      const both = await openCloudAndTeam(home)
      await fill(both)
      await both.clock.pass(5_000)
      await both.world.close()
    },
    async open(home) {
      const both = await openCloudAndTeam(home)
      const { clock, world, atHome, inTeam, mine, acme, start, moves, team } = both
      await clock.pass(5_000)
      return {
        async run(blade) {
          const engine = start({ blade })
          if (engine.moves().length) void engine.kick()
          else engine.start(atlas, team)
          await until(both, 'done')
          await engine.close()
        },
        change: () => clock.pass(MINUTE),
        async ends() {
          await clock.pass(MINUTE)
          const runs = world.runs().filter(({ what }) => what === 'started')
          const due = runs.map((run) => run.due)
          assert.equal(new Set(due).size, due.length, 'no due time ran twice')
          const places = runs.map(({ place }) => place.environmentId)
          assert.ok(places.lastIndexOf(mine.identity()) < places.indexOf(acme.identity()), 'one place after the other')

          const { bots } = await json(inTeam, '/api/bots?messages=0')
          const { messages } = await json(inTeam, '/api/threads/trip/messages')
          const on = async (place: typeof atHome) => {
            const { automations } = await json(place, '/api/cloud-send/manifest?bot=atlas')
            return automations.filter((one: { on: boolean }) => one.on).map(({ key }: { key: string }) => key)
          }
          return {
            there: bots.map(({ name, movedTo, soul }: Record<string, unknown>) => [name, movedTo, soul]),
            skills: (await json(inTeam, '/api/bots/atlas/skills')).skills,
            trip: messages.map(({ text }: { text: string }) => text),
            on: [await on(atHome), await on(inTeam)],
            line: await json(atHome, '/api/bot-moves/atlas'),
            told: acme.asked().filter(({ url }) => url.endsWith('/atlas/done')).length > 0,
            phases: moves().map(({ phase, error, held }) => [phase, error, held]),
          }
        },
        close: world.close,
      }
    },
  }))

async function both(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'team-moves-'))
  const there = await openCloudAndTeam(home)
  t.after(async () => {
    await there.world.close()
    rmSync(home, { recursive: true, force: true })
  })
  await fill(there)
  await there.clock.pass(5_000)
  return there
}

test('a bot that this computer shares with My Cloud leaves both, and works here again when its move fails', async (t) => {
  const there = await both(t)
  const { atHome, here, acme, start, team } = there
  await here.call('POST', '/api/bots', atlas)
  await here.call('POST', '/api/routines', { id: 'r2', botId: 'atlas', title: 'Call', prompt: 'Call.', every: 60_000 })
  const lines = async () =>
    Promise.all([here, atHome].map(async (side) => (await json(side, '/api/bot-moves/atlas')).movedTo))

  acme.wish({ wishes: [{ at: 'POST /api/team-move-in/atlas/done', answer: { status: 409, body: { error: 'No.' } } }] })
  start().start(atlas, team)
  await there.clock.pass(MINUTE)
  assert.deepEqual([there.moves()[0]?.failing, ...(await lines())], [true, undefined, undefined])

  acme.wish({})
  await until(there, 'done')
  const [mine, theirs] = await lines()
  assert.deepEqual([mine.state, mine.team], ['moved', { id: team.id, name: team.name }])
  assert.deepEqual([theirs.state, theirs.team], [mine.state, mine.team])
  assert.ok(there.leftMyCloud.has('atlas'), 'comes back when My Cloud ends')
  assert.deepEqual(there.moves()[0]?.held, ['routine:r2', 'routine:r1', 'webhook:w1'])
})

test('a bot that answers for long is waited for with one sign-in, and nothing is left signed in', async (t) => {
  const there = await both(t)
  const { atHome, mine, clock, codes, start, team } = there
  await atHome.call('POST', '/api/bots/atlas/messages', { text: 'wait 900' })
  start().start(atlas, team)
  await until(there, 'freeze')
  await clock.pass(10 * MINUTE)
  const holds = mine.asked().filter(({ method, url }) => method === 'POST' && url === '/api/bot-moves/atlas')
  assert.ok(holds.length > 100, `asked ${holds.length} times`)
  assert.deepEqual(codes, ['My Cloud', 'Acme'])
  await until(there, 'done')
  await clock.pass(11 * MINUTE)
  const { sessions } = await json(atHome, '/api/auth/sessions')
  assert.deepEqual(
    sessions.map(({ label }: { label: string }) => label),
    ['Send to My Cloud'],
    'only this test',
  )
})

test('a move waits while nobody can say whether it may go on, and for its own account and Cloud', async (t) => {
  const { connected, say, clock, codes, moves, start, team, mine } = await both(t)
  const engine = start()
  say({ ...connected, teams: [{ id: 'acme', name: 'Acme', role: 'member', machine: null }] })
  engine.start(atlas, team)
  assert.equal(engine.underWay(), true)
  say({ ...connected, machine: { status: 'stopped', origin: mine.origin, hold: { until: 1 } } })
  assert.equal(engine.underWay(), false, 'an ended Cloud keeps nobody in their account')
  const elsewhere = { status: 'ready', origin: 'https://other.test' } as const
  for (const state of [
    { status: 'unavailable' },
    { status: 'reauth-required' },
    { ...connected, teams: [], checking: true },
    { ...connected, teams: [], unread: ['acme'] },
    { ...connected, account: { id: 'bea', email: 'bea@sea.test' }, teams: [] },
    { ...connected, machine: elsewhere, teams: [] },
  ] as const) {
    say(state)
    await engine.kick()
    await clock.pass(5 * MINUTE)
    assert.partialDeepStrictEqual(engine.view(), { phase: 'moving' }, JSON.stringify(state))
  }
  assert.deepEqual([codes, engine.underWay()], [[], false])

  say({ ...connected, machine: { ...elsewhere, formerOrigins: [mine.origin] }, teams: [] })
  await engine.kick()
  assert.deepEqual([moves()[0]?.stopped, moves()[0]?.error], [true, "You're no longer in Acme."])
})

test('a bot that is held as another account signs in is looked for on no Cloud of theirs, and goes on later', async (t) => {
  const { world, connected, say, clock, moves, start, team, mine, atHome } = await both(t)
  let hers = 0
  async function grant(): Promise<never> {
    hers += 1
    throw new Error('not asked for')
  }
  const bea = { origin: 'https://bea.test', grant }
  const ada = { origin: mine.origin, grant: async () => ({ origin: mine.origin, code: mine.admit() }) }
  let now = ada as typeof ada | typeof bea
  const engine = start({
    myCloud: () => now,
    async fetch(url, init) {
      const answer = await world.fetch(url, init)
      if (now === ada && init.method === 'POST' && url.endsWith('/api/bot-moves/atlas')) {
        now = bea
        say({ ...connected, account: { id: 'bea', email: 'bea@sea.test' } })
      }
      return answer
    },
  })
  engine.start(atlas, team)
  await clock.pass(MINUTE)
  assert.partialDeepStrictEqual(await json(atHome, '/api/bot-moves/atlas'), { movedTo: { state: 'moving' } })
  assert.equal(hers, 0)
  say(connected)
  now = ada
  void engine.kick()
  await clock.pass(1_000)
  assert.partialDeepStrictEqual(moves()[0], { phase: 'copy', failing: true })
  assert.equal((await json(atHome, '/api/bot-moves/atlas')).movedTo, undefined)
})

test('a bot that is removed in the team on its way works on where it was, and then goes whole', async (t) => {
  for (const at of ['POST /api/bot-moves/atlas', 'POST /api/team-move-in/atlas/done']) {
    const there = await both(t)
    const { world, inTeam, atHome, start, clock, moves, team } = there
    let isRemoved = false
    const engine = start({
      async fetch(url, init) {
        if (!isRemoved && at === `${init.method} ${new URL(url).pathname}`) {
          isRemoved = true
          await inTeam.call('DELETE', '/api/bots/atlas')
        }
        return world.fetch(url, init)
      },
    })
    engine.start(atlas, team)
    await clock.pass(MINUTE)
    assert.partialDeepStrictEqual(moves()[0], { phase: 'copy', failing: true }, at)
    assert.equal((await json(atHome, '/api/bot-moves/atlas')).movedTo, undefined)
    await until(there, 'done')
    const { messages } = await json(inTeam, '/api/threads/trip/messages')
    assert.equal(messages[0]?.text, 'Hello', at)
  }
})

test('somebody who left the team during the switch keeps the bot where it was', async (t) => {
  const there = await both(t)
  const { acme, atHome, connected, say, start, clock, moves, team } = there
  acme.wish({ wishes: [{ at: 'POST /api/team-move-in/atlas/done', answer: { status: 403 } }] })
  start().start(atlas, team)
  await until(there, 'switch')
  assert.partialDeepStrictEqual(await json(atHome, '/api/bot-moves/atlas'), { movedTo: { state: 'moving' } })
  say({ ...connected, teams: [] })
  await clock.pass(2 * MINUTE)
  assert.partialDeepStrictEqual(moves()[0], { phase: 'copy', stopped: true, error: "You're no longer in Acme." })
  assert.equal((await json(atHome, '/api/bot-moves/atlas')).movedTo, undefined)
  const { routines } = await json(atHome, '/api/routines')
  assert.equal(routines[0].enabled, true)
})

test('a bot that is in its team leaves My Cloud also when that was put back to a day before', async (t) => {
  const there = await both(t)
  const { atHome, start, moves, team, here } = there
  let isPutBack = false
  const shared = async () => {
    if (moves()[0]?.teamDone && !isPutBack) isPutBack = (await atHome.call('DELETE', '/api/bot-moves/atlas')).ok
    const local = { call: here.call, frozen: async () => true }
    return { local, isSharing: () => false, async catchUp() {}, async sendWritten() {}, leftMyCloud() {} }
  }
  start({ shared }).start(atlas, team)
  await until(there, 'done')
  const { movedTo } = await json(atHome, '/api/bot-moves/atlas')
  assert.deepEqual([isPutBack, movedTo?.state], [true, 'moved'])
})

test('once My Cloud has ended, a bot that was leaving it lives in the team if that has it, and no move waits', async (t) => {
  for (const [last, stands] of [
    ['POST /api/bot-moves/atlas', { phase: 'copy', stopped: true, thaw: undefined }],
    ['POST /api/team-move-in/atlas/done', { phase: 'done' }],
  ] as const) {
    const there = await both(t)
    const { world, mine, connected, say, start, clock, moves, team, leftMyCloud } = there
    const engine = start({
      async fetch(url, init) {
        const answer = await world.fetch(url, init)
        if (last === `${init.method} ${new URL(url).pathname}`) mine.wish({ wishes: [{ answer: { status: 503 } }] })
        return answer
      },
    })
    engine.start(atlas, team)
    await clock.pass(MINUTE)
    assert.notEqual(moves()[0]?.phase, 'done')
    say({ ...connected, machine: { status: 'stopped', origin: mine.origin, hold: { until: 1 } } })
    void engine.kick()
    await clock.pass(3 * MINUTE)
    assert.partialDeepStrictEqual({ thaw: undefined, ...moves()[0] }, stands)
    assert.equal(leftMyCloud.has('atlas'), stands.phase === 'done', 'comes back here, too')
  }
})

test('a bot for whose move there is no sign-in code now says so, and goes once there is one', async (t) => {
  const there = await both(t)
  const { clock, mine, start, team } = there
  let codes = 0
  async function grant() {
    codes += 1
    if (codes === 1) throw Object.assign(new Error('It goes on soon.'), { status: 429, retryAfter: 480 })
    return { origin: mine.origin, code: mine.admit() }
  }
  const app = start({ myCloud: () => ({ origin: mine.origin, grant }) })
  app.start(atlas, team)
  await clock.pass(7 * MINUTE)
  assert.partialDeepStrictEqual(app.view(), { phase: 'moving', waits: 'It goes on soon.' })
  assert.equal(codes, 1)
  await until(there, 'done')
  assert.deepEqual(Object.keys(app.view() ?? {}), ['bot', 'team', 'phase'])
})

test('a bot that another computer holds by now stays held for that one’s move', async (t) => {
  const there = await both(t)
  const { world, atHome, start, clock, moves, team } = there
  let isTaken = false
  start({
    async fetch(url, init) {
      if (!isTaken && init.method === 'POST' && url.endsWith('/api/bot-moves/atlas')) {
        isTaken = true
        await atHome.call('POST', '/api/bot-moves/atlas', { v: 1, state: 'moving', team: { id: 'zeta', name: 'Zeta' } })
      }
      return world.fetch(url, init)
    },
  }).start(atlas, team)
  await clock.pass(10 * MINUTE)
  assert.partialDeepStrictEqual(moves()[0], { phase: 'copy', failing: true })
  assert.partialDeepStrictEqual(await json(atHome, '/api/bot-moves/atlas'), {
    movedTo: { state: 'moving', team: { id: 'zeta' } },
  })
})

test('a bot on its way works on where it was while the app is closed, and all of that goes with the next start', async (t) => {
  for (const slow of ['POST /api/bot-moves/atlas', 'GET /api/cloud-send/manifest']) {
    const there = await both(t)
    const { world, mine, acme, atHome, inTeam, start, clock, moves, team } = there
    const app = start()
    for (const place of [mine, acme]) place.wish({ wishes: [{ at: slow, times: 1, after: 10_000 }] })
    app.start(atlas, team)
    await clock.pass(2_000)
    assert.notEqual(moves()[0]?.phase, 'copy', slow)
    void app.letGoAndClose()
    await clock.pass(60 * MINUTE)
    assert.equal((await json(atHome, '/api/bot-moves/atlas')).movedTo, undefined, slow)
    await atHome.call('POST', '/api/bots/atlas/messages', { text: 'Are you there?', threadId: 'trip', sendId: 'm2' })
    await clock.pass(MINUTE)

    void start().kick()
    await until(there, 'done')
    const { messages } = await json(inTeam, '/api/threads/trip/messages')
    assert.ok(messages.some(({ text }: { text: string }) => text === 'Are you there?'))
    const dues = world.runs().flatMap(({ what, due }) => (what === 'started' ? [due] : []))
    assert.equal(new Set(dues).size, dues.length, 'no due time ran twice')
    assert.ok(dues.length > 300, 'none was left out')
  }
})

test('a bot that can’t go stops its move, and one that My Cloud didn’t tell of is tried again', async (t) => {
  const there = await both(t)
  const { atHome, mine, start, clock, moves, team } = there
  const engine = start()
  const { bots } = await json(atHome, '/api/bots?messages=0')
  await atHome.call('POST', '/api/bots', { id: 'juno', name: 'Juno' })
  await atHome.call('POST', '/api/bot-moves/juno', { v: 1, state: 'moving', team: { id: 'zeta', name: 'Zeta' } })
  for (const [bot, error] of [
    [{ id: 'gone', name: 'Gone' }, 'Gone is no longer on My Cloud.'],
    [{ id: 'juno', name: 'x' }, 'Juno is moving to Zeta.'],
    [{ id: bots[0].id, name: 'x' }, 'Zelk is your Chief of Staff, which stays on My Cloud.'],
  ] as const) {
    engine.start(bot, team)
    await clock.pass(MINUTE)
    assert.partialDeepStrictEqual(moves().at(-1), { bot, stopped: true, error })
  }
  mine.wish({ wishes: [{ at: 'GET /api/bots', times: 1, answer: { status: 503 } }] })
  engine.start(atlas, team)
  await clock.pass(MINUTE)
  assert.partialDeepStrictEqual(moves().at(-1), { phase: 'copy', error: 'My Cloud did not answer.' })
  for (let minutes = 0; minutes < 10; minutes += 1) await clock.pass(MINUTE)
  assert.equal(moves().at(-1)?.phase, 'done')
})
