import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import type { CloudPower } from './machine.ts'
import {
  ASLEEP_HOLD_MS,
  asleepAnswer,
  CloudAsleepError,
  createCloudPowerGate,
  openSleepingCloud,
} from './power-gate.ts'

function made(state?: CloudPower['state']) {
  const clock = createMadeUpClock()
  const now: { word: CloudPower | undefined } = { word: state && { state, since: 1, sleeps: true } }
  return { clock, now, gate: createCloudPowerGate({ power: () => now.word, clock }) }
}

test('a long poll ends as the Cloud falls asleep, and its loop goes on once it wakes', async () => {
  const { gate, now } = made('awake')
  const poll = gate.signal()
  now.word = { state: 'asleep', since: 2, sleeps: true }
  gate.changed()
  assert.ok(poll.reason instanceof CloudAsleepError)
  let goesOn = false
  void gate.wait().then(() => {
    goesOn = true
  })
  gate.woke()
  await settle()
  assert.equal(goesOn, false, 'the service knows better')
  now.word = { state: 'waking', since: 3, sleeps: true }
  gate.changed()
  await settle()
  assert.deepEqual([goesOn, gate.signal().aborted], [true, false])
})

test('a Cloud’s own “asleep” holds work back until there is news, or for a while', async () => {
  const ends: [(parts: ReturnType<typeof made>) => unknown, boolean][] = [
    [({ gate }) => gate.changed(), true],
    [({ now }) => Object.assign(now, { word: { state: 'awake', since: 2, sleeps: true } }), false],
    [({ gate }) => gate.woke(), false],
    [({ clock }) => clock.pass(ASLEEP_HOLD_MS), false],
  ]
  for (const [happens, stays] of ends) {
    const parts = made('awake')
    parts.gate.hold()
    const waited = parts.gate.wait().then(() => 'goes on')
    await happens(parts)
    assert.equal(parts.gate.asleep(), stays)
    // Nobody calls `changed` any more: whoever waits goes on all the same.
    await parts.clock.pass(0)
    assert.equal(await Promise.race([waited, settle()]), stays ? undefined : 'goes on')
  }
  const answer = (status: number, word?: string) => ({
    status,
    headers: new Headers(word ? { 'x-kiv-cloud-power': word } : {}),
  })
  const answers = [answer(503, 'asleep'), answer(503), answer(503, 'awake'), answer(200, 'asleep'), undefined]
  assert.deepEqual(answers.map(asleepAnswer), [true, false, false, false, false])
})

test('a sleeping Cloud is woken before anybody asks it, and the person hears of a slow wake alone', async () => {
  for (const [state, wakesMs, expected] of [
    ['awake', 0, ['asked 5000']],
    ['asleep', 100, ['wake', 'asked 30000']],
    ['waking', 4_000, ['wake', 'waking true', 'asked 30000', 'waking false']],
  ] as const) {
    const clock = createMadeUpClock()
    const seen: string[] = []
    const opened = openSleepingCloud({
      power: { state },
      async wake() {
        seen.push('wake')
        await new Promise<void>((done) => clock.after(wakesMs, done))
        throw new Error('out of reach')
      },
      signedIn: async (ms) => seen.push(`asked ${ms}`) > 0,
      waking: (on) => seen.push(`waking ${on}`),
      clock,
    })
    await clock.pass(10_000)
    assert.deepEqual([await opened, seen], [true, expected])
  }
})
