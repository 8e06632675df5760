import assert from 'node:assert/strict'
import { syncBuiltinESMExports } from 'node:module'
import os from 'node:os'
import { test } from 'node:test'
import { realClock } from './clock.ts'

test('what falls due while the computer sleeps begins soon after it wakes, and nothing by a clock that is ahead', (t) => {
  const HOUR = 3_600_000
  let now = 0
  let ahead = 0
  t.mock.method(Date, 'now', () => now + ahead)
  const uptime = t.mock.method(os, 'uptime', () => now / 1000)
  syncBuiltinESMExports()
  t.after(() => {
    uptime.mock.restore()
    syncBuiltinESMExports()
  })
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const pass = (ms: number) => {
    now += ms
    t.mock.timers.tick(ms)
  }
  const begun: string[] = []
  realClock.after(10 * HOUR, () => begun.push('in the morning'))
  realClock.after(40 * 24 * HOUR, () => begun.push('in weeks'))
  ahead = 90 * 24 * HOUR
  pass(HOUR)
  ahead = 0
  assert.deepEqual(begun, [])
  now += 9 * HOUR // Asleep, no timer counts.
  pass(60_000)
  assert.deepEqual(begun, ['in the morning'])
})
