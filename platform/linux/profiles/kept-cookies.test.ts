import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmdirSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createSecrets } from '../../memory/secrets.ts'
import { until } from '../display/test-screen.ts'
import type { Session } from '../engine/session.ts'
import { createKeptCookies } from './kept-cookies.ts'
import { startProfiles } from './test-pages.ts'

test('sign-ins outlive any end of the app, also where the keyring opens late, and neither they nor codes can be read on the disk', async (t) => {
  const server = createServer(({ url, headers }, response) => {
    if (url === '/in') response.setHeader('Set-Cookie', ['sid=from-the-server; HttpOnly; Max-Age=999', 'brief=1'])
    if (url === '/' && !headers.cookie) return response.writeHead(302, { Location: '/sign-in' }).end()
    response.setHeader('Cache-Control', 'no-store')
    response.setHeader('Content-Type', 'text/html').end(headers.cookie ?? 'nobody')
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close().closeAllConnections())
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const partitions = [undefined, 'persist:work']

  const first = await startProfiles()
  const { folder } = first
  for (const partition of partitions) {
    const page = first.pages.open(partition ? { partition } : {})
    await page.load(`${site}/pair#code=ABCD-EFGH`)
    await page.run(`fetch('/in').then(() => { document.cookie = 'own=from-a-script; max-age=999' })`)
  }
  for (const partition of partitions)
    await until(
      () => first.keptCookies(partition),
      (text) => /from-the-server.*from-a-script/.test(text),
    )
  process.kill(first.engine.pid() as number, 'SIGKILL')
  await first.stop({ keep: true })

  assert.deepEqual(filesWith(/from-the-server|from-a-script|ABCD-EFGH/, folder), [])

  const keyring = Promise.withResolvers<void>()
  const second = await startProfiles({ folder, unlocked: keyring.promise })
  t.after(() => second.stop())
  const early = second.pages.open({})
  await early.load(site)
  assert.equal(early.url(), `${site}/sign-in`)
  const elsewhere = second.pages.open({})
  await elsewhere.load(site)
  await elsewhere.load(`${site.replace('127.0.0.1', 'localhost')}/letter`)
  await elsewhere.run(`letter = 'half written'`)
  keyring.resolve()
  await until(early.url, (url) => url === `${site}/`)
  assert.equal(await elsewhere.run('letter'), 'half written', 'where nobody was signed in, nothing is loaded again')
  for (const partition of partitions) {
    const page = second.pages.open(partition ? { partition } : {})
    await page.load(site)
    assert.equal(await page.run('document.body.textContent'), 'sid=from-the-server; own=from-a-script')
  }
})

test('no key that the person types into a page stays on the disk, nor where a file came from that they saved', async (t) => {
  const sent = Promise.withResolvers<void>()
  const server = createServer(({ method }, response) => {
    if (method === 'POST') sent.resolve()
    response.setHeader('Content-Type', 'text/html').end('<form method="post"><input name="key"></form>')
  })
  await once(server.listen(0), 'listening')
  t.after(() => server.close().closeAllConnections())
  const { pages, folder, profiles, stop } = await startProfiles()
  t.after(() => rmSync(folder, { recursive: true }))
  const page = pages.open({})
  await page.load(`http://localhost:${(server.address() as AddressInfo).port}`)
  const saved = Promise.withResolvers<unknown>()
  profiles.get().onDownload((download) => {
    download.saveTo(join(folder, 'saved'))
    download.ended.then(saved.resolve)
  })
  // A page that makes a file itself has all of it in the address.
  await page.run(`Object.assign(document.createElement('a'), { href: 'data:,in-the-file', download: 'x' }).click()`)
  assert.deepEqual(await saved.promise, { state: 'completed', path: join(folder, 'saved') })
  rmSync(join(folder, 'saved'))
  await page.run('document.forms[0].key.focus()')
  const session = await page.session()
  const type = async (keys: string) => {
    for (const text of keys) await session.send('Input.dispatchKeyEvent', { type: 'keyDown', text })
    return page.run('document.forms[0]?.key.value')
  }
  // A page hears no keys before it is drawn.
  await until(() => type('typed-by-hand'), Boolean)
  await type('\r')
  await sent.promise
  // What it can't note, it tries again for as long as it runs.
  const notes = join(folder, 'engine/Default/Sessions')
  await until(
    () => readdirSync(notes),
    ({ length }) => length > 0,
  )
  await stop({ keep: true })
  assert.deepEqual(filesWith(/typed-by-hand|in-the-file/, folder), [])
  assert.equal(existsSync(notes), false)
})

test('no keyring that stays locked, is late or lost the key costs the person a sign-in', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'cookies-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const { secrets, system } = createSecrets({ folder: () => folder })

  /** A run of the app: the engine begins without cookies, and gets one more. */
  async function run(name: string, keyring: Partial<typeof secrets> = {}) {
    const own = { ...secrets, ...keyring }
    const cookies: { name: string; domain: string; path: string; session?: boolean }[] = []
    const send = async (method: string, { cookies: more = [] }: { cookies?: typeof cookies } = {}) =>
      method === 'Network.getAllCookies' ? { cookies: [...cookies] } : void cookies.push(...more)
    const kept = createKeptCookies({
      folder,
      pages: { send: send as Session['send'] },
      secrets: () => ({ ...own, encryptInPassing: own.encrypt }),
      log: () => {},
    })
    await kept.begin()
    kept.engineStarted()
    kept.give()
    await kept.awaited()
    const given = cookies.map((cookie) => cookie.name)
    const end = () => {
      kept.changed()
      return kept.settled()
    }
    cookies.push({ name, domain: 'a.example', path: '/' })
    await end()
    /** Another engine begins, and the app goes on. */
    async function crash() {
      cookies.length = 0
      kept.engineStarted()
      kept.give()
      await end()
      return cookies.map((cookie) => cookie.name)
    }
    return { given, cookies, end, crash }
  }

  assert.deepEqual((await run('first')).given, [])
  system.setKeyring('refused')
  const locked = await run('second')
  assert.deepEqual(locked.given, [])
  locked.cookies.push({ name: 'brief', domain: 'a.example', path: '/', session: true })
  await locked.end()
  for (const time of ['once', 'twice'])
    assert.deepEqual(
      await locked.crash(),
      ['second', 'brief'],
      `the engine ended ${time} before the keyring was unlocked`,
    )
  system.setKeyring('open')
  await run('late', { decrypt: () => Promise.reject(new Error('no reply within 5 seconds')) })
  assert.deepEqual((await run('third')).given, ['first'])
  await locked.end()
  assert.deepEqual(
    locked.cookies.map(({ name }) => name),
    ['second', 'brief', 'first'],
    'unlocked later',
  )

  const [file, aside] = [join(folder, 'Kept Cookies'), join(folder, 'aside')]
  renameSync(file, aside)
  mkdirSync(file)
  const unread = await run('fourth')
  rmdirSync(file)
  renameSync(aside, file)
  await unread.end()
  assert.ok(
    unread.cookies.some(({ name }) => name === 'first'),
    'read later',
  )

  system.loseKey()
  assert.deepEqual((await run('fifth')).given, [])
  assert.deepEqual((await run('sixth')).given, ['fifth'])
  assert.equal(readdirSync(folder).filter((name) => name.includes('.unreadable-')).length, 1)

  const { secrets: others } = createSecrets({ folder: () => 'another desktop' })
  const gone = () => Promise.reject(Object.assign(new Error(), { name: 'KeyringGone' }))
  for (const [name, keyring, given] of [
    ['seventh', others, []],
    ['eighth', others, ['seventh']],
    ['ninth', secrets, ['fifth', 'sixth']],
    ['tenth', { ...others, decrypt: gone }, []],
    ['eleventh', others, ['tenth', 'seventh', 'eighth']],
  ] as const)
    assert.deepEqual((await run(name, keyring)).given, given, name)
  const isLocked = Object.assign(new Error(), { name: 'KeyringLocked' })
  const decrypt = (bytes: Uint8Array) => others.decrypt(bytes).catch(() => Promise.reject(isLocked))
  assert.ok((await run('eleventh', { ...others, decrypt })).given.includes('eleventh'), 'only the older ones wait')
  // There was no room for the new ones, and the app ended.
  renameSync(file, `${file}.unreadable-1`)
  assert.ok((await run('twelfth', others)).given.includes('eleventh'))
})

test('a sign-in on a full disk is kept once there is room', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'cookies-'))
  t.after(() => rmSync(folder, { recursive: true }))
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const { secrets } = createSecrets({ folder: () => folder })
  const send = async () => ({ cookies: [{ name: 'office', domain: 'a.example', path: '/' }] })
  const kept = createKeptCookies({
    folder,
    pages: { send: send as unknown as Session['send'] },
    secrets: () => ({ ...secrets, encryptInPassing: secrets.encrypt }),
    log: () => {},
  })
  await kept.begin()
  const [file, full] = [join(folder, 'Kept Cookies'), join(folder, 'Kept Cookies.new')]
  mkdirSync(full)
  kept.changed()
  await kept.settled()
  rmSync(full, { recursive: true })
  t.mock.timers.tick(5_000)
  for (const end = performance.now() + 5_000; !existsSync(file) && performance.now() < end; )
    await new Promise((next) => setImmediate(next))
  assert.ok(existsSync(file))
})

test('a clock that was a year off costs nobody a sign-in, neither one of a start nor one in between', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'cookies-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const { secrets } = createSecrets({ folder: () => folder })
  const day = 24 * 3_600_000
  let today = 0

  type Given = { name: string; expires: number; session?: boolean }
  /** A run of the app, with an engine that forgets a cookie once its time is over, and after 400 days. */
  async function run() {
    let cookies: Given[] = []
    const lasting = () => (cookies = cookies.filter(({ expires }) => expires * 1000 > today))
    const cut = (one: Given) => ({ ...one, expires: Math.min(one.expires, (today + 400 * day) / 1000) })
    const send = async (method: string, { cookies: more = [] }: { cookies?: Given[] } = {}) =>
      method === 'Network.getAllCookies' ? { cookies: [...lasting()] } : void cookies.push(...more.map(cut))
    const kept = createKeptCookies({
      folder,
      pages: { send: send as Session['send'] },
      secrets: () => ({ ...secrets, encryptInPassing: secrets.encrypt }),
      now: () => today,
      log: () => {},
    })
    await kept.begin()
    kept.engineStarted()
    kept.give()
    await kept.awaited()
    const at = async (days: number) => {
      today = days * day
      kept.changed()
      await kept.settled()
      return lasting().map(({ name }) => name)
    }
    const set = (name: string, days: number) => cookies.push({ name, expires: (days * day) / 1000 })
    const clear = () => void cookies.splice(0)
    return { at, set, clear }
  }

  const first = await run()
  first.set('office', 300)
  first.set('brief', 1)
  assert.deepEqual(await first.at(0), ['office', 'brief'])
  // A page that makes many takes no room from what is over later.
  for (let each = 0; each < 200; each += 1) first.set(`brief ${each}`, 1)
  for (const day of [0, 2]) await first.at(day)
  first.set('lab', 10)
  for (const day of [2, 12]) await first.at(day)
  assert.deepEqual(await first.at(2), ['office', 'lab'])
  assert.deepEqual(await first.at(400), [])
  assert.deepEqual(await (await run()).at(401), [])
  const right = await run()
  assert.deepEqual(await right.at(2), ['office', 'lab'], 'in the same run')
  assert.deepEqual(await (await run()).at(3), ['office', 'lab'], 'at the next start')
  assert.deepEqual(await right.at(301), [])
  assert.deepEqual(await right.at(340), [], 'over for good')
  const before = await run()
  assert.deepEqual(await before.at(3), [])

  before.set('home', 300)
  await before.at(3)
  for (const when of ['in the same run', 'at the next start']) {
    today = -500 * day
    const behind = await run()
    for (const at of [-500, -498]) assert.deepEqual(await behind.at(at), ['home'])
    today = 4 * day
    assert.deepEqual(await (when === 'in the same run' ? behind : await run()).at(4), ['home'], when)
  }
  before.clear()
  assert.deepEqual(await before.at(4), [], 'what its server takes away is gone')
})

/** The engine's folder has links into the person's home, which don't count. */
const filesWith = (text: RegExp, folder: string) =>
  spawnSync('grep', ['-rlaE', text.source, folder], { encoding: 'utf8' }).stdout.split('\n').filter(Boolean)
