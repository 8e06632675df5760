import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { createDesktopViewer, type DesktopViewer } from './desktop-viewer.ts'

const address = 'https://desk.example/vnc?token=secret'

let desktop: ReturnType<typeof createMemoryShell>
let clock: ReturnType<typeof createMadeUpClock>
let viewer: DesktopViewer
let owner: AppWindow

async function newWindow() {
  const page = await desktop.openPage('http://127.0.0.1:8799/')
  return desktop.shell.windows.holding(page) as AppWindow
}
const turns = async () => {
  for (let left = 12; left > 0; left -= 1) await settle()
}
const open = async (url = address, title: unknown = 'Studio', contextId: unknown = 'a', from = owner) => {
  viewer.open(from, url, title, contextId)
  await turns()
  const window = desktop.shell.windows.all().at(-1) as AppWindow
  return { window, page: desktop.inside(window.page) }
}
/** What its page was told since the last time. */
const told = (window = owner) =>
  desktop
    .inside(window.page)
    .received.splice(0)
    .map(([channel, state]) => {
      assert.equal(channel, 'desktop-viewer:state')
      return state
    })

beforeEach(async () => {
  desktop = createMemoryShell()
  clock = createMadeUpClock()
  owner = await newWindow()
  const { shell } = desktop
  viewer = createDesktopViewer({
    ...shell,
    icon: shell.pictures.fromPixels(new Uint8Array(4), { width: 1, height: 1 }),
    ...englishText,
    language: () => 'en',
    clock,
  })
})

test('a desktop opens in a window of its own, with the keyboard, and keeps its title', async () => {
  const { window, page } = await open()
  assert.deepEqual(told(), [{ open: true, contextId: 'a' }])
  assert.deepEqual(window.state().focused && page.options.partition, 'marlzelk-desktop-viewer')
  assert.equal(page.options.bridge, undefined)
  page.setTitle('Your bank')
  assert.equal(window.title(), 'Studio')
  assert.equal(await page.ask('keyboardLock'), true)
  assert.equal(await page.ask('media', ['audio']), false)

  for (const [title, expected] of [
    ['  ', 'Another computer'],
    [7, 'Another computer'],
    [` ${'a'.repeat(90)}`, 'a'.repeat(80)],
  ])
    assert.equal((await open(address, title)).window.title(), expected)

  // The person waits for a server that says nothing yet, and sees for what.
  desktop.web.hold(address)
  const slow = await open()
  assert.equal(slow.window.state().visible, false)
  await clock.pass(5_000)
  assert.equal(slow.window.state().visible, true)
})

test('its links lead nowhere else in the app, while its server may lead it on', async () => {
  desktop.web.redirect('https://desk.example/vnc', 'https://sign-in.example/')
  const { page } = await open()
  assert.equal(page.frame.url(), 'https://sign-in.example/')
  await page.follow('https://desk.example/desktop')
  assert.equal(page.frame.url(), 'https://desk.example/desktop')
  await page.follow('https://elsewhere.example/')
  await page.follow('file:///etc/passwd')
  assert.equal(await page.open('https://desk.example/help'), undefined)
  assert.equal(page.frame.url(), 'https://desk.example/desktop')
  assert.deepEqual(desktop.seen.opened, ['https://elsewhere.example/', 'https://desk.example/help'])
})

test('a desktop that can’t be reached says so, and one that moves on while it loads is left alone', async () => {
  desktop.web.fail(address, 'ERR_CONNECTION_REFUSED')
  const { page } = await open()
  const shown = decodeURIComponent(page.frame.url())
  assert.match(shown, /^data:text\/html.*ERR_CONNECTION_REFUSED/s)
  await page.open(address)
  assert.deepEqual(desktop.seen.opened, [address])

  const release = desktop.web.hold('https://slow.example/')
  const moving = await open('https://slow.example/#secret')
  await moving.page.follow('https://slow.example/session')
  release()
  await turns()
  assert.equal(moving.page.frame.url(), 'https://slow.example/session')
})

test('one viewer is open at a time, and its opener hears of its end once', async () => {
  const other = await newWindow()
  const first = await open()
  told()
  assert.throws(() => viewer.open(owner, 'http://desk.example/', '', 'b'), /HTTPS/)
  assert.equal(first.window.alive(), true)

  const second = await open(address, '', '', other)
  assert.equal(first.window.alive(), false)
  assert.deepEqual([told(), told(other)], [[{ open: false, contextId: 'a' }], [{ open: true, contextId: '' }]])
  assert.deepEqual(viewer.state(), { open: true, contextId: '' })
  assert.equal(viewer.close(undefined), false)

  const third = await open(address, '', '', other)
  assert.deepEqual([second.window.alive(), told(other)], [false, [{ open: true, contextId: '' }]])
  assert.equal(viewer.close(''), true)
  assert.deepEqual([third.window.alive(), told(other)], [false, [{ open: false, contextId: '' }]])
  assert.deepEqual([viewer.close(undefined), viewer.state()], [true, { open: false, contextId: null }])

  const last = await open(address, '', 'c', other)
  other.destroy()
  assert.deepEqual([last.window.alive(), viewer.state().open], [false, false])
  assert.throws(() => viewer.open(other, address, '', 'c'), /^Error: The Marlzelk window is unavailable$/)
})
