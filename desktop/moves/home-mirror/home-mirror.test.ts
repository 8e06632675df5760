import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Machine } from '../../../server/machine.ts'
import { settle } from '../../../test/support/made-up-clock.ts'
import { ownerAt } from '../../../test/support/pass-between.ts'
import { openTwoPlaces } from '../../../test/support/send-between.ts'
import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { wait } from '../../ground/clock.ts'
import { createCarriers } from '../cloud-send/carriers/carriers.ts'
import { createHomeMirror } from './home-mirror.ts'
import { openMirrorState } from './mirror-state.ts'
import type { HomeMirrorNeeds } from './needs.ts'
import type { Mirrors } from './who-mirrors.ts'

const SECOND = 1_000
const MINUTE = 60 * SECOND
const EVERY = 10 * SECOND

/** A computer that keeps its bots, and My Cloud, with a routine that is due every ten seconds on both. */
async function twoSides(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'mirror-'))
  let cloud: Machine | undefined
  const two = await openTwoPlaces(home, createCarriers(), async (world) => {
    cloud = await world.cloud({ name: 'My Cloud' })
    return cloud
  })
  const { world, clock, from, to } = two
  t.after(async () => {
    await world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const facts = { active: 'yes' as Mirrors, online: true, hasCodes: true, everything: false, computer: 'Laptop' }
  const log: string[] = []
  let steps = 0
  const counted = async <Answer>(ask: () => Promise<Answer>) => {
    steps += 1
    try {
      return await ask()
    } finally {
      steps += 1
    }
  }
  /** Nothing comes through, and nobody says so. */
  const throughNet = <Answer>(ask: () => Promise<Answer>) =>
    facts.online
      ? counted(ask)
      : new Promise<Answer>((_, fail) => clock.after(15 * SECOND, () => fail(new Error('No network.'))))
  const here = await ownerAt(world, from)
  const there = await ownerAt(world, to)
  const session: OwnerSession = {
    ...there,
    call: (...asked) => throughNet(() => there.call(...asked)),
    fetch: (...asked) => throughNet(() => there.fetch(...asked)),
    upload: (...asked) => throughNet(() => there.upload(...asked)),
    close: async () => {},
  }
  for (const side of [here, there]) {
    await side.call('POST', '/api/bots', { id: 'scout', name: 'Scout' })
    await side.call('POST', '/api/routines', { id: 'r1', botId: 'scout', title: 'r1', prompt: 'Look.', every: EVERY })
  }

  /** The app as it starts. */
  async function open(given: Partial<HomeMirrorNeeds> = {}) {
    const send = await two.start({ clock, open: async () => session })
    const needs: HomeMirrorNeeds = {
      active: () => facts.active,
      cloud: () => ({ account: 'ana', origin: to.origin }),
      inUse() {
        const mine = needs.cloud()
        return mine ? { ...mine, verified: true, ended: mine.ended === true } : null
      },
      askService: async () => {},
      async session() {
        if (!facts.hasCodes) throw new Error('Signed in very often just now.')
        return session
      },
      lastSession: async () => session,
      beside: () => undefined,
      ended: async () => 'gone',
      local: {
        call: (...asked) => counted(() => here.call(...asked)),
        upload: (route, bytes) => counted(() => here.upload(route, bytes, 'application/octet-stream')),
      },
      frozen: async () => false,
      installation: async () => facts.computer,
      me: async () => ({ holder: facts.computer, environmentId: from.identity(), names: [facts.computer] }),
      computer: async () => facts.computer,
      send,
      state: openMirrorState({ file: stateFile, clock }),
      inTeam: (id) => id === 'acme',
      livesAt: async () => false,
      moving: () => new Set(['mine']),
      comingHome: () => false,
      everything: () => facts.everything,
      rejoin: () => 'no',
      joined() {},
      startAfresh() {},
      running() {},
      clock,
      startWatch() {
        const start = clock.now()
        return () => clock.now() - start
      },
      log: (line) => log.push(line),
      ...given,
    }
    const mirror = createHomeMirror(needs)
    void mirror.kick()
    return {
      ...mirror,
      async quit() {
        const { stopped, letGo } = mirror.close()
        await stopped
        await from.stop()
        await letGo()
      },
    }
  }
  let stored: unknown = null
  const stateFile = {
    read: () => stored,
    write(value: unknown) {
      stored = value
    },
  }

  async function still() {
    for (let seen = steps, rounds = 0; rounds < 25; rounds = seen === steps ? rounds + 1 : 0) {
      seen = steps
      await settle()
    }
  }
  return {
    ...two,
    cloud,
    here,
    there,
    facts,
    log,
    open,
    stored: () => stored,
    /** Lets time pass, and everybody finish what they do in it. */
    async pass(ms: number) {
      const end = clock.now() + ms
      for (await still(); clock.now() < end; await still()) {
        await clock.pass(Math.min(clock.waits()[0] ?? ms, end - clock.now()))
      }
    },
    /** The ids of what the routine wrote. */
    async rows(side: typeof here): Promise<string[]> {
      const { body } = await side.call('GET', '/api/cloud-send/chats/ids?thread=routine-r1&from=0')
      return Object(body).ids
    },
    /** Each due time since then, and where it ran. */
    runs: (since = 0) =>
      world
        .runs()
        .flatMap(({ what, due = 0, place }) => (what === 'started' && due > since ? [{ due, at: place.name }] : [])),
  }
}

/** No due time ran twice, and between any two there was never more than it takes to notice that the other side is gone. */
function ranOnce(runs: readonly { due: number; at: string }[], longestGap = EVERY) {
  const dues = runs.map(({ due }) => due).sort((a, b) => a - b)
  assert.equal(new Set(dues).size, dues.length, `ran twice: ${JSON.stringify(runs)}`)
  const gaps = dues.slice(1).map((due, at) => due - (dues[at] as number))
  assert.ok(Math.max(...gaps) <= longestGap, `ran nowhere for ${Math.max(...gaps) / SECOND} s: ${JSON.stringify(runs)}`)
}

test('bots run here while the app is open and on My Cloud while it is closed, each due time once, whatever answer gets lost', async (t) => {
  const { open, pass, runs, from, to, here } = await twoSides(t)
  const lost = (at: string) => ({ wishes: [{ at, times: 1, fate: 'lost' as const }] })
  await here.call('POST', '/api/home-lease/here', { v: 1, state: 'waiting' })
  await pass(MINUTE)
  for (let day = 1; day <= 3; day += 1) {
    if (day === 2) to.wish(lost('POST /api/home-lease'))
    const app = await open()
    await pass(40 * SECOND + 3_100)
    assert.equal(app.mode(), 'running')
    if (day === 3) from.wish(lost('GET /api/home-lease/here'))
    await app.quit()
    await pass(25 * SECOND)
    await from.start()
  }
  assert.deepEqual([...new Set(runs().map(({ at }) => at))], ['My Cloud', 'Here'])
  ranOnce(runs(), 20 * SECOND)
})

test('a network that is lost for minutes lets no due time run twice, and what My Cloud did comes first', async (t) => {
  const { open, pass, runs, rows, there, here, log, facts, clock, to } = await twoSides(t)
  await here.call('POST', '/api/home-lease/here', { v: 1, state: 'waiting' })
  await open({
    active: ({ on }) => (facts.online ? 'yes' : on ? 'wait' : 'no'),
    // After a while nobody knows any more where My Cloud answers.
    cloud: () => (facts.online ? { account: 'ana', origin: to.origin } : undefined),
  })
  await pass(50 * SECOND)
  const state = async () => Object((await here.call('GET', '/api/home-lease/here')).body).state
  assert.equal(await state(), 'running')
  const lostAt = clock.now()
  facts.online = false
  await pass(90 * SECOND)
  assert.equal(await state(), 'waiting')
  const lost = "home mirror: My Cloud's lease could not be renewed (No network.); this computer waits until it can"
  assert.equal(log.filter((line) => line === lost).length, 1)
  await pass(150 * SECOND)
  assert.equal(await state(), 'waiting')
  facts.online = true
  await pass(2 * MINUTE)
  assert.equal(await state(), 'running')
  assert.ok(runs(lostAt).some(({ at }) => at === 'My Cloud'))
  ranOnce(runs(), 40 * SECOND)
  const [mine, theirs] = [await rows(here), await rows(there)]
  assert.deepEqual(
    theirs.filter((id) => !mine.includes(id)),
    [],
  )
})

test('a computer that sleeps leaves the bots to My Cloud, and begins nothing before it holds the lease again', async (t) => {
  const { open, pass, runs, here, facts } = await twoSides(t)
  await here.call('POST', '/api/home-lease/here', { v: 1, state: 'waiting' })
  const { mode, sleep, wake } = await open()
  await pass(35 * SECOND)
  for (let nights = 0; nights < 2; nights += 1) {
    await Promise.all([sleep(), pass(0)])
    facts.online = false
    await pass(10 * MINUTE)
    assert.equal(mode(), 'waiting')
    facts.online = true
    await Promise.all([wake(), pass(35 * SECOND)])
    assert.equal(mode(), 'running')
  }
  ranOnce(runs())
})

test('what the person writes on My Cloud’s page is answered here, and the answer is on both', async (t) => {
  const { open, pass, here, there, facts } = await twoSides(t)
  let isComingHome = false
  await open({ comingHome: () => isComingHome })
  await pass(5 * SECOND)
  const say = (id: string) =>
    there.call('POST', '/api/bots/scout/messages', { text: 'Hello', sendId: id, threadId: 'trip' })
  const said = async (side: typeof here) =>
    Object((await side.call('GET', '/api/threads/trip/messages')).body).messages.map(({ id }: { id: string }) => id)
  await say('hello')
  await pass(20 * SECOND)
  const both = ['hello', 'hello-answer']
  assert.deepEqual([await said(here), await said(there)], [both, both])

  // While the bots come home, what they did here isn't seen there, and My Cloud answers soon by itself.
  isComingHome = true
  facts.active = 'wait'
  await say('late')
  await pass(3 * MINUTE)
  assert.equal(Object((await here.call('GET', '/api/home-lease/here')).body).answers, false)
  assert.deepEqual([await said(here), await said(there)], [both, [...both, 'late', 'late-answer']])
})

test('a computer that lost the folder with its bots leaves them to My Cloud, which has them', async (t) => {
  const { open, pass, from, here, runs, clock } = await twoSides(t)
  const first = await open()
  await pass(20 * SECOND)
  await first.quit()
  await from.start()
  const { bots } = Object((await here.call('GET', '/api/bots?messages=0')).body)
  for (const { id } of bots) await here.call('DELETE', `/api/bots/${id}`)
  from.wish({ identity: 'a3f1c2d4-0000-4000-8000-000000000001' })
  const since = clock.now()
  let isAfresh = false
  await open({
    startAfresh() {
      isAfresh = true
    },
  })
  await pass(MINUTE)
  assert.ok(isAfresh)
  assert.deepEqual([...new Set(runs(since).map(({ at }) => at))], ['My Cloud'])
})

test('without the lease no bot begins here, and this computer says why', async (t) => {
  const { open, pass, here, there, to, facts, log } = await twoSides(t)
  const state = async () => Object((await here.call('GET', '/api/home-lease/here')).body).state
  await there.call('POST', '/api/home-lease', { v: 1, holder: 'attic', computer: 'Attic' })
  const { mode } = await open()
  await pass(20 * SECOND)
  assert.deepEqual([mode(), await state()], ['waiting', 'waiting'])
  assert.deepEqual(log, [
    'home mirror: My Cloud has bots this computer lacks (Zelk); this computer runs the bots anyway',
    'home mirror: Attic runs the bots now; this computer waits',
  ])
  const refusal = { status: 403, body: { error: 'Only its owner may.' } }
  to.wish({ wishes: [{ at: 'POST /api/home-lease', answer: refusal }] })
  await pass(2 * MINUTE)
  assert.equal(await state(), 'waiting')
  assert.match(
    log.join('\n'),
    /lease could not be taken \(Only its owner may\.\); the bots wait here\. Trying again\.$/m,
  )
  assert.ok(!to.asked().some(({ method, url }) => method === 'POST' && url === '/api/cloud-send/chats'))

  to.wish({})
  await pass(15 * SECOND)
  assert.equal(await state(), 'running')
  facts.active = 'no'
  await pass(15 * SECOND)
  assert.deepEqual([mode(), await state()], ['off', 'off'])
  assert.equal(Object((await there.call('GET', '/api/home-lease')).body).home, undefined)

  facts.active = 'yes'
  to.wish({ wishes: [{ at: 'GET /api/home-lease', answer: { status: 404, body: {} } }] })
  await pass(MINUTE)
  assert.deepEqual([mode(), await state()], ['off', 'off'])
  assert.ok(log.at(-1)?.includes('keeps no lease yet'))
})

test('whoever writes to the bots here has their answer within seconds, also while nobody says whose turn it is', async (t) => {
  const { open, pass, here, there, facts, runs, clock } = await twoSides(t)
  await here.call('POST', '/api/home-lease/here', { v: 1, state: 'waiting' })
  const ask = async (id: string) => {
    await here.call('POST', '/api/bots/scout/messages', { text: 'Hello', sendId: id, threadId: 'trip' })
    await pass(5 * SECOND)
    return JSON.stringify((await here.call('GET', '/api/threads/trip/messages')).body).includes(`${id}-answer`)
  }
  facts.hasCodes = false
  const { mode } = await open()
  assert.equal(await ask('no-code'), true)
  facts.online = false
  assert.equal(await ask('no-network'), true)
  for (const active of ['answers', 'yes'] as const) {
    facts.active = active
    await pass(MINUTE)
    assert.equal(await ask(active), true)
  }
  assert.deepEqual([mode(), [...new Set(runs().map(({ at }) => at))]], ['waiting', ['My Cloud']])

  Object.assign(facts, { hasCodes: true, online: true })
  await there.call('POST', '/api/home-lease', { v: 1, holder: 'attic', computer: '' })
  await pass(MINUTE)
  assert.equal(await ask('attic'), false, 'it has the bots, whatever it is called')
  facts.hasCodes = false
  await pass(30 * SECOND)
  assert.equal(await ask('silent'), false, 'it still has them')
  facts.hasCodes = true
  await pass(2 * MINUTE)
  assert.deepEqual([mode(), await ask('later')], ['running', true])
  ranOnce(runs(), clock.now())
})

test('this computer’s server is told to wait until it has taken it, also after an answer that got lost', async (t) => {
  const { open, pass, here, from, facts } = await twoSides(t)
  const state = async () => Object((await here.call('GET', '/api/home-lease/here')).body).state
  const { mode } = await open()
  const told = 'POST /api/home-lease/here'
  // It runs the bots, and nobody hears that it does.
  from.wish({
    wishes: [
      { at: told, nth: 2, times: 1, fate: 'lost' },
      { at: told, nth: 3, times: 2, answer: { status: 503 } },
    ],
  })
  await pass(4 * SECOND)
  assert.deepEqual([mode(), await state()], ['waiting', 'running'])
  facts.online = false
  await pass(40 * SECOND)
  assert.deepEqual([mode(), await state()], ['waiting', 'waiting'])
})

test('an account that leaves frees both sides: what is on here stops on its Cloud first', async (t) => {
  const { open, pass, runs, clock, facts } = await twoSides(t)
  const { leave, mode } = await open()
  await pass(15 * SECOND)
  const leftAt = clock.now()
  await Promise.all([leave(), pass(0)])
  facts.active = 'no'
  await pass(3 * MINUTE)
  assert.equal(mode(), 'off')
  assert.deepEqual([...new Set(runs(leftAt).map(({ at }) => at))], ['Here'])
  ranOnce(runs(leftAt))
})

test('once another Cloud of the person’s is My Cloud, the bots run here until that answers, and not on the one before', async (t) => {
  const { open, pass, runs, clock, from, to, here, there, facts } = await twoSides(t)
  let isOther = false
  const given: Partial<HomeMirrorNeeds> = {
    cloud: () => ({ account: 'ana', origin: isOther ? 'https://other.example' : to.origin }),
    active: () => (isOther ? 'wait' : 'yes'),
  }
  const app = await open(given)
  await pass(15 * SECOND)
  for (const online of [true, false]) {
    isOther = true
    facts.online = online
    const since = clock.now()
    await pass(30 * SECOND)
    // The one before hears it as soon as it can be reached.
    facts.online = true
    await pass(3 * MINUTE)
    if (online) ranOnce(runs(since))
    ranOnce(runs(since + MINUTE))
    assert.deepEqual([...new Set(runs(since + 2 * MINUTE).map(({ at }) => at))], ['Here'])
    isOther = false
    await pass(MINUTE)
  }

  // It became so while the app was closed.
  await app.quit()
  await there.call('POST', '/api/bots/scout/messages', { text: 'Hello', sendId: 'hello', threadId: 'trip' })
  isOther = true
  await from.start()
  let asked = 0
  const since = clock.now()
  const beside = async () => {
    asked += 1
    if (clock.now() - since < 10 * MINUTE) throw new Error('No answer.')
    return { ...there, close: async () => {} }
  }
  await open({ ...given, beside: () => beside })
  await pass(17 * MINUTE)
  // Its bots may still answer somebody at first.
  ranOnce(runs(since), 20 * SECOND)
  assert.deepEqual([...new Set(runs(since + 16 * MINUTE).map(({ at }) => at))], ['Here'])
  assert.equal(asked, 2)
  assert.match(JSON.stringify((await here.call('GET', '/api/threads/trip/messages')).body), /"Hello"/)
})

test('an app that starts while nobody says where My Cloud is knows that the bots have copies there', async (t) => {
  const { open, pass, from, facts } = await twoSides(t)
  const before = await open()
  await pass(15 * SECOND)
  await before.quit()
  await from.start()
  facts.active = 'wait'
  const { isSharing } = await open({ cloud: () => undefined })
  await pass(SECOND)
  assert.equal(isSharing(), true)
  // The service has said that there is none.
  facts.active = 'no'
  assert.equal(isSharing(), false)
})

test('a sign-out is heard after a hitch, and however late My Cloud can be reached again: it runs the routines until then', async (t) => {
  const { open, pass, runs, clock, facts, to, there } = await twoSides(t)
  const { leave, kick } = await open({
    cloud: () => (facts.active === 'no' ? undefined : { account: 'ana', origin: to.origin }),
  })
  const signOut = async () => {
    await Promise.all([leave(), pass(10 * SECOND)])
    facts.active = 'no'
    await pass(3 * MINUTE)
    return clock.now()
  }
  const signIn = async () => {
    facts.active = 'yes'
    await Promise.all([kick(), pass(MINUTE)])
    return clock.now()
  }
  await signIn()
  const hitch = { at: 'POST /api/cloud-send/automations-off', times: 2, answer: { status: 503 } }
  to.wish({ wishes: [hitch] })
  const heardAt = await signOut()
  await pass(MINUTE)
  assert.deepEqual([...new Set(runs(heardAt).map(({ at }) => at))], ['Here'])

  const onAt = await signIn()
  facts.online = false
  await signOut()
  await pass(MINUTE)
  ranOnce(runs(onAt), 40 * SECOND)
  assert.equal(runs(onAt).at(-1)?.at, 'My Cloud')
  to.wish({ wishes: [{ at: 'POST /api/home-lease', times: 1, answer: { proxy: 502 } }] })
  facts.online = true
  await pass(MINUTE)
  assert.ok(!Object((await there.call('GET', '/api/home-lease')).body).home, 'it knows who left')
  const reachedAt = clock.now()
  await pass(MINUTE)
  assert.deepEqual([...new Set(runs(reachedAt).map(({ at }) => at))], ['Here'])
  const backAt = await signIn()
  await pass(MINUTE)
  ranOnce(runs(backAt))
  assert.deepEqual([...new Set(runs(backAt).map(({ at }) => at))], ['Here'])
})

test('what was left to My Cloud goes on here once its account is back and has none any more', async (t) => {
  const { open, pass, runs, clock, facts, to } = await twoSides(t)
  const ana = { account: 'ana', origin: to.origin, verified: true, ended: false }
  let inUse: ReturnType<HomeMirrorNeeds['inUse']> = ana
  const { leave, kick, mode } = await open({ cloud: () => (inUse?.origin ? ana : undefined), inUse: () => inUse })
  await pass(15 * SECOND)
  facts.online = false
  await pass(2 * MINUTE)
  await Promise.all([leave(), pass(10 * SECOND)])
  Object.assign(facts, { active: 'no' })
  inUse = null
  void kick()
  await pass(20 * SECOND)
  assert.equal(mode(), 'off', 'the bots here answer soon')
  await pass(3 * MINUTE)
  assert.equal(runs().at(-1)?.at, 'My Cloud')
  inUse = { ...ana, origin: null }
  await pass(MINUTE)
  const backAt = clock.now()
  await pass(MINUTE)
  assert.ok(runs(backAt).some(({ at }) => at === 'Here'))
})

for (const everything of [true, false]) {
  const whose = everything ? 'and what was made there, too' : 'but not what may be another computer’s'
  test(`what was said on My Cloud before it ended comes here, ${whose}`, async (t) => {
    const { open, pass, here, there, from, to, facts, runs, clock, stored } = await twoSides(t)
    const app = await open()
    await pass(MINUTE)
    await app.quit()
    await pass(MINUTE)
    await there.call('POST', '/api/bots', { id: 'kiwi', name: 'Kiwi' })
    for (const bot of ['scout', 'kiwi']) {
      const say = { text: `To ${bot}`, sendId: bot, threadId: `${bot}-trip` }
      await there.call('POST', `/api/bots/${bot}/messages`, say)
    }
    await pass(MINUTE)
    await there.call('POST', '/api/move/freeze', {})
    const endedAt = clock.now()

    Object.assign(facts, { active: 'no', everything })
    // It fails at the question whose it is, and is asked again.
    const left = { ...there, close: async () => {} }
    const answers = everything ? (['gone', 'starting', left, left] as const) : (['starting', left] as const)
    to.wish({ wishes: [{ at: 'GET /api/home-lease', times: 1, answer: { proxy: 502 } }] })
    const asked: string[] = []
    const times = (origin: string) => asked.filter((one) => one === origin).length
    // An older one, of which the service hands over nothing.
    const older = 'https://older.example'
    const state = Object(stored())
    state.clouds = { [older]: state.clouds[to.origin], ...state.clouds }
    await from.start()
    // For the one that may be another computer's, another Cloud is My Cloud by now.
    let cloud = everything ? undefined : { account: 'ana', origin: 'https://other.example', ended: false }
    await open({
      cloud: () => cloud,
      inUse: () => ({ account: 'ana', origin: null, ended: false, ...cloud, verified: true }),
      async ended(origin) {
        asked.push(origin)
        return origin === older ? 'withheld' : (answers[times(origin) - 1] ?? 'gone')
      },
    })
    if (everything) {
      // The one that was this computer's alone was called deleted for a while.
      await pass(30 * MINUTE)
      cloud = { account: 'ana', origin: to.origin, ended: true }
    }
    await pass((everything ? 18 : 3) * MINUTE)
    const first = async (bot: string) => {
      const { body } = await here.call('GET', `/api/threads/${bot}-trip/messages`)
      return Object(body).messages?.[0]?.text
    }
    assert.deepEqual([await first('scout'), await first('kiwi')], ['To scout', everything ? 'To kiwi' : undefined])
    assert.deepEqual([times(to.origin), times(older)], [answers.length, 1])
    ranOnce(runs().filter(({ due }) => due < endedAt))
  })
}

test('a bot that another computer took from My Cloud elsewhere leaves this computer, and comes back with it', async (t) => {
  const { open, pass, here, there, runs, clock, from } = await twoSides(t)
  const leave = async (bot: string, team: { id: string; name: string }) => {
    await there.call('POST', '/api/bots', { id: bot, name: bot })
    await here.call('POST', '/api/bots', { id: bot, name: bot })
    for (const state of ['moving', 'moved']) await there.call('POST', `/api/bot-moves/${bot}`, { v: 1, state, team })
  }
  let goesOn = true
  await open({ livesAt: async () => goesOn })
  await pass(15 * SECOND)
  const acme = { id: 'acme', name: 'Acme' }
  await leave('scout', acme)
  const garage = { id: 'place-s0a1b2c3d', name: 'Garage' }
  for (const bot of ['rover', 'mine']) await leave(bot, garage)
  const lines = async (side = here) => {
    await pass(5 * MINUTE)
    const answers = await Promise.all(
      ['scout', 'rover', 'mine'].map((bot) => side.call('GET', `/api/bot-moves/${bot}`)),
    )
    return answers.map(({ body }) => Object(body).movedTo?.state)
  }
  assert.deepEqual(await lines(), ['moved', 'moved', undefined])
  // My Cloud is put back to a day on which they were there.
  await there.call('POST', '/api/bot-moves/scout', { v: 1, state: 'back', team: acme })
  await there.call('POST', '/api/bot-moves/rover', { v: 1, state: 'back', team: garage })
  assert.deepEqual(await lines(), ['moved', 'moved', undefined])
  assert.deepEqual(await lines(there), ['moved', 'moved', 'moved'])
  goesOn = false
  // This computer's server can't say at first which bots have left it.
  from.wish({ wishes: [{ at: 'GET /api/bots', times: 1, answer: { status: 503 } }] })
  await there.call('POST', '/api/bot-moves/rover', { v: 1, state: 'back', team: garage })
  await pass(5 * MINUTE)
  assert.deepEqual(await lines(), ['moved', undefined, undefined])
  const leftAt = clock.now()
  await pass(MINUTE)
  assert.deepEqual(runs(leftAt), [])
})

test('a Cloud that falls asleep runs nothing: the bots stay here until it says something else', async (t) => {
  const { open, pass, runs, cloud, clock } = await twoSides(t)
  const { mode } = await open()
  await pass(15 * SECOND)
  const dozesAt = clock.now()
  cloud?.power().doze()
  await pass(115 * SECOND)
  assert.equal(mode(), 'running')
  assert.deepEqual([...new Set(runs(dozesAt).map(({ at }) => at))], ['Here'])
  // It sleeps, and whoever asks it wakes it.
  await pass(2 * MINUTE)
  assert.equal(mode(), 'running')
  ranOnce(runs(dozesAt), 40 * SECOND)
})

test('while My Cloud waits for its payment the bots go on here, and both share them again once it is back', async (t) => {
  const { open, pass, runs, cloud, to, facts, clock } = await twoSides(t)
  let stopped = false
  const { mode, kick } = await open({
    cloud: () => ({ account: 'ana', origin: to.origin, stopped }),
    // As the service says it only when it is asked.
    async askService() {
      if (!stopped) return
      facts.active = 'no'
      void kick()
    },
  })
  await pass(35 * SECOND)
  assert.equal(mode(), 'running')
  const stoppedAt = clock.now()
  cloud?.halt()
  stopped = true
  await pass(5 * MINUTE)
  assert.equal(mode(), 'off')
  ranOnce(runs(stoppedAt - MINUTE))
  cloud?.goOn()
  stopped = false
  facts.active = 'yes'
  await Promise.all([kick(), pass(MINUTE)])
  assert.equal(mode(), 'running')
  ranOnce(runs())
})

test('a My Cloud whose answer never ends keeps no bots from working here once the person has signed out', async (t) => {
  const { open, pass, world, clock, to, facts } = await twoSides(t)
  const signBySign = (signal?: AbortSignal | null) =>
    new ReadableStream({
      start: (answer) => signal?.addEventListener('abort', () => answer.error(signal.reason)),
      async pull(answer) {
        await wait(clock, 5 * SECOND)
        if (!signal?.aborted) answer.enqueue(new Uint8Array([32]))
      },
    })
  const fetch: typeof world.fetch = async (url, init) =>
    init?.method === 'POST' && String(url).endsWith('/api/home-lease')
      ? new Response(signBySign(init.signal))
      : world.fetch(url, init)
  const session = { ...(await ownerAt({ fetch, clock }, to)), close: async () => {} }
  const { leave, mode } = await open({
    session: async () => session,
    lastSession: async () => session,
    cloud: () => (facts.active === 'no' ? undefined : { account: 'ana', origin: to.origin }),
  })
  await pass(MINUTE)
  assert.equal(mode(), 'waiting')
  await Promise.all([leave(), pass(10 * SECOND)])
  facts.active = 'no'
  await pass(3 * MINUTE)
  assert.equal(mode(), 'off')
})

test('a pass that My Cloud holds up ends with its account: nothing of it reaches the next person’s Cloud', async (t) => {
  const { open, start, pass, world, there, to, clock } = await twoSides(t)
  const his = await world.cloud({ name: 'Ben’s Cloud' })
  const atHis = { ...(await ownerAt(world, his)), close: async () => {} }
  let isBen = false
  const session = async () => (isBen ? atHis : { ...there, close: async () => {} })
  const cloud = () => (isBen ? { account: 'ben', origin: his.origin } : { account: 'ana', origin: to.origin })
  const send = await start({
    clock,
    cloud: {
      origin: () => cloud().origin,
      asleep: () => false,
      read: async (route) => (await session()).call('GET', route),
      open: session,
    },
  })
  // It wakes.
  to.wish({ wishes: [{ at: 'GET /api/home-lease', times: 1, after: 20 * SECOND }] })
  const { leave } = await open({ send, session, cloud, active: () => (isBen ? 'no' : 'yes') })
  await Promise.all([leave(), pass(10 * SECOND)])
  isBen = true
  await pass(MINUTE)
  const { body } = await atHis.call('GET', '/api/bots?messages=0')
  assert.ok(!Object(body).bots.some(({ id }: { id: string }) => id === 'scout'))
  assert.equal(Object((await atHis.call('GET', '/api/home-lease')).body).home, undefined)
})
