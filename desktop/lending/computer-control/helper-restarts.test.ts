import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createHelperRestarts, HELPER_KEEPS_CRASHING, HELPER_RESTARTING } from './helper-restarts.ts'

function keepRunning(answers: (boolean | 'needs-person' | Error)[] = []) {
  const clock = createMadeUpClock()
  const told: string[] = []
  let restarted = 0
  const restarts = createHelperRestarts({
    async restart() {
      restarted += 1
      const answer = answers.shift() ?? true
      if (answer instanceof Error) throw answer
      return answer
    },
    report: (reason) => told.push(reason),
    clock,
  })
  restarts.started()
  return { clock, told, restarts, restarted: () => restarted }
}

test('a helper that keeps dying comes back after 1, 5 and 15 seconds, then stays down until somebody asks', async () => {
  const { clock, told, restarts, restarted } = keepRunning()
  for (const seconds of [1, 5, 15]) {
    restarts.exited('code 1')
    assert.deepEqual(clock.waits(), [seconds * 1000])
    await clock.pass(seconds * 1000)
  }
  restarts.exited('code 1')
  await clock.pass(1_000_000)
  assert.equal(restarted(), 3)
  assert.deepEqual(told, [HELPER_RESTARTING, HELPER_RESTARTING, HELPER_RESTARTING, HELPER_KEEPS_CRASHING])

  restarts.reset()
  restarts.started()
  restarts.exited('code 1')
  assert.deepEqual(clock.waits(), [1_000])
})

test('one that worked for two minutes begins a new count, and one that never came back goes on with the old one', async () => {
  const { clock, restarts } = keepRunning([true, false, new Error('no memory')])
  restarts.exited('code 1')
  await clock.pass(1_000)
  await clock.pass(120_000)
  restarts.exited('code 1')
  assert.deepEqual(clock.waits(), [1_000])
  await clock.pass(1_000)
  assert.deepEqual(clock.waits(), [5_000])
  await clock.pass(5_000)
  assert.deepEqual(clock.waits(), [15_000])
})

test('what only the person can mend waits for them, and so does a restart that they overtook', async () => {
  const waiting = keepRunning(['needs-person'])
  waiting.restarts.exited('code 1')
  await waiting.clock.pass(1_000)
  assert.deepEqual([waiting.told, waiting.clock.waits()], [[HELPER_RESTARTING], []])

  const overtaken = keepRunning()
  overtaken.restarts.exited('code 1')
  overtaken.restarts.reset()
  await overtaken.clock.pass(60_000)
  assert.equal(overtaken.restarted(), 0)
})
