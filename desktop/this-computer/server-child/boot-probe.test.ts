import assert from 'node:assert/strict'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { bootFailureMessage, type Health, pollServerIdentity, type ServerProbe } from './boot-probe.ts'
import { listeningSignal } from './listening-signal.ts'

const ours = { app: 'marlzelk', pid: 4242, static: true }
const says = (json: unknown, status = 200): Health => ({ status, json })
const refused = (): Health => undefined

/** Runs a probe on a clock that moves only while it waits. */
async function probe(answer: (request: number, time: number) => Health, more: Partial<ServerProbe> = {}) {
  const clock = createMadeUpClock()
  const asked: number[] = []
  const waits: number[] = []
  const after = (ms: number, run: () => void) => {
    waits.push(ms)
    return clock.after(ms, run)
  }
  const outcome = pollServerIdentity({
    port: 8799,
    pid: () => 4242,
    bootTimeoutMs: 60_000,
    clock: { ...clock, after },
    askHealth: async () => answer(asked.push(clock.now()), clock.now()),
    ...more,
  })
  let ended = false
  void outcome.then(() => {
    ended = true
  })
  while (!ended) await clock.pass(1)
  return { ...(await outcome), asked, waits }
}

test('only this very child is the server; anybody else’s answer ends the probe at once', async () => {
  const answers: [ServerProbe['pid'], Health, string][] = [
    [() => 4242, says(ours), 'ready'],
    [() => 999, says(ours), 'foreign-owner'],
    [() => undefined, says(ours), 'foreign-owner'],
    [() => 4242, says(ours, 503), 'foreign-owner'],
    [() => 4242, says('marlzelk'), 'foreign-owner'],
    [() => 4242, says({ ...ours, static: 0 }), 'foreign-owner'],
    [() => 4242, says(undefined), 'foreign-owner'],
  ]
  for (const [pid, response, expected] of answers) {
    const { outcome, asked } = await probe(() => response, { pid })
    assert.deepEqual([outcome, asked.length], [expected, 1])
  }
  assert.deepEqual((await probe(refused, { isExited: () => true })).asked, [])
})

test('asks every 25 ms for 5 s, then every 500, until the budget is spent', async () => {
  const { outcome, waits, asked } = await probe(refused, { bootTimeoutMs: 6_500 })
  assert.equal(outcome, 'timeout')
  assert.deepEqual([waits.slice(0, 200), waits.slice(200)], [Array(200).fill(25), [500, 500, 500]])
  assert.equal(asked.length, 203)
  const found = await probe((_, time) => (time >= 215 ? says(ours) : refused()))
  assert.ok(found.outcome === 'ready' && found.latencyMs <= 241)
})

test('a server that says it listens gets longer, and is asked at once', async () => {
  const late = (_: number, time: number) => (time >= 400 ? says(ours) : refused())
  const times = { bootTimeoutMs: 200, listeningGraceMs: 2_000 }
  assert.equal((await probe(late, times)).outcome, 'timeout')
  assert.equal((await probe(late, { ...times, isListening: () => true })).outcome, 'ready')

  const signal = listeningSignal()
  signal.hear('nothing to see')
  signal.hear('boot… marlzelk ser')
  assert.ok(!signal.heard())
  signal.hear('ver on http://127.0.0.1:8799')
  assert.ok(signal.heard())
  const { asked } = await probe((request) => (request > 2 ? says(ours) : refused()), {
    listened: signal.announced,
  })
  assert.deepEqual(asked, [0, 0, 25], 'the announcement cuts one wait short')
})

test('a real server is found; one that takes a connection and never answers can’t hold the launch', async (t) => {
  let answers = true
  const server = createServer((_, response) => {
    if (answers) response.end(JSON.stringify(ours))
  }).listen(0, '127.0.0.1')
  t.after(() => server.close().closeAllConnections())
  await new Promise((done) => server.once('listening', done))
  const { port } = server.address() as AddressInfo
  const ask = async () => (await pollServerIdentity({ port, pid: () => ours.pid, bootTimeoutMs: 300 })).outcome
  assert.equal(await ask(), 'ready')
  answers = false
  assert.equal(await ask(), 'timeout')
  assert.equal(
    bootFailureMessage(8799, { outcome: 'timeout', waitedMs: 240_000 }),
    'child on port 8799 did not answer /api/health within 240s',
  )
})
