import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createScale } from './scale.ts'

test('a window placed at its own box stays to the pixel on every scale', () => {
  for (const factor of [1, 1.25, 1.5, 2]) {
    const scale = createScale(factor)
    for (let at = 0; at < 20; at += 1) {
      const now = { x: at, y: -at, width: 500 + at, height: 300 - at }
      assert.deepEqual(scale.toPixelsFrom(now, scale.toPoints(now)), now)
    }
  }
  assert.deepEqual(createScale(2).toPixelsFrom({ x: 0, y: 0, width: 10, height: 10 }, { x: 7 }), { x: 14 })
})
