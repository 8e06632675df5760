import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { cloudSetupProgress, cloudState, olderRelease } from './listed-cloud.ts'
import { cloudOperationAt, createOperationOutages } from './operation.ts'

test('a release is older only when both are plain numbers', () => {
  const older: [string?, string?][] = [
    ['0.1.118', '0.1.130'],
    ['0.1', '0.1.1'],
    ['0.1.9', '0.1.10'],
  ]
  for (const [one, other] of older)
    assert.deepEqual([olderRelease(one, other), olderRelease(other, one)], [true, false])
  const never: [string?, string?][] = [['0.1.118-dev', '0.1.130'], ['main', '0.1.130'], ['0.1.118'], ['1.0', '1.0.0']]
  for (const [one, other] of never) assert.equal(olderRelease(one, other), false)
})

test('a Cloud that opens has no word, and the service’s own progress goes before the step', () => {
  assert.deepEqual([cloudState({ status: 'offline' }), cloudState({ status: 'stopped' })], [undefined, 'ended'])
  const setUp = (setup: object) => cloudSetupProgress({ status: 'setting_up', setup })
  assert.deepEqual([setUp({ step: 'starting', progress: 0.3 }), setUp({ step: 'starting' })], [0.3, 0.65])
})

test('an operation is shown no longer than its span and a while more, until the Cloud answers', async () => {
  const clock = createMadeUpClock()
  const outages = createOperationOutages(clock)
  const operation = (since: number) => ({ kind: 'update', since, until: since + 60_000 })
  const [here, there] = ['https://a.example', 'https://b.example']
  const state = {
    status: 'connected',
    machine: { origin: here, operation: operation(1) },
    clouds: [{ origin: there, operation: operation(2) }],
  }
  assert.deepEqual(
    [here, there, 'https://c.example'].map((origin) => cloudOperationAt(state, origin)?.since),
    [1, 2, undefined],
  )
  assert.ok(outages.shown(here, operation(1)))
  await clock.pass(959_000)
  // However often the service moves it on.
  assert.ok(outages.shown(here, operation(950_000)))
  await clock.pass(2_000)
  assert.equal(outages.shown(here, operation(960_000)), undefined)
  outages.clear(here)
  assert.ok(outages.shown(here, operation(960_000)))
})
