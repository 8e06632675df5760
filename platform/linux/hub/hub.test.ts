import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { createSurfaces } from '../display/surfaces.ts'
import { startScreen } from '../display/test-screen.ts'
import { createEngine } from '../engine/start-engine.ts'
import { createBlankPages } from '../pages/blank-pages.ts'
import type { EnginePage, EnginePages } from '../pages/engine-page.ts'
import { createPages } from '../pages/pages.ts'
import { createHub } from './hub.ts'

const log = () => {}
const folder = mkdtempSync(join(tmpdir(), 'hub-'))
const engine = createEngine({ folder, switches: new Map(), log })
const hub = createHub({ log })
/** What the next document consists of. */
let html = ''
const server = createServer((_request, response) => {
  response.setHeader('content-type', 'text/html')
  response.setHeader('content-security-policy', "default-src 'none'; script-src 'unsafe-inline'; frame-src *")
  response.end(html)
})
let pages: EnginePages
let site = ''
let screen: Awaited<ReturnType<typeof startScreen>>

before(async () => {
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  screen = await startScreen()
  const surfaces = await createSurfaces({ display: screen.display, engine })
  pages = createPages({
    engine,
    surfaces,
    blanks: createBlankPages({ engine, flags: async () => [], log }),
    features: [hub.feature],
    log,
  })
})

after(async () => {
  await engine.stop()
  await screen.stop()
  server.closeAllConnections()
  server.close()
  rmSync(folder, { recursive: true, force: true })
})

test('every document of a page has the bridge before its own scripts', async () => {
  html = `<script>seen = [typeof api, api?.switches, parent === self]</script><iframe srcdoc="<script>parent.inner = typeof api</script>"></iframe>`
  let documents = 0
  const page = pages.open({
    bridge: {
      script: `shell.expose('api', { switches: shell.switches })`,
      switches: () => [`--document=${++documents}`],
    },
  })
  await page.load(`${site}/one`)
  assert.deepEqual(await page.run('[seen, inner]'), [['object', ['--document=1'], true], 'undefined'])
  await page.load(`${site.replace('127.0.0.1', 'localhost')}/other-process`)
  assert.deepEqual(await page.run('seen'), ['object', ['--document=2'], true])
  await page.load('data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>')
  assert.deepEqual(await page.run('api.switches'), ['--document=3'])

  const plain = pages.open({})
  html = '<script>seen = typeof api</script>'
  await plain.load(site)
  assert.equal(await plain.run('seen'), 'undefined')
  page.close()
  plain.close()
})

test('bridges ask, wait, tell and hear', async () => {
  html = ''
  const page = await open(`{
    call: shell.call, callNow: shell.callNow, tell: shell.tell, on: shell.on,
    fail() { throw new RangeError('from the bridge') },
  }`)
  const told: unknown[] = []
  hub.answer('echo', async (from, ...values) => [from.page === page, from.frame?.url(), values])
  hub.answerNow('echo', (from, ...values) => [from.page === page, from.frame?.url(), values])
  hub.answer('broken', () => Promise.reject(new TypeError('not today')))
  hub.answerNow('broken', () => {
    throw new TypeError('not today')
  })
  hub.answer('odd', () => new Date())
  hub.hear('news', (_from, value) => told.push(['hub', value]))
  const off = page.hear('news', (value) => told.push(['page', value]))

  for (const way of ['call', 'callNow']) {
    const kept = `([ours, url, values]) => [ours, url, values[0] === undefined, values[1], values[2].length]`
    const expression = `Promise.resolve(api.${way}('echo', undefined, null, new Uint8Array(3))).then(${kept})`
    assert.deepEqual(await page.run(expression), [true, `${site}/`, true, null, 3])
    const failure = await page.run(`(async () => api.${way}('broken'))().catch((error) => error.message)`)
    assert.equal(failure, `Error invoking remote method 'broken': TypeError: not today`)
  }
  assert.match(String(await page.run(`api.call('nobody').catch(String)`)), /nobody answers "nobody"/)
  assert.match(String(await page.run(`api.call('odd').catch(String)`)), /Only plain values/)
  assert.match(
    String(await page.run(`(() => { try { api.fail() } catch (e) { return String(e) } })()`)),
    /from the bridge/,
  )

  await page.run(`api.tell('news', 1)`)
  off()
  await page.run(`api.tell('news', 2), api.callNow('echo')`)
  assert.deepEqual(told, [
    ['page', 1],
    ['hub', 2],
  ])

  await page.run(`heard = [], leave = api.on('news', (...values) => heard.push(values)), 0`)
  page.send('news', 1, { two: 2 })
  assert.deepEqual(await page.run('heard'), [[1, { two: 2 }]])
  await page.run('leave()')
  page.send('news', 3)
  assert.equal(await page.run('heard.length'), 1)
  page.close()
})

test("an answer for a document that is gone doesn't reach the next one", async () => {
  html = ''
  const page = await open('{ call: shell.call }')
  const answers: ((value: string) => void)[] = []
  hub.answer('slow', () => new Promise((answer) => answers.push(answer)))
  await page.run(`void api.call('slow')`)
  await page.load(`${site}/next`)
  await page.run(`got = [], void api.call('slow').then((value) => got.push(value))`)
  while (answers.length < 2) await page.run('0')
  answers[0]?.('old')
  answers[1]?.('new')
  while (!(await page.run('got.length'))) await page.run('0')
  assert.deepEqual(await page.run('got'), ['new'])
  page.close()
})

test('a page that moves on or dies while it waits holds up no other document', async () => {
  html = '<script>bridge = typeof api</script>'
  const page = await open(`{ wait: () => shell.callNow('wait') }`)
  const other = await open(`{ ask: () => shell.call('well?') }`)
  hub.answer('well?', () => 'well')
  const session = await page.session()
  let end = () => {
    session.send('Page.navigate', { url: site.replace('127.0.0.1', 'localhost') })
    // A busy main process: the next document has its own stop by then.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 500)
  }
  hub.answerNow('wait', () => end())
  const next = new Promise((done) => page.on('finished', () => done(undefined)))
  page.run('api.wait()').catch(() => {})
  await next
  assert.equal(await page.run('bridge'), 'object')

  end = () => void session.send('Page.crash')
  const gone = new Promise((done) => page.on('gone', done))
  page.run('api.wait()').catch(() => {})
  await gone
  assert.equal(await other.run('api.ask()'), 'well')
  page.close()
  other.close()
})

test('only files that the person chose have a path', async () => {
  html = '<input type="file">'
  const page = await open('{ path: shell.pathOf }')
  const file = join(folder, 'chosen file.txt')
  writeFileSync(file, '')
  const session = await page.session()
  const { result } = await session.send('Runtime.evaluate', { expression: `document.querySelector('input')` })
  await session.send('DOM.setFileInputFiles', { files: [file], objectId: result.objectId as string })
  assert.equal(await page.run(`api.path(document.querySelector('input').files[0])`), file)
  assert.equal(await page.run(`api.path(new File(['x'], ${JSON.stringify(file)}))`), '')
  assert.equal(await page.run(`api.path({})`), '')
  page.close()
})

test('a page that replaced all it can is neither told nor stopping anything', async () => {
  html = `<script>(${spyOnEverything})()</script>`
  const page = await open(
    `{ key: () => shell.call('key', '~'), keyNow: () => shell.callNow('key'), fail() { throw 1 } }`,
  )
  hub.answer('key', (_from, value) => `key ${value}`)
  hub.answerNow('key', () => [{ key: 1 }])
  assert.deepEqual(await page.run(`spy(() => JSON.parse('1'))`), [1, ['JSON.parse']])
  assert.deepEqual(await page.run(`spy(api.keyNow)`), [[{ key: 1 }], []])
  assert.deepEqual(await page.run(`(([answer, seen]) => answer.then((key) => [key, seen]))(spy(api.key))`), [
    'key ~',
    [],
  ])
  assert.deepEqual(await page.run(`spy(() => { try { api.fail() } catch (error) { return error.message } })`), [
    '1',
    [],
  ])
  page.close()
})

test("nothing of the bridge's world reaches the page", async () => {
  html = ''
  const plain = pages.open({})
  await plain.load(site)
  const names = `Object.getOwnPropertyNames(window)`
  const page = await open(`{
    list: [1], later: () => Promise.reject(new TypeError('later')), fire(run) { [0].forEach(function () { run() }) },
  }`)
  const usual = new Set((await plain.run(names)) as string[])
  assert.deepEqual(
    ((await page.run(names)) as string[]).filter((name) => !usual.has(name)),
    ['api'],
  )

  const kept = await page.run(`(() => {
    'use strict'
    const tries = [() => { api = 1 }, () => { delete window.api }, () => { api.fire = 1 }, () => { api.list[0] = 2 },
      () => { api.fire.call = 1 }, () => Object.defineProperty(window, 'api', { value: 1 })]
    return tries.map((run) => { try { run(); return 'changed' } catch { return 'kept' } })
  })()`)
  assert.deepEqual(kept, Array(6).fill('kept'))

  // A function of the page's that the bridge calls looks for whoever called it.
  const found = await page.run(`(() => {
    const found = []
    const ours = (value) => value === undefined || value === null || value instanceof Object
    Error.stackTraceLimit = 100
    Error.prepareStackTrace = (_error, frames) => frames
    api.fire(function () {
      const frames = new Error().stack
      for (const frame of frames) for (const thing of [frame.getFunction(), frame.getThis()])
        if (!ours(thing) || thing instanceof Event || thing instanceof Node) found.push(frame.toString())
      if (window.event || arguments.callee.caller) found.push('event or caller')
      found.push(frames.length > 0)
    })
    delete Error.prepareStackTrace
    return found
  })()`)
  assert.deepEqual(found, [true])

  // Nor do errors, wherever the stack runs out.
  const errors = await page.run(`(async () => {
    const odd = []
    const check = (error) => error instanceof Error || odd.push(String(error))
    addEventListener('error', ({ error }) => check(error))
    addEventListener('unhandledrejection', ({ reason }) => check(reason))
    let ends = 0
    let levels = 0
    const dive = () => {
      try { dive() } catch {}
      levels += 1
      if (levels < 1000 && levels % 25 === 0) try { api.fire(() => {}) } catch (error) { check(error); ends += 1 }
    }
    dive()
    await api.later().catch((error) => check(error) === true || odd.push('later'))
    let ran = false
    api.fire(() => { ran = true })
    return [odd, ends > 0, ran]
  })()`)
  assert.deepEqual(errors, [[], true, true])
  plain.close()
  page.close()
})

test("a page's own stops don't hold it, and waits go on working between them", async () => {
  html = '<script>debugger; first = api.ask(1); debugger</script>'
  hub.answerNow('ask', (_from, value) => value)
  const page = await open(`{ ask: (value) => shell.callNow('ask', value) }`)
  assert.deepEqual(
    await page.run(`(() => { eval('debugger'); const got = api.ask(2); debugger; return [first, got] })()`),
    [1, 2],
  )
  page.close()
})

/** Opens a page at the site whose bridge exposes this object as `api`. */
async function open(exposed: string): Promise<EnginePage> {
  const page = pages.open({ bridge: { script: `shell.expose('api', ${exposed})` } })
  await page.load(`${site}/`)
  return page
}

/** Runs in a page: from then on `spy(run)` answers what `run` answers, and all that was looked up or called in it. */
function spyOnEverything() {
  const page = globalThis as unknown as Record<string, { prototype?: object }>
  const { apply, construct, getOwnPropertyDescriptor, ownKeys } = Reflect
  const { defineProperty } = Object
  const seen: string[] = []
  let spying = false
  const note = (name: string) => {
    if (spying)
      defineProperty(seen, seen.length, {
        __proto__: null,
        value: name,
        enumerable: true,
        configurable: true,
      } as object)
  }
  const replace = (target: object, key: string | symbol, name: string) => {
    const was = getOwnPropertyDescriptor(target, key)
    if (!was?.configurable) return
    const spied = (run: () => unknown) =>
      function (this: unknown, ...values: unknown[]) {
        note(name)
        return new.target ? construct(run, values, new.target) : apply(run, this, values as [])
      }
    if (typeof was.value === 'function') defineProperty(target, key, { ...was, value: spied(was.value) })
    else if (was.get) defineProperty(target, key, { ...was, get: spied(was.get) })
  }
  const kinds =
    'Reflect JSON Object Function Array String Number Error Promise Map WeakMap WeakRef FinalizationRegistry Uint8Array ' +
    'EventTarget Event CustomEvent Node CharacterData Comment File'
  for (const kind of kinds.split(' ')) {
    const { prototype } = page[kind] as { prototype?: object }
    for (const key of ownKeys(page[kind] as object)) replace(page[kind] as object, key, `${kind}.${String(key)}`)
    for (const key of prototype ? ownKeys(prototype) : [])
      if (key !== 'constructor') replace(prototype as object, key, `${kind}.prototype.${String(key)}`)
    replace(page, kind, kind)
  }
  for (const key of ['then', 'toJSON', 'detail', 'bubbles', 'composed', 'get', 'set', 'value', '0', '1', 'message']) {
    const get = () => note(`inherited ${key}`)
    const set = () => note(`inherited ${key}`)
    defineProperty(Object.prototype, key, { __proto__: null, configurable: true, get, set } as object)
  }
  defineProperty(page, 'spy', {
    __proto__: null,
    value(run: () => unknown) {
      seen.length = 0
      spying = true
      const answer = run()
      spying = false
      return [answer, seen]
    },
  } as object)
}
