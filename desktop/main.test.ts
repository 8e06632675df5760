import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell, type MemoryOptions } from '../platform/memory/shell.ts'
import { nextTurn, until } from '../platform/memory/turns.ts'
import { beginLaunch } from './app/launch/begin-launch.ts'
import { startApp } from './main.ts'

const page = 'http://127.0.0.1:5199/'

/** A whole launch works with real files, which takes its time on a busy machine. */
const launched: typeof until = (what, find) => until(what, find, 20_000)

async function launch(options: MemoryOptions = {}) {
  const desktop = createMemoryShell({ packaged: false, ...options })
  const launching = await beginLaunch(desktop.shell)
  if (launching) startApp(desktop.shell, launching, { env: { KIV_DEVELOPMENT_PAGE: page } })
  const windows = () => desktop.shell.windows.all()
  return { ...desktop, windows }
}

test('a start while the app runs says so and makes nothing', async (t) => {
  const said = t.mock.method(console, 'log', () => {})
  const { seen, windows } = await launch({ running: true, args: ['marlzelk://thread/t1'] })
  assert.deepEqual(said.mock.calls[0]?.arguments, ['[desktop] Marlzelk is already running — focusing that window'])
  assert.deepEqual([seen.exits, windows()], [[0], []])
})

test('links reach the page: from the first start, and from later ones that bring the window forward', async () => {
  const { system, windows, inside } = await launch({ args: ['marlzelk://organization', 'marlzelk://thread/unread'] })
  await launched('the window', () => windows()[0]?.page.url() === page)
  const [window] = windows()
  assert.ok(window)
  const heard: unknown[] = []
  inside(window.page).on('chat:open', (link) => heard.push(link))
  await launched('the page to rest', () => !window.page.loading())
  const savedApp = 'marlzelk://app/la_AbCdEfGhIjKlMnOp'
  for (const link of ['marlzelk://bot/b1', savedApp]) {
    window.set('minimised')
    system.secondStart(link)
    assert.deepEqual([heard.splice(0), window.state().minimised], [[link], false])
  }
  // A launcher's opens the app in a window of its own.
  system.secondStart(`${savedApp}?window=1`)
  const own = `${page}local-app?id=la_AbCdEfGhIjKlMnOp`
  await launched('the app’s window', () => windows().some((other) => other.page.url() === own))
  assert.deepEqual(heard, [])
})

test('a hidden start stays without a window until somebody asks, then ends with it', async () => {
  const { shell, system, windows, seen } = await launch({ args: ['--kiv-hidden'] })
  await shell.life.ready()
  await nextTurn()
  system.secondStart('--kiv-hidden')
  assert.deepEqual(windows(), [])
  system.secondStart()
  await launched('a window', () => windows().length === 1)
  windows()[0]?.close()
  await launched('the end', () => seen.exits.length > 0)
})
