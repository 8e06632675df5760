import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, afterEach, before, test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import type { AppWindow } from '../../windows.ts'
import { watchScreens } from '../display/screens.ts'
import { createSurfaces } from '../display/surfaces.ts'
import { startScreen, until } from '../display/test-screen.ts'
import { watchWindowManager } from '../display/window-manager.ts'
import { createEngine } from '../engine/start-engine.ts'
import { createBlankPages } from '../pages/blank-pages.ts'
import type { EnginePage, EnginePages } from '../pages/engine-page.ts'
import { earlyPresses } from '../pages/features/early-presses.ts'
import { leftFrames } from '../pages/features/left-frames.ts'
import { ownWorld } from '../pages/features/own-world.ts'
import { createPages } from '../pages/pages.ts'
import { createWindows, type LinuxWindows } from './windows.ts'

const folder = mkdtempSync(join(tmpdir(), 'windows-'))
const engine = createEngine({ folder, switches: new Map(), log: () => {} })
const box = { x: 100, y: 80, width: 800, height: 500 }
/** The engine's windows that the window manager took in. */
const strays = new Set<number>()
let screen: Awaited<ReturnType<typeof startScreen>>
let pages: EnginePages
let windows: LinuxWindows
let emptied = 0
let made = 0

before(async () => {
  screen = await startScreen({ manager: true })
  const { display } = screen
  const surfaces = await createSurfaces({ display, engine })
  // A page's window that the window manager took in was seen, if only for a moment.
  const list = await display.atom('_NET_CLIENT_LIST')
  display.on(display.root, async ({ atom }) => {
    const shown = (atom === list && (await display.property(display.root, list))) || Buffer.alloc(0)
    for (let at = 0; at < shown.length; at += 4)
      if (!display.owns(shown.readUInt32LE(at))) strays.add(shown.readUInt32LE(at))
  })
  pages = createPages({
    engine,
    surfaces,
    blanks: createBlankPages({ engine, flags: async () => [], log: () => {} }),
    features: [earlyPresses, leftFrames],
    log: () => {},
  })
  windows = createWindows({
    display,
    manager: await watchWindowManager({ display }),
    screens: await watchScreens({ display }),
    openPage: pages.open,
    dark: () => false,
    onMade: () => {
      made += 1
    },
    onFocus: () => {},
    onEmpty: () => {
      emptied += 1
    },
  })
})
afterEach(() => {
  for (const window of windows.all()) window.destroy()
})
after(async () => {
  await engine.stop()
  await screen.stop()
  rmSync(folder, { recursive: true, force: true })
})

const field = (title: string) =>
  `data:text/html,<title>${title}</title><input style="position:absolute;left:10px;top:10px">`
const typed = (page: AppWindow['page']) => page.run('document.querySelector("input").value')

async function clickAndType(page: AppWindow['page'], text: string) {
  const { id } = await (page as EnginePage).surface()
  // A page takes no clicks before it has painted, nor for a moment after.
  await until(
    () => {
      execFileSync('xdotool', ['mousemove', '--window', String(id), '30', '20', 'click', '1'])
      return page.run('document.activeElement.tagName')
    },
    (element) => element === 'INPUT' && page.focused(),
  )
  execFileSync('xdotool', ['type', text])
  await until(
    () => typed(page),
    (value) => value === text,
  )
}

test('two pages share a window, and the keyboard goes to the one clicked', async () => {
  const window = windows.make({ title: 'First', box, colour: '#113355' })
  const view = windows.view({})
  window.attach(view)
  view.place({ x: 400, y: 0, width: 400, height: 500 })
  await Promise.all([window.page.load(field('Left')), view.page.load(field('Right'))])
  const { page } = window
  await until(
    async () => [await page.run('innerWidth'), await view.page.run('innerWidth'), window.title()].join(),
    (sizes) => sizes === '800,400,Left',
  )
  await clickAndType(view.page, 'right')
  await clickAndType(page, 'left')
  assert.equal(await typed(view.page), 'right')
  assert.equal(windows.holding(view.page), window)

  view.page.focus()
  await until(view.page.focused, Boolean)
  view.show(false)
  await until(page.focused, Boolean)
  window.set('maximised')
  await until(
    () => page.run('innerWidth'),
    (width) => width === 1400,
  )
  // Seen, a page may paint and keep the screen on.
  for (const [change, state] of [
    [() => window.set('minimised'), 'hidden'],
    [window.show, 'visible'],
    [window.hide, 'hidden'],
    [window.show, 'visible'],
  ] as const) {
    change()
    await until(
      () => page.run('document.visibilityState'),
      (now) => now === state,
    )
    // As the places do whose sheet closes with the window.
    if (state === 'hidden') window.detach(view)
    else window.attach(view)
  }
  await until(
    () => view.page.run('document.visibilityState'),
    (now) => now === 'visible',
  )
  window.destroy()
  assert.equal(view.page.alive(), false)
})

test('until a page has painted, its window shows its own colour', async () => {
  const window = windows.make({ title: 'Slow', box, colour: '#113355' })
  const shown = new Promise((done) => window.on('painted', done))
  // Too busy for its first picture.
  const busy = 'onload = () => setTimeout(() => { for (const end = Date.now() + 8000; Date.now() < end; ); })'
  await window.page.load(`data:text/html,<body style="background:%23654321"><script>${busy}</script>`)
  await shown
  const { id } = await (window.page as EnginePage).surface()
  assert.equal(await colourAt(id, 300), '113355')
  window.destroy()
})

test('the page before stays on the screen until another site’s has what it needs to draw itself', async (t) => {
  const window = windows.make({ title: 'To another site', box })
  const painted = new Promise((done) => window.on('painted', done))
  let seen = ''
  const site = createServer(async ({ url }, response) => {
    if (url === '/look.css') {
      await new Promise((done) => setTimeout(done, 300))
      seen = await colourAt((await (window.page as EnginePage).surface()).id, 300)
    }
    const next = '<!doctype html><link rel="stylesheet" href="/look.css">Here'
    response.end(url === '/before' ? '<body style="background: #654321">' : url === '/look.css' ? '' : next)
  }).listen(0)
  t.after(() => site.close())
  await once(site, 'listening')
  const { port } = site.address() as AddressInfo
  await window.page.load(`http://127.0.0.1:${port}/before`)
  await painted
  await window.page.load(`http://localhost:${port}/`)
  assert.equal(seen, '654321')
})

/** On the screen, so many pixels from the window's left edge. */
async function colourAt(window: number, x: number) {
  type Corner = { destX: number; destY: number }
  const { display } = screen
  const { X, root } = display
  const at = await display.ask<Corner>((done) => X.TranslateCoordinates(window, root, x, 50, done))
  const { data } = await display.ask<{ data: Buffer }>((done) =>
    X.GetImage(2, root, at.destX, at.destY, 1, 1, 0xffffffff, done),
  )
  return data.readUIntLE(0, 3).toString(16).padStart(6, '0')
}

test('where a see-through view paints nothing, the page below shows; no script reads it, and no click meant for it arrives', async () => {
  const window = windows.make({ title: 'Below', box })
  const painted = new Promise((done) => window.on('painted', done))
  const view = windows.view({ seeThrough: true })
  const ground = (colour: string) => `data:text/html,<body style="background:%23${colour}">`
  const mark = (colour: string) =>
    `data:text/html,<i style="position:fixed;inset:0 0 0 auto;width:9px;background:%23${colour}">`
  await Promise.all([window.page.load(ground('654321')), view.page.load(mark('abcdef'))])
  const { id } = await (window.page as EnginePage).surface()
  const becomes = (x: number, wanted: string) =>
    until(
      () => colourAt(id, x).catch(() => 'none while it is away'),
      (colour) => colour === wanted,
    )
  await painted
  await becomes(5, '654321')
  // A busy page takes longer for its picture than anybody waits for that.
  await window.page.run('void setTimeout(() => { for (const end = Date.now() + 1000; Date.now() < end; ); })')
  window.attach(view)
  view.place({ x: 0, y: 0, width: 36, height: 500 })
  await becomes(32, 'abcdef')
  await becomes(5, '654321')
  // Also what comes while nobody sees the window.
  window.set('minimised')
  await until(() => window.page.run('document.hidden'), Boolean)
  await window.page.load(ground('123456'))
  window.show()
  await becomes(5, '123456')
  // A change of colours loads nothing.
  await window.page.run('document.body.style.background = "#345678"')
  view.lookThrough()
  await becomes(5, '345678')
  await window.page.run('document.body.style.background = "#123456"')
  view.lookThrough()
  const above = view.page as EnginePage
  async function passes(time: number) {
    const session = await above.session()
    const world = { frameId: (await session.send('Page.getFrameTree')).frameTree.frame.id, worldName: ownWorld }
    const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', world)
    await session.send('Runtime.evaluate', { contextId, expression: `performance.now = () => ${time}` })
  }
  await view.page.run(`heard = 0; onclick = () => void (heard += 1)`)
  await passes(0)
  view.place({ x: 0, y: 0, width: 800, height: 500 })
  await becomes(796, 'abcdef')
  await becomes(300, '123456')
  const clicked = async () => {
    const click = ['mousemove', '--window', `${(await above.surface()).id}`, '300', '200', 'click', '1']
    execFileSync('xdotool', click)
    await new Promise((done) => setTimeout(done, 300))
    return view.page.run('heard')
  }
  assert.equal(await clicked(), 0)
  await passes(600)
  await until(clicked, Boolean)
  const readable = '[...document.querySelectorAll("*")].some((one) => one.shadowRoot || one.getContext || one.src)'
  assert.equal(await view.page.run(readable), false)

  const { send } = await above.session()
  send('Page.crash').catch(() => {})
  await new Promise((gone) => view.page.on('gone', gone))
  await view.page.load(mark('fedcba'))
  await becomes(796, 'fedcba')
  await becomes(300, '123456')

  // Who opens it from a page of its own site is heard at once.
  const page = '<script>heard = 0; onclick = () => void (heard += 1)</script>'
  const site = createServer((_, response) => void response.end(page)).listen(0, '127.0.0.1')
  await once(site, 'listening')
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  await Promise.all([window.page.load(address), view.page.load(address)])
  // It was pressed on another site before, so it answers once the person has paused.
  let clock = 10_000
  await until(async () => {
    clock += 1000
    await passes(clock)
    return clicked()
  }, Boolean)
  // The clock stands from here on, so a press that is held once is held for good.
  const heard = Number(await clicked())
  for (const width of [36, 800]) {
    view.place({ x: 0, y: 0, width, height: 500 })
    await until(
      () => view.page.run('innerWidth'),
      (now) => now === width,
    )
  }
  await until(clicked, (now) => Number(now) > heard)
  site.close()
})

test('a page beside others fills the screen under a hint, and comes back whoever ends it', async () => {
  const window = windows.make({ title: 'Video', box })
  const view = windows.view({})
  window.attach(view)
  view.place({ x: 400, y: 0, width: 400, height: 500 })
  await Promise.all([window.page.load(field('Below')), view.page.load('data:text/html,Video')])
  // As a click there would, but one that is heard late would fill the screen again after all.
  const fill = { expression: 'document.documentElement.requestFullscreen()', userGesture: true, awaitPromise: true }
  const fillScreen = async () => (await (view.page as EnginePage).session()).send('Runtime.evaluate', fill)
  const seen = async () => [
    await view.page.run('innerWidth + " " + !!document.fullscreenElement'),
    window.state().fullScreen,
  ]
  const small = ([page, full]: unknown[]) => page === '400 false' && !full
  const { X, root, atoms, ask, property } = screen.display
  const hints = async () => {
    const { children } = await ask<{ children: number[] }>((done) => X.QueryTree(root, done))
    const types = await Promise.all(children.map((window) => property(window, atoms._NET_WM_WINDOW_TYPE)))
    return types.filter((type) => type?.readUInt32LE() === atoms._NET_WM_WINDOW_TYPE_NOTIFICATION).length
  }

  view.page.focus()
  await until(view.page.focused, Boolean)
  for (const leave of [() => execFileSync('xdotool', ['key', 'Escape']), () => window.set('normal')]) {
    // Without the hint a page could pass for the whole desktop.
    await until(
      async () => {
        const now = [...(await seen()), await hints()]
        // An engine that stands still for a second as it begins gives up.
        if (small(now)) await fillScreen()
        return now
      },
      ([page, full, hint]) => page === '1400 true' && full === true && Boolean(hint),
    )
    leave()
    await until(seen, small)
  }
  await until(window.box, (now) => isDeepStrictEqual(now, box))

  // While the person is in another page, it would lie over that one.
  window.page.focus()
  await until(window.page.focused, Boolean)
  await fillScreen()
  await until(seen, small)
  // In another window, it would take the keys that they type there.
  const other = windows.make({ title: 'Password', box })
  await until(other.state, ({ focused }) => focused)
  await fillScreen()
  await until(seen, small)
  assert.ok(other.state().focused)
})

test('who writes keeps the keyboard from a frame that their mouse rests on, until they press it', async () => {
  const { page } = windows.make({ title: 'Frame', box, colour: '#113355' })
  const frame = `<input id="own" autofocus style="width:300px;height:300px"><script>
    onpointerdown = () => setTimeout(() => {
      for (const end = performance.now() + 2000; performance.now() < end; );
      own.blur()
      own.focus()
      parent.postMessage('', '*')
    }, 50)
  </script>`
  await page.load(`data:text/html,<input style="position:absolute;left:10px;top:10px">
    <iframe sandbox="allow-scripts" srcdoc="${encodeURIComponent(frame.replaceAll('"', '&quot;'))}"
      style="position:absolute;left:300px;top:0;width:400px;height:400px"></iframe>
    <script>let tries = 0; onmessage = () => (tries += 1)</script>`)
  const { id } = await (page as EnginePage).surface()
  const mouse = (x: number, ...more: string[]) =>
    execFileSync('xdotool', ['mousemove', '--window', String(id), `${x}`, '20', ...more])
  const active = () => page.run('document.activeElement.tagName')

  await clickAndType(page, 'mine')
  for (const [x, pressed] of [
    [400, 'IFRAME'],
    [30, 'INPUT'],
  ] as const) {
    await until(
      () => {
        mouse(x, 'click', '1')
        return active()
      },
      (element) => element === pressed,
    )
  }
  mouse(400)
  await until(
    () => page.run('tries'),
    (tries) => tries === 1,
  )
  await new Promise((done) => setTimeout(done, 300))
  assert.equal(await active(), 'INPUT')
  mouse(400, 'click', '1')
  await new Promise((done) => setTimeout(done, 300))
  assert.equal(await active(), 'IFRAME')
})

test('a window as large as the screen lies on it with its frame', async () => {
  const manager = await watchWindowManager({ display: screen.display })
  const { height } = await until(manager.frame, (frame) => frame.height > 0)
  const screenful = { width: 1400, height: 900 }
  const window = windows.make({ title: 'Large', box: { x: 300, y: 200, ...screenful }, least: screenful })
  await until(window.state, ({ focused }) => focused)
  await until(window.box, (now) => now.x === 0 && now.y === 0 && now.height === screenful.height - height)
})

test('each request to close can be refused, also the window manager’s', async () => {
  const window = windows.make({ title: 'Stays', box })
  const child = windows.make({ title: 'Child', box, parent: window, hidden: true })
  const before = emptied
  let asked = 0
  const off = window.on('close', ({ refuse }) => {
    asked += 1
    refuse()
  })
  await until(window.state, ({ focused }) => focused)
  window.close()
  // Keys reach nobody in the moment in which the window manager still deals with the window before.
  const { X, root, atom } = screen.display
  // The search fails when a window goes meanwhile.
  const search = () => spawnSync('xdotool', ['search', '--name', '^Stays$'])
  const { stdout } = await until(search, ({ status }) => status === 0)
  X.SendClientMessage(root, Number(stdout), await atom('_NET_CLOSE_WINDOW'), 32, [])
  await until(
    () => asked,
    (times) => times === 2,
  )
  assert.equal(window.alive(), true)
  off()
  window.close()
  assert.deepEqual([window.alive(), child.alive(), emptied - before], [false, false, 1])
  assert.throws(window.state)
})

test('keys go on to a page whose process died, without a click', async () => {
  const window = windows.make({ title: 'Typing', box })
  const typing = 'data:text/html,<body onkeydown="title = event.key">'
  await window.page.load(typing)
  await until(window.page.focused, Boolean)
  const session = await (window.page as EnginePage).session()
  session.send('Page.crash').catch(() => {})
  await new Promise((gone) => window.page.on('gone', gone))
  await window.page.load(typing)
  await until(
    () => {
      execFileSync('xdotool', ['key', 'a'])
      return window.page.run('document.body.title')
    },
    (key) => key === 'a',
  )
})

test('a window keeps its place for its page when the engine starts again', async () => {
  const window = windows.make({ title: 'Kept', box })
  await window.page.load(field('Before'))
  process.kill(engine.pid() as number, 'SIGKILL')
  await new Promise<void>((down) => void engine.onDown(() => down()))
  await window.page.load(field('After'))
  await clickAndType(window.page, 'again')
})

test('a page that prints shows the desktop’s own dialog, which leaves the keyboard where the person is; the page goes on after it', async () => {
  const window = windows.make({ title: 'Prints', box })
  await window.page.load(field('Letter'))
  const other = windows.make({ title: 'Other', box })
  await other.page.load(field('Other'))
  await clickAndType(other.page, 'Dear ')
  const dialog = ['search', '--onlyvisible', '--name', '^Print$']
  async function printsWhileTypingIn(page: AppWindow['page']) {
    await window.page.run('void setTimeout(print)')
    await until(() => spawnSync('xdotool', dialog).status === 0, Boolean)
    await until(
      () => {
        execFileSync('xdotool', ['type', 'a'])
        return typed(page)
      },
      (value) => String(value).length > 20,
    )
  }
  async function refuse() {
    let missed = 0
    await until(
      () => {
        const isThere = spawnSync('xdotool', dialog).status === 0
        // A look fails, too, where another window goes at that moment.
        missed = isThere ? 0 : missed + 1
        // It takes keys only a moment after it can be seen.
        if (isThere) spawnSync('xdotool', [...dialog, 'windowfocus', 'key', 'Escape'])
        return missed
      },
      (times) => times > 2,
    )
  }
  await printsWhileTypingIn(other.page)
  other.destroy()
  await refuse()
  // For two seconds, the engine ignores a document that asks again.
  await window.page.load(field('Letter'))

  const sheet = windows.view({})
  window.attach(sheet)
  sheet.place({ x: 0, y: 0, width: 400, height: 500 })
  await sheet.page.load(field('Over it'))
  await clickAndType(sheet.page, 'Sheet ')
  await printsWhileTypingIn(sheet.page)
  await refuse()
  assert.equal(await window.page.run('1'), 1)
})

test('pages aren’t on the screen by themselves', () => {
  // A busy machine can let the engine be faster now and then. If nobody caught its windows, every one would be seen.
  assert.ok(strays.size < made, `${strays.size} strays beside ${made} windows`)
})
