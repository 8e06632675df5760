import assert from 'node:assert/strict'
import { once } from 'node:events'
import { test } from 'node:test'
import { openDisplay } from './display.ts'
import { leaveStanding, standingWindow } from './left-standing.ts'
import { startScreen, until } from './test-screen.ts'

test('a window stays as it looked after its process, until the next one removes it, and never another’s', async (t) => {
  const { display, stop } = await startScreen()
  t.after(stop)
  const { X, ask, root, screen } = display
  const [red, blue, size] = [0xff0000, 0x0000ff, { width: 40, height: 30 }]
  const colour = (window: number) =>
    ask<{ data: Buffer }>((done) => X.GetImage(2, window, 5, 5, 1, 1, 0xffffffff, done)).then(
      ({ data }) => data.readUInt32LE() & 0xffffff,
      () => 'gone',
    )
  async function leave() {
    const old = await openDisplay({ log: assert.fail })
    const [window, page] = [old.X.AllocID(), old.X.AllocID()]
    old.X.CreateWindow(window, root, 0, 0, size.width, size.height, 0, 0, 0, 0, { backgroundPixel: blue })
    old.X.CreateWindow(page, window, 0, 0, size.width, size.height, 0, 0, 0, 0, { backgroundPixel: red })
    for (const one of [page, window]) old.X.MapWindow(one)
    leaveStanding(old, window, screen.root_depth, size)
    old.X.DestroyWindow(page)
    await old.X.sync()
    // A window is removed with its process only once the display has seen that end.
    const ended = once(old.X.stream, 'close')
    old.close()
    await ended
    return window
  }

  const window = await leave()
  const former = standingWindow(display)
  assert.ok(former.isThere())
  assert.equal(await colour(window), red)
  await former.remove()
  await until(
    () => colour(window),
    (now) => now === 'gone',
  )
  assert.equal(standingWindow(display).isThere(), false, 'a later start has nothing to remove')

  // The next start was killed before it showed anything, and nothing tells the one after that.
  const forgotten = await leave()
  delete process.env.KIV_WINDOW_LEFT_STANDING
  standingWindow(display)
  await until(
    () => colour(forgotten),
    (now) => now === 'gone',
  )

  // The person closed it, and another program has its number.
  const closed = await leave()
  X.KillClient(closed)
  const other = await openDisplay({ log: assert.fail })
  const taken = other.X.AllocID()
  other.X.CreateWindow(taken, root, 0, 0, 40, 30, 0, 0, 0, 0, { backgroundPixel: blue })
  other.X.MapWindow(taken)
  process.env.KIV_WINDOW_LEFT_STANDING = `${taken}`
  await other.X.sync()
  await standingWindow(display).remove()
  assert.equal(await colour(taken), blue)
  other.close()
})
