import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { startOwnBus, until } from '../platform/linux/bus/own-bus.ts'
import { startScreen } from '../platform/linux/display/test-screen.ts'
import { openPng } from '../platform/linux/pictures/png.ts'
import { openDriver } from '../server/place/driver-client.ts'
import { openEditor, startAccessibility } from './made-up-editor.ts'
import { pictureOf } from './picture.ts'

const program = join(import.meta.dirname, '../cua-linux-x64/cua-driver')
const ends: (() => unknown)[] = []
after(async () => {
  for (const end of ends.reverse()) await end()
})

let desk: Awaited<ReturnType<typeof startDesk>>
before(async () => {
  desk = await startDesk()
})

/** A desktop with an editor on it, and the driver that the app would start there. */
async function startDesk() {
  const screen = await startScreen({ manager: true })
  ends.push(screen.stop)
  const { address, connect } = await startOwnBus({ after: (end: () => unknown) => ends.push(end) } as never)
  const bus = connect()
  const accessibility = await startAccessibility(bus, address)
  ends.push(() => accessibility.kill())
  const { display } = screen
  const editor = await openEditor({ display, bus, title: 'Notes' })
  ends.push(editor.close)

  const folder = mkdtempSync(join(tmpdir(), 'driver-'))
  const socket = join(folder, 'driver.sock')
  const env = { ...process.env, DBUS_SESSION_BUS_ADDRESS: address, CUA_DRIVER_PARENT_LIVENESS_STDIN: '1' }
  const daemon = spawn(program, ['serve', '--embedded', '--socket', socket], {
    env,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  ends.push(async () => {
    daemon.stdin?.end()
    // One that couldn't be started never ends.
    if (daemon.pid && daemon.exitCode === null && daemon.signalCode === null) await once(daemon, 'exit')
    rmSync(folder, { recursive: true, force: true })
  })
  await until(() => existsSync(socket))
  const driver = await openDriver({ command: program, args: ['mcp', '--embedded', '--socket', socket], env: {} })
  ends.push(driver.close)
  return { display, editor, driver, daemon, socket, window: { pid: process.pid, window_id: editor.window } }
}

const focusOf = ({ X, ask }: Awaited<ReturnType<typeof startScreen>>['display']) =>
  ask<{ focus: number }>((done) => X.GetInputFocus(done)).then(({ focus }) => focus)

test('a bot finds a window, reads its text and writes there, and the person keeps keyboard and pointer', async () => {
  const { display, editor, driver, window } = desk
  const { windows } = (await driver.call('list_windows', {})) as { windows: { title: string; window_id: number }[] }
  assert.deepEqual(
    windows.map(({ title, window_id }) => [title, window_id]),
    [['Notes', editor.window]],
  )
  const own = await openOther(display)
  // JSON leaves letters as they are that end a line elsewhere.
  await driver.call('type_text', { ...window, text: 'Grüße\u2028🙂' })
  await driver.call('type_text', { ...window, text: '!', delay_ms: 1 })
  assert.equal(editor.text(), 'Grüße\u2028🙂!')
  assert.equal(await focusOf(display), own)
  const { elements } = (await driver.call('get_window_state', {
    ...window,
    query: 'grüße',
    include_screenshot: true,
  })) as {
    elements: { value: string }[]
  }
  assert.deepEqual(
    elements.map(({ value }) => value),
    ['Grüße\u2028🙂!'],
  )
  display.X.DestroyWindow(own)
})

test('what names a program, a window or an element that isn’t there reaches no other', async () => {
  const { editor, driver, window } = desk
  const text = editor.text()
  const wrong = [
    [{ ...window, pid: 1 }, /not there/],
    [{ ...window, window_id: 5 }, /not there/],
    [{ ...window, pid: 1, delivery_mode: 'foreground' }, /not there/],
    [{ ...window, element_token: ':1.999/org/a11y/atspi/accessible/2' }, /gone/],
    [{ ...window, modifier: ['ctrl'] }, /no argument "modifier"/],
    [{ ...window, pid: '42' }, /doesn’t fit/],
  ] as const
  for (const [asked, why] of wrong) await assert.rejects(driver.call('type_text', { text: 'x', ...asked }), why)
  assert.equal(editor.text(), text)
})

test('the keyboard types the same on every layout, and unused keys are unused again', async () => {
  const { display, editor, driver, window } = desk
  const keys = () =>
    display.ask<number[][]>((done) => display.X.GetKeyboardMapping(8, 248, done)).then((rows) => JSON.stringify(rows))
  const text = 'Hello, zy AQ wm 12 @ ß🙂\n'
  for (const layout of ['fr', 'us,de']) {
    execFileSync('setxkbmap', [layout])
    const before = editor.text()
    const map = await keys()
    await driver.call('type_text', { ...window, text, delivery_mode: 'foreground' })
    const typed = () => editor.text().slice(before.length)
    await until(() => typed().length >= text.length)
    assert.equal(typed(), text, layout)
    assert.equal(await keys(), map)
  }
})

test('a text that nobody waits for any more is typed no further, and the driver ends with whoever started it', async () => {
  const { editor, driver, daemon, socket, window } = desk
  const before = editor.text().length
  const typing = driver.call('type_text', { ...window, text: 'x'.repeat(500), delay_ms: 20 })
  await until(() => editor.text().length > before)
  daemon.stdin.end()
  await assert.rejects(typing, /Computer control ended/)
  if (daemon.exitCode === null) await once(daemon, 'exit')
  assert.ok(editor.text().length < before + 500)
  assert.equal(existsSync(socket), false)
})

test('a picture of a window full of photos is as large as servers take', () => {
  const size = { width: 1600, height: 1000 }
  const { data, half } = pictureOf(randomBytes(size.width * size.height * 4), size)
  const png = openPng(Buffer.from(data, 'base64'))
  assert.deepEqual([data.length < 3_000_000, half, png?.width, png?.height], [true, 1, 800, 500])
})

/** Another window has the keyboard. */
async function openOther(display: Awaited<ReturnType<typeof startScreen>>['display']): Promise<number> {
  const { X, root } = display
  const window = X.AllocID()
  X.CreateWindow(window, root, 400, 50, 100, 100, 0, 0, 0, 0, {})
  X.MapWindow(window)
  while ((await focusOf(display)) !== window) {
    X.SetInputFocus(window, 2)
    await new Promise((next) => setTimeout(next, 20))
  }
  return window
}
