import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createNameWait } from './name-wait.ts'

test('a brand-new Cloud whose name nobody knows yet is being set up for ten minutes, and any other just doesn’t answer', async () => {
  const clock = createMadeUpClock()
  const now = { fresh: true, known: false, forgotten: 0 }
  const names = createNameWait({
    readyClock: { fresh: () => now.fresh, seen() {} },
    hosts: {
      resolves: async () => now.known,
      forget: async () => (now.forgotten += 1),
    },
    clock,
    log() {},
  })
  const cloud = { kind: 'cloud', origin: 'https://a.example' } as const
  const checking = { screen: 'setup', step: 'checking' }
  assert.equal(await names.missing({ kind: 'own', origin: 'https://lab.example' }), undefined)
  await names.lookAnew()
  assert.equal(await names.missing(cloud, false), undefined, 'its page failed for another reason')
  assert.deepEqual([await names.missing(cloud), now.forgotten, names.nextTry(), names.nextTry()], [checking, 0, 0, 1])

  // It goes on for a Cloud that is no longer so new.
  now.fresh = false
  await names.lookAnew()
  await clock.pass(599_999)
  assert.deepEqual([await names.missing(cloud, true), now.forgotten], [checking, 1])
  await clock.pass(1)
  assert.equal(await names.missing(cloud), undefined)
  names.end()
  assert.deepEqual([await names.missing(cloud), names.nextTry()], [undefined, undefined])
})
