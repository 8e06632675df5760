import './support/app-turn.ts'
import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  chownSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { createServer, type Server } from 'node:http'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { fetchNewPackages } from '../desktop/app/launch/new-packages.js'
import { ANY_CONTROL } from '../desktop/places/switching/way-out.ts'
import { LEASE_NAME } from '../desktop/this-computer/lease/lease-record.ts'
import { DESKTOP_PORTS } from '../desktop/this-computer/server-child/local-server.ts'
import { startScreen } from '../platform/linux/display/test-screen.ts'
import { keptFiles } from '../server/page-files.ts'
import { freePort, freshHome, type Home, NOTHING_AHEAD, startApp, until } from './support/app.ts'
import { pagesAt } from './support/devtools.ts'
import { startSession } from './support/session.ts'

let screen: Awaited<ReturnType<typeof startScreen>>
before(async () => {
  screen = await startScreen({ manager: true })
})
after(() => screen.stop())

/** Everything that runs on this home's folder: the app, its server, its engine. */
const alive = (home: Home) =>
  execFileSync('ps', ['-eo', 'pid,stat,args', 'e'], { encoding: 'utf8', maxBuffer: 1e8 })
    .split('\n')
    .filter((line) => line.includes(home.folder) && !/^\s*\d+ Z|ps -eo/.test(line))

/** Memory of this home's programs that every user of this computer can read. */
function openMemory(home: Home) {
  const own = alive(home).map((line) => Number.parseInt(line, 10))
  const [, ...rows] = readFileSync('/proc/sysvipc/shm', 'utf8').trim().split('\n')
  return rows.filter((row) => {
    const [, , rights, , maker] = row.trim().split(/\s+/)
    return !rights?.endsWith('0') && own.includes(Number(maker))
  })
}

const serverReady = (home: Home) => until('the server', () => /server ready pid=\d+ port=(\d+)/.exec(home.log())?.[1])

test('where an update’s packages can’t be had, as without a network, those of before stay', (t) => {
  const { folder, remove } = freshHome()
  t.after(remove)
  const write = (path: string, text = '') => writeFileSync(join(folder, path), text, { mode: 0o755 })
  for (const path of ['scripts', 'bin', 'node_modules/.bin']) mkdirSync(join(folder, path), { recursive: true })
  for (const path of ['node_modules/.bin/node', 'node_modules/.package-lock.json']) write(path)
  for (const path of ['package.json', 'package-lock.json', '.npmrc']) write(path)
  utimesSync(join(folder, 'node_modules/.package-lock.json'), 0, 0)
  copyFileSync('scripts/setup', join(folder, 'scripts/setup-talkative'))
  // What it says would be among the results of the tests.
  write('scripts/setup', '#!/bin/sh\nexec "$0-talkative" >/dev/null 2>&1\n')
  const env = { ...process.env, PATH: `${folder}/bin:${process.env.PATH}` }
  // An earlier installation was killed as it put the new ones in their place.
  mkdirSync(join(folder, '.cache/packages'), { recursive: true })
  renameSync(join(folder, 'node_modules'), join(folder, '.cache/packages/before'))
  for (const [reached, asked] of [
    ['false', 'view '],
    ['true', 'view ci '],
  ]) {
    write('asked')
    // As npm does before it knows whether it gets any. Unless told otherwise, it tries again after ten seconds.
    write(
      'bin/npm',
      `#!/bin/sh
      printf '%s ' $1 >>${folder}/asked
      node -p 'require("module").enableCompileCache().directory ?? ""' | tr -d '\\n' >>${folder}/asked
      case "$*" in *--fetch-retries=0*) ;; *) printf 'again ' >>${folder}/asked;; esac
      [ $1 = ci ] || exec ${reached}
      rm -rf node_modules
      exit 1`,
    )
    execFileSync(join(folder, 'scripts/setup'), { env, stdio: 'ignore' })
    assert.ok(existsSync(join(folder, 'node_modules/.bin/node')))
    assert.ok(!existsSync(join(folder, '.cache/packages')), 'what had no room on the disk takes none from the app')
    assert.equal(
      readFileSync(join(folder, 'asked'), 'utf8'),
      asked,
      'nobody waits for a network that isn’t there, nor runs what others can have compiled',
    )
  }

  // On a network disk without locks.
  write('bin/flock', '#!/bin/sh\nexit 71\n')
  // Its icon starts it without the set-up.
  write(
    'bin/npm',
    `#!/bin/sh
    [ $1 != view ] || exit 0
    mkdir -p node_modules/.bin
    cp package-lock.json node_modules/.package-lock.json
    # The person has it run no scripts of packages, unless told otherwise.
    case "$*" in *--ignore-scripts=false*) cp /bin/true node_modules/.bin/node;; esac
    `,
  )
  const updated = (version: string) => {
    write('package-lock.json', JSON.stringify({ packages: { 'node_modules/new': { version } } }))
    // Unpacked, it has the time at which it was made.
    utimesSync(join(folder, 'package-lock.json'), 0, 0)
    utimesSync(join(folder, 'node_modules/.package-lock.json'), 1, 1)
    return fetchNewPackages({ root: folder, env })
  }
  // Started once with `sudo`, in a folder of the person's.
  if (process.getuid?.() === 0) chownSync(folder, 1, 1)
  assert.deepEqual(['1.0.0', '1.0.0', '1.2.0', '2.0.0'].map(updated), ['fetched', undefined, 'older', 'fetched'])
  assert.ok(existsSync(join(folder, 'node_modules/.bin/node')))
  // By its icon, from where npm isn't found.
  env.PATH = join(folder, 'no-terminal')
  mkdirSync(env.PATH)
  for (const name of readdirSync('/usr/bin')) if (name !== 'npm') symlinkSync(`/usr/bin/${name}`, join(env.PATH, name))
  assert.equal(updated('3.0.0'), 'fetched')
  write('bin/npm', '#!/bin/sh\nexit 1')
  const needs = (name: string) => {
    const packages = { '': { dependencies: { [name]: '3' } }, [`node_modules/${name}`]: { version: '3.0.0' } }
    write('package-lock.json', JSON.stringify({ packages }))
    return fetchNewPackages({ root: folder, env })
  }
  assert.deepEqual(['new', 'another'].map(needs), [undefined, 'missing'], 'an older one may do, and none can’t')
  const owners = ['', '.cache', '.cache/packages.lock', 'node_modules'].map((path) => statSync(join(folder, path)).uid)
  assert.equal(new Set(owners).size, 1, 'the next update’s packages are the person’s to fetch')

  rmSync(join(folder, 'node_modules'), { recursive: true })
  write('bin/npm', '#!/bin/sh\necho no network to $1 >&2\nexit 1')
  const first = spawnSync(join(folder, 'scripts/setup-talkative'), { env, encoding: 'utf8' })
  assert.match(first.stderr, /^no network to view\n.*Try again once/, 'a first start says soon why it ends')
})

test('where there is no display, nobody but the person sees the virtual one, also if they start the app with sudo', () => {
  const look = `[ $(stat -c %u $XAUTHORITY) = $SUDO_UID ] && xdotool getdisplaygeometry && ! XAUTHORITY=/dev/null xdotool getdisplaygeometry; seen=$?
    kill $(cat /tmp/.X${'$'}{DISPLAY#:}-lock); exit $seen`
  const env = { ...process.env, DISPLAY: '', SUDO_UID: String(process.getuid?.() || 1) }
  execFileSync('scripts/on-display', ['sh', '-c', look], { env, stdio: 'ignore' })
})

test('starts once, takes later starts’ links, leaves nothing when it is told to end, and opens again where the person was', async (t) => {
  const home = freshHome()
  t.after(home.remove)
  const port = await freePort()
  const options = '--require=/nowhere/of-the-person.js'
  const open = () => startApp(home, [], { KIV_TEST_DEVTOOLS_PORT: String(port), NODE_OPTIONS: options })
  const app = open()
  // The terminal that it was started in is gone, and what the app says there goes nowhere.
  for (const output of [app.child.stdout, app.child.stderr]) output.destroy()
  const server = await serverReady(home)
  assert.match(
    home.log(),
    /fork \S+ port=\d+\n.*spawned pid=\d+\n.*\[out\] marlzelk server on \S+\n.*server ready pid=\d+ port=\d+/s,
  )
  const page = await pagesAt(port).showing('this computer’s owner')

  const thread = await page.run(
    `fetch('/api/bots').then((answer) => answer.json()).then(({ bots }) => bots[0].threadId)`,
  )
  const second = startApp(home, [`marlzelk://thread/${thread}`])
  assert.equal(await second.ended, 0)
  assert.deepEqual(second.said, ['[desktop] Marlzelk is already running — focusing that window'])
  const environments = home.record().filter(({ kind }) => kind === 'environment')
  assert.deepEqual(
    environments.map(({ env }) => env.NODE_OPTIONS),
    [options],
    'what bots run in a terminal heeds them, the app does not',
  )
  await until('the conversation', () => page.run(`location.pathname.endsWith('/${thread}')`))

  await t.test('only pages of the server itself act as its owner, and no page sees how', async () => {
    await page.run(`Promise.all([
      fetch('/api/brand?own'),
      new Promise((done) => { new WebSocket('ws://127.0.0.1:${server}/api/events').onmessage = done }),
      // The page itself may ask no other server. An answer of its own server's that isn't a page may.
      new Promise((done) => {
        const frame = document.body.appendChild(document.createElement('iframe'))
        frame.onload = () => done(frame.contentWindow.fetch('http://localhost:${server}/api/brand?other', { mode: 'no-cors' }))
        frame.src = '/api/brand'
      }),
    ])`)
    const asked = (method: string, url: string) =>
      home.record().find((entry) => entry.method === method && entry.url === url)?.headers['x-marlzelk-desktop-owner']
    assert.match(asked('GET', '/api/brand?own'), /^•\w{8}$/)
    assert.match(asked('WEBSOCKET', '/api/events'), /^•\w{8}$/)
    assert.equal(asked('GET', '/api/brand?other'), undefined)
    const stranger = await fetch(`http://127.0.0.1:${server}/api/config/reload`, { method: 'POST' })
    assert.equal(stranger.status, 401)
    assert.equal((await fetch(`http://127.0.0.1:${server}//`)).status, 200, 'no address ends the server')
  })

  await page.run(`fwb.workspaces.local.create('Café')`)
  await until('it to be remembered', () => existsSync(join(home.folder, 'Marlzelk', 'home-place.json')))
  app.kill('SIGTERM')
  assert.equal(await app.ended, 0)
  await until('everything to end', () => alive(home).length === 0)
  assert.match(home.log(), /exited code=0/)

  const starts = () => home.log().split('server ready').length
  const before = starts()
  const again = open()
  const there = await pagesAt(port).showing('Your team is at home')
  const { profileName } = (await there.run('fwb.workspaces.state()')) as { profileName?: string }
  assert.deepEqual([profileName, starts()], ['Café', before + 1], 'in its workspace, on its first server')

  // Somebody has read on to the middle of a long text, and then something comes over all of it.
  const offersControl = (change: string) => there.run(`${change}; ${ANY_CONTROL}`)
  const text = `<a href="/">Back</a><p style="height: 4000px">A long text</p>`
  const read = `document.body.innerHTML = '<div style="height: 300px; overflow: auto">${text}</div>'
    document.querySelector('div').scrollTo(0, 2000)`
  const cover = `document.body.insertAdjacentHTML('beforeend', '<p style="position: fixed; inset: 0; margin: 0">')`
  // Its only button is within an element of the page's own.
  const ownButton = `document.body.innerHTML = '<p>A text</p><div>Write</div>'
    document.querySelector('div').attachShadow({ mode: 'open' }).innerHTML = '<button><slot></slot></button>'`
  const offered = []
  for (const change of [read, cover, ownButton, cover]) offered.push(await offersControl(change))
  assert.deepEqual(offered, [true, false, true, false])
  const slides = `document.body.lastChild.requestFullscreen().then(() => ${ANY_CONTROL})`
  assert.equal(await there.run(slides), true, 'nobody is interrupted who shows them')
  again.kill('SIGKILL')
  await again.ended
  await until('nothing to be left after a hard kill', () => alive(home).length === 0)
})

/** How a JPEG begins that is to be turned by a quarter. */
const SAVED_ON_ITS_SIDE = 'ffd8ffe10022457869660000' + '4d4d002a00000008' + '0001011200030000000100060000' + '00000000'

test('a person writes to the bot that is there and adds a picture, gets its answer, and finds all after a restart', async (t) => {
  const home = freshHome()
  t.after(home.remove)
  const port = await freePort()
  const open = () => startApp(home, [], { KIV_TEST_DEVTOOLS_PORT: String(port) }, NOTHING_AHEAD)
  const answer = async () => {
    const page = await pagesAt(port).showing('Is anybody home?')
    await until('the bot’s words', async () =>
      /Zelk:\s+Is anybody home\?/.test(String(await page.run('document.body.innerText'))),
    )
    await until('the picture', () => page.run(`document.querySelector('.row.user img')?.naturalWidth > 0`))
  }
  const first = open()
  const page = await pagesAt(port).showing('Say hello to Zelk')
  first.kill('SIGUSR1')
  await page.run(`document.createElement('canvas').toBlob((picture) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([picture], 'a.png', { type: 'image/png' }))
    document.activeElement.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true }))
    for (const type of ['text/plain', 'text/html']) dataTransfer.setData(type, 'cells of a table')
    const paste = new ClipboardEvent('paste', { clipboardData: dataTransfer, bubbles: true, cancelable: true })
    globalThis.pastesWords = document.activeElement.dispatchEvent(paste)
  })`)
  await until('the picture to be added', () => page.run(`document.querySelector('.pictures img') !== null`))
  const afterwards = await page.run(`{
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File(['Hello'], 'a.txt', { type: 'text/plain' }))
    document.activeElement.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true }))
    document.querySelector('.trouble').innerText
  }`)
  assert.match(String(afterwards), /^Only pictures/)
  assert.ok(await page.run('pastesWords'))
  const listened = () => home.record().filter(({ url }) => url === '/api/events').length
  const before = listened()
  await page.run(`dispatchEvent(new Event('online'))`)
  await until('the page to listen anew, since a change of network ends no connection', () => listened() > before)
  // As while the computer changes its network: the one request fails, and the page hears of nothing else.
  await page.run(`{
    const { activeElement: input } = document
    const { fetch } = globalThis
    globalThis.fetch = () => Promise.reject(new TypeError('Failed to fetch'))
    input.value = 'Is anybody home?'
    input.form.requestSubmit()
    globalThis.fetch = fetch
  }`)
  await answer()
  // As where the network was cut without a word: no answer ever comes, and the page's patience passes quickly here.
  await page.run(`{
    const { fetch, setTimeout } = globalThis
    const silent = (_, { signal }) => new Promise((_, fail) => signal?.addEventListener('abort', fail))
    Object.assign(globalThis, { fetch: silent, setTimeout: (run, ms) => setTimeout(run, ms / 100) })
    const input = document.querySelector('.composer textarea')
    input.value = 'Still there?'
    input.form.requestSubmit()
    globalThis.fetch = fetch
    globalThis.setTimeout = setTimeout
    input.focus()
  }`)
  await until('the answer to what was sent again', async () =>
    /Zelk:\s+Still there\?/.test(String(await page.run('document.body.innerText'))),
  )
  assert.deepEqual(openMemory(home), [], 'nobody else sees what the windows show')
  // What no server takes, to a bot with a made-up id, keeps back nothing that is written next.
  const lost = ['One', 'Two'].map((id, at) => ({ id, bot: '..', thread: 'lost', place: '', text: id, at }))
  await page.run(
    `for (const one of ${JSON.stringify(lost)}) localStorage['kiv-unsent:' + one.id] = JSON.stringify(one)`,
  )
  first.kill('SIGTERM')
  await first.ended
  assert.doesNotMatch(first.said.join(), /debugger|inspector/i, 'no signal has it open a port to debuggers')

  const next = open()
  await answer()
  const again = await pagesAt(port).showing('Is anybody home?')
  const typed = `dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }))`
  assert.equal(
    await again.run(`(document.activeElement.blur(), document.body.${typed}, document.activeElement.tagName)`),
    'TEXTAREA',
    'what somebody types is for the bot, wherever they clicked last',
  )
  const refused = `localStorage['kiv-draft:lost']`
  await until('the draft that they are again, in their order', async () => (await again.run(refused)) === 'One\nTwo')
  await again.run(`delete ${refused}`)
  // As while the disk is full: what waits can't be sent, and what was said before can be read.
  await again.run(`{
    const { fetch } = globalThis
    const full = () => Promise.resolve(Response.json({ error: 'the disk is full' }, { status: 507 }))
    globalThis.fetch = (at, init) => (at.endsWith('/messages') ? full() : fetch(at, init))
    localStorage['kiv-unsent:lost'] = '${JSON.stringify({ ...lost[0], bot: 'zelk' })}'
    for (const to of ['$="/new"', '^="/chats/"']) document.querySelector('[data-to' + to + ']').click()
    globalThis.mend = () => {
      globalThis.fetch = fetch
      delete localStorage['kiv-unsent:lost']
    }
  }`)
  await until('what was said before', () =>
    again.run(`document.querySelector('.trouble').innerText && document.querySelector('.row.user') !== null`),
  )
  await again.run('mend()')
  const field = `document.querySelector('.composer textarea')`
  const opens = async (to: string, start: string) => {
    await again.run(`document.querySelector('[data-to${to}]').click()`)
    await until(`"${start}" in ${to}`, () => again.run(`${field}.value === '${start}'`))
  }
  const drafted = (text: string) =>
    again.run(`(${field}.value = '${text}', ${field}.dispatchEvent(new Event('input')))`)
  await drafted('To the bot')
  await opens('$="/new"', '')
  await drafted('A task')
  // As after a look at another place.
  await again.run(`location.assign('/')`)
  await until('what was open', () =>
    again.run(`location.pathname === '/' && ${field}?.value === 'A task'`).catch(() => false),
  )
  await opens('^="/chats/"', 'To the bot')
  await opens('$="/new"', 'A task')
  // Without a way to the server, it waits, and the person goes on to the next one.
  await again.run(`globalThis.reach = fetch, globalThis.fetch = () => Promise.reject(new TypeError('Failed to fetch'))`)
  await again.run(`${field}.form.requestSubmit()`)
  await drafted('More of it')
  await opens('$="/new"', '')
  await again.run(`{ globalThis.fetch = reach
    for (const [name, text] of Object.entries(localStorage)) if (text === 'More of it') localStorage.removeItem(name) }`)
  await opens('^="/chats/"', 'To the bot')
  // The page's storage is nearly full, as after a long text was pasted.
  const drafts = await again.run(`(() => {
    const input = document.querySelector('.composer textarea')
    const write = (text) => {
      input.value = text
      input.dispatchEvent(new Event('input'))
    }
    write('Once')
    localStorage.full = 'x'.repeat(5_200_000)
    write('x'.repeat(60_000))
    const drafts = Object.entries(localStorage).filter(([key]) => key.startsWith('kiv-draft:'))
    input.form.requestSubmit()
    return drafts.map(([, text]) => text)
  })()`)
  assert.deepEqual(drafts, ['Once'], 'what had room of a draft outlives the page')
  const shown = (length: number) =>
    until(`${length} letters`, () =>
      again.run(`[...document.querySelectorAll('.row.user p')].at(-1).textContent.length === ${length}`),
    )
  await shown(50_000)
  await again.run(`[...document.querySelectorAll('.row.user button')].at(-1).click()`)
  await shown(60_000)

  const reached = `import('/shared/server.js').then(({ ask }) => ask('GET /api/threads/../bots')).then(() => 'there', () => 'nowhere')`
  assert.equal(await again.run(reached), 'nowhere', 'no made-up id has the page ask for something else')

  const taken = await again.run(`(async () => {
    const { fetch } = globalThis
    const messages = Array.from({ length: 1_000 }, (_, at) => ({ id: 'm' + at, text: '', at }))
    let signal
    // The page goes on asking for its own.
    globalThis.fetch = (url, asked) => {
      if (!url.includes('made-up')) return fetch(url, asked)
      signal = asked.signal
      return Promise.resolve(Response.json({ messages }))
    }
    const { createTalk } = await import('/chat/talk.js')
    const talk = createTalk({ bot: {}, thread: 'made-up', at: '', welcome: '', answered() {} })
    await talk.refresh()
    globalThis.fetch = fetch
    talk.close()
    return [talk.element.querySelectorAll('.row').length, signal.aborted]
  })()`)
  assert.deepEqual(
    taken,
    [50, true],
    'no other place keeps the page busy with more than it asked for, or once it is left',
  )

  const offers = await again.run(`(async () => {
    const { updateLine } = await import('/chat/update-line.js')
    const offer = () => updateLine({ updater: { onState: (run) => run({ status: 'downloaded', version: '2.0.0' }) } })
    const card = offer()
    document.body.append(card)
    card.querySelector('form:last-child').requestSubmit()
    card.remove()
    return [card, offer()].map(({ innerText }) => innerText)
  })()`)
  assert.deepEqual(offers, ['', ''], 'what was put off isn’t there again on the next page')

  const told = await again.run(`(async () => {
    const own = fetch
    let messages = []
    globalThis.fetch = (url, asked) =>
      url.includes('made-up') ? Promise.resolve(Response.json({ messages })) : own(url, asked)
    const { createTalk } = await import('/chat/talk.js')
    const told = []
    const answered = (rows) => told.push(...rows.map(({ text }) => text))
    const talk = createTalk({ bot: {}, thread: 'made-up', at: '', welcome: '', answered })
    await talk.refresh()
    messages = [['user', 'Hi'], ['bot', 'Hello']].map(([role, text], at) => ({ id: 'm' + at, role, text, at }))
    await talk.refresh()
    await talk.refresh()
    globalThis.fetch = own
    talk.close()
    return told
  })()`)
  assert.deepEqual(told, ['Hello'], 'whoever hears the page is told of the first answer, and only once')

  // All as another place says that its bot sent and did.
  const row = { at: Date.now(), role: 'bot' }
  const sent = { ...row, id: 'sent', kind: 'text', text: 'Look', parent: null, attachments: Array(1_000).fill('a.png') }
  const did = Array.from({ length: 30 }, (_, at) => ({
    ...{ ...row, id: `did-${at}`, kind: 'activity', text: 'x'.repeat(60_000) },
    parent: at ? `did-${at - 1}` : 'sent',
  }))
  const arriving = { threadId: 'there', task: { title: 'There', updatedAt: 1 }, leaf: 'did-29', sent: false }
  await again.run(`(async () => {
    const ask = (at, init) => fetch('/api/' + at, init).then((answer) => answer.json())
    const { bots: [{ id: bot }] } = await ask('bots')
    const rows = ${JSON.stringify([sent, ...did])}
    let canvas
    for (const [at, [width, height]] of [[1, 20_000], [6_000, 3_000]].entries()) {
      canvas = Object.assign(document.createElement('canvas'), { width, height })
      const drawn = await new Promise((done) => canvas.toBlob(done, 'image/jpeg'))
      // Phones save a picture as their camera lies, and note which side is up.
      const start = Uint8Array.fromHex('${SAVED_ON_ITS_SIDE}')
      const body = new Blob([start, drawn.slice(2)], { type: drawn.type })
      const { path } = await ask('attachments', { method: 'POST', headers: { 'content-type': body.type }, body })
      rows[0].attachments[at] = path.split('/').at(-1)
    }
    const headers = { 'content-type': 'application/json' }
    await ask('bots/' + bot, { method: 'PATCH', headers, body: JSON.stringify({ avatarUrl: canvas.toDataURL() }) })
    const body = JSON.stringify({ conversations: [{ ...${JSON.stringify(arriving)}, rows, bot }] })
    await ask('cloud-send/chats', { method: 'POST', headers, body })
    setTimeout(() => location.assign('/chats/' + bot + '/there'))
  })()`)
  const drawn = `['.activity', '.row img'].map((one) => [...document.querySelectorAll(one)])`
  await until('no more than the page can draw at once', () =>
    again.run(`(([did, sent]) => did.at(-1)?.textContent.length === 50_000 && sent.length === 500)(${drawn})`),
  )
  const heights = `[...document.querySelectorAll('.row:has(.activity)')].map((row) => row.offsetHeight)`
  assert.ok(await again.run(`Math.min(...${heights}) > 10_000`), 'a screenful is one of them, not thirty')
  await again.run(`document.querySelector('.row').scrollIntoView()`)
  await until('a picture that no memory may have room for to stay away', () =>
    again.run(`document.querySelector('.row img').alt.includes('too large')`),
  )
  const large = `[document.querySelectorAll('.row img')[1], document.querySelector('header .avatar')]`
  await until('a small copy of those of which dozens would take all memory', () =>
    again.run(`${large}.every(({ style }) => /blob:/.test(style.content))`),
  )
  await until('it to stand upright', () =>
    again.run(
      `(({ offsetWidth, offsetHeight }) => offsetHeight > offsetWidth)(document.querySelectorAll('.row img')[1])`,
    ),
  )
  await again.run(`(async () => {
    const { picture } = await import('/shared/picture.js')
    const { src } = document.querySelector('header .avatar')
    const { fetch } = globalThis
    globalThis.fetch = (at, init) => (at.endsWith('#late') ? new Promise(() => {}) : fetch(at, init))
    picture({ src: src + '#late' }).addEventListener('load', () => { next = picture({ src: src + '#next' }) })
  })()`)
  await until('a copy of one while another is still on its way', () => again.run(`!!globalThis.next?.style.content`))
  await again.run(`setTimeout(() => location.assign('/'))`)

  await t.test('opened in another session of the same person, the app comes there', async (t) => {
    const here = process.env.DISPLAY
    const afar = await startScreen()
    t.after(async () => {
      process.env.DISPLAY = here
      await afar.stop()
    })
    const port = await freePort()
    const second = startApp(home, [], { KIV_TEST_DEVTOOLS_PORT: String(port) }, NOTHING_AHEAD)
    assert.equal(await next.ended, 0)
    await pagesAt(port).showing('this computer’s owner')

    // The person logs out: the app is told to end, and waits for a last word of the screen as that goes.
    const server = Number(execFileSync('pgrep', ['-f', `^Xvfb ${process.env.DISPLAY} `]))
    process.kill(server, 'SIGSTOP')
    second.kill('SIGTERM')
    await until('the end of its server', () => !alive(home).some((line) => line.includes('marlzelk-server')))
    process.kill(server, 'SIGKILL')
    assert.equal(await second.ended, 1, 'it would keep the person out of the next session')
  })
})

test('a key saved on the page lies encrypted, and the next start’s server has it, also where the keyring opens later', async (t) => {
  const home = freshHome()
  t.after(home.remove)
  const session = await startSession(t, home.folder)
  const port = await freePort()
  // Whatever proxy the person has, a key goes to this computer's server directly.
  const proxy = { NODE_USE_ENV_PROXY: '1', HTTP_PROXY: 'http://127.0.0.1:9' }
  const app = startApp(home, [], { KIV_TEST_DEVTOOLS_PORT: String(port), ...proxy, ...session.env }, NOTHING_AHEAD)
  const page = await pagesAt(port).showing('Your team is at home')
  await page.run(`document.querySelector('[data-to="/settings"]').click()`)
  const titles = (await until('the sections', () =>
    page.run(
      `(all => all.length && all)([...document.querySelectorAll('.sections button')].map((one) => one.innerText))`,
    ),
  )) as string[]
  assert.ok(!titles.includes('Bridge'), 'nobody but who works on the app sees what it is made of')
  for (const title of [...titles, 'Keys']) {
    await page.run(
      `[...document.querySelectorAll('.sections button')].find((one) => one.innerText === '${title}').click()`,
    )
    const shown = await until(title, () =>
      page.run(
        `document.querySelector('main h2')?.innerText === '${title}' && document.querySelector('.group, main [role=alert]')?.className`,
      ),
    )
    assert.equal(shown, 'group', `${title} can be shown`)
  }
  const inForm = (script: string) => page.run(`{ const form = document.querySelector('[name=key]')?.form; ${script} }`)
  for (const key of ['an older one', 'a key of mine']) {
    await until('the field', () => inForm('Boolean(form)'))
    // It is typed after what stands there.
    await inForm(`form.company.value = 'groq'; form.key.value += '${key}'; form.requestSubmit()`)
    await until('the answer', () =>
      inForm(`!form.querySelector('button').disabled && form.innerText.includes('Saved')`),
    )
  }
  assert.equal(existsSync(join(home.folder, 'data', LEASE_NAME)), true)
  assert.equal(statSync(join(home.folder, 'data')).mode & 0o007, 0, 'others could read what was copied here')
  app.kill('SIGTERM')
  await app.ended
  assert.equal(existsSync(join(home.folder, 'data', LEASE_NAME)), false)
  const kept = readdirSync(join(home.folder, 'Marlzelk')).filter((name) => name.includes('credential'))
  assert.equal(kept.length, 1)
  assert.doesNotMatch(readFileSync(join(home.folder, 'Marlzelk', kept[0] ?? ''), 'latin1'), /a key of mine/)

  await session.closeKeyring()
  const again = startApp(home, ['--kiv-hidden'], session.env)
  const servers = (count: number) => until(`server ${count}`, () => home.log().split('server ready').length > count)
  await servers(2)
  await session.openKeyring()
  await servers(3)
  const starts = home.record().filter(({ kind }) => kind === 'environment')
  assert.deepEqual(
    starts.map(({ env }) => env.KIV_GROQ_API_KEY),
    [undefined, undefined, 'a key of mine'],
  )
  const running = alive(home)
  assert.ok(running.some((line) => line.includes('marlzelk-server')))
  assert.ok(!running.join().includes('a key of mine'), 'every program of the person’s sees this')
  again.kill('SIGTERM')
  await again.ended
})

/** How long a server that stands still, or won't stop, is waited for. */
const SOON = {
  ...NOTHING_AHEAD,
  'profiles/local-proxy.ts': { SILENCE_MS: 100 },
  'this-computer/server-child/silent-server.ts': { ANSWER_MS: 100 },
  'this-computer/server-child/server-launcher.ts': { UTILITY_SERVER_STOP_TIMEOUT_MS: 1_000 },
}

test('a server that dies or stands still comes back with its page, and nobody takes its port meanwhile; one that won’t stop doesn’t hold the quit for ever', async (t) => {
  // The page first lacks an answer, as while the computer comes into its network, and its look for longer.
  const noLook = { at: `GET ${keptFiles()}look.css`, fate: 'lost' }
  const home = freshHome({ wishes: [{ at: 'GET /api/bots', times: 1, fate: 'cut' }, noLook] })
  t.after(home.remove)
  const port = await freePort()
  const app = startApp(home, [], { KIV_TEST_DEVTOOLS_PORT: String(port) }, SOON)
  const page = await pagesAt(port).showing('Your team is at home')
  home.wish({ wishes: [noLook] })
  const toServer = (signal: NodeJS.Signals) =>
    process.kill(Number(/.*server ready pid=(\d+)/s.exec(home.log())?.[1]), signal)
  toServer('SIGKILL')
  await until('the end of the server', () => home.log().includes('exited code=137'))
  await page.run('location.reload()').catch(() => {})
  await until('a new server', () => home.log().split('server ready').length === 3)
  assert.match(home.log(), /exited code=137\nserver recovery attempt 1\/3 in 1000ms/)

  const again = await pagesAt(port).showing('Your team is at home')
  await again.run(`typed = 'half a sentence'`)
  home.wish({})
  await until('its look', () => again.run(`getComputedStyle(document.body).margin === '0px'`))
  toServer('SIGSTOP')
  await again.run(`void fetch('/api/brand').catch(() => {})`)
  await until('its end', () => home.log().split('exited code=137').length === 3)
  await assert.rejects(strangerOn(DESKTOP_PORTS[0]), /EADDRINUSE/)
  await until('a third server', () => home.log().split('server ready').length === 4)
  assert.equal(await again.run('fetch("/api/health").then(() => typed)'), 'half a sentence')

  home.wish({ ignoreTermination: true })
  app.kill('SIGTERM')
  assert.equal(await app.ended, 0)
  assert.match(home.log(), /server child did not stop before desktop exit; retaining the data-directory lease/)
  await until('the server to notice that it is alone', () => alive(home).length === 0)
})

test('where the engine’s folder can’t be written, the start ends and says why', async (t) => {
  const home = freshHome()
  t.after(home.remove)
  const engine = join(home.folder, 'Marlzelk', 'engine')
  mkdirSync(engine, { recursive: true })
  writeFileSync(join(engine, 'Default'), 'a file in its place')
  assert.equal(await startApp(home).ended, 1)
  assert.match(home.log(), /engine\/Default/)
})

test('where no temporary folder and no port of the app’s own is to be had, it opens all the same, and on its own port next time, with what its pages kept', async (t) => {
  const home = freshHome()
  t.after(home.remove)
  const strangers = await Promise.all(DESKTOP_PORTS.map(strangerOn))
  const letGo = () => strangers.forEach((server) => void server.close().closeAllConnections())
  t.after(letGo)
  const port = await freePort()
  const open = (env = {}) => startApp(home, [], { KIV_TEST_DEVTOOLS_PORT: String(port), ...env }, NOTHING_AHEAD)
  const app = open({ TMPDIR: join(home.folder, 'none') })
  const page = await pagesAt(port).showing('Your team is at home')
  const at = await page.run('location.port')
  assert.ok(!DESKTOP_PORTS.some((one) => String(one) === at))
  assert.equal(
    await page.run('fwb.environments.state().then(({ localOrigin }) => localOrigin)'),
    `http://127.0.0.1:${at}`,
  )
  await page.run(`localStorage.setItem('letter', 'Dear Ana')`)
  app.kill('SIGTERM')
  await app.ended
  letGo()

  const next = open()
  const own = await pagesAt(port).showing('Your team is at home')
  assert.equal(await own.run(`location.port + localStorage.getItem('letter')`), `${DESKTOP_PORTS[0]}Dear Ana`)
  next.kill('SIGTERM')
  await next.ended
})

async function strangerOn(port: number): Promise<Server> {
  const server = createServer((_, response) => response.end('{"app":"marlzelk","pid":1,"static":true}'))
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  return server
}
