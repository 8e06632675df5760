import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Engine } from '../engine/engine.ts'
import { createSurfaces } from './surfaces.ts'
import { startScreen } from './test-screen.ts'
import { setTitle } from './window-hints.ts'

test('no page gets the next one’s window by taking its name', async (t) => {
  const { display, stop } = await startScreen()
  t.after(stop)
  const [parking, old, next] = [display.X.AllocID(), display.X.AllocID(), display.X.AllocID()]
  display.X.CreateWindow(parking, display.root, 0, 0, 1, 1, 0, 0, 0, 0, {})
  for (const id of [old, next]) display.X.CreateWindow(id, parking, 0, 0, 10, 10, 0, 0, 0, 0, {})
  const engine = { windows: { parking: async () => parking, onDialog() {} }, onDown() {} } as unknown as Engine
  const surfaces = await createSurfaces({ display, engine })
  setTitle(display, old, 'page 1')
  assert.equal((await surfaces.claim('page 1')).id, old)

  for (const id of [old, next]) setTitle(display, id, 'page 2')
  assert.equal((await surfaces.claim('page 2')).id, next)
})
