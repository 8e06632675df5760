import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeDesktopWorkspaceBounds } from './bounds.ts'

test('what a page wants to have shown stays within its window, in whole points', () => {
  const within = (x: unknown, y: number, width: unknown, height: number) =>
    Object.values(normalizeDesktopWorkspaceBounds({ x, y, width, height }, { width: 1000.9, height: 800 }))
  assert.deepEqual(within(901, -5, 500, 900), [901, 0, 99, 800])
  assert.deepEqual(within(-0.4, 2.5, 10.4, 5000), [0, 3, 10, 797])
  assert.deepEqual(within(5000, 5000, 1, 1), [999, 799, 1, 1])
  for (const width of ['500', Number.NaN, undefined]) assert.throws(() => within(0, 0, width, 1), /bounds are invalid/)
  assert.throws(() => within(0, 0, 0.4, 1), /bounds are empty/)
})
