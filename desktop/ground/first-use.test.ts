import assert from 'node:assert/strict'
import { test } from 'node:test'
import { onFirstUse } from './first-use.ts'

test('what couldn’t be opened is tried again by whoever needs it next, and what is open stays', async () => {
  let tries = 0
  const { open, opened } = onFirstUse(async () => {
    tries += 1
    if (tries === 1) throw new Error('too many open files')
    return tries
  })
  const both = await Promise.allSettled([open(), open()])
  assert.deepEqual([both.map(({ status }) => status), tries, opened()], [['rejected', 'rejected'], 1, undefined])
  assert.deepEqual([await open(), await open(), opened()], [2, 2, 2])
})
