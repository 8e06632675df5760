import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openDisplay } from './display.ts'
import { createEngineSurface } from './engine-surface.ts'
import { startScreen, until } from './test-screen.ts'

test('a surface that is gone leaves the next window of its number alone', async () => {
  const { display, stop } = await startScreen()
  const engine = await openDisplay({ log: assert.fail })
  const [id, parking] = [engine.X.AllocID(), display.X.AllocID()]
  const open = () => engine.X.CreateWindow(id, engine.root, 0, 0, 300, 200, 0, 0, 0, 0, {})
  const parent = async () =>
    (await display.ask<{ parent: number }>((done) => display.X.QueryTree(id, done)).catch(() => undefined))?.parent
  display.X.CreateWindow(parking, display.root, 0, 0, 1, 1, 0, 0, 0, 0, {})
  open()
  await engine.time()
  const surface = createEngineSurface({ display, id, parking })
  await until(parent, (found) => found === parking)

  engine.X.DestroyWindow(id)
  await until(parent, (found) => found === undefined)
  open()
  await engine.time()
  surface.attach(parking, { x: 0, y: 0, width: 10, height: 10 })
  surface.park()
  await display.time()
  assert.equal(await parent(), display.root)
  engine.close()
  await stop()
})
