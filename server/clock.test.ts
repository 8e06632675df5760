import assert from 'node:assert/strict'
import { test } from 'node:test'
import { realClock } from './clock.ts'

test('what falls due while the computer sleeps begins soon after it wakes', (t) => {
  const HOUR = 3_600_000
  let now = 0
  t.mock.method(Date, 'now', () => now)
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const pass = (ms: number) => {
    now += ms
    t.mock.timers.tick(ms)
  }
  const begun: string[] = []
  realClock.after(10 * HOUR, () => begun.push('in the morning'))
  realClock.after(40 * 24 * HOUR, () => begun.push('in weeks'))
  pass(HOUR)
  assert.deepEqual(begun, [])
  now += 9 * HOUR // Asleep, no timer counts.
  pass(60_000)
  assert.deepEqual(begun, ['in the morning'])
})
