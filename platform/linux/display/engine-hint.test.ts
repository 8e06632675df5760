import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openDisplay } from './display.ts'
import { createHintHider } from './engine-hint.ts'
import { startScreen, until } from './test-screen.ts'

test('the hint over a page that fills the screen is hidden, lists and later notifications aren’t', async () => {
  const { display, stop } = await startScreen()
  const engine = await openDisplay({ log: assert.fail })
  const { X, root, atoms } = engine
  const open = async (type: number) => {
    const id = X.AllocID()
    X.CreateWindow(id, root, 0, 0, 9, 9, 0, 0, 0, 0, { overrideRedirect: true })
    await engine.time()
    engine.setNumbers(id, atoms._NET_WM_WINDOW_TYPE, X.atoms.ATOM, [type])
    await engine.time()
    return () => engine.ask<{ parent: number }>((done) => X.QueryTree(id, done)).then(({ parent }) => parent === root)
  }
  const { _NET_WM_WINDOW_TYPE_NOTIFICATION: note, _NET_WM_WINDOW_TYPE_UTILITY: list } = atoms

  createHintHider(display)(X.AllocID())
  const shown = [await open(list), await open(note)]
  await until(
    () => Promise.all(shown.map((ask) => ask())),
    ([list, hint]) => Boolean(list) && !hint,
  )
  const later = await open(note)
  await display.time()
  assert.equal(await later(), true)
  engine.close()
  await stop()
})
