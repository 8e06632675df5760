import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../test/support/made-up-clock.ts'
import type { CompanionState } from './companion/state.ts'
import { createIdleSleep } from './idle-sleep.ts'
import type { Run } from './link-parts.ts'

test('the companion sleeps once nobody has had to do with it for three minutes, and nothing is paired or about to be', async () => {
  const clock = createMadeUpClock()
  const empty = { enabled: true, devices: [], pairing: null } as unknown as CompanionState
  let state = async () => empty
  let usedAt = 0
  const slept: number[] = []
  const part = createIdleSleep({
    link: () => ({ state: () => state(), usedAt: () => usedAt, sleep: async () => void slept.push(clock.now()) }),
    clock,
    log() {},
  })
  part.started?.({} as Run)
  await clock.pass(179_000)
  assert.deepEqual(slept, [])
  for (const busy of [
    { devices: [{}] },
    { pairing: { code: 1 } },
    { devicesUnreadable: true },
    { error: 'busy' },
    { enabled: false },
  ]) {
    state = async () => ({ ...empty, ...busy })
    await clock.pass(60_000)
    assert.deepEqual(slept, [], JSON.stringify(busy))
  }
  // The person opens a code while the app looks.
  state = async () => {
    usedAt = clock.now()
    return empty
  }
  await clock.pass(60_000)
  assert.deepEqual(slept, [])
  await clock.pass(240_000)
  assert.equal(slept.length, 0, 'it was used at each look')
  state = async () => empty
  await clock.pass(240_000)
  assert.ok(slept.length > 0)
  part.stopped?.()
  assert.deepEqual(clock.waits(), [])
})
