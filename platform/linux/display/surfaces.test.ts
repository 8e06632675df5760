import assert from 'node:assert/strict'
import { once } from 'node:events'
import { connect } from 'node:net'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import x11 from 'x11'
import { createWindowCatcher } from '../engine/catch-windows.ts'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../engine/session.ts'
import type { FeatureHost } from '../pages/feature.ts'
import { printing } from '../pages/features/printing.ts'
import { createKeyboardKeeper } from './keyboard-keeper.ts'
import { createSurfaces } from './surfaces.ts'
import { startScreen, until } from './test-screen.ts'
import { setTitle } from './window-hints.ts'

test('no page gets the next one’s window by taking its name; one whose invoices are all printed is left alone', async (t) => {
  const { display, stop } = await startScreen()
  t.after(stop)
  const [parking, old, next] = [display.X.AllocID(), display.X.AllocID(), display.X.AllocID()]
  display.X.CreateWindow(parking, display.root, 0, 0, 1, 1, 0, 0, 0, 0, {})
  for (const id of [old, next]) display.X.CreateWindow(id, parking, 0, 0, 10, 10, 0, 0, 0, 0, {})
  let opened = (_: number) => {}
  const onDialog = (run: typeof opened) => {
    opened = run
  }
  const engine = { windows: { parking: async () => parking, onDialog }, onDown() {} } as unknown as Engine
  const surfaces = await createSurfaces({ display, engine })
  setTitle(display, old, 'page 1')
  const surface = await surfaces.claim('page 1')
  assert.equal(surface.id, old)

  for (const id of [old, next]) setTitle(display, id, 'page 2')
  assert.equal((await surfaces.claim('page 2')).id, next)

  const sent: string[] = []
  const session = { on() {}, onEnd() {}, send: async (method: string) => sent.push(method) } as unknown as Session
  const page = { onBody: (run: (body: object) => void) => run({ surface }) }
  printing({ page } as unknown as FeatureHost).prepare?.(session, 'page')
  async function print(answer: 'yes' | 'no') {
    const { X, root } = display
    const dialog = X.AllocID()
    X.CreateWindow(dialog, root, 0, 0, 10, 10, 0, 0, 0, 0, {})
    display.setNumbers(dialog, X.atoms.WM_TRANSIENT_FOR, X.atoms.WINDOW, [old])
    X.MapWindow(dialog)
    const isOpen = new Promise<void>((done) => surface.onDialog(() => done()))
    opened(dialog)
    await isOpen
    const closed = surface.dialog()
    X.UnmapWindow(dialog)
    // The engine keeps it until all is printed.
    if (answer === 'yes') await sleep(150)
    X.DestroyWindow(dialog)
    await closed
  }
  for (let invoice = 0; invoice < 9; invoice += 1) await print('yes')
  assert.ok(!sent.includes('Page.crash'))
  for (let refused = 0; refused < 9; refused += 1) await print('no')
  await until(() => sent.includes('Page.crash'), Boolean)
})

test('a dialog leaves the keyboard where it is, also one that a busy window manager shows late; the person can go to it', async (t) => {
  const { display, stop } = await startScreen()
  t.after(stop)
  const { X, root, atoms, time } = display
  const [letter, dialog, over] = [X.AllocID(), X.AllocID(), X.AllocID()]
  let now = 0
  t.mock.method(performance, 'now', () => now)
  let back = 0
  display.on(letter, ({ name }) => {
    if (name === 'ClientMessage') back += 1
  })
  async function goesTo(window: number) {
    display.setNumbers(root, atoms._NET_ACTIVE_WINDOW, X.atoms.WINDOW, [window])
    // The change is heard of, read and answered in fewer.
    for (let trips = 0; trips < 8; trips += 1) await time()
  }
  const keyboard = createKeyboardKeeper(display)
  X.CreateWindow(dialog, root, 0, 0, 10, 10, 0, 0, 0, 0, { eventMask: x11.eventMask.StructureNotify })
  await goesTo(letter)
  keyboard.opened(dialog, over, true)
  now = 3000
  X.MapWindow(dialog)
  await goesTo(dialog)
  await until(() => back === 1, Boolean)
  now = 5000
  await goesTo(letter)
  await goesTo(dialog)
  assert.equal(back, 1)
})

test('pages show also where the screen had no room for one more program as the app came up', async (t) => {
  const { stop } = await startScreen()
  t.after(stop)
  const socket = `/tmp/.X11-unix/X${process.env.DISPLAY?.slice(1)}`
  const programs = Array.from({ length: 256 }, () => connect(socket).on('error', () => {}))
  await Promise.all(programs.map((program) => once(program, 'connect')))
  const parking = createWindowCatcher().parking()
  assert.equal(await Promise.race([parking, sleep(300)]), undefined)
  for (const program of programs) program.destroy()
  assert.ok(await parking)
})
