import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../test/support/made-up-clock.ts'
import { folderThere } from './folder-there.ts'

test('a disk that doesn’t answer holds nobody up: it is away', async () => {
  const clock = createMadeUpClock()
  const asked = folderThere('/net/nas/bots', { look: () => new Promise(() => {}), clock })
  await clock.pass(3_000)
  assert.deepEqual(
    [await asked, await folderThere(import.meta.dirname), await folderThere('/no/such')],
    [false, true, false],
  )
})
