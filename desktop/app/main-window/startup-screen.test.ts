import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { pageAddress } from './page-markup.ts'
import { createStartupScreen, startupScreenHtml } from './startup-screen.ts'

/** As on compositors that never paint a hidden window. */
const neverPainting = (windows: Windows): Windows => ({
  ...windows,
  make(options) {
    const window = windows.make(options)
    return { ...window, on: (event, run) => (event === 'painted' ? () => {} : window.on(event, run)) }
  },
})

function launch({ paints = true, withTray = false, loads = true, asks = false } = {}) {
  const { shell, inside, seen, web, person } = createMemoryShell()
  const clock = createMadeUpClock()
  const told: string[] = []
  const state = { quitting: false, hidden: false, ready: false }
  if (asks) void shell.desk.ask({ kind: 'error', message: 'No folder', buttons: ['OK'] })
  const tray = {
    hide(window: AppWindow) {
      state.hidden = true
      window.hide()
    },
    isHidden: () => state.hidden,
    windowShown: () => void told.push('splash shown'),
  }
  const look = { icon: shell.pictures.read(''), ...englishText, lang: 'en' }
  const letGo = loads ? () => {} : web.hold(pageAddress(startupScreenHtml(look)))
  const splash = createStartupScreen({
    ...look,
    windows: paints ? shell.windows : neverPainting(shell.windows),
    tray: withTray ? tray : undefined,
    asking: shell.desk.asking,
    isQuitting: () => state.quitting,
    quit: () => told.push('quit'),
    onFinished: () => told.push('finished'),
    onReveal: (via) => told.push(via),
    clock,
  })
  void splash.ready.then(() => {
    state.ready = true
  })

  return {
    splash,
    clock,
    told,
    state,
    person,
    letGo,
    page: inside(splash.window.page),
    loaded: () => until('the splash page', () => !splash.window.page.loading()),
    /** The main window, whose page has content once `mount` is called. */
    attachMain({ maximized = false } = {}) {
      const window = shell.windows.make({ title: '', box: { width: 900, height: 700 }, hidden: true })
      const { promise: content, resolve: mount, reject: breakCheck } = Promise.withResolvers<void>()
      const page = inside(window.page)
      page.answerScripts(() => content)
      splash.attach(window, { maximized })
      const load = () => window.page.load('http://127.0.0.1:8799/')
      return { window, load, mount, breakCheck, crash: page.crash, offTaskbar: () => seen.look(window).offTaskbar }
    },
  }
}

test('the splash shows once it has painted, or half a second after it loaded', async () => {
  const usual = launch({ withTray: true })
  await usual.clock.pass(0)
  await usual.splash.ready
  await usual.clock.pass(500)
  assert.equal(usual.splash.window.state().visible, true)
  assert.deepEqual(usual.told, ['splash shown'])

  const unpainted = launch({ paints: false })
  await unpainted.loaded()
  await unpainted.clock.pass(499)
  assert.deepEqual([unpainted.state.ready, unpainted.splash.window.state().visible], [false, false])
  await unpainted.clock.pass(1)
  assert.deepEqual([unpainted.state.ready, unpainted.splash.window.state().visible], [true, true])

  for (const quits of [false, true]) {
    const behindBox = launch({ asks: true })
    await behindBox.splash.ready
    assert.deepEqual([behindBox.state.ready, behindBox.splash.window.state().visible], [true, false])
    await behindBox.person.answer()
    // Whoever asked takes a few steps to what follows.
    await new Promise(setImmediate)
    behindBox.state.quitting = quits
    await behindBox.clock.pass(0)
    assert.equal(behindBox.splash.window.state().visible, !quits, 'seen once the box is answered, unless the app ends')
  }
})

test('a splash that never loads holds the launch up for ten seconds, and stays until the main window is there', async () => {
  const { splash, clock, state, told, attachMain } = launch({ loads: false })
  await clock.pass(9_999)
  assert.equal(state.ready, false)
  await clock.pass(1)
  assert.deepEqual([state.ready, splash.window.alive(), told], [true, true, []])
  const main = attachMain()
  main.mount()
  await main.load()
  await clock.pass(0)
  assert.deepEqual([main.window.state().visible, splash.window.alive(), told], [true, false, ['painted', 'finished']])
})

test('a splash whose process ends lets the launch go on', async () => {
  const { splash, clock, state, page, told } = launch({ loads: false })
  page.crash()
  await clock.pass(0)
  assert.deepEqual([state.ready, splash.window.alive(), told], [true, true, []])
})

test('the main window comes up as it was left, once its page shows something', async () => {
  const { splash, clock, told, attachMain } = launch()
  await splash.ready
  const main = attachMain({ maximized: true })
  await main.load()
  await clock.pass(9_000)
  assert.deepEqual([main.window.state().visible, told], [false, []])
  main.mount()
  await clock.pass(0)
  const { visible, maximised, focused } = main.window.state()
  assert.deepEqual([visible, maximised, focused], [true, true, true])
  main.crash()
  await clock.pass(20_000)
  assert.deepEqual([splash.window.alive(), told], [false, ['painted', 'finished']])
})

test('a main window in trouble comes up too, and says why', async () => {
  type Main = ReturnType<ReturnType<typeof launch>['attachMain']>
  const troubles: Record<string, (main: Main) => unknown> = {
    crashed: (main) => main.crash(),
    shown: (main) => main.breakCheck(new Error('no answer')),
    timeout: () => {},
  }
  for (const [via, trouble] of Object.entries(troubles)) {
    const { clock, told, attachMain } = launch()
    await clock.pass(5_000)
    const main = attachMain()
    await main.load()
    await trouble(main)
    await clock.pass(9_999)
    assert.equal(main.window.state().visible, via !== 'timeout', via)
    await clock.pass(1)
    assert.deepEqual([main.window.state().visible, told], [true, [via, 'finished']])
  }
})

test('a main window that something else brings up ends the splash, and is maximised all the same', async () => {
  const { splash, clock, told, attachMain } = launch()
  const main = attachMain({ maximized: true })
  main.window.show()
  await clock.pass(0)
  assert.deepEqual([main.window.state().maximised, splash.window.alive()], [true, false])
  assert.deepEqual(told, ['shown', 'finished'])
})

test('the launch goes on a moment after the main window came up, which draws meanwhile', async () => {
  const { clock, state, attachMain } = launch({ loads: false })
  attachMain().window.show()
  await clock.pass(99)
  assert.equal(state.ready, false)
  await clock.pass(1)
  assert.equal(state.ready, true)
})

test('a minimised splash leaves the main window minimised, without taking the keyboard', async () => {
  const { splash, clock, attachMain } = launch()
  await clock.pass(0)
  await splash.ready
  splash.window.set('minimised')
  const main = attachMain()
  main.mount()
  await main.load()
  await clock.pass(0)
  const { visible, minimised, focused } = main.window.state()
  assert.deepEqual([visible, minimised, focused], [true, true, false])
})

test('closing the splash quits the app, or hides it where there is a tray for that', async () => {
  const plain = launch()
  await plain.clock.pass(0)
  plain.page.tell('startup-screen:close')
  assert.deepEqual([plain.told, plain.splash.window.alive()], [['quit'], true])
  plain.state.quitting = true
  plain.splash.window.close()
  assert.equal(plain.splash.window.alive(), false)

  const { splash, clock, page, told, attachMain } = launch({ withTray: true })
  await splash.ready
  await clock.pass(0)
  page.tell('startup-screen:close')
  const main = attachMain({ maximized: true })
  main.mount()
  await main.load()
  await clock.pass(0)
  assert.deepEqual([main.window.state().visible, main.offTaskbar()], [false, true])
  assert.deepEqual(told, ['splash shown', 'hidden', 'finished'])
  main.window.show()
  await clock.pass(0)
  assert.equal(main.window.state().maximised, true)
})

test('the card drags the window along', () => {
  const { splash, page } = launch()
  const { x, y } = splash.window.box()
  page.tell('startup-screen:grab')
  for (const step of [10, 25]) page.tell('startup-screen:drag', step, -step)
  const moved = splash.window.box()
  assert.deepEqual([moved.x - x, moved.y - y], [25, -25])
})

test('a quitting app shows nothing new', async () => {
  const { splash, clock, state, told, attachMain } = launch()
  const main = attachMain()
  state.quitting = true
  splash.dispose()
  splash.dispose()
  main.mount()
  await main.load()
  await clock.pass(20_000)
  assert.deepEqual([main.window.state().visible, state.ready, told], [false, true, ['finished']])
})

test('the status line holds what was last said, also what was said before the page loaded', async () => {
  const { splash, page, letGo, loaded } = launch({ loads: false })
  splash.status('Waking “My Cloud”…')
  letGo()
  await loaded()
  assert.equal(page.scripts.length, 2)
  for (const script of page.scripts) assert.ok(script.endsWith('= "Waking “My Cloud”…"'))
  splash.dispose()
  splash.status('Too late')
  assert.equal(page.scripts.length, 2)
})

test('the splash speaks the person’s language, and shows its words as words', () => {
  const { shell } = createMemoryShell()
  const words: Record<string, string> = {
    'native.common.close': 'Fechar',
    'native.splash.openingWorkspace': 'A & "B" <c>',
  }
  const html = startupScreenHtml({ icon: shell.pictures.read(''), t: (key) => words[key] ?? key, lang: 'pt-br' })
  assert.match(html, /<html lang="pt-BR" dir="ltr">/)
  assert.match(html, /aria-label="Fechar"/)
  assert.match(html, /<\/span>A &amp; &quot;B&quot; &lt;c&gt;<\/p>/)
})
