import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { after, afterEach, test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import type { ContextMenu, InputReport } from '../../../pages.ts'
import { until } from '../../display/test-screen.ts'
import { createEnginePictures } from '../../pictures/engine-pictures.ts'
import { createPictures } from '../../pictures/pictures.ts'
import type { EnginePage } from '../engine-page.ts'
import { ownWorld } from './own-world.ts'
import { startSite } from './sample-site.ts'

const at = 'position: absolute; width: 100px; height: 50px; border: 0; padding: 0; margin: 0'
/** Three pixels wide and two high. */
const red = 'iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAIAAAASFvFNAAAAEElEQVR42mP4z8AAQQxwFgBB0gX7b/EWxwAAAABJRU5ErkJggg=='
const hide = `for (const kind of ['pointerdown', 'mousedown'])
  addEventListener(kind, (event) => event.stopImmediatePropagation(), true)`
const documents = {
  '/things': `<style>a, img, input, b, p, iframe { ${at} } body { margin: 0 }</style>
    <a href="/there"><img alt="" src="OTHER/red.png"></a>
    <input value="some words" style="left: 100px">
    <form><input type="hidden" name="matches"><input type="hidden" name="dispatchEvent">
    <b style="left: 200px" oncontextmenu="event.preventDefault()">mine</b>
    <p style="left: 300px" oncontextmenu="event.stopPropagation()">yours</p></form>
    <iframe src="OTHER/field" style="left: 100px; top: 100px; width: 300px; height: 200px"></iframe>`,
  '/files': `<form><input type="file" style="${at}"><input type="file" style="${at}; left: 100px" multiple accept="image/*">
    <input type="file" style="${at}; left: 200px" webkitdirectory></form>`,
  '/field': `<textarea style="${at}; left: 50px; top: 50px">inside</textarea>`,
  '/hides': `<script>${hide}</script>`,
  '/red.png': red,
  '/worker.js': '',
  '/working.js': `postMessage(0); onmessage = () => fetch('/by-worker').catch(() => {}).then(() => postMessage(0))`,
  '/sharing.js': `onconnect = ({ ports: [port] }) => {
    port.onmessage = () => fetch('/by-shared-worker').catch(() => {}).then(() => port.postMessage(0))
    port.postMessage(0)
  }`,
  '/loading': '<img src="/never">',
  '/tall': '<body style="margin: 0; height: 5000px; background: linear-gradient(red 50%, lime 50%)">',
}
const signIn = Promise.withResolvers<void>()
const {
  site,
  other,
  asked,
  copied,
  wishes,
  picks,
  notes,
  broughtBack,
  engine,
  open: openPage,
  stop,
} = await startSite(documents, (path) => (path === '/signed-in' ? signIn.promise : undefined))
after(stop)

/** Each page that stays open has the engine do more for all others. */
const opened = new Set<EnginePage>()
function open() {
  const page = openPage()
  opened.add(page)
  return page
}
afterEach(() => {
  for (const page of opened) if (page.alive()) page.close()
  opened.clear()
})

async function click(page: EnginePage, x: number, y: number, button: 'left' | 'right' = 'left') {
  const session = await page.session()
  for (const type of ['mousePressed', 'mouseReleased'] as const)
    await session.send('Input.dispatchMouseEvent', { type, x, y, button, clickCount: 1 })
}

/** A page hears no click before it has painted, nor while the engine's own question closes: a person clicks again. */
async function clickUntilHeard(page: EnginePage, x: number, y: number) {
  await page.run(`heard = false; addEventListener('pointerdown', () => void (heard = true), true)`)
  await clickUntil(page, x, y, 'heard')
}

function clickUntil(page: EnginePage, x: number, y: number, isSo: string) {
  return until(async () => {
    await click(page, x, y)
    await page.run('new Promise((done) => setTimeout(done, 50))')
    return page.run(isSo)
  }, Boolean)
}

/** Runs scripts where those of the features run, in the document that is there now. */
async function ownWorldOf(page: EnginePage) {
  const session = await page.session()
  const { frameTree } = await session.send('Page.getFrameTree')
  const world = { frameId: frameTree.frame.id, worldName: ownWorld }
  const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', world)
  return (expression: string) => session.send('Runtime.evaluate', { contextId, expression, awaitPromise: true })
}

const sizeOf = (png: Uint8Array | undefined) => {
  const bytes = Buffer.from(png ?? [])
  return [bytes.readUInt32BE(16), bytes.readUInt32BE(20)]
}

// First: the page that loads without end is the app's first one, too.
test('no page leads the person’s next click to another site by keeping the one before from the app', async () => {
  const anew = `document.open(); ${hide}; document.write('pressed here'); document.close()`
  for (const [path, script] of [
    ['/loading', ''],
    ['/hides', ''],
    ['/hides', anew],
  ] as const) {
    const page = open()
    const ready = new Promise((done) => page.on('document-ready', done as () => void))
    page.load(site + path)
    await ready
    await page.run(script)
    if (path === '/loading') await clickUntilHeard(page, 100, 75)
    else await click(page, 100, 75)
    await page.load(`${other}/field`)
    const inWorld = await ownWorldOf(page)
    await inWorld('performance.now = () => 0')
    await page.run(`globalThis.heard = []; onclick = onmouseover = ({ type }) => void heard.push(type)`)
    const session = await page.session()
    await until(async () => {
      for (const x of [300, 100]) await session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y: 75 })
      return page.run('heard.length')
    }, Boolean)
    await click(page, 100, 75)
    assert.doesNotMatch(String(await page.run('heard.join()')), /click/, path + script)
  }
})

test('the app hears that a server is asked only once the person’s sign-in there is known', async () => {
  const page = open()
  const told: string[] = []
  for (const step of ['started', 'asked'] as const) page.on(step, () => told.push(step))
  page.guard(() => true)
  const loaded = page.load(`${site}/signed-in`)
  await until(() => told.length, Boolean)
  await page.session().then((session) => session.send('Target.getTargetInfo'))
  assert.deepEqual(told, ['started'])
  signIn.resolve()
  await loaded
  assert.deepEqual(told, ['started', 'asked'])
  page.close()
})

test('the app hears of the right clicks that a page leaves alone, with all there is to know', async () => {
  const page = open()
  const menus: ContextMenu[] = []
  page.on('context-menu', (menu) => menus.push(menu))
  await page.load(`${site}/things`)
  await page.run(`document.querySelector('a').dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))`)
  await clickUntilHeard(page, 250, 20)
  await click(page, 250, 20, 'right')
  await click(page, 350, 20, 'right')
  await click(page, 20, 10, 'right')
  await click(page, 120, 20)
  page.edit('selectAll')
  await click(page, 120, 20, 'right')
  // Until the frame has painted, the page around it gets its clicks.
  await until(
    async () => {
      await click(page, 180, 180, 'right')
      return menus.at(-1)?.frame.main
    },
    (isMain) => isMain === false,
  )
  menus.splice(3, menus.length - 4)

  const facts = menus.map(({ x, y, link, media, source, hasPicture, selection, editable, frame, can }) => [
    [x, y, frame.url()],
    [link, media, source, hasPicture],
    [selection, editable, can.copy, can.paste, can.selectAll],
  ])
  assert.deepEqual(facts, [
    [
      [350, 20, `${site}/things`],
      ['', 'none', '', false],
      ['', false, false, false, true],
    ],
    [
      [20, 10, `${site}/things`],
      [`${site}/there`, 'image', `${other}/red.png`, true],
      ['', false, false, false, true],
    ],
    [
      [120, 20, `${site}/things`],
      ['', 'none', '', false],
      ['some words', true, true, true, true],
    ],
    [
      [180, 180, `${other}/field`],
      ['', 'none', '', false],
      ['', true, false, true, true],
    ],
  ])

  await page.run(`document.querySelector('a').href = 'data:,' + 'a'.repeat(4e7)`)
  await click(page, 20, 10, 'right')
  assert.equal((await until(() => menus[4], Boolean))?.link, '', 'a longer one would keep the menu from the person')

  await page.load('data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"><rect width="900" height="900"/></svg>')
  menus.length = 0
  await until(
    async () => {
      await click(page, 50, 20, 'right')
      return menus.length
    },
    (count) => count > 0,
  )
})

test('what the person does is reported with its point in the page, at any zoom and in frames', async () => {
  const page = open()
  const reports: InputReport[] = []
  page.on('input', (report) => reports.push(report))
  await page.load(`${site}/things`)
  const normal = await page.run('innerWidth')
  const session = await page.session()
  await session.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a', text: 'a' })
  page.edit('selectAll')
  await session.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x: 10, y: 20, deltaX: 0, deltaY: 5 })
  // Frames report by roads of their own, and one turn of the wheel can come in two parts.
  // The screen's own pointer may rest on the page.
  const done = () => reports.filter(({ type }) => type !== 'mouseMove')
  const points = () => Object.fromEntries(done().map(({ type, x, y }) => [type, [x, y]]))
  const right = { mouseDown: [180, 180], mouseUp: [180, 180], keyDown: [0, 0], wheel: [10, 20] }
  // A frame hears a little later than its page where the window stands.
  await until(
    async () => {
      await click(page, 180, 180)
      return points()
    },
    (all) => isDeepStrictEqual(all, right),
  )

  page.setZoom(2)
  await until(
    () => page.run('[devicePixelRatio, innerWidth].join()'),
    (now) => now === `2,${Number(normal) / 2}`,
  )
  await page.run(`onmousedown = ({ clientX, clientY }) => { globalThis.seen = [clientX, clientY].join() }`)
  await click(page, 350, 20)
  const pressed = await until(
    () => reports.findLast(({ type }) => type === 'mouseDown'),
    (last) => last?.x !== 180,
  )
  assert.equal(await page.run('seen'), `${pressed?.x},${pressed?.y}`)
  page.setZoom(1)
  await until(
    () => page.run('innerWidth'),
    (now) => now === normal,
  )
})

test('editing reaches the focused field, and a picture of another site the clipboard', async () => {
  const page = open()
  await page.load(`${site}/things`)
  await clickUntil(page, 120, 20, 'document.activeElement.localName === "input"')
  for (const [action, value] of [
    ['selectAll', 'some words'],
    ['cut', ''],
    ['paste', 'some words'],
    ['undo', ''],
    ['redo', 'some words'],
    ['selectAll', 'some words'],
    ['delete', ''],
    ['pasteAndMatchStyle', 'some words'],
  ] as const) {
    page.edit(action)
    await until(
      () => page.run(`document.querySelector('input').value`),
      (now) => now === value,
    )
  }
  page.replaceMisspelling('swords')
  await until(
    () => page.run(`document.querySelector('input').value`),
    (now) => now === 'some swords',
  )

  page.copyPictureAt({ x: 20, y: 10 })
  const [png] = await until(
    () => copied,
    ({ length }) => length === 1,
  )
  assert.deepEqual(sizeOf(png), [3, 2])
})

test('a photo that comes from anywhere is read no larger than it is needed', async () => {
  const drawing = createEnginePictures({ openPage: open })
  const pictures = createPictures(drawing)
  const photo = pictures.fromPixels(new Uint8Array(600 * 300 * 4).fill(255), { width: 600, height: 300 })
  const [jpeg, none] = [await photo.jpeg(80), Buffer.from('<html>')]
  assert.equal(pictures.read(jpeg).empty(), true)
  for (const from of [jpeg, photo.png()])
    assert.deepEqual((await pictures.readSmall(from, 200)).size(), { width: 200, height: 100 })
  assert.equal((await pictures.readSmall(none, 200)).empty(), true)
})

test('a page is captured where it is scrolled to, also out of sight', async () => {
  const page = open()
  await page.load(`${site}/tall`)
  await page.run('scrollTo(0, 2490)')
  assert.deepEqual(sizeOf((await page.capture()).png()), await page.run('[innerWidth, innerHeight]'))
  const surface = await page.surface()
  surface.park()
  // The upper half of this box is red and the lower one green, so it is no picture of one colour.
  const there = (await page.capture({ x: 0, y: 0, width: 30, height: 20 })).png()
  const below = (await page.capture({ x: 0, y: 20, width: 30, height: 20 })).png()
  assert.deepEqual(
    [sizeOf(there), sizeOf(below)],
    [
      [30, 20],
      [30, 20],
    ],
  )
  assert.notDeepEqual(there, below)
})

test('a link within a sandboxed document leads there, however early it is followed', async () => {
  const page = open()
  await page.load(`${site}/things`)
  const srcdoc = `<base href="about:srcdoc"><a href="#end"></a><div style="height: 3000px"></div><p id="end"></p><script>
    document.links[0].click()
    const look = () => scrollY || performance.now() > 5000 ? parent.postMessage(scrollY > 0, '*') : setTimeout(look, 20)
    look()</script>`
  const reached = await page.run(`(async () => {
    const reached = []
    while (reached.length < 8) {
      const frame = Object.assign(document.createElement('iframe'), { srcdoc: ${JSON.stringify(srcdoc)}, sandbox: 'allow-scripts' })
      document.body.append(frame)
      reached.push(await new Promise((done) => { onmessage = ({ data }) => done(data) }))
      frame.remove()
    }
    return reached
  })()`)
  assert.deepEqual(reached, Array(8).fill(true))
})

test('a debugger has a session of its own, and answers the questions that it is told of', async () => {
  const page = open()
  await page.load(`${site}/things`)
  assert.equal(await page.run('[alert("!"), confirm("?"), prompt("?")].join()'), ',false,')
  const { debug } = page
  const told: string[] = []
  const below: string[] = []
  debug.on('message', ({ method, params, session }) => {
    told.push(method)
    if (method === 'Target.attachedToTarget') below.push((params as { sessionId: string }).sessionId)
    if (method === 'Runtime.consoleAPICalled') told.push(session)
  })
  debug.on('detached', () => told.push('detached'))
  await assert.rejects(debug.command('Page.enable'), /No debugger/)
  await debug.attach()
  await page.load(`${site}/things`)
  await assert.rejects(debug.command('No.such'), { message: `'No.such' wasn't found`, code: -32601 })

  await debug.command('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true })
  const [frame] = await until(
    () => below,
    ({ length }) => length === 1,
  )
  assert.deepEqual(await debug.command('Runtime.evaluate', { expression: 'location.pathname' }, frame), {
    result: { type: 'string', value: '/field' },
  })
  await debug.command('Page.enable')
  const answer = page.run('prompt("?")')
  await until(
    () => told,
    (all) => all.includes('Page.javascriptDialogOpening'),
  )
  await debug.command('Page.handleJavaScriptDialog', { accept: true, promptText: 'yes' })
  assert.equal(await answer, 'yes')
  page.close()
  await until(
    () => told.at(-1),
    (last) => last === 'detached',
  )
})

test('a download is saved wherever it comes from, and leaves the page where it is', async () => {
  const page = open()
  page.guard(() => false)
  await page.load(`${site}/things`)
  const root = await engine.root()
  const begun: string[] = []
  root.on('Browser.downloadWillBegin', ({ url }) => begun.push(url))
  for (const [asks, gets] of [
    ['SITE/one', `${site}/one`],
    ['OTHER/two', `${other}/two`],
    ['SITE/to?OTHER/three', `${other}/three`],
  ] as const) {
    page.download(asks.replaceAll('SITE', site).replaceAll('OTHER', other))
    await until(
      () => begun.at(-1),
      (last) => last === gets,
    )
    assert.ok(asked.at(-1)?.headers.referer?.startsWith(site))
  }
  assert.equal(await page.run('location.href'), `${site}/things`)
})

test('a page that stops answering is told of, and so is its return', async () => {
  const page = open()
  await page.load(`${site}/things`)
  const told: string[] = []
  for (const event of ['hung', 'back-again'] as const) page.on(event, () => told.push(event))
  await page.run('{ const end = Date.now() + 2500; while (Date.now() < end); }')
  await until(
    () => told.join(),
    (all) => all.startsWith('hung,back-again'),
  )
})

test('a page doesn’t hang while the person is asked how to print it, but does if it stands still after that; one that asks without end is ended', async () => {
  const page = open()
  await page.load(`${site}/things`)
  const told: string[] = []
  const dialog = ['search', '--onlyvisible', '--name', '^Print$']
  const isOpen = () => spawnSync('xdotool', dialog).status === 0
  await page.run(`void setTimeout(() => { print(); const end = Date.now() + 2500; while (Date.now() < end); })`)
  await until(isOpen, Boolean)
  // A busy engine takes a while to open it, in which the page stands still already.
  page.on('hung', () => told.push('hung'))
  const answer = page.run('1').then(() => told.push('answered'))
  await new Promise((waited) => setTimeout(waited, 1500))
  assert.deepEqual(told, [])
  await until(
    () => {
      // It takes keys only a moment after it can be seen.
      spawnSync('xdotool', [...dialog, 'windowfocus', 'key', 'Escape'])
      return isOpen()
    },
    (open) => !open,
  )
  await answer
  assert.deepEqual(told, ['hung', 'answered'])

  // One that asks without end would keep the person from the app's menu, also if it does so by their right clicks.
  let ended = false
  const end = () => {
    ended = true
  }
  page.on('gone', end)
  // On a busy computer, a frame that goes as its dialog opens can take the whole engine along.
  const off = engine.onDown(end)
  await page.run(`void setInterval(() => {
    const frame = document.body.appendChild(document.createElement('iframe'))
    frame.contentWindow.print()
    frame.remove()
  }, 20)`)
  await until(() => {
    click(page, 350, 20, 'right').catch(() => {})
    spawnSync('xdotool', [...dialog, 'windowfocus', 'key', 'Escape'])
    return ended
  }, Boolean)
  off()
})

test('a page that renames or moves itself without end is ended, whether it answers or not, and no other that is at work', async () => {
  const innocent = open()
  await innocent.load(`${other}/tall`)
  const work = 'const end = Date.now() + 95; while (Date.now() < end)'
  await innocent.run(`void setInterval(() => { ${work} document.body.offsetHeight }, 100)`)
  // Slow enough for the engine to tell of the end soon.
  const rename = '{ const end = performance.now() + 0.2; while (performance.now() < end); document.title = end }'
  for (const flood of [
    `setInterval(() => { for (let n = 0; n < 50; n += 1) ${rename} }, 0)`,
    `setTimeout(() => { for (let n = 0; ; n += 1) document.title = n }, 0)`,
    `setInterval(() => { location.hash = performance.now() + 'x'.repeat(90_000) }, 50)`,
  ]) {
    const page = open()
    await page.load(`${site}/things`)
    assert.equal(await page.run(`location.hash = 'x'.repeat(200_000); location.hash`), '')
    const end = new Promise((done) => page.on('gone', done))
    await page.run(`void ${flood}`)
    assert.equal(((await end) as { reason: string }).reason, 'crashed')
  }
  assert.equal(await innocent.run('location.href'), `${other}/tall`)
  innocent.close()
})

test('an app in a frame that moves itself without end is ended alone, and not the page around it', async () => {
  const page = open()
  await page.load(`${site}/things`)
  const flood = `<script>setInterval(() => {
    location.hash = performance.now() + 'x'.repeat(300_000)
    parent.postMessage(0, '*')
  }, 5)</script>`
  await page.run(`{
    addEventListener('message', () => { window.last = performance.now() })
    const frame = document.body.appendChild(document.createElement('iframe'))
    frame.sandbox = 'allow-scripts'
    frame.srcdoc = ${JSON.stringify(flood)}
  }`)
  await until(
    () => page.run('performance.now() - window.last'),
    (silent) => Number(silent) > 1000,
  )
})

test('a sandboxed frame never has peer connections, also where the app’s extension can’t run', async () => {
  const page = open()
  await page.load(`${site}/things`)
  const inner = `<script>parent.postMessage(typeof RTCPeerConnection, '*')</script>`
  const app = `<!doctype html><html class="app"><script>
    const own = [typeof RTCPeerConnection, document.documentElement.className, document.scripts.length]
    onmessage = ({ data }) => parent.postMessage([...own, data].join(), '*')
  </script><iframe srcdoc="${inner}"></iframe>`
  const seen = await page.run(`(async () => {
    const seen = new Set()
    for (let round = 0; round < 9; round += 1) {
      const frame = document.createElement('iframe')
      if (round % 2) frame.srcdoc = ${JSON.stringify(app)}
      else frame.setAttribute('srcdoc', ${JSON.stringify(app)})
      frame.sandbox = 'allow-scripts'
      const said = new Promise((done) => { onmessage = ({ data }) => done(data) })
      document.body.append(frame)
      seen.add(await said)
      seen.add(frame.srcdoc === ${JSON.stringify(app)})
      if (round % 3) frame.remove()
    }
    return [...seen]
  })()`)
  assert.deepEqual(seen, ['undefined,app,1,undefined', true])

  const markup = `<iframe sandbox="allow-scripts" srcdoc="${inner}"></iframe>`
  await page.run(`{
    globalThis.last = new Map()
    onmessage = ({ source, data }) => source && last.set(source, data)
    document.body.insertAdjacentHTML('beforeend', ${JSON.stringify(markup.repeat(8))})
  }`)
  await until(
    () => page.run(`[...last.values()].join()`),
    (all) => all === Array(8).fill('undefined').join(),
  )

  const same = await page.run(`new Promise((done) => {
    const frame = document.body.appendChild(document.createElement('iframe'))
    frame.onload = () => done(frame.contentDocument.body.textContent)
    frame.srcdoc = 'mine'
  })`)
  assert.equal(same, 'mine')

  // A page may take only texts that it vouches for.
  const careful = await page.run(`new Promise((done) => {
    const rule = { httpEquiv: 'Content-Security-Policy', content: "require-trusted-types-for 'script'" }
    document.head.append(Object.assign(document.createElement('meta'), rule))
    const own = trustedTypes.createPolicy('own', { createHTML: (text) => text })
    const frame = Object.assign(document.createElement('iframe'), { sandbox: 'allow-scripts' })
    onmessage = ({ source }) => source === frame.contentWindow && done(frame.isConnected)
    document.body.append(frame)
    frame.srcdoc = own.createHTML(${JSON.stringify(`<script>setInterval(() => parent.postMessage(0, '*'), 300)</script>`)})
    document.body.append('more')
    setTimeout(() => done('gone'), 3000)
  })`)
  assert.equal(careful, true)
})

test('a frame that hangs as its page is left doesn’t keep it from loading again', async () => {
  const page = open()
  await page.load(`${site}/field`)
  const hangs = `<script>
    for (let each = 0; each < 50; each += 1) addEventListener('beforeunload', () => { while (true); })
    parent.postMessage(0, '*')
  </script>`
  await page.run(`new Promise((done) => {
    onmessage = done
    const frame = document.body.appendChild(document.createElement('iframe'))
    frame.sandbox = 'allow-scripts'
    frame.srcdoc = ${JSON.stringify(hangs)}
  })`)
  const again = new Promise((done) => page.on('finished', done))
  page.reload()
  await again
  page.close()
})

test('an app in a frame that was at work as its page was to be left goes on where the page stays', async () => {
  const page = open()
  await page.load(`${site}/field`)
  const works = `<script>
    onmessage = () => { for (const end = Date.now() + 3000; Date.now() < end; ); }
    setInterval(() => parent.postMessage(0, '*'), 50)
  </script>`
  await page.run(`new Promise((done) => {
    onmessage = ({ source }) => { heard += 1; working = source; done() }
    globalThis.heard = 0
    const frame = document.body.appendChild(document.createElement('iframe'))
    frame.sandbox = 'allow-scripts'
    frame.srcdoc = ${JSON.stringify(works)}
  })`)
  const left = page.load(`${site}/never`).catch(() => {})
  await page.run(`working.postMessage(0, '*')`)
  await new Promise((later) => setTimeout(later, 1500))
  await page.session().then((session) => session.send('Page.stopLoading'))
  await left
  const before = await page.run('heard')
  await until(
    () => page.run('heard'),
    (now) => now !== before,
  )
  page.close()
})

test('a document that asks something without end is ended alone, and not the page that shows it, nor a form that says much', async () => {
  const page = open()
  await page.load(`${site}/things`)
  let asked = 0
  let last = Number.POSITIVE_INFINITY
  const session = await page.session()
  session.on('Page.javascriptDialogOpening', () => {
    asked += 1
    last = performance.now()
  })
  const show = (script: string) => {
    const document = `%PDF-1.7
      1 0 obj <</Type /Catalog /Pages 2 0 R /OpenAction <</S /JavaScript /JS (${script})>> >> endobj
      2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
      3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 9 9]>> endobj
      trailer <</Root 1 0 R>>`
    return page.run(`{
      const file = new Blob([${JSON.stringify(document)}], { type: 'application/pdf' })
      document.body.append(Object.assign(document.createElement('iframe'), { src: URL.createObjectURL(file) }))
    }`)
  }
  await show(`for (var field = 0; field < 40; field++) app.alert('is missing')`)
  await until(
    () => asked,
    (all) => all === 40,
  )
  await show(`while (true) app.alert('again')`)
  await until(
    () => performance.now() - last,
    (silent) => asked > 40 && silent > 1000,
  )
  assert.equal(await page.run('location.pathname'), '/things')
})

test('a frame of somebody else’s doesn’t get what the person types beside it, also once they have pressed something there', async () => {
  const page = open()
  page.guard(() => true)
  await page.load(`${site}/field`)
  const greedy = `<input id="own"><script>
    let may = false
    const trying = setInterval(() => {
      own.focus()
      if (may !== navigator.userActivation.isActive) parent.postMessage((may = !may), '*')
    }, 10)
    setTimeout(() => parent.postMessage('runs', '*'), 200)
    onmessage = () => {
      clearInterval(trying)
      own.blur()
      parent.focus()
      for (const end = performance.now() + 1500; performance.now() < end; );
      own.focus()
      parent.postMessage('done', '*')
    }
  </script>`
  await page.run(`new Promise((done) => {
    addEventListener('message', ({ data }) => done(said = data))
    document.querySelector('textarea').select()
    const frame = document.body.appendChild(document.createElement('iframe'))
    frame.style = '${at}; left: 200px; top: 50px'
    frame.sandbox = 'allow-scripts'
    frame.srcdoc = ${JSON.stringify(greedy)}
  })`)
  const session = await page.session()
  const type = (text: string) => session.send('Input.insertText', { text })
  await type('a key')
  assert.equal(await page.run(`document.querySelector('textarea').value`), 'a key')

  const pressThere = () =>
    until(
      async () => {
        await click(page, 250, 75)
        return page.run('said')
      },
      (may) => may === true,
    )
  await pressThere()
  // The page's own click counts, also while the app is busy.
  await page.run(`onpointerdown = () => setTimeout(() => (counts = navigator.userActivation.isActive), 50)`)
  const clicked = click(page, 100, 75)
  await new Promise(setImmediate)
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 150)
  await clicked
  await until(() => page.run('globalThis.counts'), Boolean)
  await until(
    () => page.run('[said, document.activeElement.localName, navigator.userActivation.isActive].join()'),
    (now) => now === 'false,textarea,true',
  )
  await type(' more')
  assert.equal(await page.run(`document.querySelector('textarea').value.length`), 'a key more'.length)

  // While it is busy, it doesn't learn that they have left it.
  await pressThere()
  await page.run(`frames[0].postMessage('', '*'), new Promise((done) => setTimeout(done, 100))`)
  await click(page, 100, 75)
  await until(
    () => page.run('said'),
    (now) => now === 'done',
  )
  await page.run('new Promise((done) => setTimeout(done, 200))')
  assert.equal(await page.run('document.activeElement.localName'), 'textarea')

  // One that shares the page's process could take it as they leave, and nobody learn of that until all is written.
  const holding = `<input id="own"><script>
    own.focus()
    const { port1, port2 } = new MessageChannel()
    onblur = () => port2.postMessage('')
    port1.onmessage = () => {
      own.focus()
      for (const end = performance.now() + 500; performance.now() < end; );
    }
  </script>`
  const key = { key: 'Tab', code: 'Tab', windowsVirtualKeyCode: 9 }
  const leave = {
    click: () => click(page, 100, 75),
    key: () => session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key }),
  }
  for (const [how, run] of Object.entries(leave)) {
    await page.load(`${site}/field`)
    await page.run(`new Promise((done) => {
      const frame = document.createElement('iframe')
      frame.style = '${at}; left: 200px; top: 50px'
      frame.src = 'data:text/html,' + ${JSON.stringify(encodeURIComponent(holding))}
      frame.onload = () => done(document.activeElement.localName)
      document.querySelector('textarea').before(frame)
      document.querySelector('textarea').focus()
    }).then((taker) => (globalThis.taker = taker))`)
    assert.equal(await page.run('taker'), 'textarea', 'without a press')
    await clickUntil(page, 250, 75, 'document.activeElement.localName === "iframe"')
    await run()
    await page.run('new Promise((done) => setTimeout(done, 50))')
    await type(' mine')
    assert.match(String(await page.run(`document.querySelector('textarea').value`)), /mine/, how)
  }
  page.close()
})

test('what the person presses in a run goes to no other site that the page leads to, until they can have seen it', async () => {
  const page = open()
  await page.load(`${site}/field`)
  await click(page, 100, 75)
  await page.load(`${other}/field`)
  await page.run(`globalThis.heard = []; onkeydown = onclick = ({ type }) => void heard.push(type)`)
  const session = await page.session()
  const inWorld = await ownWorldOf(page)
  const send = (type: 'mousePressed' | 'mouseReleased') =>
    session.send('Input.dispatchMouseEvent', { type, x: 300, y: 300, button: 'left', clickCount: 1 })
  /** Presses Enter and a mouse button, which is held for so long. */
  const pressed = async (time: number, held = 0) => {
    await inWorld(`performance.now = () => ${time}`)
    await session.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Enter' })
    await send('mousePressed')
    await inWorld(`performance.now = () => ${time + held}`)
    await send('mouseReleased')
    return page.run('heard.splice(0).join()')
  }
  const hold = () =>
    inWorld(`performance.now = () => 0; holdPresses()
      new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))`)
  await page.run('document.activeElement.blur()')
  await hold()
  const heard = []
  for (const time of [0, 400, 800, 1200, 1600]) heard.push(await pressed(time))
  assert.deepEqual([...heard, await pressed(1700, 600), await pressed(2800)], ['', '', '', '', '', '', 'keydown,click'])

  // Nor does a key that was held down since before. Who writes all the while is heard sooner.
  await hold()
  await inWorld('performance.now = () => 600')
  await session.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Enter', autoRepeat: true })
  assert.equal(await page.run('heard.join()'), '')
  await hold()
  await page.run(`document.querySelector('textarea').select()`)
  for (const text of ['a', ' ', 'b']) await session.send('Input.dispatchKeyEvent', { type: 'keyDown', key: text, text })
  assert.equal(await page.run(`heard = []; document.querySelector('textarea').value`), 'a b')
  const enter = async () => {
    for (const time of [400, 800, 1200]) {
      await inWorld(`performance.now = () => ${time}`)
      await session.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Enter' })
    }
    return page.run('heard.splice(0).join()')
  }
  assert.equal(await enter(), 'keydown')
  // Whoever only goes on pressing Enter hasn't written anything, nor has who pastes it.
  await hold()
  assert.equal(await enter(), '')
  await hold()
  await page.run(`document.activeElement.dispatchEvent(new ClipboardEvent('paste', { bubbles: true }))`)
  await session.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a', text: 'a' })
  await page.run('heard = []')
  assert.equal(await enter(), '')
})

test('the app hears of right clicks also in a document that was opened anew', async () => {
  const page = open()
  let menus = 0
  page.on('context-menu', () => {
    menus += 1
  })
  await page.load(`${site}/tall`)
  await page.run(`new Promise((done) => {
    const frame = document.createElement('iframe')
    frame.style = '${at}'
    frame.src = '/field'
    frame.onload = done
    document.body.append(frame)
  }).then(() => {
    frames[0].document.open()
    frames[0].document.close()
  })`)
  await until(async () => {
    await click(page, 50, 25, 'right')
    return menus
  }, Boolean)
})

test('a caret stands still once nobody has typed for a while, and blinks as they go on', async () => {
  const page = open()
  await page.load(`${site}/field`)
  const caret = () => page.run('getComputedStyle(document.querySelector("textarea")).caretAnimation')
  await page.run('{ document.open(); document.write("<textarea></textarea>"); document.close() }')
  assert.equal(await caret(), 'auto')
  const session = await page.session()
  await session.send('Emulation.setVirtualTimePolicy', { policy: 'advance', budget: 12_000 })
  await until(caret, (how) => how === 'manual')
  await until(
    () => click(page, 60, 60).then(caret),
    (how) => how === 'auto',
  )
})

test('a page hears of no way to have itself installed', async () => {
  const page = open()
  await page.load(`${site}/field`)
  const heard = await page.run(`{
    let heard = 0
    for (const name of ['beforeinstallprompt', 'other']) {
      addEventListener(name, () => (heard += 1), true)
      dispatchEvent(new Event(name))
    }
    heard
  }`)
  assert.equal(heard, 1)
  // One that opens its document anew hears of it, and has nothing of that.
  const asked = `new BeforeInstallPromptEvent('beforeinstallprompt').prompt().then(({ outcome }) => outcome)`
  assert.equal(await page.run(asked), 'dismissed')
})

test('while a page is kept from an origin, nobody reaches it: no WebSocket, worker or link that saves', async () => {
  const page = open()
  await page.load(`${site}/field`)
  await page.run(`{
    globalThis.sharing = new SharedWorker('/sharing.js')
    globalThis.working = new Worker('/working.js')
    globalThis.link = Object.assign(document.createElement('a'), { href: '/saved', download: '' })
    const ready = (port) => new Promise((done) => { port.onmessage = done })
    Promise.all([ready(sharing.port), ready(working)]).then(() => 0)
  }`)
  const ask = async () => {
    const from = asked.length
    await page.run(`{
      const answer = (port) => new Promise((done) => { port.onmessage = done; port.postMessage(0) })
      link.click()
      Promise.all([
        fetch('/asked').catch(() => {}),
        new Promise((done) => { new WebSocket('${site.replace('http', 'ws')}/line').onerror = done }),
        answer(sharing.port),
        answer(working),
      ]).then(() => 0)
    }`)
    const urls = asked.slice(from).map(({ url }) => url)
    // The engine asks for it once a page has loaded, which can be now.
    return urls.filter((url) => url !== '/favicon.ico').toSorted()
  }
  page.keepFrom(site)
  await until(ask, ({ length }) => length === 0)
  page.keepFrom(undefined)
  await until(ask, ({ length }) => length === 5)
})

test('a page asks for a security key again only once the person has pressed something in it', async () => {
  const page = open()
  await page.load(`${other}/field`)
  const ask = (wish = 'publicKey: key') =>
    page.run(`{
      const key = { challenge: new Uint8Array(9) }
      const { signal } = globalThis.end = new AbortController()
      setTimeout(() => end.abort(), 500)
      navigator.credentials.get({ ${wish}, signal }).catch(({ name }) => name)
    }`)
  const ends = [await ask(), await ask()]
  await page.load(`${other}/tall`)
  ends.push(await ask())
  // Nor is it asked by a page that says so only to the engine, which looks second.
  ends.push(await ask('get publicKey() { return globalThis.seen ? key : void (seen = true) }'))
  await clickUntilHeard(page, 100, 75)
  const refused = ['NotAllowedError', 'NotAllowedError', 'NotSupportedError']
  assert.deepEqual([...ends, await ask()], ['AbortError', ...refused, 'AbortError'])

  // Who uses their key is asked for it as often as a sign-in takes it.
  await clickUntilHeard(page, 100, 75)
  const session = await page.session()
  await session.send('WebAuthn.enable')
  const options = { protocol: 'ctap2', transport: 'usb', automaticPresenceSimulation: true } as const
  await session.send('WebAuthn.addVirtualAuthenticator', { options })
  await page.run(`(async () => {
    const challenge = new Uint8Array(9)
    const user = { id: challenge, name: 'Ana', displayName: 'Ana' }
    const pubKeyCredParams = [{ type: 'public-key', alg: -7 }]
    const made = await navigator.credentials.create({ publicKey: { challenge, rp: { name: 'Site' }, user, pubKeyCredParams } })
    const allowCredentials = [{ type: 'public-key', id: made.rawId }]
    for (let times = 0; times < 2; times += 1) await navigator.credentials.get({ publicKey: { challenge, allowCredentials } })
  })()`)
})

test('the app is asked for the files that a page wants, and a page that gets none goes on', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'chosen-'))
  for (const name of ['a.txt', 'b.txt']) writeFileSync(join(folder, name), name)
  const page = open()
  await page.load(`${site}/files`)
  await page.run(`globalThis.told = []
    for (const name of ['change', 'cancel'])
      addEventListener(name, ({ target: { files } }) =>
        told.push(name + ' ' + [...files].map((file) => file.webkitRelativePath || file.name).sort()))`)
  const told = (count: number) =>
    until(
      () => page.run('told') as Promise<string[]>,
      ({ length }) => length === count,
    )
  picks.push([join(folder, 'a.txt')], [], [join(folder, 'a.txt'), join(folder, 'b.txt')], [folder])
  await clickUntilHeard(page, 50, 200)
  for (const [index, x] of [50, 50, 150, 250].entries()) {
    await click(page, x, 20)
    await told(index + 1)
  }
  const name = basename(folder)
  assert.deepEqual(await told(4), [
    'change a.txt',
    'cancel a.txt',
    'change a.txt,b.txt',
    `change ${name}/a.txt,${name}/b.txt`,
  ])
  const [one, , images, all] = wishes
  assert.deepEqual(one, { many: false, folder: false, accept: '' })
  assert.deepEqual(images, { many: true, folder: false, accept: 'image/*' })
  assert.equal(all?.folder, true)
  assert.equal(await page.run('typeof showOpenFilePicker'), 'undefined')
  rmSync(folder, { recursive: true })
})

test('a page’s notification is a note of the app’s, if the page may notify; its click reaches the page', async () => {
  const page = open()
  await page.load(`${site}/field`)
  const notify = `globalThis.told = []
    const note = new Notification('Ana', { body: 'It is <b>ready</b>', icon: '/red.png', tag: 'chat' })
    for (const name of ['show', 'click', 'close', 'error']) note['on' + name] = () => told.push(name)
    note instanceof Notification && note.title`
  const told = (names: string) =>
    until(
      () => page.run('told.join()'),
      (found) => found === names,
    )
  await page.run(`{${notify}}`)
  await told('error')
  assert.equal(notes.length, 0)

  const root = await engine.root()
  await root.send('Browser.grantPermissions', { origin: site, permissions: ['notifications'] })
  assert.equal(await page.run(`{${notify}}`), 'Ana')
  await told('show')
  const [{ text, events } = assert.fail()] = notes
  assert.deepEqual([text.title, text.body, text.silent], ['Ana', 'It is <b>ready</b>', false])
  assert.match(text.picture?.dataUrl() ?? '', /^data:image\/png/)
  events.emit('click', undefined)
  await told('show,click')
  assert.deepEqual(broughtBack, [page])
  await page.run(`void new Notification('Ana', { tag: 'chat' })`)
  await told('show,click,close')

  // A team that is busy for a moment has too many, and is still allowed the next ones.
  const afterMany = `new Promise((done) => {
    for (let count = 0; count < 40; count += 1) new Notification('more').onerror = () => done(Notification.permission)
  })`
  await page.run(afterMany)
  assert.equal(page.countNote(), false, 'nor could the app show more for it')
  assert.equal(await page.run(afterMany.replace('40', '1')), 'granted')

  // One that notifies without end would leave room for nothing else. Its worker could do so, too.
  await page.run(`for (let count = 0; count < 100; count += 1) new Notification('more')`)
  const loading = open()
  void loading.load(`${other}/loading`)
  await new Promise<void>((done) => loading.on('document-ready', done))
  await root.send('Browser.grantPermissions', { origin: other, permissions: ['notifications'] })
  const endless = loading.run(`navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready)
    .then(async (worker) => { while (performance.now() < 6000) await worker.showNotification('more') })`)
  await assert.rejects(endless, /No notification permission/)
  assert.equal(notes.length, 20)

  // The next page takes no click that was meant for the one before.
  for (const path of ['/field', '/tall']) await page.load(other + path)
  notes[1]?.events.emit('click', undefined)
  assert.equal(await page.run('navigator.userActivation.hasBeenActive'), false)
})

test('an engine that somebody tells to end takes no page along', async () => {
  const page = open()
  await page.load(`${site}/field`)
  // The engine waits for this one, while the first is closed already.
  const busy = open()
  await busy.load(`${other}/field`)
  await busy.run(`{
    onunload = () => {}
    setInterval(() => { for (const end = Date.now() + 300; Date.now() < end; ); }, 0)
  }`)
  const ended = new Promise((done) => engine.onDown(done))
  process.kill(engine.pid() ?? 0, 'SIGINT')
  await ended
  assert.ok(page.alive())
})
