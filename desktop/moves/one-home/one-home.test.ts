import assert from 'node:assert/strict'
import { test } from 'node:test'
import { HOUR, MINUTE, madeUpMove, missing, NOON } from '../../../test/support/made-up-move.ts'
import type { OneHomeJournal } from './journal.ts'

/** What has arrived is checked ahead, so that this computer needn't stand still for it. */
const COPY = ['copy pass', 'check']
const FINAL = ['final pass', 'check']
const SWITCH = ['let go', 'PATCH /api/routines/r1', 'POST /api/cloud-send/arrived', 'report', 'lend /work', 'open home']
const ERROR = Object.assign(new Error('no'), { status: 400 })
const fails = (error: Error) => () => {
  throw error
}

test('with nothing in its way a move runs through, and goes on from wherever the app was killed', async () => {
  const roads: [Partial<OneHomeJournal> | undefined, string[]][] = [
    [undefined, [...COPY, 'freeze', ...FINAL, ...SWITCH]],
    [{ phase: 'copy' }, [...COPY, 'freeze', ...FINAL, ...SWITCH]],
    [{ phase: 'wait' }, ['freeze', ...FINAL, ...SWITCH]],
    [{ phase: 'final' }, [...FINAL, ...SWITCH]],
    [{ phase: 'check' }, ['check', ...SWITCH]],
    [{ phase: 'switch', letGo: true, switched: { 'routine:r1': true } }, SWITCH.slice(2)],
  ]
  for (const [stored, road] of roads) {
    const { start, did, journal, ends } = madeUpMove(stored)
    const home = start()
    await home.kick()
    assert.deepEqual(did(), road, stored?.phase)
    const { phase, stays, switched, failure } = journal() ?? {}
    assert.deepEqual(
      [phase, stays, switched, failure, ends.frozen],
      ['done', true, { 'routine:r1': true }, undefined, true],
    )
    await home.kick()
    assert.deepEqual(did(), [])
  }
})

test('no change is missed, whenever it comes during a look', async () => {
  for (let after = 0; after < 30; after += 1) {
    const { start, journal, ends } = madeUpMove()
    ends.ownCopy = false
    const home = start()
    void home.kick()
    for (let step = 0; step < after; step += 1) await null
    ends.ownCopy = true
    await home.kick()
    assert.equal(journal()?.phase, 'done', `${after} steps into the look`)
  }
})

test('what is written here after this computer went on by itself still goes', async () => {
  const { start, did, ends } = madeUpMove({ phase: 'check' })
  ends.frozen = false
  await start().kick()
  assert.deepEqual(did().slice(0, 3), ['freeze', 'final pass', 'check'])
})

test('a failure gives the person their bots back, and stops them ever more rarely', async () => {
  const { start, did, didAll, journal, ends, clock } = madeUpMove({ phase: 'wait' })
  ends.pass = ({ final }) => final && fails(ERROR)()
  const home = start()
  await home.kick()
  assert.deepEqual(didAll().slice(-3), ['final pass', 'unfreeze', 'end turn'])
  for (const hours of [1, 2, 4, 8, 12, 12]) {
    assert.equal((journal()?.retryAt ?? 0) - NOON - clock.now(), hours * HOUR)
    // Not sooner, also when My Cloud goes away and comes back.
    ends.cloud = ends.cloud && { ...ends.cloud, ready: false }
    await home.kick()
    ends.cloud = ends.cloud && { ...ends.cloud, ready: true }
    await home.kick()
    assert.deepEqual(did(), [])
    await clock.pass(hours * HOUR)
    assert.deepEqual(did(), [...COPY, 'freeze', 'final pass', 'unfreeze'])
  }
  ends.pass = () => {}
  await home.retry()
  assert.equal(journal()?.phase, 'done')
})

test('each kind of failure waits its own time', async () => {
  const limited = new Error('no', { cause: new Error('no', { cause: Object.assign(new Error(), { status: 429 }) }) })
  const stalled = Object.assign(new Error('My Cloud did not answer for 10 min'), { progressed: true, status: 503 })
  const silent = new DOMException('not done within 120000 ms', 'TimeoutError')
  const cases: [Partial<OneHomeJournal>, Error, number][] = [
    [{ phase: 'copy' }, ERROR, 2],
    [{ phase: 'copy' }, silent, 2],
    [{ phase: 'copy', tries: 7 }, ERROR, 60],
    [{ phase: 'copy', tries: 7 }, limited, 15],
    [{ phase: 'final' }, limited, 2],
    [{ phase: 'final' }, stalled, 5],
    [{ phase: 'final' }, ERROR, 60],
  ]
  for (const [stored, error, minutes] of cases) {
    const { start, journal, ends, clock } = madeUpMove(stored)
    ends.pass = fails(error)
    await start().kick()
    assert.equal(journal()?.retryAt, NOON + minutes * MINUTE, `${stored.phase} ${error.message}`)
    assert.deepEqual([ends.frozen, clock.waits()], [false, [minutes * MINUTE]])
    if (error === silent) assert.equal(journal()?.error, 'My Cloud did not answer.')
  }
})

test('what this computer’s own copy still has to do waits for another workspace only while somebody uses that', async () => {
  for (const phase of ['switch', 'done'] as const) {
    // One that was put back to an earlier day, or lost, isn't stopped although its bots live elsewhere.
    const { start, journal, ends, clock, now } = madeUpMove({ phase })
    Object.assign(ends, { ownCopy: false, frozen: phase === 'switch', typedAt: now() })
    const isOver = () => journal()?.phase === 'done' && (phase === 'switch' || ends.frozen)
    await start({
      async ownCopyBack() {
        ends.ownCopy = true
      },
    }).kick()
    await clock.pass(4 * MINUTE)
    assert.equal(isOver(), false, phase)
    await clock.pass(MINUTE)
    assert.equal(isOver(), true, phase)
  }
})

test('nobody’s bots stand still for My Cloud to say whose turn it is', async () => {
  const { start, journal } = madeUpMove({ phase: 'final' })
  await start({ lease: { take: () => new Promise(() => {}), release: async () => {} } }).kick()
  assert.equal(journal()?.phase, 'done')
})

test('a copy that failed goes at once when My Cloud comes back', async () => {
  const { start, did, ends } = madeUpMove({ phase: 'copy', retryAt: NOON + HOUR })
  const home = start()
  await home.kick()
  assert.deepEqual(did(), [])
  const there = ends.cloud
  ends.cloud = there && { ...there, ready: false }
  await home.kick()
  ends.cloud = there
  await home.kick()
  assert.equal(did()[0], 'copy pass')
})

test('a computer that can’t go on is looked at each minute, whoever is signed in', async () => {
  const { start, did, journal, ends, clock } = madeUpMove({ phase: 'final' })
  ends.pass = fails(ERROR)
  ends.unfreeze = fails(ERROR)
  const home = start()
  await home.kick()
  assert.deepEqual([journal()?.thaw, home.facts().noted], [true, 'thaw_failed'])
  ends.cloud = ends.cloud && { ...ends.cloud, account: 'ben' }
  did()
  await clock.pass(MINUTE)
  assert.deepEqual(did(), ['unfreeze'])
  ends.unfreeze = () => {}
  await clock.pass(MINUTE)
  assert.deepEqual([journal()?.thaw, journal()?.cloud.account, ends.frozen], [undefined, 'ana', false])
})

test('what never arrives holds the move back only until a second try ends the same way', async () => {
  const note = missing({ memory: [{ bot: 'scout', path: 'a.md' }] })
  const { start, did, journal, ends, clock } = madeUpMove({ phase: 'wait' })
  ends.check = () => note
  const home = start()
  await home.kick()
  const tries = ['freeze', 'final pass', 'check', 'final pass', 'check', 'final pass', 'check']
  assert.deepEqual(did(), [...tries, 'unfreeze'])
  assert.deepEqual([journal()?.failure?.code, journal()?.gaps], ['incomplete', '1 memory'])
  assert.match(JSON.stringify(home.view()), /"phase":"copy","failing":\{"error":"Some things didn't reach/)
  await clock.pass(HOUR)
  assert.deepEqual(did().slice(0, 9), [...COPY, ...tries])
  const { phase, left, gapKey, failure } = journal() ?? {}
  assert.deepEqual(
    [phase, left, gapKey, failure],
    ['done', [{ label: 'A bot', error: "One of its memory notes didn't reach My Cloud." }], undefined, undefined],
  )
  // It is nowhere else, so the copy that stayed here is never deleted.
  did()
  await clock.pass(40 * 24 * HOUR)
  await home.kick()
  assert.deepEqual(did(), [])
})

test('what fails on the way to a server of the person’s own is told by its name', async () => {
  const cloud = { origin: 'https://ana.example', account: 'ana', name: 'Garage' }
  const { start, ends } = madeUpMove({ phase: 'copy', cloud })
  const error = 'My Cloud did not list its files.'
  ends.result = { ...ends.result, failed: [{ key: 'files', kind: 'files', label: 'Files', error }] }
  const home = start()
  await home.kick()
  assert.partialDeepStrictEqual(home.view(), { failing: { error: 'Garage did not list its files.' }, place: 'Garage' })
})

test('without room for their files the bots stay, and this computer never stops for it', async () => {
  const { start, did, journal, ends, clock } = madeUpMove({ phase: 'copy' })
  const error = 'My Cloud does not have enough space.'
  const whole = ends.result
  ends.result = { ...whole, failed: [{ key: 'files', kind: 'files', label: 'Files', error }] }
  const home = start()
  await home.kick()
  assert.deepEqual(home.view(), { phase: 'copy', failing: { error, items: [{ label: 'Files', error }] } })
  await clock.pass(3 * HOUR)
  assert.deepEqual([...new Set(did())], ['copy pass'])
  ends.result = whole
  await home.retry()
  assert.equal(journal()?.phase, 'done')
})

test('a Cloud that lost all bots, or misses something that has no name, never becomes their home', async () => {
  const emptied = madeUpMove({ phase: 'check' })
  emptied.ends.there = { items: [] }
  await emptied.start().kick()
  assert.deepEqual([emptied.journal()?.phase, emptied.journal()?.failure?.code], ['copy', 'incomplete'])
  assert.ok(emptied.did().includes('bot:scout anew'), 'it would count as removed there')

  const nameless = madeUpMove({ phase: 'wait' })
  nameless.ends.check = () => missing({})
  await nameless.start().kick()
  await nameless.clock.pass(3 * HOUR)
  assert.equal(nameless.journal()?.phase, 'copy')
})

test('it waits for hands off the window, for work that holds this computer, and for another computer’s turn', async () => {
  const { start, did, journal, ends, clock } = madeUpMove({ phase: 'wait' })
  const home = start()
  ends.typedAt = NOON
  await home.kick()
  assert.deepEqual([did(), home.facts().noted, home.view()], [[], 'waiting_quiet', { phase: 'wait' }])
  const { cloud } = ends
  ends.cloud = null
  assert.equal(home.view(), null, 'nobody is signed in')
  ends.cloud = cloud
  ends.freeze = () => ({ busy: 'Launch room', what: 'room' })
  await clock.pass(30_000)
  assert.deepEqual(home.view(), { phase: 'wait', waitingFor: 'Launch room', waitingWhat: 'room' })
  assert.equal(home.facts().waiting, 'room')
  await clock.pass(10_000)
  assert.deepEqual(did(), ['freeze', 'freeze', 'freeze'])
  ends.turn = () => ({ name: 'Mac' })
  await clock.pass(5 * MINUTE)
  assert.deepEqual(did(), [])
  assert.deepEqual([(home.view() as { queued: object }).queued, clock.waits().length], [{ name: 'Mac' }, 1])
  ends.turn = () => null
  ends.freeze = () => ({ frozen: true })
  await clock.pass(MINUTE)
  assert.equal(journal()?.phase, 'done')
})

test('a switch that fails goes on later with what is left, and this computer stays still', async () => {
  const { start, did, journal, ends, clock } = madeUpMove({ phase: 'switch' })
  ends.status = (request) => (request.endsWith('arrived') ? 503 : 200)
  const home = start()
  await home.kick()
  did()
  ends.cloud = ends.cloud && { ...ends.cloud, moves: false }
  await home.kick()
  assert.deepEqual([did(), journal()?.failure?.code, journal()?.phase], [[], 'switch_refused', 'switch'])
  ends.status = () => 200
  await clock.pass(2 * MINUTE)
  assert.deepEqual([did()[0], journal()?.phase, ends.frozen], ['POST /api/cloud-send/arrived', 'done', true])
})

test('whoever stops a move before its switch has their bots back at once', async () => {
  const during = (change: (move: ReturnType<typeof madeUpMove>, home: { keep(on: boolean): unknown }) => void) => {
    const move = madeUpMove({ phase: 'final' })
    const home = move.start()
    move.ends.pass = () => {
      change(move, home)
    }
    return { ...move, home }
  }
  const change = (changes: object) => (move: ReturnType<typeof madeUpMove>) => {
    move.ends.cloud = move.ends.cloud && { ...move.ends.cloud, ...changes }
  }

  const other = during(change({ account: 'ben' }))
  await other.home.kick()
  assert.deepEqual([other.did(), other.home.view(), other.home.moving()], [['final pass', 'unfreeze'], null, false])
  assert.deepEqual([other.journal()?.failure?.code, other.journal()?.cloud.account], ['other_account', 'ana'])

  const kept = during((_, home) => home.keep(true))
  await kept.home.kick()
  assert.deepEqual([kept.did(), kept.journal()], [['final pass', 'unfreeze', 'take back'], null])
  await kept.home.kick()
  assert.deepEqual(kept.did(), [])

  for (const [changes, phase, paused] of [
    [{ ended: true }, undefined, undefined],
    [{ moves: false }, 'copy', true],
  ] as const) {
    const { start, ends, journal, did } = madeUpMove({ phase: 'final' })
    ends.cloud = ends.cloud && { ...ends.cloud, ...changes }
    ends.unfreeze = fails(ERROR)
    const home = start()
    await home.kick()
    // This computer may have gone on although no answer came: the move must not go on from here.
    assert.deepEqual([journal()?.phase, journal()?.thaw], ['copy', true])
    ends.unfreeze = () => {}
    await home.kick()
    assert.deepEqual([journal()?.phase, journal()?.paused, ends.frozen], [phase, paused, false])
    assert.deepEqual([home.view(), did().includes('copy pass')], [null, false])
  }
})

test('whoever keeps the bots here has the move over with at once, also while My Cloud waits for its payment', async () => {
  const { start, did, ends, journal } = madeUpMove({ phase: 'copy' })
  ends.cloud = ends.cloud && { ...ends.cloud, ready: false, stopped: true }
  const home = start()
  await home.keep(true)
  assert.deepEqual([journal()?.paused, did()], [true, []], 'it has still to let go of what only one place may hold')
  ends.tookNothing = true
  await home.kick()
  assert.equal(journal(), null)
})

test('quitting is no failure', async () => {
  const { start, did, ends, journal, log } = madeUpMove({ phase: 'check' })
  const before = journal()
  const home = start()
  ends.check = () => {
    home.close()
    throw new Error('The move stopped.')
  }
  await home.kick()
  assert.deepEqual([did(), journal(), ends.frozen, log], [['check'], before, true, []])
})

test('no first move begins unless this computer, the person and My Cloud allow it', async () => {
  const { start, did, ends, journal, clock } = madeUpMove()
  const home = start()
  const ana = ends.cloud
  ends.cloud = ana && { ...ana, moves: false }
  await home.kick()
  ends.cloud = ana
  ends.frozen = true
  await home.kick()
  assert.equal(home.facts().noted, 'frozen_without_move')
  ends.frozen = false
  ends.silent = true
  await home.kick()
  assert.deepEqual([home.facts().noted, clock.waits()], ['local_unavailable', [MINUTE]], 'it is asked again')
  ends.silent = false
  ends.ownCopy = false
  await home.kick()
  assert.deepEqual([home.facts().noted, clock.waits()], ['local_unavailable', [MINUTE]])
  ends.ownCopy = true
  ends.choosing = () => true
  await home.kick()
  assert.deepEqual([home.view(), journal(), did()], [{ phase: 'choose' }, null, []])
  ends.cloud = null
  await home.kick()
  assert.equal(home.view(), null, 'nobody is signed in')
  ends.cloud = ana
  await home.keep(true)
  ends.choosing = () => false
  await home.kick()
  assert.deepEqual([home.view(), journal()], [null, null])
  await home.keep(false)
  assert.equal(journal()?.phase, 'done')

  const kept = madeUpMove({ phase: 'back', kept: true })
  kept.ends.choosing = () => true
  const again = kept.start()
  await again.keep(false)
  assert.deepEqual([again.view(), kept.journal()?.phase], [{ phase: 'choose' }, 'back'], 'let go after they were kept')
})

test('a move follows its Cloud to another address, and never goes on to another Cloud', async () => {
  const old = 'https://old.example'
  const journal = (phase: 'done' | 'wait') => ({ phase, cloud: { origin: old, account: 'ana' }, reported: 'laptop' })
  const moved = madeUpMove(journal('wait'))
  moved.ends.cloud = moved.ends.cloud && { ...moved.ends.cloud, id: 'c1', formerOrigins: [old] }
  await moved.start().kick()
  assert.deepEqual(moved.journal()?.cloud, {
    origin: 'https://ana.example',
    account: 'ana',
    machine: 'https://ana.example',
    id: 'c1',
  })
  assert.equal(moved.journal()?.phase, 'done')

  const another = madeUpMove(journal('wait'))
  await another.start().kick()
  assert.deepEqual([another.journal(), another.did()], [null, []])
  const done = madeUpMove({ ...journal('done'), version: '0.9.0', lent: true, letGo: true })
  await done.start().kick()
  assert.deepEqual([done.journal()?.cloud.origin, done.did()], [old, []])
})

test('once done, a newer app tops up, the copy here stands still, and goes when it is old and My Cloud paid for', async () => {
  const { start, did, ends, journal, clock } = madeUpMove({ phase: 'done', doneAt: NOON, version: '0.9.0', lent: true })
  const home = start()
  ends.pass = fails(ERROR)
  await home.kick()
  assert.deepEqual([did(), clock.waits()], [['report', 'let go', 'top-up'], [HOUR]])
  ends.pass = () => {}
  await clock.pass(HOUR)
  assert.deepEqual([did(), journal()?.version], [['top-up', 'let go'], '1.0.0'])
  // Its folder was put back to a day before the move.
  ends.frozen = false
  await home.kick()
  assert.deepEqual(did(), ['freeze'])
  await clock.pass(29 * 24 * HOUR)
  assert.deepEqual(did(), [])
  ends.cloud = ends.cloud && { ...ends.cloud, paid: false }
  await clock.pass(24 * HOUR)
  assert.deepEqual([did(), clock.waits()], [[], []])
  ends.cloud = ends.cloud && { ...ends.cloud, paid: true }
  const { here } = ends
  // My Cloud was put back to an earlier day: nobody else has Juno.
  ends.here = { items: ['scout', 'juno'].map((id) => ({ key: `bot:${id}`, kind: 'bot' })) }
  await home.kick()
  assert.deepEqual([did(), journal()?.forgot], [['check'], undefined])
  ends.here = here
  ends.ahead = 24 * HOUR
  await clock.pass(30 * 24 * HOUR)
  await home.kick()
  assert.deepEqual(did(), [], 'by a wrong clock')
  ends.ahead = 0
  await home.kick()
  assert.deepEqual([did(), journal()?.forgot], [['check', 'forget'], true])
})

test('a My Cloud that doesn’t know of the move, and has everything all the same, is looked through once a day', async () => {
  const { start, did, ends, clock } = madeUpMove({ phase: 'done', doneAt: NOON, version: '1.0.0', lent: true })
  Object.assign(ends.there, { movers: [], automations: [{ key: 'routine:r1', on: true }] })
  const home = start()
  const looks: number[] = []
  for (const wait of [0, 2 * HOUR, 22 * HOUR]) {
    await clock.pass(wait)
    await home.kick()
    looks.push(did().filter((one) => one === 'check').length)
  }
  assert.deepEqual(looks, [1, 0, 1])
})

test('whoever puts this computer’s folder back to a day before their home ended has their bots go on', async () => {
  const { start, did, ends, needs } = madeUpMove({ phase: 'back', endedAt: NOON, wentOn: ['scout'] })
  Object.assign(ends, { frozen: true, cloud: null })
  const told: unknown[] = []
  const home = start({
    inTeams: () => [{ bot: { id: 'scout', name: 'Scout' }, team: { id: 'acme', name: 'Acme' } }],
    local: {
      ...needs.local,
      async call(_, route, body) {
        if (body) told.push(`${route} ${Object(body).state}`)
        return { ok: true, own: true, status: 200, body: body ? { movedTo: { held: [] } } : {} }
      },
    },
  })
  await home.kick()
  assert.deepEqual(did(), ['unfreeze', 'open local'])
  assert.deepEqual(told, ['/api/bot-moves/scout moving', '/api/bot-moves/scout moved'], 'it lives in its team')
})

test('bots of which only their folder knows that they live on My Cloud come home as the person wants them here', async () => {
  const { start, ends, journal } = madeUpMove()
  ends.frozen = true
  await start().keep(true)
  assert.equal(journal()?.phase, 'keeping')
})

test('a Cloud that had ended and goes on after all does nothing that is done here, and becomes home anew', async () => {
  const stop = 'POST /api/cloud-send/automations-off'
  for (const phase of ['home-again', 'back'] as const) {
    const { start, did, ends, journal, clock } = madeUpMove({ phase, endedAt: NOON })
    ends.there = ends.here
    ends.status = (request) => (request === stop ? 503 : 200)
    ends.choosing = () => true
    const home = start()
    await home.kick()
    ends.status = () => 200
    await clock.pass(MINUTE)
    await home.kick()
    assert.deepEqual([did(), home.view()], [[stop, stop], { phase: 'choose' }])
    ends.choosing = () => false
    await home.kick()
    assert.equal(journal()?.phase, 'done')
  }
})

test('an account that left this computer before its bots moved keeps nobody else’s from moving, and sends them nowhere', async () => {
  const cloud = { origin: 'https://ben.example', account: 'ben' }
  for (const phase of ['copy', 'final', 'back', 'done'] as const) {
    const { start, ends, did, journal, clock } = madeUpMove({ phase, cloud })
    let isOnlyAccount = false
    const home = start({ isOnlyAccount: () => isOnlyAccount })
    await home.kick()
    assert.equal(journal()?.cloud.account, 'ben', 'it is only not in use')
    isOnlyAccount = true
    did()
    await clock.pass(HOUR)
    await home.kick()
    assert.deepEqual(
      [did(), journal()?.phase, home.keeps()],
      [[], phase === 'done' ? phase : undefined, phase !== 'done'],
    )
    if (phase === 'done') continue
    await home.keep(false)
    assert.deepEqual([journal()?.cloud.account, journal()?.phase, ends.frozen], ['ana', 'done', true], phase)
  }
})

test('what was switched off on such a Cloud is off here, too, before anything else of it has come', async () => {
  for (const [phase, wasOn, off] of [
    ['home-again', true, [['routine:r1']]],
    // Switched on here since.
    ['home-again', false, [[]]],
    ['back', true, []],
  ] as const) {
    const { start, needs } = madeUpMove({ phase, endedAt: NOON })
    const send = { ...needs.send, switches: () => new Map([['routine:r1', wasOn]]) }
    const offHere: unknown[] = []
    const call: typeof needs.local.call = (method, route, body) => {
      if (route.endsWith('/automations-off')) offHere.push(Object(body).keys)
      return needs.local.call(method, route, body)
    }
    await start({ send, local: { ...needs.local, call } }).kick()
    assert.deepEqual(offHere, off)
  }
})

test('what only such a Cloud has still comes home to whoever keeps the bots here', async () => {
  // The person may have switched it off since.
  const switchBack = { 'routine:r1': true }
  const home = madeUpMove({ phase: 'home-again', endedAt: NOON, switchBack }).start()
  await home.keep(true)
  assert.equal(home.rejoin(['routine:r9']), 'under way')
})

test('bots whose Cloud was taken for deleted by mistake live there again, with their routines', async () => {
  const { start, ends, journal, clock } = madeUpMove({ phase: 'done', doneAt: NOON })
  const there = ends.cloud
  ends.cloud = there && { ...there, ready: false, origin: null }
  const home = start({ gone: async () => 'deleted' })
  await home.kick()
  assert.deepEqual([journal()?.gone, home.keeps()], ['deleted', true])
  ends.cloud = there
  await clock.pass(MINUTE)
  await home.kick()
  assert.deepEqual([journal()?.phase, home.keeps()], ['done', false])
})
