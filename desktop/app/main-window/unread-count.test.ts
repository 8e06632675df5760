import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeUnreadCount } from './unread-count.ts'

test('a badge shows a whole number up to 999, whatever a page reports', () => {
  const reported = [1000, 2.7, 0, -3, '5', Number.NaN, Number.POSITIVE_INFINITY, null]
  assert.deepEqual(reported.map(normalizeUnreadCount), [999, 2, 0, 0, 0, 0, 0, 0])
})
