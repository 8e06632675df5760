import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openDisplay } from '../display/display.ts'
import { createEngineSurface } from '../display/engine-surface.ts'
import { startScreen, until } from '../display/test-screen.ts'
import { createWindowCatcher } from './catch-windows.ts'

test('a page’s window is caught again where a window manager puts it back on the screen, until the app has placed it', async (t) => {
  const { display, stop } = await startScreen()
  t.after(stop)
  const engine = await openDisplay({ log: assert.fail })
  t.after(engine.close)
  const catcher = createWindowCatcher()
  catcher.follow(process.pid)
  const parking = await catcher.parking()
  const [id, window] = [engine.X.AllocID(), display.X.AllocID()]
  const standsIn = (right: number) =>
    until(
      () => display.ask<{ parent: number }>((done) => display.X.QueryTree(id, done)),
      ({ parent }) => parent === right,
    )
  async function putBack() {
    engine.X.ReparentWindow(id, engine.root, 0, 0)
    await engine.time()
  }

  engine.X.CreateWindow(id, engine.root, 0, 0, 300, 200, 0, 0, 0, 0, {})
  engine.setNumbers(id, engine.atoms._NET_WM_PID, engine.X.atoms.CARDINAL, [process.pid])
  // Until then, the display may know of no such window.
  await engine.time()
  await standsIn(parking)
  await putBack()
  await standsIn(parking)

  display.X.CreateWindow(window, display.root, 0, 0, 400, 400, 0, 0, 0, 0, { overrideRedirect: true })
  createEngineSurface({ display, id, parking }).attach(window, { x: 0, y: 0, width: 300, height: 200 })
  await standsIn(window)
  // Both the catcher and the app hear of it, and either can be the later one.
  for (let times = 0; times < 20; times += 1) await putBack()
  engine.X.ReparentWindow(id, parking, 0, 0)
  await engine.time()
  await standsIn(window)
})
