import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { RELAY_ZONE } from '../../ground/hosted-service.ts'
import { type RelayGrant, validRelayGrant } from './relay-grant.ts'
import { createRelayTokenService } from './relay-token.ts'

const MINUTE = 60_000
const good = {
  token: 'a.b',
  hostId: 'h'.repeat(22),
  nodes: [`relay1.${RELAY_ZONE}`, `relay99.${RELAY_ZONE}`],
  expiresAt: 120 * MINUTE,
  refreshAfter: 60 * MINUTE,
}

test('a token with anything odd about it is none', () => {
  assert.deepEqual(validRelayGrant({ ...good, more: 1 }), good)
  assert.ok(validRelayGrant({ ...good, refreshAfter: good.expiresAt }))
  for (const odd of [
    { token: 'a' },
    { token: `a.${'b'.repeat(2_047)}` },
    { hostId: 'h'.repeat(21) },
    { hostId: 'h'.repeat(23) },
    { nodes: [] },
    { nodes: Array(5).fill(good.nodes[0]) },
    ...['relay0', 'relay100', 'relay01', 'Relay1', 'relay'].map((name) => ({ nodes: [`${name}.${RELAY_ZONE}`] })),
    { nodes: [`relay1.${RELAY_ZONE}.example.org`] },
    { refreshAfter: good.expiresAt + 1 },
    { expiresAt: '7200000' },
  ])
    assert.equal(validRelayGrant({ ...good, ...odd }), undefined, JSON.stringify(odd))
})

/** The control plane gives these answers in turn, the last one again and again. */
function begin(...answers: readonly (object | (() => object))[]) {
  const clock = createMadeUpClock()
  const held: (RelayGrant | undefined)[] = []
  const asked: number[] = []
  const tokens = createRelayTokenService({
    async fetchGrant() {
      const next = answers[Math.min(asked.length, answers.length - 1)]
      asked.push(clock.now())
      const answer = typeof next === 'function' ? next() : next
      if (answer && 'code' in answer) throw answer
      return answer
    },
    onGrant: (grant) => held.push(grant),
    clock,
    random: () => 0.5,
    log() {},
  })
  return { tokens, clock, held, asked }
}

test('how each answer is taken, and when the next is asked for', async () => {
  const cases: readonly (readonly [string, object, object, boolean, readonly number[]])[] = [
    // The first answer is good and due after an hour; this is the second.
    ['good', { ...good, refreshAfter: 61 * MINUTE }, { state: 'ready' }, true, [0, 60, 61]],
    ['already due', good, { state: 'ready' }, true, [0, 60, 61]],
    ['a clock weeks behind', { ...good, refreshAfter: 1e12, expiresAt: 1e12 }, { state: 'ready' }, true, [0, 60, 1500]],
    ['not open', { code: 'relay_unavailable' }, { state: 'failed', code: 'unavailable' }, false, [0, 60, 90]],
    ['signed out', { code: 'signed_out' }, { state: 'waiting', code: 'sign_in' }, false, [0, 60, 120]],
    ['refused', { code: 'unauthorized', status: 401 }, { state: 'waiting', code: 'sign_in' }, false, [0, 60, 120]],
    ['busy', { code: 'rate_limited', retryAfterMs: 90 * MINUTE }, { state: 'ready', code: 'busy' }, true, [0, 60, 150]],
    ['no network', { code: 'network_unavailable' }, { state: 'ready', code: 'unreachable' }, true, [0, 60, 61]],
    ['nonsense', { hello: 1 }, { state: 'ready', code: 'failed' }, true, [0, 60, 61]],
  ]
  for (const [name, answer, status, isHeld, minutes] of cases) {
    const { tokens, clock, asked } = begin(good, answer)
    tokens.start()
    await clock.pass(60 * MINUTE)
    assert.deepEqual([tokens.status(), tokens.grant() !== undefined], [status, isHeld], name)
    await clock.pass(((minutes[2] ?? 0) - 60) * MINUTE)
    assert.deepEqual(
      asked.map((at) => at / MINUTE),
      minutes,
      name,
    )
  }
})

test('while nobody answers, a token counts until it has expired, and questions become rare', async () => {
  const { tokens, clock, held, asked } = begin(good, { code: 'network_unavailable' })
  tokens.start()
  await clock.pass(300 * MINUTE)
  assert.deepEqual(
    asked.map((at) => at / MINUTE),
    [0, 60, 61, 63, 67, 75, 91, 123, 183, 243],
  )
  assert.deepEqual([tokens.status(), held], [{ state: 'failed', code: 'unreachable' }, [good, undefined]])
})

test('a relay that refuses every token, with its clock a year ahead, brings no flood of questions', async () => {
  const year = 365 * 24 * 60 * MINUTE
  const { tokens, clock, asked } = begin({ ...good, refreshAfter: year, expiresAt: year })
  tokens.start()
  for (let second = 0; second < 600; second += 1) {
    await clock.pass(1_000)
    tokens.rejected()
  }
  assert.ok(asked.length >= 10 && asked.length <= 12, String(asked.length))
})

test('whoever asks while an answer is on its way gets one more, and nothing comes after the end', async () => {
  const first = Promise.withResolvers<object>()
  const { tokens, held, asked } = begin(() => first.promise, good)
  tokens.refreshNow()
  assert.equal(asked.length, 0, 'it doesn’t run')
  tokens.start()
  tokens.refreshNow()
  tokens.refreshNow()
  assert.equal(asked.length, 1)
  first.resolve({ ...good, token: 'old.one' })
  await settle()
  assert.equal(asked.length, 2)
  assert.equal(tokens.grant()?.token, good.token)
  tokens.refreshNow()
  tokens.stop()
  await settle()
  assert.deepEqual([held.at(-1), tokens.status()], [undefined, { state: 'off' }])
})
