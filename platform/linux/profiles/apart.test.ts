import assert from 'node:assert/strict'
import { once } from 'node:events'
import fs, { globSync } from 'node:fs'
import { createServer } from 'node:http'
import { syncBuiltinESMExports } from 'node:module'
import type { AddressInfo } from 'node:net'
import { after, test } from 'node:test'
import { startProfiles } from './test-pages.ts'

/** Says whom it takes the asker for, and may lead pages elsewhere a moment later. */
async function startServer({ leadsTo = (): string => '', isGreedy = false } = {}) {
  const server = createServer(({ url = '', headers }, response) => {
    if (leadsTo()) response.setHeader('Refresh', `0;url=${leadsTo()}`)
    if (url === '/in') response.setHeader('Set-Cookie', 'sid=ana; Path=/; HttpOnly; Max-Age=9999')
    if (url === '/out') response.setHeader('Set-Cookie', 'sid=; Path=/; Max-Age=0')
    if (url === '/many' || isGreedy)
      response.setHeader(
        'Set-Cookie',
        Array.from({ length: 180 }, (_, at) => `a${at}=1; Path=/`),
      )
    if (url === '/kept') response.setHeader('Cache-Control', 'max-age=9999')
    if (url === '/clear') response.setHeader('Clear-Site-Data', '"cookies", "storage"')
    response.setHeader('Content-Type', 'text/html')
    if (url === '/nothing') response.statusCode = 204
    setTimeout(() => response.end(headers.cookie ?? 'nobody'), url === '/slow' ? 2000 : 0)
  })
  await once(server.listen(0), 'listening')
  after(() => server.close().closeAllConnections())
  return `http://localhost:${(server.address() as AddressInfo).port}`
}

const [good, bad] = [await startServer(), await startServer()]
const { folder, engine, profiles, pages, stop } = await startProfiles()
after(() => stop())
const { fetch, clear } = profiles.get()
const page = pages.open({})
const asked = async (url: string) => (await fetch(url)).text()
async function opened(url: string) {
  await page.load(url)
  return page.run('document.body.innerText')
}
profiles.keepApart((origin) => [good, bad].includes(origin))

test('a page can’t use, end or choose the person’s session at another server on its host', async () => {
  await fetch(`${good}/in`)
  assert.equal(await opened(good), 'sid=ana')
  await page.run(`localStorage.setItem('draft', 'Dear Ben')`)
  assert.equal(await opened(bad), 'nobody')
  await page.run(`
    for (const where of ['', '; domain=localhost']) document.cookie = 'sid=eve; path=/' + where
    for (let i = 0; i < 400; i++) document.cookie = 'a' + i + '=1'
    fetch('/clear').then(() => fetch('${good}/out', { mode: 'no-cors', credentials: 'include' })).then(() => 0)`)
  assert.equal(await opened(good), 'sid=ana')
  assert.equal(await page.run(`localStorage.getItem('draft')`), 'Dear Ben')
  assert.equal(await asked(good), 'sid=ana')
})

test('what a page had stored goes along as another server on its host is saved, and back as that is forgotten', async () => {
  const third = await startServer()
  const has = `localStorage.getItem('draft')`
  await opened(third)
  await page.run(`localStorage.setItem('draft', 'Dear Cem')`)
  profiles.keepApart((origin) => [good, bad, third].includes(origin))
  await opened(third)
  assert.equal(await page.run(has), 'Dear Cem')
  await page.run(`localStorage.setItem('draft', 'Dear Cem, dear Ben')`)
  await opened(good)
  profiles.keepApart((origin) => [good, bad].includes(origin))
  await opened(third)
  assert.equal(await page.run(has), 'Dear Cem, dear Ben')
})

test('where the disk has no room for a server’s page, the one before stays', async (t) => {
  const next = await startServer()
  await opened(good)
  profiles.keepApart((origin) => [good, bad, next].includes(origin))
  t.mock.method(fs, 'symlinkSync', () => {
    throw new Error('no space left on device')
  })
  syncBuiltinESMExports()
  await assert.rejects(opened(next))
  assert.equal(await page.run('location.origin'), good)
  t.mock.restoreAll()
  syncBuiltinESMExports()
  const there = page.partition()
  process.kill(engine.pid() as number, 'SIGKILL')
  await new Promise((done) => page.on('finished', () => done(0)))
  assert.equal(page.partition(), there, 'also once the engine had to start again')
  assert.equal(await opened(next), 'nobody')
  profiles.keepApart((origin) => [good, bad].includes(origin))
})

test('a server that leads elsewhere as its pages’ storage goes along has nobody else’s cleared', async () => {
  const [own, other] = [await startServer(), await startServer({ leadsTo: () => to })]
  let to = ''
  for (const server of [own, other]) {
    await opened(server)
    await page.run(`localStorage.setItem('draft', 'Dear Dora')`)
  }
  to = own
  profiles.keepApart((origin) => [good, bad, other].includes(origin))
  await page.load(other)
  to = ''
  await opened(own)
  assert.equal(await page.run(`localStorage.getItem('draft')`), 'Dear Dora')
})

test('no server sets so many cookies that the engine drops the person’s session at another one', async () => {
  await opened(bad)
  await page.run(`fetch('/many').then(() => 0)`)
  await profiles.settled()
  assert.equal(await asked(good), 'sid=ana')
  await fetch(`${bad}/many`)
  assert.equal(await asked(good), 'sid=ana')
  const greedy = await startServer({ isGreedy: true })
  profiles.keepApart((origin) => [good, bad, greedy].includes(origin))
  await opened(greedy)
  assert.equal(await asked(good), 'sid=ana')
})

test('a page that keeps the engine busy as it is left keeps no other place away', async () => {
  await opened(bad)
  await page.run(`void setTimeout(() => { for (let n = 0; ; n++) document.title = n }, 100)`)
  assert.equal(await opened(good), 'sid=ana')
})

test('a page doesn’t say that it still shows the place it left, where the next one answers without a page', async () => {
  await opened(bad)
  await assert.rejects(page.load(`${good}/nothing`), /ABORTED/)
  assert.equal(page.url(), '')
})

test('a page that was left can’t fill the disk while the next one is still to come', async () => {
  await opened(bad)
  await page.run(`void setTimeout(() => setInterval(() => {
    const href = URL.createObjectURL(new Blob(['x']))
    Object.assign(document.createElement('a'), { href, download: 'x' }).click()
  }, 50), 200)`)
  await opened(`${good}/slow`)
  const saved = globSync('**/Unfinished/*', { cwd: folder })
  // Some come before it is left, more of them on a busy computer. Of all, there would be 40.
  assert.ok(saved.length < 15, `${saved.length} files`)
})

test('a server’s page and the app’s own requests to it share one session, which ends for both', async () => {
  await opened(good)
  await page.run(`fetch('/out').then(() => 0)`)
  while ((await asked(good)) !== 'nobody');
  await page.run(`fetch('/in').then(() => 0)`)
  while ((await asked(good)) !== 'sid=ana');
  const kept = `fetch('/kept').then((answer) => answer.text())`
  assert.equal(await page.run(kept), 'sid=ana')
  await fetch(`${good}/out`)
  while ((await page.run(`fetch('/').then((answer) => answer.text())`)) !== 'nobody');
  await opened(bad)
  await clear({ origin: good, kinds: ['local-storage'] })
  await opened(good)
  assert.deepEqual(await page.run(`${kept}.then((text) => [text, localStorage.getItem('draft')])`), ['nobody', null])
})
