import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { hash } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { duplexPair, pipeline } from 'node:stream'
import { type TestContext, test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createBotBrowsers } from './bot-browsers.ts'
import { bundledBrowser } from './browser-program.ts'
import type { SiteEgress } from './egress.ts'

const MINUTE = 60_000
const folderOf = (account: string) => `.${hash('sha256', account).slice(0, 32)}`
const nowhere: SiteEgress = { open: async () => ({ refused: 'home-network' }) }

function open(t: TestContext, more: { most?: number } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'browsers-'))
  const program = join(folder, 'start')
  const door = join(import.meta.dirname, '../../../browser-engine/door.js')
  const script = join(import.meta.dirname, 'made-up-browser.ts')
  const run = `exec '${process.execPath}' '${door}' '${process.execPath}' '${script}' "$@"`
  writeFileSync(program, `#!/bin/sh\n${run}\n`, { mode: 0o700 })
  const profiles = join(folder, 'profiles')
  const clock = createMadeUpClock()
  const browsers = createBotBrowsers({ program, root: profiles, clock, log: assert.fail, ...more })
  t.after(async () => {
    await soon(browsers.close())
    rmSync(folder, { recursive: true })
  })
  /** Lets time pass as long as something is under way. */
  async function soon<Found>(work: Promise<Found>): Promise<Found> {
    let isDone = false
    const done = work.finally(() => {
      isDone = true
    })
    while (!isDone) {
      await new Promise((next) => setTimeout(next, 5))
      await clock.pass(5)
    }
    return done
  }
  const drive = async (profile: unknown, egress = nowhere, account = 'ana') => {
    const { socket, refused, failed } = await soon(browsers.open(profile, egress, account))
    return socket ?? refused ?? failed
  }
  async function stream(profile: string, egress?: SiteEgress) {
    const socket = await drive(profile, egress)
    assert.ok(typeof socket === 'object', `${profile}: ${socket}`)
    return socket
  }
  const running = () => browsers.running().map((profile) => basename(profile))
  return { browsers, root: join(profiles, folderOf('ana')), running, clock, drive, stream, soon }
}

test('each bot has a browser of its own, which ends when nobody has used it for long', async (t) => {
  const { browsers, root, running, clock, drive, stream } = open(t, { most: 1 })
  for (const name of ['../escape', 'a/b', 'a\\b', '', '.hidden', 'x'.repeat(101), 7])
    assert.equal(await drive(name), 'reserved', String(name))
  assert.equal(existsSync(root), false)

  const [first, second] = [await stream('bot-a'), await stream('bot-a')]
  assert.equal(await drive('bot-b'), 'busy')
  first.destroy()
  await clock.pass(11 * MINUTE)
  assert.deepEqual(running(), ['bot-a'])
  second.destroy()
  await clock.pass(9 * MINUTE)
  assert.deepEqual(running(), ['bot-a'])
  await clock.pass(MINUTE)
  assert.deepEqual(running(), [])

  const third = await stream('bot-b')
  third.destroy()
  await clock.pass(0)
  const last = await stream('bot-c')
  assert.deepEqual([running(), readdirSync(root).sort()], [['bot-c'], ['bot-a', 'bot-b', 'bot-c']])
  browsers.stopAll()
  assert.deepEqual([last.destroyed, running()], [true, []])
  assert.ok(await stream('bot-c'), 'the one before still saved what it had')
  await browsers.close()
  assert.equal(existsSync(join(root, 'bot-c/in-use')), false)
  assert.equal(await drive('bot-a'), 'not-lent')
})

test('bots of one name have the sign-ins of their own account', async (t) => {
  const { browsers, root, drive } = open(t)
  assert.ok(typeof (await drive('zelk')) === 'object')
  writeFileSync(join(root, 'zelk/signed-in'), '')
  assert.ok(typeof (await drive('zelk', nowhere, 'ben')) === 'object')
  assert.equal(browsers.running().length, 2)
  assert.equal(existsSync(join(root, '..', folderOf('ben'), 'zelk/signed-in')), false)
})

test('sign-ins of earlier versions, which told no accounts apart, go on where they can only be one’s', async (t) => {
  for (const accounts of [[], ['ana'], ['ana', 'ben']]) {
    const { browsers, root } = open(t)
    const profiles = dirname(root)
    for (const path of ['zelk', `${folderOf('ben')}/zelk`]) {
      mkdirSync(join(profiles, path), { recursive: true })
      writeFileSync(join(profiles, path, 'signed-in'), '')
    }
    await browsers.settleFormer(accounts)
    const former = join(profiles, 'zelk')
    while (accounts.length > 1 && existsSync(former)) await new Promise((next) => setTimeout(next, 5))
    const isAnas = existsSync(join(root, 'zelk/signed-in'))
    assert.deepEqual([existsSync(former), isAnas], [accounts.length === 0, accounts.length === 1])
    assert.ok(existsSync(join(profiles, folderOf('ben'), 'zelk/signed-in')))
  }
})

test('a browser that can’t be driven is given up, or ends by itself', async (t) => {
  const { browsers, running, clock, drive } = open(t)
  assert.equal(await drive('deaf'), 'no-chrome')
  assert.deepEqual(running(), ['deaf'])
  await clock.pass(10 * MINUTE)
  assert.deepEqual(running(), [])
  const mute = browsers.open('mute', nowhere, 'ana')
  while (running().length > 0) {
    await new Promise((next) => setTimeout(next, 5))
    await clock.pass(1_000)
  }
  assert.deepEqual(await mute, { failed: 'no-chrome' })
})

test('pages reach a site by the check of whoever drives their browser, and by no other way', async (t) => {
  const { browsers, root, stream } = open(t)
  const asked: object[] = []
  await stream('bot-a')
  await stream('bot-a', {
    async open(site) {
      asked.push(site)
      if (site.port !== 443) return site.port === 80 ? { refused: 'home-network' } : { failed: 'refused' }
      const [socket, far] = duplexPair()
      far.pipe(far)
      return { socket }
    },
  })
  const [, port] = /socks5:\/\/127\.0\.0\.1:(\d+)$/.exec(readFileSync(join(root, 'bot-a/in-use'), 'utf8')) ?? []
  const name = [3, 9, ...Buffer.from('a.example')]
  /** What the gate answers, in one piece. */
  const say = async (...bytes: number[]) => {
    const client = connect(Number(port), '127.0.0.1')
    client.end(Buffer.from(bytes))
    return [...Buffer.concat(await client.toArray())]
  }
  const reply = (code: number) => [5, 0, 5, code, 0, 1, 0, 0, 0, 0, 0, 0]
  assert.deepEqual(await say(5, 1, 0, 5, 1, 0, ...name, 1, 187, 7, 8, 9), [...reply(0), 7, 8, 9])
  assert.deepEqual(await say(5, 1, 0, 5, 1, 0, 1, 10, 0, 0, 8, 0, 80), reply(2))
  assert.deepEqual(await say(5, 1, 0, 5, 1, 0, 4, ...Array(15).fill(0), 1, 0, 22), reply(5))
  assert.deepEqual(await say(5, 1, 0, 5, 2, 0, ...name, 1, 187), reply(7))
  assert.deepEqual(await say(5, 1, 2), [5, 255])
  assert.deepEqual(asked, [
    { host: 'a.example', port: 443 },
    { host: '10.0.0.8', port: 80 },
    { host: '0:0:0:0:0:0:0:1', port: 22 },
  ])
  browsers.stopAll()
  await assert.rejects(say(5, 1, 0), { code: 'ECONNREFUSED' })
})

const start = join(import.meta.dirname, '../../../browser-engine/start')
/** Some systems let no program be shut off from files. */
const skip = spawnSync(start, ['--can-start']).status !== 0

test('whoever drives a browser gets past no check, and no other program of this computer drives it', {
  skip,
}, async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'browsers-'))
  const browsers = createBotBrowsers({ program: start, root, log: assert.fail })
  let visits = 0
  const site = createServer((visitor) => {
    visits += 1
    visitor.destroy()
  })
  const cloud = createServer(async (client) => {
    const { socket } = await browsers.open('rover', nowhere, 'ana')
    if (socket) pipeline(socket, client, socket, () => {})
  })
  for (const server of [site, cloud]) await once(server.listen(0, '127.0.0.1'), 'listening')
  const portOf = (server: Server) => (server.address() as AddressInfo).port
  const line = new WebSocket(`ws://127.0.0.1:${portOf(cloud)}/devtools/browser`)
  t.after(async () => {
    line.close()
    for (const server of [site, cloud]) server.close()
    await browsers.close()
    rmSync(root, { recursive: true })
  })
  await once(line, 'open')
  async function ask(method: string, params: object, sessionId?: string) {
    line.send(JSON.stringify({ id: 1, method, params, sessionId }))
    for (;;) {
      const { id, result } = JSON.parse((await once(line, 'message'))[0].data)
      if (id === 1) return result
    }
  }
  const past = { proxyServer: 'direct://', proxyBypassList: '*' }
  const { browserContextId } = await ask('Target.createBrowserContext', past)
  const { targetId } = await ask('Target.createTarget', { url: 'about:blank', browserContextId })
  const { sessionId } = await ask('Target.attachToTarget', { targetId, flatten: true })
  const { errorText } = await ask('Page.navigate', { url: `http://127.0.0.1:${portOf(site)}` }, sessionId)
  assert.deepEqual([errorText, visits], ['net::ERR_CONNECTION_REFUSED', 0])
  const [port] = readFileSync(join(root, folderOf('ana'), 'rover/DevToolsActivePort'), 'utf8').split('\n')
  await assert.rejects(fetch(`http://127.0.0.1:${port}/json/version`))
})

test('only a program in the app’s own folder is taken for the browser', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const bundle = join(folder, 'bundle')
  mkdirSync(bundle)
  for (const place of [folder, bundle]) writeFileSync(join(place, 'start'), '')
  const found = (executable: unknown) => {
    writeFileSync(join(bundle, 'manifest.json'), JSON.stringify({ chrome: { executable } }))
    return bundledBrowser(bundle)
  }
  assert.equal(found('start'), join(bundle, 'start'))
  for (const other of ['../start', 'missing', '', 7]) assert.equal(found(other), undefined)
  for (const none of [folder, undefined]) assert.equal(bundledBrowser(none), undefined)
})
