import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import type { MenuItem } from '../../desk.ts'
import { englishTexts } from '../../desk-texts.ts'
import type { AppWindow } from '../../windows.ts'
import type { Display } from '../display/display.ts'
import { watchScreens } from '../display/screens.ts'
import { createSurfaces } from '../display/surfaces.ts'
import { startScreen, until } from '../display/test-screen.ts'
import { watchWindowManager } from '../display/window-manager.ts'
import { createEngine } from '../engine/start-engine.ts'
import { createHub } from '../hub/hub.ts'
import { createBlankPages } from '../pages/blank-pages.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { contextMenu } from '../pages/features/context-menu.ts'
import { look } from '../pages/features/look.ts'
import { createPages } from '../pages/pages.ts'
import { createWindows } from '../windows/windows.ts'
import { createSheets, type Sheets } from './sheets.ts'

const ctrl = 2
const shift = 8

let home: string
let display: Display
let sheets: Sheets
let app: AppWindow
let other: () => AppWindow
let stop: () => Promise<void>
let endEngine: (signal?: NodeJS.Signals) => void
let isRead = false
const texts = { ...englishTexts }

before(async () => {
  home = await mkdtemp(join(tmpdir(), 'sheets-'))
  const log = () => {}
  const screen = await startScreen({ manager: true })
  display = screen.display
  const manager = await watchWindowManager({ display })
  const screens = await watchScreens({ display })
  const engine = createEngine({ folder: join(home, '.engine'), switches: new Map(), log })
  const surfaces = await createSurfaces({ display, engine })
  endEngine = (signal = 'SIGKILL') => void process.kill(engine.pid() as number, signal)
  const hub = createHub({ log })
  const pages = createPages({
    engine,
    surfaces,
    blanks: createBlankPages({ engine, flags: async () => [], log }),
    features: [hub.feature, look, contextMenu],
    log,
  })
  const ignore = () => {}
  const windows = createWindows({
    ...{ display, manager, screens, openPage: pages.open, dark: () => false },
    ...{ onMade: ignore, onFocus: (window) => sheets.entered(window), onEmpty: ignore },
  })
  const needs = { windows, pages, display, engine, surfaces, manager, log }
  sheets = createSheets({ ...needs, folder: () => home, appName: 'Test', texts, quit: ignore, readAloud: () => isRead })
  app = windows.make({ title: 'App', box: { width: 800, height: 600 } })
  other = () => windows.make({ title: 'Other', box: { width: 300, height: 200 } })
  stop = async () => {
    await engine.stop()
    await screen.stop()
    await rm(home, { recursive: true, force: true })
  }
})
after(() => stop())

test('keys go to the page first, then to the app’s menu', async () => {
  const heard: string[] = []
  const item = (accelerator: string) => ({ accelerator, visible: false, click: () => void heard.push(accelerator) })
  sheets.setAppMenu([{ label: 'File', items: ['Ctrl+K', 'Ctrl+W', 'Ctrl+Shift+N', 'F5'].map(item) }])
  await app.page.load(`data:text/html,<form><input hidden name="addEventListener"><input id="plain">
    <input id="quiet" onkeydown="event.stopPropagation()">
    <input id="taken" onkeydown="event.preventDefault()">`)

  const pressIn = async (field: string, ...keys: [key: string, held?: number][]) => {
    await app.page.run(`document.querySelector('${field}').focus()`)
    for (const [key, held] of keys) await type(app, key, held)
  }
  await pressIn('#plain', ['k', ctrl], ['k'], ['N', ctrl | shift])
  await pressIn('#taken', ['k', ctrl], ['F5'])
  await pressIn('#quiet', ['w', ctrl], ['F5'])
  await until(
    () => heard.join(' '),
    (all) => all === 'Ctrl+K Ctrl+Shift+N Ctrl+W F5',
  )
  const written = () => app.page.run(`document.querySelector('#plain').value`)
  assert.equal(await written(), 'k')
  // On a Russian keyboard, that is the key of Ctrl+A.
  await pressIn('#plain', ['ф', ctrl], ['x'])
  assert.equal(await written(), 'x')
})

test('no page keeps the person from the app’s menu', async () => {
  sheets.setAppMenu([{ label: 'File', items: [{ label: 'Quit' }] }])
  const swallow = `for (const name of ['keydown', 'keyup'])
    addEventListener(name, (event) => { event.preventDefault(); event.stopImmediatePropagation() }, true)`
  await app.page.load(`data:text/html,<input autofocus><script>document.open(); ${swallow}</script>`)
  await until(() => app.state().focused, Boolean)
  press('alt+x')
  press('alt')
  await shown(1)
  press('alt')
  await shown(0)

  await app.page.run('void setTimeout(() => { while (true); })')
  press('F10')
  await shown(1)
  press('Escape')
  await shown(0)

  await app.page.load('data:text/html,Left')
  await app.page.run('document.open(), document.close()') // which takes off every listener, for a moment also the app's
  press('F10')
  await shown(1)
  press('F10')
  await shown(0)
})

test('the third right click in one place opens the app’s menu, whatever the page does about it', async () => {
  const window = other()
  const { page } = window
  page.on('context-menu', () => void sheets.popUpMenu([{ label: 'Leave this server' }], window))
  const clickUntilShown = async () => {
    await goTo(window)
    await until(page.focused, Boolean)
    const { x, y } = window.box()
    for (let clicks = 0; clicks < 3; clicks += 1) {
      assert.equal(sheets.all().filter((each) => each.state().visible).length, 0)
      execFileSync('xdotool', ['mousemove', `${x + 99}`, `${y + 99}`, 'click', '3'])
      await delay(100)
    }
    await shown(1)
    press('Escape')
    await shown(0)
  }
  await page.load('data:text/html,<script>oncontextmenu = () => false</script>')
  await clickUntilShown()

  // Where none of our scripts runs, the engine's own menu opens.
  const engine = await session(window)
  for (let script = 1; script < 9; script += 1)
    await engine.send('Page.removeScriptToEvaluateOnNewDocument', { identifier: `${script}` }).catch(() => {})
  await page.load('data:text/html,Left')
  await clickUntilShown()
  window.destroy()
})

test('a menu closes at the shortest press elsewhere, also where that takes no keyboard', async () => {
  const { X, root } = display
  const panel = X.AllocID()
  X.CreateWindow(panel, root, 1300, 800, 100, 100, 0, 0, 0, 0, { overrideRedirect: true })
  X.MapWindow(panel)
  for (let round = 0; round < 5; round += 1) {
    const closed = sheets.popUpMenu([{ label: 'Copy' }], app, { x: 10, y: 10 })
    await until(
      () => sheets.all().some((window) => window.state().visible),
      (shown) => shown,
    )
    execFileSync('xdotool', ['mousemove', '1350', '850', 'click', '1'])
    await closed
  }
  X.DestroyWindow(panel)
})

test('a menu is walked by keys, while its window stays the active one; its rows act once it is closed', async () => {
  const done: string[] = []
  const left: string[] = []
  await app.page.load('data:text/html,<input autofocus>')
  await until(app.page.focused, Boolean)
  const offs = [app.on('blur', () => left.push('window')), app.page.on('blur', () => left.push('page'))]
  const row = (label: string, more: Partial<MenuItem> = {}) => ({ label, click: () => void done.push(label), ...more })
  const rows = [row('Copy'), row('Off', { enabled: false }), { label: 'More', items: [row('First'), row('Second')] }]
  const closed = sheets.popUpMenu(rows, app, { x: 10, y: 10 }).then(() => done.push('closed'))
  press('Down', 'Down', 'Right') // before it is there
  await shown(2)
  await until(
    () => sheets.all()[1]?.page.run(`document.querySelector('.marked')?.innerText.trim()`),
    (marked) => marked === 'First',
  )
  press('s', 'Return')
  await closed
  await until(
    () => done.length,
    (count) => count === 2,
  )
  assert.deepEqual(done, ['closed', 'Second'])
  await shown(0)

  const cancelled = sheets.popUpMenu(rows, app, { x: 10, y: 10 })
  await shown(1)
  press('Escape')
  await cancelled
  assert.equal(done.length, 2)
  press('x')
  await until(
    () => app.page.run(`document.querySelector('input').value`),
    (typed) => typed === 'x',
  )
  assert.deepEqual(left, [])
  for (const off of offs) off()
})

test('in Persian, a menu leads leftward, by its arrows, its keys and the mouse', async (t) => {
  texts.direction = 'rtl'
  t.after(() => {
    texts.direction = 'auto'
  })
  const rows = [{ label: 'رونوشت' }, { label: 'بیشتر', items: [{ label: 'یکم' }] }]
  const closed = sheets.popUpMenu(rows, app, { x: 400, y: 10 })
  await shown(1)
  const [menu, inner] = [0, 1].map((depth) => () => sheets.all()[depth] as AppWindow)
  assert.ok(menu && inner)
  const isBeside = () => inner().box().x + inner().box().width <= menu().box().x + 4
  press('Down', 'Down', 'Left')
  await shown(2)
  assert.ok(isBeside())
  press('Right')
  await shown(1)
  const { x, y } = menu().box()
  execFileSync('xdotool', [
    'mousemove',
    `${x + 60}`,
    `${y + 20}`,
    'sleep',
    '0.2',
    'mousemove',
    `${x + 62}`,
    `${y + 50}`,
  ])
  await shown(2)
  assert.ok(isBeside())
  press('Escape', 'Escape')
  await closed
})

test('whoever has pages read out to them hears menus row by row, then the page again, and boxes from their beginning', async () => {
  isRead = true
  await app.page.load(`data:text/html,<input autofocus><script>heard = []
    for (const name of ['blur', 'focus']) addEventListener(name, () => heard.push(name))</script>`)
  await goTo(app)
  await until(app.page.focused, Boolean)
  await app.page.run('heard = []')
  /** What has the keyboard in the window on top, by what the engine tells others of it. */
  const read = (name: string) => async () => {
    const window = sheets.all().findLast((one) => one.state().visible)
    const active =
      '[document.hasFocus(), document.activeElement.ariaLabel || document.activeElement.innerText.trim()].join()'
    return until(
      () => window?.page.run(active),
      (found) => found === `true,${name}`,
    )
  }
  const rows = [{ label: 'Copy' }, { label: 'More', items: [{ label: 'First' }, { label: 'Second' }] }]
  const closed = sheets.popUpMenu(rows, app, { x: 10, y: 10 })
  await shown(1)
  press('Down')
  await read('Copy')()
  press('Down')
  await read('More')()
  press('Right')
  await shown(2)
  await read('First')()
  press('Left')
  await shown(1)
  await read('More')()
  press('Escape')
  await closed
  await until(
    () => app.page.run('heard.join()'),
    (heard) => heard === 'blur,focus',
  )
  isRead = false

  const asked = sheets.ask({ kind: 'question', message: 'Let them listen?', buttons: ['Yes', 'No'], cancel: 1 }, app)
  const box = await shown(1)
  const order = await box.page.run(`new Promise((done) => {
    const heard = [document.activeElement.role]
    addEventListener('focusin', ({ target }) => target.matches('button') && done([...heard, target.innerText]))
  })`)
  box.close()
  assert.equal(await asked, 1)
  assert.deepEqual(order, ['alertdialog', 'Yes'])
})

test('a menu hears the person’s click also where the page has a picker open under it, or asks how to print it', async () => {
  await app.page.load('data:text/html,<body style="margin:0"><input type="color">')
  await until(app.page.focused, Boolean)
  const expression = `document.querySelector('input').showPicker()`
  await (await session(app)).send('Runtime.evaluate', { expression, userGesture: true })
  const left = new AbortController()
  for (const asks of ['', 'for a file', 'how to print']) {
    const chosen = new Promise<void>((click) => {
      void sheets.popUpMenu([{ label: 'Leave this server', click }], app, { x: 10, y: 30 })
    })
    const { x, y } = (await shown(1)).box()
    if (asks === 'for a file') {
      void sheets.pickFiles({ many: false, folder: false, accept: '' }, app, left.signal)
      await delay(500)
    }
    if (asks === 'how to print') {
      await app.page.run('void setTimeout(print)')
      await until(
        () => app.state().focused,
        (focused) => !focused,
      )
      await delay(200)
    }
    execFileSync('xdotool', ['mousemove', `${x + 40}`, `${y + 20}`, 'click', '1'])
    await chosen
    left.abort()
  }
  execFileSync('xdotool', ['search', '--onlyvisible', '--name', '^Print$', 'windowfocus', '--sync'])
  press('Escape')
  await app.page.run('0')
})

test('in full screen a menu opens in the window’s corner, over it, also where a panel has that place', async () => {
  const { X, root, atom, ask, setNumbers } = display
  const panel = X.AllocID()
  X.CreateWindow(panel, root, 0, 0, 1400, 30, 0, 0, 0, 0, {})
  setNumbers(panel, await atom('_NET_WM_STRUT'), X.atoms.CARDINAL, [0, 0, 30, 0])
  X.MapWindow(panel)
  const area = await atom('_NET_WORKAREA')
  await until(
    async () => (await display.property(root, area))?.readUInt32LE(4),
    (top) => top === 30,
  )
  app.set('full-screen')
  await until(
    () => app.box().height,
    (height) => height === 900,
  )
  await goTo(app)
  const closed = sheets.popUpMenu([{ label: 'Copy' }], app, { x: 0, y: 0 })
  const { x, y } = (await shown(1)).box()
  assert.deepEqual([x, y], [0, 0])
  const onTop = await ask<{ children: number[] }>((done) => X.QueryTree(root, done))
  assert.ok(display.owns(onTop.children.at(-1) ?? 0))
  press('Escape')
  await closed
  app.set('normal')
  X.DestroyWindow(panel)
})

test('a menu shows once its page is as large as it, so that nothing is cut off', async () => {
  for (const count of [2, 9, 3, 12]) {
    const rows = Array.from({ length: count }, (_, index) => ({ label: 'wide '.repeat(count) + index }))
    const closed = sheets.popUpMenu(rows, app, { x: 10, y: 10 })
    const menu = await shown(1)
    const { width, height } = menu.box()
    assert.deepEqual(await menu.page.run('[innerWidth, innerHeight]'), [width, height])
    press('Escape')
    await closed
    await shown(0)
  }
})

test('menus and boxes are as large as the page of their window, and whole on the screen', async (t) => {
  t.after(() => app.page.setZoom(1))
  const question = { kind: 'question', message: 'Let them listen?', detail: 'They hear all. '.repeat(30) } as const
  const widths = []
  for (const zoom of [1, 2, 5]) {
    app.page.setZoom(zoom)
    const chosen = new Promise<string>((choose) => {
      const rows = ['Copy', 'Leave this server'].map((label) => ({ label, click: () => choose(label) }))
      void sheets.popUpMenu(rows, app, { x: 10, y: 10 })
    })
    const menu = (await shown(1)).box()
    execFileSync('xdotool', ['mousemove', `${menu.x + 40}`, `${menu.y + menu.height - 20 * zoom}`, 'click', '1'])
    assert.equal(await chosen, 'Leave this server')
    await shown(0)

    const answer = sheets.ask({ ...question, buttons: ['Yes', 'No'] }, app)
    const box = await shown(1)
    const lost = `[...document.querySelectorAll('button')].filter((button) => {
      const { right, bottom } = button.getBoundingClientRect()
      return right > innerWidth || bottom > innerHeight
    }).length`
    await until(
      () => box.page.run(lost),
      (count) => count === 0,
    )
    widths.push([menu.width, box.box().width])
    box.close()
    await answer
  }
  assert.deepEqual(widths, [
    [180, 500],
    [360, 1000],
    [900, 1388],
  ])
})

test('a file is saved under the typed name, and another replaced only when the person agrees', async () => {
  await mkdir(join(home, 'Letters'))
  await writeFile(join(home, 'Letters', 'old.txt'), '')
  const filters = [{ name: 'Text', extensions: ['txt'] }]
  const picked = sheets.pickSavePath({ title: 'Save', name: 'report.txt', startIn: join(home, 'Gone'), filters }, app)
  const picker = await shown(1)
  await pause(picker)
  const write = async (name: string) => {
    await picker.page.run(`document.querySelector('#name').select()`)
    await (await session(picker)).send('Input.insertText', { text: name })
    await type(picker, 'Enter')
  }
  await write('Nowhere/a')
  await until(
    () => picker.page.run(`document.querySelector('#note').innerText`),
    (note) => note === 'There is no folder “Nowhere”.',
  )
  await write('Letters/old')
  await type(await shown(2), 'Escape')
  await shown(1)
  await write('Letters/new')
  assert.equal(await picked, join(home, 'Letters', 'new.txt'))
})

test('files of the wanted kind are chosen by keys and mouse, several at once', async () => {
  await mkdir(join(home, 'Pictures'))
  for (const name of ['a.png', 'b.png', 'c.txt', 'd.png']) await writeFile(join(home, 'Pictures', name), '')
  const picked = sheets.pickFiles({ many: true, folder: false, accept: '.png' }, app)
  const picker = await shown(1)
  const rows = (names: string) =>
    until(
      () => picker.page.run(`[...document.querySelectorAll('.row')].map((row) => row.innerText).join()`),
      (found) => found === names,
    )
  // Keys pressed before that are the window's below.
  await until(() => picker.page.run(`document.hasFocus() && document.body.innerText.includes('Pictures')`), Boolean)
  await pause(picker)
  press('p', 'Return')
  await rows('a.png,b.png,d.png')
  await picker.page.run(`void (document.querySelector('.row').isKept = true)`)
  press('Down', 'shift+Down')
  await until(
    () => picker.page.run(`document.querySelectorAll('[aria-selected=true]').length`),
    (chosen) => chosen === 2,
  )
  // Drawn anew, it would be read out anew.
  assert.equal(await picker.page.run(`document.querySelector('.row').isKept`), true)
  press('Return')
  assert.deepEqual(
    await picked,
    ['a.png', 'b.png'].map((name) => join(home, 'Pictures', name)),
  )

  const left = new AbortController()
  const none = sheets.pickFiles({ many: false, folder: true, accept: '' }, app, left.signal)
  const { page } = await shown(1)
  // All that is in a folder is given away only when the person pointed at it.
  await until(() => page.run(`document.querySelector('#finish').disabled`), Boolean)
  // The files are there, though none of them can be chosen.
  assert.equal(await page.run(`document.querySelector('#list.empty').dataset.empty`), 'Only files here')
  // They may still have taken it for a place to save something.
  await page.run(`{
    const path = document.querySelector('#path')
    path.value = '../Letters'
    path.dispatchEvent(new Event('input', { bubbles: true }))
    document.querySelector('#finish').click()
  }`)
  const question = await shown(2)
  assert.match(String(await question.page.run('document.body.innerText')), /Let this page read all of “Letters”/)
  await type(question, 'Escape')
  await shown(1)
  left.abort()
  assert.deepEqual(await none, [])
})

test('whoever is pressing away as a box opens answers it only once they have paused', async () => {
  const answers: number[] = []
  const question = { kind: 'question', message: 'Let them listen?', buttons: ['Yes', 'No'], cancel: 1 } as const
  const answer = sheets.ask(question, app).then((button) => answers.push(button))
  const box = await shown(1)
  for (let times = 0; times < 5; times += 1) await type(box, 'Enter')
  // A page can have the person press for long, and again.
  const yes = `{ const { x, y } = document.querySelector('.main').getBoundingClientRect(); [x + 9, y + 9] }`
  const [x, y] = (await box.page.run(yes)) as [number, number]
  const mouse = async (type: 'mousePressed' | 'mouseReleased', button: 'left' | 'right' = 'left') =>
    // The box can be gone before it says that it was pressed.
    (await session(box)).send('Input.dispatchMouseEvent', { type, x, y, button, clickCount: 1 }).catch(() => {})
  await mouse('mousePressed')
  await pause(box)
  await mouse('mouseReleased')
  await pause(box)
  // A key that is held down is no pause either.
  await (await session(box)).send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'a', autoRepeat: true })
  await type(box, 'Enter')
  // This press ends without a click.
  await mouse('mousePressed', 'right')
  await mouse('mouseReleased', 'right')
  assert.deepEqual(answers, [])
  await pause(box)
  await mouse('mousePressed')
  await mouse('mouseReleased')
  await answer
  assert.deepEqual(answers, [0])
})

test('a box that came before its window stands over that one', async () => {
  app.hide()
  const answer = sheets.ask({ kind: 'info', message: 'It can’t be reached', buttons: ['OK'] }, app)
  const box = await shown(1)
  app.show()
  await until(() => app.state().visible && box.state().focused, Boolean)
  await pause(box)
  press('Return')
  assert.equal(await answer, 0)
})

test('what the person types elsewhere answers no box, which has the keyboard once they come to its window, and no menu opens', async () => {
  const elsewhere = other()
  await goTo(elsewhere)
  await new Promise((left) => setTimeout(left, 200))
  const answers: number[] = []
  const ask = () =>
    sheets.ask({ kind: 'question', message: 'Let them listen?', buttons: ['Yes', 'No'] }, app).then((button) => {
      answers.push(button)
    })
  const first = ask()
  const box = await shown(1)
  await pause(box)
  press('a', 'Return')
  assert.deepEqual([elsewhere.state().focused, answers], [true, []])
  await sheets.popUpMenu([{ label: 'Forget it' }], app)
  assert.equal(sheets.all().filter((window) => window.state().visible).length, 1)
  elsewhere.destroy()
  app.focus()
  await until(() => box.state().focused, Boolean)
  await pause(box)
  press('Return')
  await first

  // The next one comes while nobody has the keyboard.
  const second = ask()
  const next = await shown(1)
  await until(() => next.state().focused, Boolean)
  await pause(next)
  press('Return')
  await second
})

test('a box is there to be answered also after the engine was started again', async () => {
  const answer = sheets.ask({ kind: 'question', message: 'Sure?', buttons: ['Yes', 'No'], cancel: 1 }, app)
  const { page } = await shown(1)
  const loaded = new Promise((done) => page.on('finished', () => done(undefined)))
  app.page.reload() // cut short, which must trouble nobody
  await session(app)
  endEngine()
  await loaded
  await until(
    // The first load may only have finished just before the engine ended.
    () => page.run('document.body.innerText').catch(() => ''),
    (text) => String(text).includes('Sure?'),
  )
  await page.run(`document.querySelector('.main').click()`)
  assert.equal(await answer, 0)
})

test('a menu hears the person’s press while the engine stands still, and the next one opens once it was started again', async () => {
  await goTo(app)
  const chosen = new Promise<string>((choose) => {
    const [copy, leave] = ['Copy', 'Leave this server'].map((label) => ({ label, click: () => choose(label) }))
    void sheets.popUpMenu([copy, { kind: 'separator' }, leave] as MenuItem[], app)
  })
  const { x, y, height } = (await shown(1)).box()
  endEngine('SIGSTOP')
  execFileSync('xdotool', ['mousemove', `${x + 40}`, `${y + height - 20}`, 'click', '1'])
  assert.equal(await chosen, 'Leave this server')
  await shown(0)
  const closed = sheets.popUpMenu([{ label: 'Go on' }], app)
  await delay(500)
  endEngine()
  await shown(1)
  press('Escape')
  await closed
})

/** Presses keys on the keyboard, for whatever has it. */
const press = (...keys: string[]) => execFileSync('xdotool', ['key', ...keys])

/** On a busy computer, the window manager may still be taking them from the last window to another one. */
const goTo = (window: AppWindow) =>
  until(() => {
    window.focus()
    return window.state().focused
  }, Boolean)

/** The person reads what a box says. */
async function pause({ page }: AppWindow) {
  await page.run('0') // by now it knows that it shows
  await new Promise((done) => setTimeout(done, 600))
}

const session = (window: AppWindow) => (window.page as EnginePage).session()

/** Presses a key as the person would; `held` are the modifiers under it. */
async function type(window: AppWindow, key: string, held = 0) {
  const codes: Record<string, number> = { Enter: 13, Escape: 27, ArrowRight: 39, ArrowDown: 40, F5: 116, ф: 65 }
  const text = key === 'Enter' ? '\r' : key.length === 1 && !held ? key : undefined
  const windowsVirtualKeyCode = codes[key] ?? key.toUpperCase().charCodeAt(0)
  const press = { key, modifiers: held, windowsVirtualKeyCode, ...(text && { text }) }
  const page = await session(window)
  // A key can end the page that it is pressed in.
  await page.send('Input.dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', ...press }).catch(() => {})
  page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...press })
}

/** The window opened last, once there are as many of the layer's own to be seen. */
async function shown(count: number): Promise<AppWindow> {
  const seen = () => sheets.all().filter((window) => window.state().visible)
  await until(
    () => seen().length,
    (found) => found === count,
  )
  return seen().at(-1) as AppWindow
}
