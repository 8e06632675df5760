import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, mock, test } from 'node:test'
import { promisify } from 'node:util'
import type { Page } from '../pages.ts'
import { startScreen, until } from './display/test-screen.ts'
import type { EnginePage } from './pages/engine-page.ts'
import { createLinuxShell } from './shell.ts'

const at = (top: number) => `style="position: absolute; left: 0; top: ${top}px; width: 200px; height: 50px"`
const asks = `answers = [alert('one'), confirm('two'), prompt('three')].join()`
const documents: Record<string, string> = {
  '/fields': `<select ${at(0)}><option>a<option>b</select><input type="color" ${at(100)}><input type="file" ${at(200)}>
    <button ${at(300)} onclick="document.body.requestFullscreen()">fill</button><input id="text" ${at(400)}>
    <script>frames = 0; const draw = () => { frames += 1; requestAnimationFrame(draw) }; draw()</script>`,
  '/asks': `<script>${asks}</script>`,
  '/stays': `<script>addEventListener('beforeunload', (event) => event.preventDefault())</script>`,
  '/closes': '<script>setTimeout(close, 100)</script>',
}
const server = createServer((asked, response) => {
  response.setHeader('content-type', 'text/html')
  response.end(documents[asked.url ?? ''] ?? 'nothing')
})
await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

const screen = await startScreen({ manager: true })
const home = mkdtempSync(join(tmpdir(), 'driven-'))
const exit = mock.method(process, 'exit', () => {})
const shell = await createLinuxShell({
  facts: { packaged: true, name: 'Driven', version: '1.0.0' },
  folder(name) {
    mkdirSync(join(home, name), { recursive: true })
    return join(home, name)
  },
  entry: 'driven',
  icon: '',
  windowIcon: '',
  command: [process.execPath],
  args: [],
  env: { ...process.env, HOME: home },
  log: (line) => void (process.env.SHOW_LOG && console.error(line)),
})
shell.life.on('no-windows', () => {})
after(async () => {
  shell.life.quit()
  await until(() => exit.mock.callCount(), Boolean)
  exit.mock.restore()
  server.close()
  await screen.stop()
  rmSync(home, { recursive: true, force: true })
})
const { windows } = shell
const box = { x: 0, y: 0, width: 800, height: 500 }
const partition = 'persist:driven'
shell.profiles.get(partition).setPermissions({ ask: () => true, check: () => true })

async function drive(path: string) {
  const view = windows.view({ partition, driven: true })
  view.place(box)
  await view.page.load(site + path)
  await view.page.debug.attach()
  return view
}
const evaluate = ({ debug }: Page, expression: string) =>
  debug.command('Runtime.evaluate', { expression, userGesture: true })
async function click({ debug }: Page, y: number) {
  for (const type of ['mousePressed', 'mouseReleased'])
    await debug.command('Input.dispatchMouseEvent', { type, x: 50, y: y + 25, button: 'left', clickCount: 1 })
}
const person = (...does: string[]) => promisify(execFile)('xdotool', does)
const pause = (time: number) => new Promise((done) => setTimeout(done, time))

test('whoever drives a page reaches that page alone', async () => {
  const app = windows.make({ title: 'App', box })
  await app.page.load(`${site}/app`)
  const { page } = await drive('/fields')
  const { targetInfo } = await (await (app.page as EnginePage).session()).send('Target.getTargetInfo')
  const { targetId } = targetInfo
  for (const [method, params] of [
    ['Target.getTargets', {}],
    ['Target.getTargetInfo', { targetId }],
    ['Target.attachToTarget', { targetId, flatten: true }],
    ['Browser.close', {}],
    ['Page.setDownloadBehavior', { behavior: 'allow', downloadPath: home }],
    ['Page.navigate', { url: 'chrome://settings' }],
    ['Page.navigate', { url: ' view-source:chrome://settings' }],
  ] as const)
    await assert.rejects(page.debug.command(method, params), /wasn't found/, method)
  assert.ok(await page.debug.command('Browser.getVersion'))

  // What it sees of the app's own road opens nothing for others.
  const sign = new Promise<string>((done) =>
    page.debug.on('message', ({ params }) => {
      const { headers } = params as { headers?: Record<string, string> }
      if (headers?.['Proxy-Authorization']) done(headers['Proxy-Authorization'])
    }),
  )
  await page.debug.command('Network.enable')
  await page.debug.command('Page.navigate', { url: `${site}/next` })
  const [user = '', password] = Buffer.from((await sign).replace('Basic ', ''), 'base64')
    .toString()
    .split(':')
  const settings = readFileSync(join(home, 'data/engine/Default/Preferences'), 'utf8')
  const road = new URL(JSON.parse(settings).proxy.server)
  const another = user === 'session-0' ? 'session-1' : 'session-0'
  const answers = [user, another].map((name) => {
    const authorization = `Basic ${Buffer.from(`${name}:${password}`).toString('base64')}`
    const headers = { 'proxy-authorization': authorization, accept: 'text/html' }
    return new Promise((done) =>
      request({ host: road.hostname, port: road.port, path: `${site}/x`, headers }, (answer) =>
        done(answer.resume().statusCode),
      ).end(),
    )
  })
  assert.deepEqual(await Promise.all(answers), [200, 407])
  app.destroy()
  page.close()
})

test('a driven page can be left at once: its question would keep the person out of all others', async () => {
  const { page } = await drive('/stays')
  await page.debug.command('Page.enable')
  // Only a page that somebody has used may ask.
  await click(page, 0)
  await page.debug.command('Page.navigate', { url: `${site}/next` })
  await until(
    () => page.url(),
    (url) => url.endsWith('/next'),
  )
  page.close()
})

test('a driven page goes on wherever it stands, and shows nothing on the desktop', async () => {
  const { display } = screen
  const seen: string[] = []
  // As the display told them: a list that is taken off the screen would answer with its place in another window.
  const places = new Map<number, { x: number; y: number }>()
  display.on(display.root, ({ name, wid, wid1, x, y }) => {
    if (name === 'CreateNotify' || name === 'ConfigureNotify') places.set(wid1 ?? wid, { x, y })
    const place = places.get(wid)
    if (name === 'MapNotify' && place && place.y < 900) seen.push(`${place.x},${place.y}`)
  })
  const view = await drive('/fields')
  const { page } = view
  const goesOn = async (where: string) => {
    const before = Number(await page.run('frames'))
    // One that the engine slows down draws once a second, and would take longer than this waits.
    await until(
      async () => Number(await page.run('frames')) - before,
      (pictures) => pictures > 40,
    )
    await page.debug.command('Page.captureScreenshot')
    seen.length = 0
    for (const y of [0, 100, 200, 300]) {
      await click(page, y)
      await pause(200)
      await page.debug.command('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Escape', windowsVirtualKeyCode: 27 })
    }
    await until(() => page.run('!!document.fullscreenElement'), Boolean)
    await page.run('document.exitFullscreen()')
    assert.deepEqual(seen, [], where)
  }
  await goesOn('before there is any window')
  const window = windows.make({ title: 'App', box, hidden: true })
  window.attach(view)
  await goesOn('in a window that has never shown')
  window.show()
  await until(() => window.state().visible, Boolean)
  await pause(300)
  window.set('minimised')
  await until(() => window.state().minimised, Boolean)
  await goesOn('in a minimised window')
  window.show()
  await until(
    () => window.state().minimised,
    (is) => !is,
  )
  window.destroy()
  await goesOn('once its window is gone')
  page.close()
})

test('what a driven page opens waits for its debugger, and each is gone once it closes itself', async () => {
  const { page } = await drive('/fields')
  const opened: Page[] = []
  const asked: string[] = []
  page.opening(() => async (popup) => {
    opened.push(popup)
    popup.debug.on('message', ({ method, params }) => {
      if (method !== 'Page.javascriptDialogOpening') return
      asked.push((params as { message: string }).message)
      popup.debug.command('Page.handleJavaScriptDialog', { accept: true, promptText: 'yes' })
    })
    await popup.debug.attach()
    await popup.debug.command('Page.enable')
  })
  await evaluate(page, `void open('/asks', '_blank')`)
  await until(() => opened[0]?.run('globalThis.answers'), Boolean)
  assert.equal(await opened[0]?.run('answers'), ',true,yes')
  assert.deepEqual(asked, ['one', 'two', 'three'])
  await evaluate(page, `void open('/closes', '_blank')`)
  await until(
    () => opened[1]?.alive(),
    (alive) => alive === false,
  )
  // It may do so long after anybody used it.
  const late = { expression: `Boolean(open('/late', '_blank'))` }
  await until(async () => Object(await page.debug.command('Runtime.evaluate', late)).result.value, Boolean)
  await until(() => opened.some((one) => one.alive() && one.url().endsWith('/late')), Boolean)
  await page.debug.command('Page.close').catch(() => {})
  await until(page.alive, (alive) => !alive)
  for (const one of opened) if (one.alive()) one.close()
})

test('a driven page tells what the person does there, and nothing that its program does', async () => {
  const view = await drive('/fields')
  const { page } = view
  const window = windows.make({ title: 'App', box })
  window.attach(view)
  await until(() => window.state().focused, Boolean)
  await pause(500)
  const told: string[] = []
  page.on('input', ({ type }) => told.push(type))
  await click(page, 400)
  await page.debug.command('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a', text: 'a' })
  await page.debug.command('Input.dispatchMouseEvent', { type: 'mouseWheel', x: 50, y: 425, deltaX: 0, deltaY: 9 })
  await pause(200)
  assert.deepEqual(told, [])
  const { id } = await (page as EnginePage).surface()
  await person('mousemove', '--window', `${id}`, '50', '425', 'click', '1')
  await until(page.focused, Boolean)
  await pause(500)
  await person('key', 'b')
  await person('click', '5')
  await until(
    () => told.join(),
    (all) => all === 'mouseDown,keyDown,wheel',
  )
  assert.equal(await page.run('text.value'), 'ab')
  page.close()
  window.destroy()
})

test('a program copies and pastes in the pages that it drives without the person’s clipboard', async () => {
  const { clipboard } = shell.desk
  const [from, to] = [await drive('/fields'), await drive('/fields')]
  const press = async ({ page: { debug } }: typeof to, key: string) => {
    const windowsVirtualKeyCode = key.toUpperCase().charCodeAt(0)
    await debug.command('Input.dispatchKeyEvent', { type: 'keyDown', key, modifiers: 2, windowsVirtualKeyCode })
    await pause(200)
  }
  clipboard.writeText('secret')
  await until(
    () => clipboard.readText(),
    (text) => text === 'secret',
  )
  await from.page.run(`text.value = 'words'; text.select()`)
  await press(from, 'c')
  await to.page.run('text.focus()')
  await press(to, 'v')
  assert.equal(await to.page.run('text.value'), 'words')
  assert.equal(await clipboard.readText(), 'secret')

  const window = windows.make({ title: 'App', box })
  window.attach(to)
  await until(() => window.state().focused, Boolean)
  await pause(500)
  await person('mousemove', '--window', `${(await (to.page as EnginePage).surface()).id}`, '50', '425', 'click', '1')
  await until(to.page.focused, Boolean)
  await person('key', 'ctrl+v')
  await until(
    () => to.page.run('text.value'),
    (value) => value === 'wordssecret',
  )
  for (const { page } of [from, to]) page.close()
  window.destroy()
})

test('nothing of a session with a proxy of its own goes around that, or to the printer', async () => {
  const udp = createSocket('udp4')
  await new Promise<void>((done) => udp.bind(0, '127.0.0.1', done))
  let packets = 0
  udp.on('message', () => {
    packets += 1
  })
  for (const own of [false, true]) {
    const name = `persist:own-${own}`
    // Nobody is there: what the page needs is in its address.
    if (own) await shell.profiles.get(name).setProxy('socks5://127.0.0.1:9', '<-loopback>')
    const { page } = windows.view({ partition: name, driven: true })
    await page.load('data:text/html,<title>peer</title>')
    await page.run(`(async () => {
      globalThis.peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${udp.address().port}' }] })
      peer.createDataChannel('any')
      await peer.setLocalDescription()
    })()`)
    if (own) await pause(2000)
    else await until(() => packets, Boolean)
    if (own) assert.equal(packets, 0)
    if (own) await page.run('print()')
    page.close()
    await pause(200)
    packets = 0
  }
  udp.close()
})

test('all that a session keeps goes at once', async () => {
  const { page } = await drive('/fields')
  const origins = [site, site.replace('127.0.0.1', 'localhost')]
  for (const origin of origins) {
    await page.load(`${origin}/any`)
    await page.run(`localStorage.kept = 'yes'; document.cookie = 'kept=yes; max-age=999'`)
  }
  const profile = shell.profiles.get(partition)
  await profile.clear({ origin: '*' })
  for (const origin of origins) {
    await page.load(`${origin}/any`)
    assert.equal(await page.run('localStorage.length + document.cookie'), '0')
  }
  page.close()
})
