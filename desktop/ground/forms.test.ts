import assert from 'node:assert/strict'
import { test } from 'node:test'
import * as v from 'valibot'
import { cleanerInTurns, fittingInTurns } from './forms.ts'

test('the app answers while it reads a list of thousands, and what doesn’t fit is left out', async () => {
  let answered = 0
  const read = cleanerInTurns(v.objectAsync({ ids: fittingInTurns(v.number()) }))
  setImmediate(() => {
    answered += 1
  })
  const ids = Array.from({ length: 2_500 }, (_, id) => (id % 1_000 ? id : 'none'))
  assert.deepEqual(await read({ ids }), { ids: ids.filter((id) => id !== 'none') })
  assert.equal(answered, 1)
  assert.equal(await read({ ids: 'none' }), undefined)
})
