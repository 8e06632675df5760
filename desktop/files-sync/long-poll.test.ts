import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock, settle } from '../../test/support/made-up-clock.ts'
import { createCloudPowerGate } from '../cloud/clouds/power-gate.ts'
import { listenToChanges } from './long-poll.ts'

test('changes at My Cloud lead to a pass over their folders, and a time without news to one over all', async () => {
  const clock = createMadeUpClock()
  const power = createCloudPowerGate({ clock })
  const over = new AbortController()
  const passes: unknown[] = []
  const asked: { cursor: number; at: number; answer: PromiseWithResolvers<{ cursor: number; folderIds: string[] }> }[] =
    []
  let hasCloud = false
  const lookAgain = listenToChanges({
    client: () =>
      hasCloud
        ? {
            changes(cursor, _, signal) {
              const answer = Promise.withResolvers<{ cursor: number; folderIds: string[] }>()
              signal.addEventListener('abort', () => answer.reject(signal.reason))
              asked.push({ cursor, at: clock.now(), answer })
              return answer.promise
            },
          }
        : undefined,
    power,
    pass: (only) => passes.push(only),
    asleep: () => passes.push('asleep'),
    clock,
    over: over.signal,
  })
  const says = async (cursor: number, ...folderIds: string[]) => {
    asked.at(-1)?.answer.resolve({ cursor, folderIds })
    await clock.pass(1_000)
  }
  await clock.pass(10)
  hasCloud = true
  lookAgain()
  await settle()
  assert.equal(asked.length, 1, 'it doesn’t wait for half a minute')

  await says(7, 'one')
  assert.deepEqual(passes, [], 'the first answer only says where to begin')
  await says(8, 'two')
  assert.deepEqual(passes, [['two']])
  const [, second, third] = asked
  assert.deepEqual([second?.cursor, third?.cursor], [7, 8])
  assert.ok(Number(third?.at) - Number(second?.at) >= 1_000, 'thousands of changes can come in a row')

  for (const ms of [1_000, 3_000, 8_000]) {
    const count: number = asked.length
    asked.at(-1)?.answer.reject(new Error('no answer'))
    await clock.pass(ms - 1)
    assert.equal(asked.length, count)
    await clock.pass(1)
  }
  await says(9)
  assert.deepEqual(passes, [['two'], undefined])

  power.hold()
  await settle()
  power.woke()
  await settle()
  assert.deepEqual(passes.slice(2), ['asleep', undefined])
  over.abort()
  await clock.pass(100_000)
  assert.deepEqual(clock.waits(), [])
})
