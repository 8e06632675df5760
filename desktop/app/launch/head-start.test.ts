import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createBootHeadStart } from './head-start.ts'

test('an early result goes to one taker; a failure waits for its taker', async () => {
  let runs = 0
  const early = createBootHeadStart({
    count: () => ++runs,
    throws() {
      throw new Error('at once')
    },
    rejects: () => Promise.reject(new Error('later')),
  })
  early.start()
  early.start()
  assert.equal(runs, 1)
  await new Promise(setImmediate)
  assert.deepEqual([await early.take('count'), await early.take('count')], [1, 2])
  await assert.rejects(early.take('throws'), /at once/)
  await assert.rejects(early.take('rejects'), /later/)
})
