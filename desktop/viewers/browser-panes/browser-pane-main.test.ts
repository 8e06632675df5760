import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, test } from 'node:test'
import type { Child } from '../../../platform/children.ts'
import type { Inside } from '../../../platform/memory/inside.ts'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { Page } from '../../../platform/pages.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { type BrowserPanes, createBrowserPanes } from './browser-pane-main.ts'
import { PANE_MESSAGE } from './pane-message.ts'

type Message = Readonly<Record<string, unknown>>

let desktop: ReturnType<typeof createMemoryShell>
let clock: ReturnType<typeof createMadeUpClock>
let panes: BrowserPanes
let window: AppWindow | undefined
let state: { keepsRunning: boolean; quitting: boolean }
let lines: string[]
/** The pages of the tabs, by their ids. */
let tabs: Inside[]
let server: ReturnType<typeof createServer>

const partition = `persist:kiv-pane-${'a1'.repeat(12)}`
const open = { op: 'open', browser: 'bot:a', partition, egress: 1080, downloads: '/nowhere', identity: 'native' }
const bounds = { x: 300, y: 120, width: 400, height: 300 }
const site = 'https://site.example/'

function createServer() {
  let heard: Message[] = []
  const child = { post: (message: Message) => void heard.push(message) } as Child
  return {
    child,
    /** What it heard since it last listened, of these kinds. */
    hears(...ops: string[]): Message[] {
      const found = heard.filter(({ op }) => ops.includes(`${op}`)).map(({ type: _, ...message }) => message)
      heard = []
      return found
    },
    async says(...messages: Message[]) {
      for (const message of messages) assert.equal(panes.receive(child, { type: PANE_MESSAGE, ...message }), true)
      for (let turns = 0; turns < 12; turns += 1) await settle()
    },
  }
}
const create = (req: number, more: Message = {}) => ({ op: 'create', browser: 'bot:a', req, url: site, ...more })
const cdp = (method: string, more: Message = {}) => ({
  ...{ op: 'cdp', browser: 'bot:a', req: 50, tab: 'p1', method, params: {} },
  ...more,
})
/** Its page answers as the engine does. */
function driven<Holder extends { readonly page: Page }>(holder: Holder) {
  const page = desktop.inside(holder.page)
  const id = `target${tabs.push(page)}`
  page.debugger.answer(({ method }) => (method === 'Page.getFrameTree' ? { frameTree: { frame: { id } } } : {}))
  return holder
}
const onScreen = () => desktop.seen.look(window as AppWindow).views
const showing = async (more: Message = {}) => {
  const shown = panes.show({ botId: 'a', visible: true, bounds, ...more })
  const [question] = server.hears('which')
  if (question) await server.says({ op: 'resolved', req: question.req, browser: 'bot:a' })
  return shown
}

beforeEach(async () => {
  clock = createMadeUpClock()
  state = { keepsRunning: false, quitting: false }
  lines = []
  tabs = []
  desktop = createMemoryShell()
  const { windows, profiles } = desktop.shell
  window = windows.make({ title: 'App', box: { width: 1000, height: 800 } })
  panes = createBrowserPanes({
    shell: {
      profiles,
      windows: {
        ...windows,
        make: (options) => driven(windows.make(options)),
        view: (options) => driven(windows.view(options)),
      },
    },
    owner: () => (window?.alive() ? window : undefined),
    keepsRunning: () => state.keepsRunning,
    quitting: () => state.quitting,
    platform: 'linux',
    clock,
    log: (line) => lines.push(line),
  })
  server = createServer()
  panes.attach(server.child)
  assert.deepEqual(server.hears('hello'), [{ op: 'hello' }])
  await server.says(open)
})

test('a browser opens behind its gate, and only the server that is there now has a say', async () => {
  const [opened] = server.hears('opened')
  assert.equal(opened?.browser, 'bot:a')
  assert.deepEqual(desktop.seen.session(partition).proxy, { server: 'socks5://127.0.0.1:1080', bypass: '<-loopback>' })
  assert.equal(panes.receive(server.child, { type: 'another' }), false)
  await server.says({ ...open, partition: 'persist:other' })
  assert.deepEqual(lines, ['browser pane: refused a malformed message from the server'])

  // A page that is still on its way belongs to nobody once another server is there.
  const next = createServer()
  panes.receive(server.child, { type: PANE_MESSAGE, ...create(1) })
  panes.attach(next.child)
  await server.says(create(2))
  assert.deepEqual(server.hears('created', 'answer'), [])
  assert.deepEqual(next.hears('hello', 'created', 'answer'), [{ op: 'hello' }])
  await next.says(cdp('Page.enable'))
  assert.deepEqual(next.hears('answer'), [
    { op: 'answer', browser: 'bot:a', req: 50, error: { message: 'Target closed' } },
  ])
})

test('of two wishes for the same browser the later one counts', async () => {
  server.hears()
  await server.says(open, { ...open, downloads: '/elsewhere' })
  assert.equal(server.hears('opened').length, 1)
})

test('a browser has eight tabs, each from the moment it is asked for', async () => {
  server.hears()
  await server.says(...Array.from({ length: 9 }, (_, at) => create(at + 1)))
  const heard = server.hears('created', 'answer')
  assert.deepEqual(heard[0], {
    ...{ op: 'answer', browser: 'bot:a', req: 9 },
    error: { message: 'This browser already has 8 tabs open. Close one before opening another.' },
  })
  const first = { op: 'created', browser: 'bot:a', req: 1, tab: 'p1', target: 'target1', url: site, title: '' }
  assert.deepEqual([heard[1], heard.length], [first, 9])
  assert.ok(
    tabs[0]?.debugger.commands.some(({ method, params }) => method === 'Page.navigate' && Object(params).url === site),
  )
  assert.equal(await tabs[0]?.open(site), undefined)

  tabs[0]?.crash()
  await server.says({ op: 'close', browser: 'bot:a' })
  const ends = server.hears('tab-gone', 'closed')
  assert.deepEqual(ends[0], { op: 'tab-gone', browser: 'bot:a', tab: 'p1', crashed: true })
  assert.deepEqual([ends.at(-1)?.op, ends.length], ['closed', 9])
})

test('commands reach their page, and its own words come back', async () => {
  await server.says(create(1))
  server.hears()
  tabs[0]?.debugger.answer(({ method, session }) => {
    if (method === 'DOM.focus') throw Object.assign(new Error('no such node'), { code: -32000 })
    return { session }
  })
  await server.says(cdp('DOM.getDocument', { session: 'child' }), cdp('DOM.focus', { req: 51 }))
  const answer = { op: 'answer', browser: 'bot:a' }
  assert.deepEqual(server.hears('answer'), [
    { ...answer, req: 50, result: { session: 'child' } },
    { ...answer, req: 51, error: { message: 'no such node', code: -32000 } },
  ])
  tabs[0]?.debugger.tell('Page.loadEventFired', { timestamp: 1 }, 'child')
  const event = { op: 'event', browser: 'bot:a', tab: 'p1', session: 'child', method: 'Page.loadEventFired' }
  assert.deepEqual(server.hears('event'), [{ ...event, params: { timestamp: 1 } }])

  tabs[0]?.debugger.answer(() => new Promise(() => {}))
  await server.says(cdp('Page.captureScreenshot'))
  await clock.pass(10_000)
  const [late] = server.hears('answer')
  assert.deepEqual(late?.error, { message: 'The page did not draw within 10 s, so no screenshot was taken.' })
})

test('the panel has the tab that its browser shows, exactly there, and nobody sees the others', async () => {
  await server.says(create(1), create(2, { background: true }))
  assert.deepEqual(onScreen(), [])
  assert.deepEqual(await showing(), { shown: true })
  const places = () => onScreen().map(({ page, box }) => [tabs.findIndex(({ frame }) => frame === page.main), box])
  assert.deepEqual(places(), [[0, bounds]])
  await server.says({ op: 'front', browser: 'bot:a', tab: 'p2' })
  assert.deepEqual(places(), [[1, bounds]])
  // Who types there goes on in the tab that takes its place.
  onScreen()[0]?.page.focus()
  await server.says({ op: 'front', browser: 'bot:a', tab: 'p1' })
  assert.deepEqual(await showing(), { shown: true, focused: true })
  await server.says({ op: 'front', browser: 'bot:a', tab: 'p2' })
  tabs[1]?.debugger.tell('Page.javascriptDialogOpening', { type: 'alert', message: 'one' })
  assert.deepEqual(places(), [])
  tabs[1]?.debugger.tell('Page.javascriptDialogClosed')
  assert.deepEqual(await panes.show({ botId: 'a', visible: false }), { shown: false })
  assert.deepEqual(places(), [])
  assert.deepEqual(await panes.hold({ botId: 'b', held: true }), { held: false })

  const held = panes.hold({ botId: 'a', held: true })
  const [question] = server.hears('hold')
  assert.deepEqual([question?.browser, question?.tab, question?.threadId], ['bot:a', 'p2', null])
  await server.says({ op: 'hold-result', req: question?.req, held: true })
  assert.deepEqual(await held, { held: true })

  for (const input of [{ botId: '../a' }, undefined]) await assert.rejects(panes.show(input), /input is invalid/)
  await assert.rejects(panes.hold({ botId: 'a', held: 'yes' }), /input is invalid/)
  await assert.rejects(panes.show({ botId: 'a', visible: true, bounds: { ...bounds, width: 0 } }), /are empty/)
})

test('a panel without an answer is asked for again, and a late answer for another one is dropped', async () => {
  await server.says(create(1))
  const shown = panes.show({ botId: 'a', visible: true, bounds })
  await clock.pass(5_000)
  assert.deepEqual(await shown, { shown: false })
  const [late] = server.hears('which')
  const other = panes.show({ botId: 'b', visible: true, bounds })
  await server.says({ op: 'resolved', req: late?.req, browser: 'bot:a' })
  assert.deepEqual(onScreen(), [])
  await server.says({ op: 'resolved', req: server.hears('which')[0]?.req, browser: null })
  assert.deepEqual(await other, { shown: false })
  assert.deepEqual(await showing(), { shown: true })
  panes.pageLeft()
  assert.deepEqual(onScreen(), [])
})

test('the person’s clicks are told, and only what they open themselves gets a window of its own', async () => {
  await server.says(create(1))
  await showing()
  const [tab] = tabs
  assert.ok(tab)
  const { page } = onScreen()[0] as { page: Page }
  const opens = async () => {
    tab.debugger.tell('Page.windowOpen', { url: site, userGesture: true })
    const opened = await tab.open(site)
    await server.says()
    return opened && desktop.shell.windows.all().find((one) => one.page === opened)
  }
  server.hears()
  assert.equal(await opens(), undefined)
  const [{ tab: id, opener } = {}] = server.hears('tab')
  assert.deepEqual([id, opener], ['p2', 'p1'])

  await server.says(cdp('Input.dispatchMouseEvent'))
  desktop.person.click(page)
  desktop.person.type(page, 'a')
  assert.deepEqual(server.hears('input'), [{ op: 'input', browser: 'bot:a', tab: 'p1' }])
  // The bot has just clicked there, too.
  assert.equal(await opens(), undefined)

  await clock.pass(1_000)
  desktop.person.click(page)
  const popup = await opens()
  assert.equal(popup?.title(), new URL(site).origin)
  assert.equal(await opens(), undefined)
  server.hears()
  popup?.close()
  assert.deepEqual(server.hears('tab-gone'), [{ op: 'tab-gone', browser: 'bot:a', tab: 'p4' }])
})

test('a bot’s page has neither the person’s mouse nor their clipboard', async () => {
  await server.says(create(1))
  await showing()
  const mays = () =>
    ['fullscreen', 'pointerLock', 'clipboard-sanitized-write', 'geolocation'].map((name) => tabs[0]?.may(name))
  assert.deepEqual(mays(), [true, false, false, false])
  desktop.person.click(onScreen()[0]?.page as Page)
  assert.deepEqual(mays(), [true, true, true, false])
  await clock.pass(1_000)
  assert.deepEqual(mays(), [true, false, false, false])
})

test('downloads go to the browser’s own folder, and sign-ins are counted, not told', async (t) => {
  const downloads = mkdtempSync(join(tmpdir(), 'downloads-'))
  t.after(() => rmSync(downloads, { recursive: true }))
  await server.says({ ...open, downloads })
  await server.says(create(1))
  server.hears()
  desktop.web.reply(`${site}file.txt`, () => new Response('words'))
  await tabs[0]?.download(`${site}file.txt`)
  await server.says()
  const told = server.hears('download')
  const { guid, path } = told.at(-1) ?? {}
  assert.deepEqual(
    told.map(({ state }) => state),
    ['begin', 'inProgress', 'completed'],
  )
  assert.equal(path, join(downloads, `${guid}`))
  assert.equal(readFileSync(`${path}`, 'utf8'), 'words')

  const cookie = { url: site, path: '/', secure: true, httpOnly: true, sameSite: 'no_restriction' }
  const cookies = [
    { ...cookie, name: 'sid', value: 'secret' },
    { ...cookie, name: 'other', value: 'secret;' },
  ]
  await server.says({ op: 'set-cookies', req: 7, partition, cookies })
  assert.deepEqual(server.hears('cookies-set'), [{ op: 'cookies-set', req: 7, written: 1, refused: 1 }])
  const { cookies: kept } = desktop.shell.profiles.get(partition)
  assert.deepEqual(
    (await kept.list(site)).map(({ name, sameSite }) => [name, sameSite]),
    [['sid', 'none']],
  )
  await server.says({ op: 'erase', partition })
  assert.deepEqual(desktop.seen.session(partition).cleared, [{ origin: '*' }])
  assert.deepEqual(lines, [])
})

test('the person’s own browser is asked by the server, which may take its time', async () => {
  const about = { botId: 'a', site }
  const wish = { ...about, source: 'firefox', profile: 'me' }
  const brought = panes.signIns.import(wish)
  const [question] = server.hears('cookie-import')
  assert.deepEqual(question, { op: 'cookie-import', req: question?.req, ...wish, threadId: null })
  await clock.pass(179_000)
  const result = { ok: true, site: 'site.example', imported: 2, sessionOnly: 0, skipped: {} }
  await server.says({ op: 'cookie-import-result', req: question?.req, result })
  assert.deepEqual(await brought, result)
  const [sources, offer] = [panes.signIns.sources(), panes.signIns.offer(about)]
  await clock.pass(10_000)
  assert.deepEqual([await sources, await offer], [[], { offered: false, reason: 'unreadable' }])
  await assert.rejects(panes.signIns.import({ ...wish, source: '../x' }), /Sign-in import input is invalid/)
})

test('without a window the browsers go on where the app does, and end where it ends', async () => {
  await server.says(create(1))
  await showing()
  state.keepsRunning = true
  window?.destroy()
  panes.windowClosed()
  await server.says(create(2))
  assert.deepEqual(server.hears('let-go', 'closed', 'tab-gone', 'answer'), [{ op: 'let-go' }])
  assert.equal(tabs.length, 2)
  state.keepsRunning = false
  panes.windowClosed()
  assert.equal(server.hears('closed').length, 1)
  await server.says(open)
  assert.deepEqual(server.hears('failed'), [
    { op: 'failed', browser: 'bot:a', error: 'The app window is closed.', reason: 'no-window' },
  ])
})
