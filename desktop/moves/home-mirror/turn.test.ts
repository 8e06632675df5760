import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { createTurn, LEASE_LOST_MS } from './turn.ts'

test('this computer is told to wait in time, even if a word to its server never got an answer', async () => {
  const clock = createMadeUpClock()
  const told: string[] = []
  let answers = true
  const turn = createTurn({
    clock,
    startWatch() {
      const start = clock.now()
      return () => clock.now() - start
    },
    tell({ state }) {
      told.push(state)
      return answers ? Promise.resolve(true) : new Promise<boolean>(() => {})
    },
    lost: () => void turn.wait(),
  })
  turn.confirm(() => 0)
  assert.equal(await turn.run({}), true)
  answers = false
  void turn.run({})
  await settle()
  answers = true
  await clock.pass(LEASE_LOST_MS)
  assert.deepEqual([turn.mode(), turn.taken(), told], ['waiting', 'waiting', ['running', 'running', 'waiting']])
})
