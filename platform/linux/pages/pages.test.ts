import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readlinkSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, before, test } from 'node:test'
import type { Page, PageEvents } from '../../pages.ts'
import { createSurfaces } from '../display/surfaces.ts'
import { startScreen, until } from '../display/test-screen.ts'
import { createEngine } from '../engine/start-engine.ts'
import { processesOf } from '../processes.ts'
import { createBlankPages } from './blank-pages.ts'
import type { EnginePage, EnginePages } from './engine-page.ts'
import { LoadError } from './load-error.ts'
import { createPages } from './pages.ts'

/** The computer is short of something until somebody hears of it. */
let short = false
const log = (line: string) => {
  if (line.includes('short of files')) short = false
}
const folder = mkdtempSync(join(tmpdir(), 'pages-'))
const settings = mkdtempSync(join(tmpdir(), 'settings-'))
process.env.XDG_CONFIG_HOME = settings
const engine = createEngine({ folder, switches: new Map(), log })
const flags = async () => {
  if (short) throw new Error('short of files')
  return []
}
const blanks = createBlankPages({ engine, flags, log })
const server = createServer((request, response) => {
  if (request.url === '/never') return
  response.setHeader('content-type', request.url === '/worker.js' ? 'text/javascript' : 'text/html')
  if (request.url === '/worker.js') return response.end(`globalThis.postMessage?.(0); onpush = () => fetch('/woken')`)
  if (request.url === '/woken') woken += 1
  const page = `<title>${request.url}</title><iframe src="about:blank"></iframe><a target="_blank" href="/linked">more</a>`
  setTimeout(() => response.end(page), request.url === '/late' ? 300 : 0)
})
let pages: EnginePages
let site = ''
let woken = 0
let screen: Awaited<ReturnType<typeof startScreen>>

before(async () => {
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  screen = await startScreen()
  const surfaces = await createSurfaces({ display: screen.display, engine })
  pages = createPages({
    engine,
    surfaces,
    blanks,
    features: [],
    log,
  })
})

after(async () => {
  await engine.stop()
  await screen.stop()
  server.closeAllConnections()
  server.close()
  for (const path of [folder, settings]) rmSync(path, { recursive: true, force: true })
})

test('a page that hangs can be left, also for one of the same site', async () => {
  const page = pages.open({})
  await page.load(`${site}/hangs`)
  for (const [way, script] of Object.entries({ now: 'setTimeout(hang)', 'as it is left': 'onbeforeunload = hang' })) {
    await page.run(`globalThis.hang = () => { while (true); }; void (${script})`)
    await page.load(`${site}/next`)
    assert.deepEqual([page.url(), await page.run('document.title')], [`${site}/next`, '/next'], way)
  }
  page.close()
})

test('a page can’t keep the person by setting out for elsewhere as they leave', async () => {
  const page = pages.open({})
  await page.load(`${site}/keeps`)
  const expression = `onbeforeunload = () => void setInterval(() => { location.href = '/never' }, 20)`
  await (await page.session()).send('Runtime.evaluate', { expression, userGesture: true })
  await page.load(`${site}/late`)
  assert.equal(page.url(), `${site}/late`)
  page.close()
})

test('a page that closes itself comes back', async () => {
  const page = pages.open({})
  await page.load(`${site}/closes`)
  const told: string[] = []
  for (const event of ['gone', 'finished', 'destroyed'] as const) page.on(event, () => told.push(event))
  await page.run('void setTimeout(close)')
  await until(
    () => told,
    ({ length }) => length > 1,
  )
  assert.deepEqual([told, await page.run('document.title')], [['gone', 'finished'], '/closes'])

  // Nor does it so keep the person who leaves it.
  await page.run('onbeforeunload = () => void setTimeout(close)')
  await page.load(`${site}/late`)
  assert.equal(await page.run('document.title'), '/late')
  page.close()
})

test('a page that gives way comes after one that loads, but not much later', async () => {
  const polite = pages.open({ givesWay: true })
  const came = polite.load(`${site}/polite`)
  const page = pages.open({})
  await page.load(`${site}/first`)
  assert.ok(polite.loading())
  page.load(`${site}/never`).catch(() => {})
  await came
  for (const one of [polite, page]) one.close()
})

test('a page that loads over and over doesn’t put off the spare one', async ({ mock }) => {
  const page = pages.open({})
  const readied = new Promise<void>((done) => void mock.method(blanks, 'keepSpare', done))
  page.on('stopped', () => page.reload())
  await page.load(`${site}/restless`)
  await readied
  page.close()
})

test('a page tells of its loads in order, also when they fail or are replaced', async () => {
  const page = pages.open({})
  const told = listen(page)

  const loaded = page.load(`${site}/one`)
  assert.equal(page.loading(), true)
  await loaded
  await settled(page)
  assert.deepEqual(told.splice(0), ['started', 'navigated', 'document-ready', 'finished', 'stopped'])
  assert.deepEqual([page.url(), page.main.origin(), page.loading()], [`${site}/one`, site, false])

  await page.load(`${site}/one#there`)
  await settled(page)
  assert.deepEqual(told.splice(0), ['started', 'navigated-in-page', 'stopped'])

  // No answer, and an error page that the page itself ran into: both say why before the error page is told of.
  const steps = ['started', 'failed -312', 'navigated', 'document-ready', 'finished', 'stopped']
  await assert.rejects(page.load('http://127.0.0.1:6000/'), { code: -312, text: 'ERR_UNSAFE_PORT' })
  await settled(page)
  assert.deepEqual(told.splice(0), steps)
  await page.load(`${site}/one`)
  await settled(page)
  told.splice(0)
  const stopped = next(page, 'stopped')
  await page.run(`location.href = 'http://127.0.0.1:6000/'`)
  await stopped
  assert.deepEqual(told.splice(0), steps)

  const older = page.load(`${site}/never`)
  const newer = page.load(`${site}/two`)
  await assert.rejects(older, (error) => error instanceof LoadError && error.code === -3)
  await newer
  assert.equal(page.url(), `${site}/two`)
  await assert.rejects(page.load('no address'), { code: -300 })

  page.close()
  assert.equal(told.at(-1), 'destroyed')
  assert.throws(() => page.url(), /gone/)
})

test('a page goes back through its own steps, never behind what the app loaded', async () => {
  const page = pages.open({})
  await page.load(`${site}/before`)
  await page.load(`${site}/one`)
  await settled(page)
  const own = next(page, 'stopped')
  const session = await page.session()
  session.send('Runtime.evaluate', { expression: `location.href = '/linked'`, userGesture: true })
  await own
  const { entries } = await session.send('Page.getNavigationHistory')
  assert.deepEqual(
    entries.map(({ url }) => url),
    [`${site}/one`, `${site}/linked`],
  )
  page.close()
})

test('a page whose process ends before it shows anything gets a new one, and is loaded again', async (t) => {
  const page = pages.open({})
  let asked = 0
  const count = ({ url }: { url?: string }) => {
    if (url === '/never') asked += 1
  }
  server.on('request', count)
  t.after(() => {
    server.off('request', count)
    page.close()
  })
  page.load(`${site}/never`).catch(() => {})
  await until(() => asked, Boolean)
  const session = await page.session()
  // The engine asks for the address before the page’s process has begun.
  const processes = await until(
    () => processesOf(engine.pid() ?? 0, 'renderer'),
    ({ length }) => length > 0,
  )
  for (const pid of processes) process.kill(pid, 'SIGKILL')
  await until(
    () => asked,
    (times) => times > 1,
  )
  assert.notEqual(await page.session(), session)
})

test('a crashed page stays and loads again', async () => {
  const page = pages.open({})
  const { main } = page
  await page.load(`${site}/one`)
  const again = new Promise<void>((done, fail) => {
    page.on('gone', ({ reason }) => {
      assert.equal(reason, 'crashed')
      page.load(`${site}/two`).then(done, fail)
    })
  })
  const session = await page.session()
  session.send('Page.crash')
  await again
  assert.deepEqual([await page.run('document.title'), page.main === main, main.url()], ['/two', true, `${site}/two`])
  page.close()
})

test('pages come whatever becomes of those they are opened from', async () => {
  const hangs = pages.open({ partition: 'hangs' })
  hangs.load('data:text/html,<script>for (;;);</script>').catch(() => {})
  await next(hangs, 'navigated')
  const beside = pages.open({ partition: 'hangs' })
  await beside.load(`${site}/beside`)

  const several = [1, 2, 3].map(() => pages.open({}))
  execFileSync('pkill', ['-KILL', '-g', String(engine.pid()), '-f', 'type=renderer'])
  await Promise.all(several.map((page) => page.session()))
  await Promise.all(several.map((page) => page.load(`${site}/one`)))
  for (const page of [hangs, beside, ...several]) page.close()
})

test('a page opens windows only as its rule says', async () => {
  const page = pages.open({})
  await page.load(`${site}/one`)
  const before = pages.all().length
  const asked: string[] = []
  const taken: Page[] = []
  let told = () => {}
  page.opening(({ url, frame }) => {
    asked.push(url)
    assert.equal(frame, page.main)
    if (url.endsWith('/refused')) return 'refuse'
    return (opened) => {
      taken.push(pages.open({ adopt: opened }))
      opened.on('finished', () => told())
    }
  })
  const asPerson = async (expression: string) =>
    (await page.session()).send('Runtime.evaluate', { expression, userGesture: true })

  await asPerson(`window.opened = open('/refused')`)
  while (!(await page.run('opened.closed'))) await new Promise((done) => setTimeout(done, 20))
  assert.equal(pages.all().length, before)

  // Whoever goes on typing loses nothing by a link that they pressed with Ctrl.
  const session = await page.session()
  await page.run(`{
    window.heard = 0
    addEventListener('keydown', () => heard++)
  }`)
  await asPerson(`{
    const link = document.querySelector('a')
    link.href = '/refused'
    link.dispatchEvent(new MouseEvent('click', { ctrlKey: true }))
    link.href = '/linked'
  }`)
  const typed: Promise<unknown>[] = []
  for (let after = 0; after < 20; after += asked.length > 1 ? 1 : 0) {
    typed.push(session.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a' }))
    await new Promise((done) => setTimeout(done, 10))
  }
  await Promise.all(typed)
  assert.equal(await page.run('heard'), typed.length)
  assert.equal(asked.pop(), `${site}/refused`)

  for (const [wish, link] of [
    [`window.opened = open('/window')`, true],
    [`document.querySelector('a').click()`, false],
    [`document.querySelector('a').dispatchEvent(new MouseEvent('click', { ctrlKey: true }))`, false],
  ] as const) {
    const finished = new Promise<void>((done) => {
      told = done
    })
    await asPerson(wish)
    await finished
    assert.equal(await taken.at(-1)?.run('opener !== null'), link)
  }
  assert.equal(await page.run(`opened.document.title`), '/window')

  // An app in its sandboxed frame, which may open none.
  await page.run(`new Promise((done) => {
    const frame = Object.assign(document.createElement('iframe'), { srcdoc: '<form><button>', onload: done })
    frame.sandbox = 'allow-scripts allow-forms'
    document.body.append(frame)
  }).then(() => 0)`)
  const root = await engine.root()
  const { targetInfos } = await root.send('Target.getTargets', { filter: [{ type: 'iframe' }] })
  const [{ targetId } = { targetId: '' }] = targetInfos
  const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true })
  const pressWithCtrl = `new MouseEvent('click', { ctrlKey: true })`
  for (const target of ['', '_top'])
    await root.below(sessionId).send('Runtime.evaluate', {
      expression: `Object.assign(document.forms[0], { action: '${site}/out', target: '${target}' })
        document.querySelector('button').dispatchEvent(${pressWithCtrl})`,
      userGesture: true,
    })
  // It doesn't get another press for it, by which it could take the keyboard from the page.
  const pressed = `new Promise((done) => setTimeout(() => done(navigator.userActivation.isActive), 500))`
  const { result } = await root.below(sessionId).send('Runtime.evaluate', { expression: pressed, awaitPromise: true })
  assert.equal(result.value, false)
  // What it asks for all the same isn't taken for what the page around it opens next, nor what a frame in its own session does.
  await page.run(`{
    const frame = Object.assign(document.createElement('iframe'), { id: 'near' })
    frame.sandbox = 'allow-scripts allow-same-origin'
    document.body.append(frame)
  }`)
  for (const press of [`click()`, `dispatchEvent(${pressWithCtrl})`]) {
    await asPerson(`near.contentWindow.eval("open('${site}/out', '_blank', 'noopener')")`)
    await root
      .below(sessionId)
      .send('Runtime.evaluate', { expression: `open('${site}/out', '_blank', 'noopener')`, userGesture: true })
    const finished = new Promise<void>((done) => {
      told = done
    })
    await asPerson(`document.querySelector('a').${press}`)
    await finished
  }
  assert.deepEqual(
    asked.map((url) => url.slice(site.length)),
    ['/refused', '/window', '/linked', '/linked', '/linked', '/linked'],
  )
  for (const one of [page, ...taken]) one.close()
})

test('a page that has a frame without a server write it anew doesn’t pass for one from nowhere', async () => {
  const page = pages.open({})
  const write = 'parent.document.open(); parent.document.close()'
  for (const [kind, way] of [
    ['about', `frames[0].setTimeout('${write}')`],
    ['blob', `frame.src = URL.createObjectURL(new Blob(['<script>${write}</' + 'script>'], { type: 'text/html' }))`],
  ]) {
    await page.load(`${site}/one`)
    await page.run(`new Promise((done) => {
      const frame = document.body.appendChild(document.createElement('iframe'))
      ${way}
      setTimeout(done, 300)
    }).then(() => void (location.hash = 'there'))`)
    assert.match(String(await page.run('document.URL')), RegExp(`^${kind}:`))
    assert.equal(page.url(), `${site}/one`)
  }
  page.close()
})

test('a page’s own workers run', async () => {
  const page = pages.open({})
  await page.load(`${site}/first`)
  await page.run(`new Promise((done) => { new Worker('/worker.js').onmessage = () => done(0) })`)
  page.close()
})

test('a site’s worker ends with its page, also where that goes on to another site, and nothing wakes it there', async () => {
  const page = pages.open({})
  const session = await page.session()
  let registrationId = ''
  session.on('ServiceWorker.workerRegistrationUpdated', ({ registrations: [one] }) => {
    registrationId = one?.registrationId ?? registrationId
  })
  session.send('ServiceWorker.enable')
  const root = await engine.root()
  const workers = async () => {
    const { targetInfos } = await root.send('Target.getTargets', { filter: [{ type: 'service_worker' }] })
    return targetInfos.length
  }
  const other = site.replace('127.0.0.1', 'localhost')
  for (const [at, leave] of [[site, () => page.load(`${other}/first`)] as const, [other, page.close] as const]) {
    await page.load(`${at}/first`)
    await page.run(
      `navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready).then(() => 0)`,
    )
    assert.equal(await workers(), 1)
    await leave()
    await until(workers, (count) => count === 0)
    if (!page.alive()) return
    // As a note does that it left on the desktop.
    session.send('ServiceWorker.deliverPushMessage', { origin: at, registrationId, data: '' })
    for (const wanted of [1, 0]) await until(workers, (count) => count === wanted)
    assert.equal(woken, 0)
  }
})

test('pages come back when the engine crashed, and nothing of its memory is kept', async () => {
  const shown = [pages.open({}), pages.open({})]
  await Promise.all(shown.map((page, at) => page.load(`${site}/page${at}`)))
  const back = Promise.all(shown.map((page) => next(page, 'finished')))
  // At its worst moment: one page stands still until the window that it opens is there.
  shown[0]?.opening(() => (opened) => {
    shown.push(opened as EnginePage)
    short = true
    process.kill(engine.pid() ?? 0, 'SIGSEGV')
  })
  const session = await shown[0]?.session()
  session?.send('Runtime.evaluate', { expression: `open('/window')`, userGesture: true })
  await back
  const texts = await Promise.all(shown.map((page) => page.run('document.title')))
  assert.deepEqual(texts.slice(0, 2), ['/page0', '/page1'])
  assert.equal(texts[2], '', 'whatever it was to show went with its opener')

  // Where only the one ends that makes the pages' processes, the engine itself goes on, but without any.
  const again = Promise.all(shown.slice(0, 2).map((page) => next(page, 'finished')))
  execFileSync('pkill', ['-KILL', '-g', String(engine.pid()), '-f', 'type=(zygote|renderer)'])
  await again
  assert.equal(String(execFileSync('find', [settings, '-name', '*.dmp'])), '')

  // With the folder of the desktop's session its socket goes, and it could open no further page.
  rmSync(dirname(readlinkSync(join(folder, 'SingletonSocket'))), { recursive: true })
  const ended = new Promise((done) => engine.onDown(done))
  shown.push(pages.open({}))
  await ended
  for (const page of shown) page.close()
})

test('the engine ends with the app, however that ends, and keeps the port of its requests until then', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'pages-'))
  const own = (path: string) => JSON.stringify(new URL(path, import.meta.url))
  const script = `
    const { createEngine } = await import(${own('../engine/start-engine.ts')})
    const { createProfiles } = await import(${own('../profiles/profiles.ts')})
    const [folder, log] = [${JSON.stringify(profile)}, () => {}]
    const engine = createEngine({ folder, switches: new Map(), log })
    const profiles = createProfiles({ engine, folder, locale: 'en', log })
    await engine.start(() => profiles.flags(undefined))
    console.log(engine.pid(), new URL(profiles.signInPattern().urlPattern).port)`
  const owner = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
  const said = await new Promise<Buffer>((done) => owner.stdout.once('data', done))
  const [pid = 0, port] = String(said).split(' ').map(Number)
  process.kill(pid, 'SIGSTOP')
  owner.kill('SIGKILL')
  await once(owner, 'exit')
  const thief = createServer().listen(port, '127.0.0.1').unref()
  const taken = once(thief, 'listening').finally(() => process.kill(pid, 'SIGCONT'))
  await assert.rejects(taken, { code: 'EADDRINUSE' })
  while (isAlive(pid)) await new Promise((done) => setTimeout(done, 20))
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
})

test('no page outlives the engine, not even one that stands still', async () => {
  await pages.open({}).load(`${site}/one`)
  const pid = engine.pid() ?? 0
  execFileSync('pkill', ['-STOP', '-g', String(pid), '-f', 'type=renderer'])
  await engine.stop()
  while (isAlive(pid)) await new Promise((done) => setTimeout(done, 20))
})

function listen(page: Page): string[] {
  const told: string[] = []
  const names = [
    'started',
    'navigated',
    'navigated-in-page',
    'document-ready',
    'finished',
    'stopped',
    'destroyed',
  ] as const
  for (const name of names) page.on(name, () => told.push(name))
  page.on('failed', ({ code }) => told.push(`failed ${code}`))
  return told
}

async function settled(page: Page) {
  if (page.loading()) await next(page, 'stopped')
}

function next<Name extends keyof PageEvents>(page: Page, name: Name): Promise<PageEvents[Name]> {
  return new Promise((done) => {
    const off = page.on(name, (detail) => {
      off()
      done(detail)
    })
  })
}

/** Whether any process of this one's group is left. */
function isAlive(pid: number): boolean {
  try {
    return process.kill(-pid, 0)
  } catch {
    return false
  }
}
