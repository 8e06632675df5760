import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createMoveEngine, type MoveEngineNeeds, type MoveSides } from './move-engine.ts'
import type { BotMove } from './move-record.ts'

const MINUTE = 60_000
const scout = { bot: { id: 'scout', name: 'Scout' }, team: { id: 'acme', name: 'Acme' } }

/** Two places that note what they are asked, and an app that can end at any write of its journal. */
function madeUp(given: Partial<MoveSides> = {}, needs: Partial<MoveEngineNeeds> = {}) {
  const clock = createMadeUpClock()
  const asked: string[] = []
  const note = <Answer>(what: string, answer?: Answer) => {
    asked.push(what)
    return answer as Answer
  }
  let stored: unknown = null
  const sides: MoveSides = {
    begin: async () => note('begin', { name: 'Scout (me)' }),
    carry: async ({ final }) => note(final ? 'final' : 'copy'),
    arrived: async () => note('check', true),
    hold: async () => note('hold', { held: ['routine:r1', 'webhook:w1'] }),
    letGo: async () => note('let go'),
    switchOn: async (on) => note(`on ${on}`),
    leaveLine: async () => note('line'),
    close: async () => {},
    ...given,
  }
  const journal = {
    read: () => structuredClone(stored),
    write(value: unknown) {
      stored = value
    },
  }
  const start = (more: Partial<MoveEngineNeeds> = {}) =>
    createMoveEngine({
      journal,
      sides: () => sides,
      verdict: () => 'go',
      called: 'team move',
      now: () => clock.now() + 1_000_000,
      clock,
      log() {},
      ...needs,
      ...more,
    })
  const move = () => (stored as { moves: BotMove[] }).moves[0] as BotMove
  return { clock, asked, sides, journal, start, move, take: () => asked.splice(0) }
}

const whole = ['begin', 'copy', 'hold', 'final', 'check', 'on routine:r1', 'line']

test('a bot goes step by step; wherever the app ends, it arrives once and is switched on once', async () => {
  const { start, take, asked, journal, clock } = madeUp()
  const engine = start()
  await engine.start(scout)
  assert.deepEqual(take(), whole)
  assert.deepEqual(engine.view(), { bot: { id: 'scout', name: 'Scout (me)' }, team: scout.team, phase: 'done' })
  assert.equal(engine.seen(), null)

  const writes = whole.length + 3
  for (let end = 2; end < writes; end += 1) {
    take()
    journal.write(null)
    let count = 0
    const dying = start({
      journal: {
        read: journal.read,
        write(value) {
          count += 1
          if (count >= end) throw new Error('killed')
          journal.write(value)
        },
      },
    })
    await dying.start(scout)
    dying.close()
    await start().kick()
    await clock.pass(2 * MINUTE)
    const switched = asked.filter((what) => what.startsWith('on '))
    assert.ok(asked.includes('line'), `ended at write ${end}`)
    assert.ok(switched.length <= 2 && !asked.slice(asked.indexOf('on routine:r1')).includes('let go'), `write ${end}`)
  }
})

test('before the switch a failure gives the bot back, and from there on the move only goes forward', async () => {
  const failing = new Map<string, number>()
  const fail = (what: string) => async () => {
    asked.push(what)
    const left = failing.get(what) ?? 0
    failing.set(what, left - 1)
    if (left > 0) throw new Error(`${what} failed`)
    return undefined as never
  }
  const { start, clock, asked, move, take } = madeUp({
    letGo() {
      assert.equal(move().phase, 'copy', 'an end now must not go on with a bot that works again')
      return fail('let go')()
    },
    switchOn: () => fail('on')(),
    leaveLine: () => fail('line')(),
    carry: ({ final }) => fail(final ? 'final' : 'copy')(),
  })
  failing.set('final', 1).set('let go', 1).set('on', 1).set('line', 1)
  const engine = start()
  await engine.start(scout)
  assert.deepEqual(take(), ['begin', 'copy', 'hold', 'final', 'let go'])
  assert.equal(engine.view()?.phase, 'failed')
  await clock.pass(MINUTE)
  assert.deepEqual(take(), ['let go'], 'a bot isn’t held for as long as its move waits')
  await clock.pass(MINUTE)
  assert.deepEqual(take(), ['begin', 'copy', 'hold', 'final', 'check', 'on'])
  assert.equal(move().phase, 'switch')
  await clock.pass(2 * MINUTE)
  assert.deepEqual(take(), ['on', 'line'])
  await clock.pass(2 * MINUTE)
  assert.deepEqual([take(), move().phase, move().error], [['line'], 'done', undefined])
})

test('on a full disk a move that fails with news goes on at a quiet pace, not at once and for ever', async () => {
  let isFull = false
  let tries = 0
  const made = madeUp({
    async begin() {
      isFull = true
      // A service that is away is news for all moves. Without an end, nothing else here would get its turn.
      if (++tries < 1000) void engine.kick()
      throw new Error('not reached')
    },
  })
  const { read, write } = made.journal
  const full = (value: unknown) => {
    if (isFull) throw new Error('no space left')
    write(value)
  }
  const engine = made.start({ journal: { read, write: full } })
  await engine.start(scout)
  await made.clock.pass(MINUTE)
  assert.ok(tries > 1 && tries < 20, `${tries} tries in a minute`)
})

test('a bot that can no longer be switched on there lives on where it was', async () => {
  let verdict: ReturnType<MoveEngineNeeds['verdict']> = 'go'
  const { start, take, move } = madeUp(
    {
      async switchOn() {
        verdict = { stop: "You're no longer in Acme." }
        throw Object.assign(new Error('gone'), { restart: true })
      },
    },
    { verdict: () => verdict },
  )
  await start().start(scout)
  assert.deepEqual(take().slice(-2), ['check', 'let go'])
  const { phase, stopped, thaw, error } = move()
  assert.deepEqual([phase, stopped, thaw, error], ['copy', true, undefined, "You're no longer in Acme."])
})

test('a check that never succeeds ends after three, and a busy bot is asked again soon', async () => {
  let busy = 2
  const { start, clock, take, move } = madeUp({
    arrived: async () => false,
    hold: async () => (busy-- > 0 ? { busy: 'Scout' } : { held: [] }),
  })
  await start().start(scout)
  assert.deepEqual([take(), move().phase], [['begin', 'copy'], 'freeze'])
  await clock.pass(10_000)
  assert.deepEqual(take(), ['final', 'final', 'final', 'let go'])
  assert.equal(move().error, 'Some of Scout did not reach Acme.')
})

test('a move stops when its person may no longer go there, waits while nobody knows, and can be called off', async () => {
  let verdict: ReturnType<MoveEngineNeeds['verdict']> = 'go'
  let off = false
  let holding = Promise.withResolvers<void>()
  const { start, clock, take, move, asked, journal } = madeUp(
    {
      carry: async ({ final }) => {
        asked.push(final ? 'final' : 'copy')
        if (final) await holding.promise
      },
    },
    { verdict: () => verdict, cancelled: () => off },
  )
  const engine = start()
  const started = engine.start(scout)
  await clock.pass(1)
  verdict = { stop: "You're no longer in Acme." }
  holding.reject(new Error('gone'))
  await started
  await clock.pass(2 * MINUTE)
  assert.deepEqual([take().at(-1), move().stopped, move().error], ['let go', true, "You're no longer in Acme."])
  verdict = { wait: MINUTE }
  await engine.retry()
  assert.deepEqual(take(), [])
  verdict = 'go'
  holding = Promise.withResolvers()
  await clock.pass(MINUTE)
  off = true
  holding.reject(new Error('called off'))
  await clock.pass(1)
  assert.deepEqual([take().at(-1), journal.read()], ['let go', { v: 1, moves: [] }])
})

test('whoever may no longer go there keeps their bot, at whatever step that is, also where it would still be taken', async () => {
  for (const last of ['copy', 'hold', 'final', 'check']) {
    const { start, take, move, asked } = madeUp(
      {},
      { verdict: () => (asked.includes(last) ? { stop: "You're no longer in Acme." } : 'go') },
    )
    await start().start(scout)
    assert.deepEqual(take(), [...whole.slice(0, whole.indexOf(last) + 1), 'let go'])
    assert.partialDeepStrictEqual(move(), { phase: 'copy', stopped: true })
  }
})

test('a stopped move isn’t taken up again while its bot goes elsewhere', async () => {
  let other: { name: string; to: string } | undefined
  const gone = async () => Promise.reject(Object.assign(new Error('gone'), { final: true }))
  const { start, move } = madeUp({ prepare: gone }, { elsewhere: () => other })
  const engine = start()
  await engine.start(scout)
  other = { name: 'Scout', to: 'Mac mini' }
  await engine.retry()
  assert.equal(move().stopped, true)
  assert.throws(() => engine.start(scout), /Scout is moving to Mac mini\./)
})

test('a bot on its way goes nowhere else, and the fifty-first move takes the place of one that is over', async () => {
  const { start, journal } = madeUp({ hold: async () => ({ busy: '' }) })
  const engine = start()
  await engine.start(scout)
  assert.throws(() => engine.start({ ...scout, team: { id: 'zeta', name: 'Zeta' } }), /Scout is moving to Acme\./)
  const old = (at: number, phase: string) => ({ bot: { id: `b${at}`, name: 'B' }, team: scout.team, phase })
  const many = Array.from({ length: 50 }, (_, at) => old(at, at === 7 ? 'done' : 'freeze'))
  journal.write({ v: 1, moves: many })
  await engine.start(scout)
  const ids = engine.moves().map(({ bot }) => bot.id)
  assert.deepEqual([ids.length, ids.at(-1), ids.includes('b7')], [50, 'scout', false])
  assert.throws(() => engine.start({ ...scout, bot: { id: 'late', name: 'Late' } }), /Too many bots/)
})
