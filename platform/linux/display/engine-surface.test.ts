import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { openDisplay } from './display.ts'
import { createEngineSurface } from './engine-surface.ts'
import { startScreen, until } from './test-screen.ts'

for (const early of [false, true]) {
  const when = early ? 'before anybody held it' : 'later'
  test(`a surface that went ${when} leaves the next window of its number alone`, async () => {
    const { display, stop } = await startScreen()
    const engine = await openDisplay({ log: assert.fail })
    const [id, parking] = [engine.X.AllocID(), display.X.AllocID()]
    const open = (at: number) => engine.X.CreateWindow(id, at, 0, 0, 300, 200, 0, 0, 0, 0, {})
    const parent = async () =>
      (await display.ask<{ parent: number }>((done) => display.X.QueryTree(id, done)).catch(() => undefined))?.parent
    display.X.CreateWindow(parking, display.root, 0, 0, 1, 1, 0, 0, 0, 0, {})
    await display.time()
    if (!early) open(parking)
    await engine.time()
    const surface = createEngineSurface({ display, id, parking })
    await display.time()

    if (!early) engine.X.DestroyWindow(id)
    await until(parent, (found) => found === undefined)
    open(display.root)
    await engine.time()
    surface.attach(parking, { x: 0, y: 0, width: 10, height: 10 })
    surface.park()
    await display.time()
    assert.equal(await parent(), display.root)
    engine.close()
    await stop()
  })
}

test('a surface that a window manager took before anybody held it is parked again', async () => {
  const { display, stop } = await startScreen()
  const engine = await openDisplay({ log: assert.fail })
  const [id, parking] = [engine.X.AllocID(), display.X.AllocID()]
  display.X.CreateWindow(parking, display.root, 0, 0, 1, 1, 0, 0, 0, 0, {})
  engine.X.CreateWindow(id, engine.root, 0, 0, 300, 200, 0, 0, 0, 0, {})
  await engine.time()
  createEngineSurface({ display, id, parking })
  await until(
    () => display.ask<{ parent: number }>((done) => display.X.QueryTree(id, done)),
    ({ parent }) => parent === parking,
  )
  engine.close()
  await stop()
})

test('a surface stays where it was put when its page moves it', async () => {
  const { display, stop } = await startScreen()
  const engine = await openDisplay({ log: assert.fail })
  const [id, parking, window] = [engine.X.AllocID(), display.X.AllocID(), display.X.AllocID()]
  for (const own of [parking, window]) display.X.CreateWindow(own, display.root, 0, 0, 400, 400, 0, 0, 0, 0, {})
  engine.X.CreateWindow(id, engine.root, 0, 0, 300, 200, 0, 0, 0, 0, {})
  await engine.time()
  const box = { x: 10, y: 20, width: 300, height: 200 }
  createEngineSurface({ display, id, parking }).attach(window, box)
  await display.time()

  const place = async () => {
    const {
      xPos: x,
      yPos: y,
      width,
      height,
    } = await display.ask<Place>((done) => display.X.GetGeometry(id, done as never))
    return { x, y, width, height }
  }
  for (const wish of [
    { x: 90, y: 90 },
    { width: 30, height: 20 },
  ]) {
    engine.X.ConfigureWindow(id, wish)
    await engine.time()
    assert.deepEqual(await until(place, (now) => isDeepStrictEqual(now, box)), box)
  }
  engine.close()
  await stop()
})

interface Place {
  readonly xPos: number
  readonly yPos: number
  readonly width: number
  readonly height: number
}
