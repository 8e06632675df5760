import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { globSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import { createServer as createEncrypted } from 'node:https'
import { type AddressInfo, connect } from 'node:net'
import { networkInterfaces, tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { openAuthority } from '../../../server/certificates.ts'
import type { Download, PermissionRequest } from '../../profiles.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { startProfiles } from './test-pages.ts'

const heard: { readonly url: string; readonly headers: IncomingHttpHeaders }[] = []
const server = createServer(({ url = '', headers }, response) => {
  heard.push({ url, headers })
  if (url === '/marks') response.setHeader('Set-Cookie', 'far=1; SameSite=None; Secure')
  if (url === '/out') response.setHeader('Set-Cookie', 'sid=; Max-Age=0')
  if (url === '/jump') return response.writeHead(302, { Location: `${site}/file` }).end()
  if (url === '/keys') return response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="your password"' }).end()
  if (url === '/file') {
    response.writeHead(200, {
      'Content-Type': 'text/plain',
      'Content-Disposition': 'attachment; filename="../note.txt"',
    })
    return response.end('kept')
  }
  if (url === '/endless') {
    response.on('close', () => server.emit('stopped'))
    response.writeHead(200, { 'Content-Type': 'application/zip' })
    return response.write('a'.repeat(100_000))
  }
  if (url === '/slow') return setTimeout(() => response.end(), 1000)
  if (url === '/lasting') response.setHeader('Cache-Control', 'max-age=1000')
  if (url === '/worker.js') return response.setHeader('Content-Type', 'text/javascript').end()
  response.setHeader('Content-Type', 'text/html').end('<title>Page</title><body>')
}).on('upgrade', ({ url = '', headers }, socket) => {
  heard.push({ url, headers })
  socket.end('HTTP/1.1 400 Enough\r\n\r\n')
})
await once(server.listen(0), 'listening')
const { port } = server.address() as AddressInfo
const site = `http://localhost:${port}`

/** What the desktop says of the way to an address. */
let proxiesFor = async (_url: string): Promise<string[]> => []
const folder = mkdtempSync(join(tmpdir(), 'profiles-'))
mkdirSync(join(folder, 'engine', 'Default'), { recursive: true })
// As some makers' engines have it by themselves.
const open = { profile: { cookie_controls_mode: 0 } }
writeFileSync(join(folder, 'engine', 'Default', 'Preferences'), JSON.stringify(open))
const { profiles, pages, stop } = await startProfiles({
  folder,
  proxiesFor: (url) => proxiesFor(url),
  switches: {
    'use-fake-device-for-media-stream': '',
    // As somebody has it who wants none in their own browser.
    'disable-extensions': '',
    'host-resolver-rules': `MAP *.leads-here.example 127.0.0.1, MAP box.tail1234.ts.net 127.0.0.1:${port}, MAP *.gstatic.com 127.0.0.1:${port}`,
  },
})
const shared = mkdtempSync('/dev/shm/profiles-')
after(async () => {
  await stop()
  rmSync(shared, { recursive: true })
  server.close()
  server.closeAllConnections()
})

const own = pages.open({})
const pane = pages.open({ partition: 'pane' })

test('every request to this computer passes the rules of its own session', async () => {
  profiles.get().localRequests(() => ({ 'X-Key': 'secret' }))
  profiles.get('pane').localRequests(({ url }) => (url.endsWith('/closed') ? 'refuse' : undefined))
  await pane.load(site)

  for (const host of ['localhost', '127.0.0.1', '0.0.0.0', '[::1]', '[::]', '[::ffff:127.0.0.1]', 'any.localhost']) {
    await own.load(`http://${host}:${port}/${host.length}`)
    assert.equal(lastTo(`/${host.length}`)?.['x-key'], 'secret', host)
  }
  await own.load(site)
  const openSocket = (path: string) =>
    `new Promise((done) => { new WebSocket('ws://127.0.0.1:${port}${path}').onerror = () => done() })`
  await own.run(openSocket('/socket'))
  assert.equal(lastTo('/socket')?.['x-key'], 'secret')

  assert.equal(lastTo('/')?.['x-key'], 'secret')
  await pane.run(`fetch('/open', { headers: { 'X-Key': 'guess' } })`)
  assert.equal(lastTo('/open')?.['x-key'], 'guess')
  await assert.rejects(pane.run(`fetch('/closed')`))
  await pane.run(openSocket('/closed'))
  assert.equal(lastTo('/closed'), undefined)
})

test('a site that a page of this computer’s shows in a frame reaches no other program here by keeping silent', async () => {
  await own.load(site)
  const ask = (path: string) => `new Promise((done) => {
    onmessage = () => done(0)
    const silently = "{ mode: 'no-cors', referrerPolicy: 'no-referrer' }"
    const script = "fetch('http://127.0.0.1:${port}${path}', " + silently + ").finally(() => top.postMessage(0, '*'))"
    const srcdoc = '<script>' + script + '</' + 'script>'
    document.body.append(Object.assign(document.createElement('iframe'), { sandbox: 'allow-scripts', srcdoc }))
  })`
  await own.run(ask('/app'))
  await own.run(`new Promise((done) => {
    const src = 'http://beside.leads-here.example:${port}/'
    document.body.append(Object.assign(document.createElement('iframe'), { src, onload: () => done(0) }))
  })`)
  await own.run(ask('/beside'))
  assert.deepEqual([lastTo('/app') !== undefined, lastTo('/beside')], [true, undefined])
})

test('a page from elsewhere that was left reaches no program here while it still shows, nor does what it leaves behind', async () => {
  const next = `http://127.0.0.1:${port}`
  profiles.keepApart((origin) => origin === next)
  await own.load(site)
  const away = pages.open({})
  await away.load(`http://away.leads-here.example:${port}/`)
  const ask = `setInterval(() => fetch('http://127.0.0.1:${port}/asked', { referrerPolicy: 'no-referrer' }), 50)`
  await away.run(`
    new SharedWorker('data:text/javascript,' + encodeURIComponent(\`${ask}\`), { extendedLifetime: true })
    document.body.innerHTML = \`<iframe sandbox="allow-scripts" srcdoc="<script>${ask}</script>">\``)
  await away.load(`${next}/slow`)
  profiles.keepApart(() => false)
  away.close()
  for (const _ of [1, 2]) await own.load(`${site}/slow`)
  assert.ok(!heard.some(({ url }) => url === '/asked'))
})

test('nor does what a page from elsewhere asks only as it is left', async () => {
  await own.load(`http://away.leads-here.example:${port}/`)
  const last = "{ mode: 'no-cors', method: 'POST', keepalive: true, referrerPolicy: 'no-referrer' }"
  const script = `addEventListener('pagehide', () => fetch('http://127.0.0.1:${port}/last', ${last}))`
  await own.run(`document.body.innerHTML = \`<iframe sandbox="allow-scripts" srcdoc="<script>${script}</script>">\`;
    new Promise((done) => { document.querySelector('iframe').onload = () => done(0) })`)
  for (const _ of [1, 2]) await own.load(`${site}/slow`)
  assert.equal(lastTo('/last'), undefined)
})

test('a click on a link tells nobody but where it leads', async () => {
  await own.load(site)
  await own.run(`{
    document.body.innerHTML = '<a href="#there" ping="${site}/told">Go</a>'
    document.querySelector('a').click()
  }`)
  // What it would tell goes before what is asked a second later.
  await own.load(`${site}/slow`)
  assert.equal(lastTo('/told'), undefined)
})

test('the engine itself sees where a name leads, whatever that begins with, and keeps pages from elsewhere out', async () => {
  for (const first of ['0', '0a', '9', '_', 'a'])
    await pages.open({}).load(`http://${first}.leads-here.example:${port}/`) // a name that nobody but the engine knows
})

test('a frame at an address that only the engine can read ends neither the app nor its page', async () => {
  await pages.open({}).load('data:text/html,<iframe src="http://a%20b/"></iframe>')
})

test('the engine maps no counts of its own, which a full btrfs disk would end it by', async () => {
  await own.load(site)
  const maps = globSync('/proc/[0-9]*/maps')
  assert.equal(spawnSync('grep', ['-hs', `${folder}/engine/BrowserMetrics`, ...maps], { encoding: 'utf8' }).stdout, '')
})

test('what a page stores is soon on the disk, however much it stored before', async () => {
  const kept = join(folder, 'engine/Default/Local Storage/leveldb')
  await own.load(site)
  for (const letter of ['Dear', 'Dear Ana']) {
    await own.run(`localStorage.setItem('letter', '${letter}.')`)
    const isKept = (name: string) => readFileSync(join(kept, name)).includes(`${letter}.`)
    while (!readdirSync(kept).some(isKept)) await new Promise((next) => setTimeout(next, 50))
  }
})

test('what a page stored can be read and changed by the app, also where nobody answers', async () => {
  const page = pages.open({})
  await page.load(site)
  await page.run(`Object.assign(localStorage, { letter: 'Dear "Ben"', sent: 'yes' })`)
  const { readStorage, changeStorage } = profiles.get()
  const silent = 'https://nobody.example:28798'
  await changeStorage(silent, await readStorage(site))
  await changeStorage(silent, { sent: undefined })
  const other = `http://127.0.0.1:${port}`
  await changeStorage(other, await readStorage(silent))
  await page.load(other)
  assert.equal(await page.run('JSON.stringify(localStorage)'), JSON.stringify({ letter: 'Dear "Ben"' }))
})

test('a server opens without encryption although another one on its host has it, and wants every request so', async () => {
  const page = pages.open({})
  const encrypted: Error[] = []
  server.on('clientError', (error) => void encrypted.push(error))
  await page.load('http://box.tail1234.ts.net/')
  assert.deepEqual(encrypted, [])

  await page.load('chrome://net-internals/#hsts')
  await page.run(`void chrome.send('hstsAdd', ['leads-here.example', true])`)
  const address = `http://plain.leads-here.example:${port}/pair#code=1`
  await page.load(address)
  assert.equal(page.url(), address)
})

test('cookies belong to one session, and the app shares them with its pages', async () => {
  const { cookies, fetch, clear } = profiles.get()
  const removed = new Promise((done) => cookies.onRemoved(({ name, domain }) => done(`${name} ${domain}`)))
  await cookies.set(site, { name: 'sid', value: '1', httpOnly: true })
  await own.run(`fetch('/with')`)
  await pane.run(`fetch('/without')`)
  assert.equal(lastTo('/with')?.cookie, 'sid=1')
  assert.equal(lastTo('/without')?.cookie, undefined)
  await assert.rejects(cookies.set('http://example.com', { name: 'a', value: '1', sameSite: 'none' }), /refused/)

  await fetch(`${site}/out`)
  assert.equal(lastTo('/out')?.cookie, 'sid=1')
  assert.equal(await removed, 'sid localhost')

  await cookies.set(site, { name: 'more', value: '2' })
  await own.run(`localStorage.setItem('a', 'b')`)
  await clear({ origin: site, kinds: ['local-storage'] })
  assert.equal(await own.run(`localStorage.getItem('a')`), null)
  assert.equal((await cookies.list(site)).length, 1)
  const askTwice = `fetch('/lasting').then(() => fetch('/lasting')).then(() => {})`
  await own.run(askTwice)
  const keep = 'navigator.storage.getDirectory().then((folder) => folder.getFileHandle("a", { create: true }))'
  await own.run(`Promise.all([${keep}, navigator.storageBuckets.open('b')]).then(() => {})`)
  await clear({ origin: site })
  const left = 'Promise.all([Array.fromAsync(folder.keys()), navigator.storageBuckets.keys()])'
  assert.deepEqual(await own.run(`navigator.storage.getDirectory().then((folder) => ${left})`), [[], []])
  assert.equal((await cookies.list(site)).length, 0)
  await own.run(askTwice)
  assert.equal(heard.filter(({ url }) => url === '/lasting').length, 2)
})

test('a site that a page has within it sets no cookies, which could keep the person from others of its domain', async () => {
  await own.load(site)
  await own.run(`fetch('http://127.0.0.1:${port}/marks', { mode: 'no-cors', credentials: 'include' }).then(() => {})`)
  assert.ok(lastTo('/marks'))
  assert.deepEqual(await profiles.get().cookies.list(), [])
})

test('a server gets no cookie of another one on the same host', async () => {
  const sent: (string | undefined)[] = []
  const neighbour = createServer(({ headers }, response) => {
    sent.push(headers.cookie)
    response.end()
  })
  await once(neighbour.listen(0), 'listening')
  const there = `http://localhost:${(neighbour.address() as AddressInfo).port}`
  const { cookies, fetch } = profiles.get()
  await own.run(`document.cookie = 'page=1'`)
  await cookies.set(site, { name: 'app', value: '1' })
  await own.run(`fetch('${there}', { mode: 'no-cors', credentials: 'include' }).then(() => {})`)
  await fetch(there)
  neighbour.close()
  assert.deepEqual(sent, [undefined, undefined])
  await fetch(`${site}/home`)
  assert.equal(lastTo('/home')?.cookie, 'page=1; app=1')
  for (const name of ['page', 'app']) await cookies.remove(site, name)
  assert.deepEqual(await cookies.list(), [])
})

test('a page is allowed what the rules allow, also when it gets round the asking', async () => {
  const record = `navigator.mediaDevices.getUserMedia({ audio: true }).then(() => 'on', ({ name }) => name)`
  const film = record.replace('audio: true', 'audio: true, video: true')
  for (const page of [own, pane]) {
    assert.equal(await act(page, record), 'NotAllowedError')
    assert.equal(await act(page, record, 'past the asking'), 'NotAllowedError')
    const holdKeys = `navigator.keyboard.lock().then(() => 'held', ({ name }) => name)`
    assert.equal(await act(page, holdKeys, 'past the asking'), 'InvalidStateError')
    const keepScreenOn = `navigator.wakeLock.request('screen').then(() => 'on', ({ name }) => name)`
    assert.equal(await act(page, keepScreenOn), 'NotAllowedError', 'nobody’s computer stays open to others')

    const asked: PermissionRequest[] = []
    profiles.get(page.options.partition).setPermissions({
      ask: async (request) => asked.push(request) > 0 && !request.mediaTypes?.includes('video'),
      check: ({ name }) => name === 'notifications',
    })
    assert.equal(await act(page, holdKeys), 'held')
    assert.equal(await act(page, record), 'on')
    assert.equal(await act(page, film), 'NotAllowedError')
    assert.equal(await act(page, film, 'past the asking'), 'NotAllowedError')
    assert.deepEqual(
      asked.map(({ page, name, url, isMainFrame, mediaTypes }) => [page?.id, name, url, isMainFrame, mediaTypes]),
      [
        [page.id, 'keyboardLock', `${site}/`, true, undefined],
        [page.id, 'media', `${site}/`, true, ['audio']],
        [page.id, 'media', `${site}/`, true, ['audio', 'video']],
      ],
    )
    const states = `Promise.all(['notifications', 'clipboard-write'].map(async (name) => (await navigator.permissions.query({ name })).state))`
    assert.deepEqual(await act(page, states), ['granted', 'denied'])
  }

  // With the pointer, a page would keep the person's clicks from the whole desktop.
  const page = pages.open({ partition: 'pane' })
  await page.load(site)
  assert.equal(await page.run('typeof EyeDropper'), 'undefined')
  const ended = new Promise((done) => page.on('gone', done))
  await page.session().then((session) => session.send('Page.bringToFront'))
  act(page, 'document.body.requestPointerLock()', 'past the asking').catch(() => {})
  await ended
  page.close()
})

test('a yes counts for the site that asked, not for the one that the page went on to', async () => {
  const record = `navigator.mediaDevices.getUserMedia({ audio: true }).then(() => 'on', ({ name }) => name)`
  const went = Promise.withResolvers<void>()
  const page = pages.open({ partition: 'pane' })
  profiles.get('pane').setPermissions({
    async ask() {
      await page.load(site.replace('localhost', '127.0.0.1'))
      await page.run(`{
        const { get } = Map.prototype
        globalThis.heard = []
        Map.prototype.get = function (id) {
          heard.push(id)
          return get.call(this, id)
        }
      }`)
      went.resolve()
      return true
    },
    check: () => false,
  })
  await page.load(site)
  act(page, record).catch(() => {})
  await went.promise
  // Gates are set one after the other, so this one is later than the answer.
  await page.run(`navigator.permissions.query({ name: 'microphone' }).then(() => 0)`)
  assert.equal(await act(page, record, 'past the asking'), 'NotAllowedError')
  assert.equal(await page.run('heard.length'), 1, 'it hears what was answered to the one before')
  page.close()
})

test('a yes to one server is none to another one on the same host', async () => {
  const record = `navigator.mediaDevices.getUserMedia({ audio: true }).then(() => 'on', ({ name }) => name)`
  // As a proxy, the server here stands in for those at every port.
  server.on('connect', (_, socket) => {
    socket.write('HTTP/1.1 200 OK\r\n\r\n')
    server.emit('connection', socket)
  })
  const { setProxy, setPermissions } = profiles.get('proxied')
  await setProxy(site, '<-loopback>')
  setPermissions({ ask: () => true, check: () => false })
  const page = pages.open({ partition: 'proxied' })
  await page.load('http://localhost/')
  // Which ends all listening in it, also for the answer. And many pages call something of theirs so.
  await page.run('document.open(); document.close(); var navigation = dispatchEvent = {}')
  assert.equal(await act(page, record), 'on')
  await page.load('http://localhost:9100/')
  assert.equal(await act(page, record, 'past the asking'), 'NotAllowedError')
  page.close()
})

/** The engine connects no two pages on a computer that has nothing but its loopback address. */
const alone = Object.values(networkInterfaces()).every((all) => all?.every(({ internal }) => internal))

test('the screen is shown to whom the rule names, and to nobody else', { skip: alone }, async () => {
  const capture = `navigator.mediaDevices.getDisplayMedia({ video: true }).then(async (stream) => {
    const video = Object.assign(document.createElement('video'), { muted: true, srcObject: stream })
    await video.play()
    for (const track of stream.getTracks()) track.stop()
    return video.videoWidth
  }, ({ name }) => name)`
  await own.load(site)
  assert.equal(await act(own, capture), 'NotAllowedError')
  profiles
    .get()
    .setDisplayCapture(async ({ frame, gesture, audio, video }) =>
      frame === own.main && gesture && video && !audio ? { screen: '0' } : undefined,
    )
  assert.equal(await act(own, capture), 1400)
  assert.equal(await act(own, capture, 'past the asking'), 'NotAllowedError')
  assert.equal(await act(own, capture.replace('video: true', 'video: true, audio: true')), 'NotAllowedError')
  const withoutNetwork = `(() => {
    const { get } = Map.prototype
    Map.prototype.get = function (id) {
      const settle = get.call(this, id)
      return settle && ((offer) => settle(offer.replaceAll('a=candidate', 'a=nothing')))
    }
    return ${capture}.finally(() => { Map.prototype.get = get })
  })()`
  assert.equal(await act(own, withoutNetwork), 'NotReadableError')

  // The next document can't go on with what this one began, whatever it makes of the app's no.
  await act(
    own,
    `new Promise((done) => {
    Map.prototype.get = done
    navigator.mediaDevices.getDisplayMedia({ video: true })
  }).then(() => 0)`,
  )
  profiles.get().setDisplayCapture(async () => undefined)
  await own.load(site)
  const answers = await act(
    own,
    `new Promise((done) => {
      const { get } = Map.prototype
      const heard = []
      Map.prototype.get = function (id) {
        const settle = get.call(this, id)
        return (answer) => {
          if (heard.push(answer) === 2) done(heard)
          settle(answer || 'a=candidate')
        }
      }
      const peer = RTCPeerConnection.prototype
      peer.setRemoteDescription = peer.setLocalDescription = async () => {}
      Object.defineProperty(peer, 'iceGatheringState', { value: 'complete' })
      Object.defineProperty(peer, 'localDescription', { value: { sdp: 'v=0' } })
      navigator.mediaDevices.getDisplayMedia({ video: true }).catch(() => {})
    })`,
  )
  assert.deepEqual(answers, [false, false])
})

test('downloads go where the rule says, whole, or nowhere', async () => {
  for (const page of [own, pane]) {
    await page.load(site)
    const profile = profiles.get(page.options.partition)
    const next = () =>
      new Promise<Download>((done) => {
        const off = profile.onDownload((download) => {
          off()
          download.saveTo(target)
          done(download)
        })
      })
    // Another disk for one of them.
    const target = join(page === own ? folder : shared, 'new folder', `saved-${page.id}`)

    const first = next()
    await page.run(`void (location.href = '/jump')`)
    const { urls, type, name, page: from, ended } = await first
    assert.deepEqual([urls, type, from], [[`${site}/jump`, `${site}/file`], 'text/plain', page])
    assert.match(name, /^[^/\\]*note\.txt$/)
    assert.deepEqual(await ended, { state: 'completed', path: target })
    assert.equal(readFileSync(target, 'utf8'), 'kept')

    const asked = next()
    page.download(`http://127.0.0.1:${port}/jump#part`)
    const download = await asked
    assert.deepEqual(download.urls, [`http://127.0.0.1:${port}/jump`, `${site}/file`])
    assert.equal((await download.ended).state, 'completed')

    // Whatever the engine was told of downloads, it forgets as soon as any page ends.
    const other = pages.open(page.options) as EnginePage
    const session = await other.session()
    other.close()
    await new Promise<void>((done) => session.onEnd(done))

    page.guard(() => true)
    const local = next()
    await page.run(`{
      const link = document.createElement('a')
      link.href = URL.createObjectURL(new Blob(['made here']))
      link.download = 'made.txt'
      link.click()
    }`)
    const made = await local
    assert.deepEqual([made.name, (await made.ended).state], ['made.txt', 'completed'])
    assert.equal(readFileSync(target, 'utf8'), 'made here')

    const second = next()
    const stopped = once(server, 'stopped')
    await page.run(`void (location.href = '/endless')`)
    const endless = await second
    endless.cancel()
    assert.equal((await endless.ended).state, 'cancelled')
    await stopped

    const unwanted = once(server, 'stopped')
    await page.run(`void (location.href = '/endless')`)
    await unwanted
  }

  // How often the engine showed its own box about a file, over the page.
  const engine = pages.open({})
  await engine.load('chrome://prefs-internals')
  const shown = 'JSON.parse(document.body.innerText).download_bubble.partial_view_impressions.value'
  assert.equal(await engine.run(shown), 0)
  engine.close()
})

test('no page gets past a guard with a document that it had fetched ahead', async () => {
  await own.load(site)
  await own.run(`{
    const rules = JSON.stringify({ prefetch: [{ urls: ['/ahead'], eagerness: 'immediate' }] })
    document.head.append(Object.assign(document.createElement('script'), { type: 'speculationrules', text: rules }))
    fetch('/one').then(() => fetch('/two')).then(() => 0)
  }`)
  const went = new Promise((done) => {
    own.guard(({ url }) => {
      done(url)
      return false
    })
    own.on('navigated', () => done('past the guard'))
  })
  await own.run(`void (location.href = '/ahead')`)
  assert.equal(await went, `${site}/ahead`)
})

test('no server has the engine ask for a password over its page', async () => {
  await own.load(site)
  assert.equal(await own.run(`fetch('/keys').then(({ status }) => status)`), 401)
})

test('where a server’s certificate can’t be trusted, the engine doesn’t ask its maker whether the person is online', async (t) => {
  const stranger = createEncrypted(await (await openAuthority(shared)).certify('localhost')).listen(0)
  await once(stranger, 'listening')
  t.after(() => stranger.close().closeAllConnections())
  // Before it says that, it would wait for the answer.
  await assert.rejects(own.load(`https://localhost:${(stranger.address() as AddressInfo).port}/`), /ERR_CERT/)
  assert.equal(lastTo('/generate_204'), undefined)
})

test('no page can fill the disk with what it stores', async () => {
  await own.load(site)
  const session = await own.session()
  const { quota } = await session.send('Storage.getUsageAndQuota', { origin: site })
  assert.ok(quota > 0 && quota <= 2 ** 30, `${quota} bytes`)
})

test('nothing wakes a site’s worker once its page is gone', async () => {
  await own.load(site)
  const ways = await own.run(`(async () => {
    await navigator.serviceWorker.register('/worker.js')
    const { pushManager, backgroundFetch, sync } = await navigator.serviceWorker.ready
    return [!!pushManager, !!backgroundFetch, await sync.register('later').then(() => true, () => false)]
  })()`)
  assert.deepEqual(ways, [false, false, false])
})

test('no sandboxed frame gets a peer connection, whose packets no guard sees, and no page moves its window', async () => {
  const inFrame = (markup: string, sandbox: boolean) => `new Promise((done) => {
    onmessage = ({ data }) => done(data)
    const frame = Object.assign(document.createElement('iframe'), { srcdoc: ${JSON.stringify(markup)} })
    if (${sandbox}) frame.sandbox = 'allow-scripts'
    document.body.append(frame)
  })`
  const tell = `<script>top.postMessage(typeof (self.RTCPeerConnection ?? self.webkitRTCPeerConnection), '*')</script>`
  const within = `<iframe srcdoc="${tell}"></iframe>`
  const asScript = `<iframe src="javascript:top.postMessage(typeof RTCPeerConnection, '*')"></iframe>
    <script>setTimeout(() => top.postMessage('undefined', '*'), 200)</script>`
  for (const page of [own, pane]) {
    await page.load(site)
    for (const markup of [tell, within, asScript]) assert.equal(await page.run(inFrame(markup, true)), 'undefined')
    assert.equal(await page.run(inFrame(tell, false)), 'function')
    const size = await page.run('[outerWidth, outerHeight].join()')
    const after = `new Promise((done) => { resizeTo(300, 200); setTimeout(() => done([outerWidth, outerHeight].join()), 300) })`
    assert.equal(await page.run(after), size)
  }
})

function lastTo(path: string) {
  return heard.findLast(({ url }) => url === path)?.headers
}

/** As if the person had just clicked. "Past the asking" runs where the engine's own operations are untouched. */
async function act(page: EnginePage, expression: string, past?: 'past the asking') {
  const session = await page.session()
  const { frameTree } = await session.send('Page.getFrameTree')
  const world = past && (await session.send('Page.createIsolatedWorld', { frameId: frameTree.frame.id }))
  const { result } = await session.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
    ...(world && { contextId: world.executionContextId }),
  })
  return result.value
}

test('pages follow the person from a network that needs a proxy to one that has none, and back', async (t) => {
  const proxied: string[] = []
  const proxy = createServer().on('connect', ({ url = '' }, socket) => {
    proxied.push(url)
    socket.write('HTTP/1.1 200 Go\r\n\r\n')
    socket.pipe(connect(port, '127.0.0.1')).pipe(socket)
  })
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  const { https_proxy: before, XDG_CURRENT_DESKTOP: desktop, XDG_CONFIG_HOME: config } = process.env
  const set = (name: string, value: string | undefined) => {
    if (value === undefined) delete process.env[name]
    else process.env[name] = value
  }
  t.after(() => {
    set('https_proxy', before)
    set('XDG_CURRENT_DESKTOP', desktop)
    set('XDG_CONFIG_HOME', config)
    proxy.close()
  })
  const page = pages.open({})
  for (const [name, needed] of [
    ['work', true],
    ['home', false],
  ] as const) {
    if (needed) process.env.https_proxy = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
    else delete process.env.https_proxy
    await profiles.followSystemProxy()
    await page.load(`http://${name}.leads-here.example:${port}/`)
    assert.equal(proxied.includes(`${name}.leads-here.example:${port}`), needed, name)
  }

  // In an office with a rule for each host.
  writeFileSync(join(folder, 'kioslaverc'), '[Proxy Settings]\nProxyType=2\n')
  set('XDG_CURRENT_DESKTOP', 'KDE')
  set('XDG_CONFIG_HOME', folder)
  proxiesFor = async (url) =>
    url.includes('cloud') ? [`http://127.0.0.1:${(proxy.address() as AddressInfo).port}`] : ['direct://']
  await profiles.followSystemProxy()
  proxied.length = 0
  await page.load(`http://cloud.leads-here.example:${port}/`)
  await (await profiles.get().fetch(`http://cloud.asked-by-app.example:${port}/`)).text()
  await page.load(`http://localhost:${port}/`)
  const hosts = ['cloud.leads-here.example', 'cloud.asked-by-app.example']
  assert.deepEqual(
    [...new Set(proxied)],
    hosts.map((host) => `${host}:${port}`),
  )
})
