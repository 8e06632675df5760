import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import type { Navigation } from '../../../pages.ts'
import { until } from '../../display/test-screen.ts'
import type { Session } from '../../engine/session.ts'
import type { EnginePage } from '../engine-page.ts'
import type { FeatureHost } from '../feature.ts'
import { edit } from './edit.ts'
import { createGuards } from './guards.ts'
import { startSite } from './sample-site.ts'

/** The programs by which the engine would open an e-mail: it first asks one whether it is to be written in a page. */
const programs = mkdtempSync(join(tmpdir(), 'programs-'))
for (const name of ['xdg-settings', 'xdg-email'])
  writeFileSync(join(programs, name), '#!/bin/sh\ntouch "$0.ran"; echo no', { mode: 0o755 })
process.env.PATH = `${programs}:${process.env.PATH}`
after(() => rmSync(programs, { recursive: true }))

const { site, other, asked, hits, open, stop } = await startSite({
  '/mail': `<iframe sandbox="allow-scripts allow-popups" srcdoc="<script>location = 'mailto:ana@example.org'</script>"></iframe>`,
  '/frames': `
    <a href="/there">there</a> <form action="/there" method="post"></form>
    <iframe name="near" src="/inner"></iframe> <iframe name="far" src="OTHER/inner"></iframe>`,
  '/encrypted': `<meta http-equiv="Content-Security-Policy" content="upgrade-insecure-requests">
    <form action="http://there.example/form" method="post"></form>`,
  '/worker.js': `onfetch = (event) => event.respondWith(new Response('from the worker'))`,
})
after(stop)

// What the page runs, and where it would lead.
const cases = {
  link: ['document.links[0].click()', `${site}/there`],
  script: [`location.href = '/there#part'`, `${site}/there`],
  form: ['document.forms[0].submit()', `${site}/there`],
  redirect: [`location.href = '/to?/there'`, `${site}/there`],
  'download led to another site': [
    `Object.assign(document.createElement('a'), { href: '/to?${other}/there', download: '' }).click()`,
    `${other}/there`,
  ],
  frame: [`frames.near.location = '/there'`, `${site}/there`],
  'cross-site frame': [`frames.far.location = '${other}/there'`, `${other}/there`],
  'new frame': [
    `document.body.append(Object.assign(document.createElement('iframe'), { src: '/there' }))`,
    `${site}/there`,
  ],
  'about:blank': [`location.href = 'about:blank'`, 'about:blank'],
  blob: [`location.href = URL.createObjectURL(new Blob(['hi'], { type: 'text/html' }))`, `blob:${site}`],
  'page of an extension': [`location.href = 'chrome-extension://${'a'.repeat(32)}/x'`, 'chrome-extension://'],
  'data in a frame': [`frames.near.location = 'data:text/html,hi'`, 'data:text/html,hi'],
} as const

test('guards decide about each navigation that a page starts, and a "no" leaves all as it was', async (t) => {
  const page = open()
  const told: Navigation[] = []
  let allowed = true
  page.guard((navigation) => {
    if (navigation.url.includes('/to?')) return true
    told.push(navigation)
    return allowed
  })

  for (const [name, [script, url]] of Object.entries(cases))
    await t.test(name, async () => {
      allowed = true
      await page.load(`${site}/frames`)
      allowed = false
      told.length = asked.length = 0
      await page.run(`window.mark = 'old'; void (${script})`)
      const refused = (await until(() => told[0], Boolean)) as Navigation
      assert.ok(refused.url.startsWith(url), refused.url)
      assert.equal(refused.redirect, script.includes('/to?'))
      assert.equal(refused.initiator, name === 'frame' || name === 'data in a frame' ? refused.frame : page.main)
      assert.equal(await page.run('location.pathname + mark'), '/framesold')
      assert.ok(!refused.frame.url().startsWith(url), refused.frame.url())

      allowed = true
      await page.run(`void (${script})`)
      const [, next] = await until(
        () => told,
        ({ length }) => length === 2,
      )
      await until(
        () => next?.frame.url(),
        (shown = '') => shown.startsWith(url),
      )
      assert.equal(hits('/there'), url.endsWith('/there') ? 1 : 0)
    })

  await t.test(`the app's own load is its own affair, but not where a server leads it`, async () => {
    await page.load(`${site}/frames`)
    told.length = 0
    allowed = false
    await page.load(`${site}/mine`)
    page.reload()
    await until(
      () => hits('/mine'),
      (count) => count === 2,
    )
    assert.equal(told.length, 0)
    await assert.rejects(page.load(`${site}/to?/there`), { code: -3 })
    assert.deepEqual(
      told.map(({ url, redirect }) => [url, redirect]),
      [[`${site}/there`, true]],
    )
    assert.equal(page.url(), `${site}/mine`)
  })

  await t.test('a form is sent once, also where what came of it is loaded again', async () => {
    allowed = true
    await page.load(`${site}/frames`)
    asked.length = 0
    await page.run('document.forms[0].submit()')
    await until(() => page.url() === `${site}/there` && !page.loading(), Boolean)
    page.reload()
    await until(
      () => hits('/there'),
      (count) => count === 2,
    )
    assert.deepEqual(
      asked.flatMap(({ url, method }) => (url === '/there' ? method : [])),
      ['POST', 'GET'],
    )
    await page.load(`${site}/mine`)
    allowed = false
  })

  await t.test('going back is the page’s own doing', async () => {
    await page.load(`${site}/frames`)
    allowed = true
    await page.run('document.links[0].click()')
    await until(() => page.url() === `${site}/there` && !page.loading(), Boolean)
    told.length = 0
    await page.run('history.back()')
    await until(() => page.url() === `${site}/frames` && !page.loading(), Boolean)
    assert.deepEqual([told[0]?.url, told[0]?.initiator], [`${site}/frames`, page.main])
    await page.load(`${site}/mine`)
    allowed = false
  })

  await t.test('what the engine loads by itself, as for a link in a PDF, is asked about', async () => {
    told.length = 0
    const session = await page.session()
    await session.send('Page.navigate', { url: `${other}/there` })
    assert.deepEqual(
      told.map(({ url, initiator }) => [url, initiator]),
      [[`${other}/there`, undefined]],
    )
    assert.equal(page.url(), `${site}/mine`)
  })
})

test(`a site's own worker can't answer where a guard says no`, async () => {
  const page = open()
  await page.load(`${other}/first`)
  await page.run(
    `navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready).then(() => 0)`,
  )
  const told: string[] = []
  page.guard(({ url }) => {
    told.push(url)
    return !url.startsWith(other)
  })
  await page.load(`${site}/second`)
  for (const way of ['', `${site}/to?`]) {
    await page.run(`location.href = '${way}${other}/there'`)
    await until(
      () => told.at(-1),
      (url) => url === `${other}/there`,
    )
    told.length = 0
    assert.equal(await page.run('document.body.textContent'), '/second')
  }
  await assert.rejects(page.load(`${site}/to?${other}/there`), { code: -3 })
  assert.equal(page.url(), `${site}/second`)
  await page.load(`${other}/there`)
  assert.equal(page.url(), `${other}/there`)
})

test('a sandboxed frame can’t slip out before anybody listens to it', async () => {
  const page = open()
  page.guard(({ url, initiator }) => !url.endsWith('/out') || initiator === page.main)
  await page.load(`${site}/first`)
  const srcdoc = `<a href="${site}/out"></a><script>document.links[0].click()</script>`
  await page.run(`(async () => {
    for (let round = 0; round < 60; round += 1) {
      const frame = Object.assign(document.createElement('iframe'), { srcdoc: ${JSON.stringify(srcdoc).replace('</', '<\\/')}, sandbox: 'allow-scripts' })
      document.body.append(frame)
      await new Promise((next) => setTimeout(next, 50))
      frame.remove()
    }
  })()`)
  assert.equal(hits('/out'), 0)
})

test('a frame gets nothing out by ending while a guard is asked about it', async () => {
  const page = open()
  const session = await page.session()
  let frame = ''
  session.on('Target.attachedToTarget', ({ sessionId }) => {
    frame = sessionId
  })
  let refused = 0
  page.guard(({ url }) => {
    if (!url.endsWith('/last')) return true
    refused += 1
    // With a session, the engine lets go of all that waits there for an answer.
    session.send('Target.detachFromTarget', { sessionId: frame })
    return false
  })
  await page.load(`${site}/frames`)
  await page.run(`void (frames.far.location = '${other}/last')`)
  await until(
    () => refused + hits('/last'),
    (answers) => answers === 2,
  )
  assert.equal(hits('/last'), 0)
})

test('a page also shows where somebody on the way to its server answers with a number of their own', async () => {
  const page = open()
  page.guard(() => true)
  await page.load(`${site}/521`)
  assert.equal(await page.run('document.body.textContent'), '/521')
})

test('a page gains no click by leading its frame to a page without a server', async () => {
  const page = open()
  page.guard(() => true)
  await page.load(`${site}/frames`)
  await page.run(`frames.near.eval("location.href = 'about:blank#there'")`)
  await until(
    () => page.run('frames.near.location.hash'),
    (hash) => hash === '#there',
  )
  assert.equal(await page.run('navigator.userActivation.hasBeenActive'), false)
})

test('a guard is also asked where a page has the engine encrypt what it asks for', async () => {
  const page = open()
  const told: string[] = []
  page.guard(({ url }) => told.push(url) < 0)
  await page.load(`${site}/encrypted`)
  for (const [kind, script] of [
    [
      'frame',
      `document.body.append(Object.assign(document.createElement('iframe'), { src: 'http://there.example/frame' }))`,
    ],
    [
      'port',
      `document.body.append(Object.assign(document.createElement('iframe'), { src: 'http://there.example:443/port' }))`,
    ],
    ['form', 'document.forms[0].submit()'],
  ]) {
    await page.run(`void (${script})`)
    await until(
      () => told.at(-1),
      (url) => url === `https://there.example/${kind}`,
    )
  }
})

test('nobody is asked about, or keeps, an address too long for the engine', async () => {
  const page = open()
  const told: number[] = []
  page.guard(({ url }) => told.push(url.length) > 0)
  await page.load(`${site}/frames`)
  told.length = 0
  for (const length of [3e6, 100])
    await page.run(`frames.near.eval("location.href = 'data:,' + 'a'.repeat(${length})")`)
  await until(
    () => told.at(-1),
    (length) => length === 106,
  )
  assert.ok(Math.max(...told) < 3e6, `asked about addresses of ${told} letters`)
})

test('a link to another app is the guards’ and the app’s to open, never the engine’s', async () => {
  const page = open()
  await page.load(`${site}/mail`)
  await until(() => existsSync(join(programs, 'xdg-settings.ran')), Boolean)
  await new Promise((done) => setTimeout(done, 500))
  assert.ok(!existsSync(join(programs, 'xdg-email.ran')))
})

test('a page that goes from process to process keeps none of those that it left', async () => {
  const page = {} as EnginePage
  const guards = createGuards(page)
  const editing = edit({ copyPicture() {} })({ page } as FeatureHost)
  function begin() {
    const on = (method: string, run: (event: object) => void) =>
      method === 'Page.frameNavigated' && run({ frame: { id: `${Math.random()}` } })
    const session = { on } as unknown as Session
    guards.follow(session, 'page')
    editing.prepare?.(session, 'page')
    return new WeakRef(session)
  }
  const left = begin()
  begin()
  setFlagsFromString('--expose-gc')
  const collectGarbage = runInNewContext('gc')
  await new Promise(setImmediate)
  collectGarbage()
  assert.equal(left.deref(), undefined)
})
