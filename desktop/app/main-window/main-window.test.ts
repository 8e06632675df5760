import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { nextTurn, until } from '../../../platform/memory/turns.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { createLaunchState } from '../launch/launch-state.ts'
import { HIDDEN_START } from '../native/hidden-start.ts'
import { appFrameNavigationAllowed } from './app-frame-guard.ts'
import { SERVER_LOG_LINK } from './error-pages.ts'
import { handleLoadFailures } from './load-failures.ts'
import { fenceNavigation } from './navigation-fences.ts'
import { openLinksOutside } from './new-windows.ts'
import { createSendToPage } from './page-messages.ts'
import { recoverPage } from './page-recovery.ts'
import type { PlaceOnScreen } from './place-on-screen.ts'
import { createRelaunch } from './relaunch.ts'
import { createUnavailableWindows } from './unavailable-windows.ts'
import { installUnreadBadge } from './unread-badge.ts'
import { installWindowControls } from './window-controls.ts'

const LOCAL = 'http://127.0.0.1:8799'
const SAVED = 'https://saved.example'
const localOrigin = () => LOCAL
const onlyThisComputer: PlaceOnScreen = {
  remote: () => undefined,
  savedOrigins: () => [],
  showThisComputer() {},
  takesFailure: () => false,
}

async function open(url: string, place: Partial<PlaceOnScreen> = {}) {
  const desktop = createMemoryShell()
  const page = await desktop.openPage(url)
  const window = desktop.shell.windows.holding(page)
  assert.ok(window)
  const lines: string[] = []
  const log = (line: string) => void lines.push(line)
  return { ...desktop, page, window, lines, log, place: { ...onlyThisComputer, ...place } }
}
const savedPlace = { remote: () => ({ origin: SAVED, name: 'Studio' }), savedOrigins: () => [SAVED] }

test('a page can’t take the window to another place, nor frame one; its codes stay out of the log', async () => {
  const { page, place, lines, log, inside } = await open(`${SAVED}/chat`, savedPlace)
  let isLeaving = false
  let time = 0
  fenceNavigation(page, {
    place: { ...place, remote: () => (isLeaving ? undefined : place.remote()) },
    localOrigin,
    frameAllowed: appFrameNavigationAllowed,
    failed: () => assert.fail(),
    now: () => time,
    log,
  })
  for (const away of [`${LOCAL}/`, 'https://other.example/', 'about:blank']) {
    await inside(page).follow(away)
    assert.equal(page.url(), `${SAVED}/chat`)
  }
  await inside(page).follow(`${SAVED}/pair#code=1`)
  assert.equal(page.url(), `${SAVED}/pair#code=1`)

  const frame = inside(page).addFrame(`${SAVED}/frame`)
  await frame.follow(`${LOCAL}/secret?code=2#3`)
  assert.equal(frame.frame.url(), `${SAVED}/frame`)
  await frame.follow('https://video.example/')
  assert.equal(frame.frame.url(), 'https://video.example/')
  // Each could store something more.
  for (let site = 0; site < 300; site += 1) await frame.follow(`https://${site}.example/`)
  assert.equal(frame.frame.url(), 'https://198.example/')
  await frame.follow('https://video.example/')
  assert.equal(frame.frame.url(), 'https://video.example/')
  time = 3_600_000
  await frame.follow('https://300.example/')
  assert.equal(frame.frame.url(), 'https://300.example/')
  assert.deepEqual(lines, [
    `blocked navigation to ${LOCAL}`,
    'blocked navigation to https://other.example',
    'blocked navigation to an invalid address',
    `blocked subframe navigation to ${LOCAL}/secret`,
  ])

  isLeaving = true
  await inside(page).follow(`${LOCAL}/what-it-chose`)
  assert.equal(page.url(), `${SAVED}/pair#code=1`)
  await page.load(`${LOCAL}/`)
  await inside(page).follow(`${LOCAL}/settings`)
  assert.equal(page.url(), `${LOCAL}/settings`)
  for (const guest of [inside(page).addFrame('https://video.example/').frame, null]) {
    await inside(page).follow(`${LOCAL}/pair`, guest)
    assert.equal(page.url(), `${LOCAL}/settings`)
  }

  // What another place's page has used up is not lacking here.
  time = 0
  const ownFrame = inside(page).addFrame(`${LOCAL}/frame`)
  await ownFrame.follow('https://400.example/')
  assert.equal(ownFrame.frame.url(), 'https://400.example/')
})

test('a place that can’t be reached gives way to this computer, and says why', async () => {
  let shownHere = 0
  const { page, window, place, lines, log, shell, person, web } = await open(`${SAVED}/`, {
    ...savedPlace,
    takesFailure: ({ code }) => code === -105,
    showThisComputer: () => {
      shownHere += 1
    },
  })
  let localFailures = 0
  let taken = false
  const without: string[] = []
  const clock = createMadeUpClock()
  const failed = handleLoadFailures(window, {
    place,
    localOrigin,
    localPageFailed: () => {
      localFailures += 1
    },
    unreachableCause: () => undefined,
    isTaken: async () => taken,
    dropOthersCookies: async (origin) => without.push(origin),
    online: shell.power.online,
    desk: shell.desk,
    clock,
    t: englishText.t,
    log,
  })
  const fail = async (url: string, reason?: string) => {
    web.fail(url, reason)
    await page.load(url).catch(() => {})
  }
  await fail(`${LOCAL}/`)
  await fail('https://other.example/')
  await fail(`${SAVED}/asleep`, 'ERR_NAME_NOT_RESOLVED')
  assert.deepEqual([shownHere, localFailures, lines], [0, 1, []])
  await fail(`${SAVED}/`, 'ERR_CONNECTION_REFUSED')
  assert.equal(shownHere, 1)
  assert.match(lines.join(), /^remote server unreachable \(.*REFUSED.*\); back to Local$/)
  const { message, detail } = await person.answer('OK')
  assert.match(`${message}: ${detail}`, /Studio.*: Nothing answers at /)
  await fail(`${SAVED}/`, 'ERR_CERT_DATE_INVALID')
  assert.match((await person.answer('OK')).detail ?? '', /certificate .* may have expired/)
  assert.deepEqual(without, [])
  await fail(`${SAVED}/`, 'ERR_HTTP_RESPONSE_CODE_FAILURE')
  await person.answer('OK')
  assert.deepEqual(without, [SAVED], 'it may refuse what others left for its domain')
  taken = true
  await fail(`${SAVED}/`, 'ERR_EMPTY_RESPONSE')
  assert.match((await person.answer('OK')).detail ?? '', /^Another server answers at the address of Studio now\. /)

  // A network that wants a sign-in first answers in the place's stead.
  fenceNavigation(page, { place, localOrigin, frameAllowed: () => true, failed, log })
  web.redirect(`${SAVED}/`, 'https://portal.example/')
  await page.load(`${LOCAL}/here`)
  await page.load(`${SAVED}/`).catch(() => {})
  assert.equal(shownHere, 5)
  assert.match((await person.answer('OK')).message, /Studio/)
  await clock.pass(1_000)
  assert.equal(shownHere, 5, 'told once')
})

test('a window opens with no server that says nothing, or is in trouble, and leaves none that comes into trouble', async () => {
  const without: string[] = []
  for (const [status, left] of [
    [200, 0],
    [431, 0],
    [502, 1],
    [undefined, 1],
  ] as const) {
    const { shell, web, inside } = createMemoryShell()
    const made = shell.windows.make({ title: '', box: { width: 800, height: 600 }, bridge: { script: '' } })
    let makesWay = false
    const window = { ...made, page: { ...made.page, url: () => (makesWay ? '' : made.page.url()) } }
    inside(made.page).answerScripts(() => status)
    const clock = createMadeUpClock()
    let shownHere = 0
    handleLoadFailures(window, {
      place: {
        ...onlyThisComputer,
        ...savedPlace,
        showThisComputer: () => {
          shownHere += 1
        },
      },
      localOrigin,
      localPageFailed: assert.fail,
      unreachableCause: () => undefined,
      isTaken: async () => false,
      dropOthersCookies: async (origin) => without.push(origin),
      online: shell.power.online,
      desk: shell.desk,
      clock,
      t: englishText.t,
      log() {},
    })
    // Each load has a time of its own.
    web.hold(`${SAVED}/before`)
    void window.page.load(`${SAVED}/before`).catch(() => {})
    await until('the first question', () => web.requests.length > 0)
    await clock.pass(5_000)
    const answer = web.hold(`${SAVED}/`)
    void window.page.load(`${SAVED}/`)
    await until('the question', () => web.requests.length > 1)
    await clock.pass(7_000)
    assert.equal(shownHere, 0)
    if (status) answer()
    await until('the page', () => !status || window.page.url() !== '')
    makesWay = status === 200
    await clock.pass(2_000)
    assert.equal(shownHere, left)
    makesWay = false
    inside(made.page).answerScripts(() => 502)
    if (status) await window.page.load(`${SAVED}/chat`)
    await clock.pass(2_000)
    assert.equal(shownHere, left)
  }
  assert.deepEqual(without, [SAVED], 'it was sent too much')
})

test('a place that answers without a page gives way to this computer, but not while its page saves a file', async () => {
  const { page, window, place, web, shell, log } = await open(`${LOCAL}/`, savedPlace)
  const clock = createMadeUpClock()
  const left: string[] = []
  handleLoadFailures(window, {
    place: { ...place, showThisComputer: () => void left.push(page.url()) },
    localOrigin,
    localPageFailed: assert.fail,
    unreachableCause: () => undefined,
    isTaken: async () => false,
    dropOthersCookies: assert.fail,
    online: shell.power.online,
    desk: shell.desk,
    clock,
    t: englishText.t,
    log,
  })
  const go = async (path: string, origin = SAVED) => {
    await page.load(origin + path).catch(() => {})
    await until('the page to rest', () => !page.loading())
    await clock.pass(1_000)
  }
  web.fail(`${SAVED}/file`, 'ERR_ABORTED')
  await go('/file')
  assert.deepEqual(left, [`${LOCAL}/`])
  await go('/chat')
  await go('/file')
  assert.equal(left.length, 1)

  // This computer's page, which the person has left, began one more load.
  web.fail(`${LOCAL}/pair`, 'ERR_ABORTED')
  await go('/pair', LOCAL)
  assert.equal(page.url(), `${SAVED}/chat`)
})

test('only a page of the person’s home is told; another one gives way to it first', async () => {
  const { page, window, inside } = await open(`${LOCAL}/`)
  let taken = 0
  const send = createSendToPage({
    isHome: (url) => url.startsWith(LOCAL),
    openHome() {
      taken += 1
    },
  })
  const heard = () => inside(page).received
  assert.ok(!send(undefined, 'chat:open', 'x'))
  const rest = () => until('the page to rest', () => !page.loading())
  await rest()
  assert.ok(send(window, 'chat:open', 'here'))
  const loading = page.load(`${SAVED}/`)
  assert.ok(!send(window, 'chat:open', 'while loading'))
  await loading
  await rest()
  assert.ok(!send(window, 'chat:open', 'elsewhere', () => false))
  assert.ok(!send(window, 'chat:open', 'elsewhere'))
  assert.deepEqual([taken, heard().filter(([, value]) => value !== 'here')], [1, []])
})

test('links open outside, when they may; the log’s folder opens for the app’s own page alone', async () => {
  const { page, shell, inside, seen } = await open(`${LOCAL}/`)
  const logsFolder = shell.life.folder('logs')
  openLinksOutside(page, { desk: shell.desk, logsFolder })
  for (const url of ['https://site.example/', 'file:///etc/passwd', 'mailto:a@b.c?attach=x', SERVER_LOG_LINK])
    assert.equal(await inside(page).open(url), undefined)
  assert.deepEqual(seen.opened, ['https://site.example/'])
  await page.load('data:text/html,error')
  await inside(page).open(SERVER_LOG_LINK)
  assert.deepEqual(seen.opened, ['https://site.example/', logsFolder])
})

test('a page’s own buttons move its window; only the main window’s page sets the badge', async () => {
  const { page, window, shell, inside, seen, openPage } = await open(`${SAVED}/`)
  installWindowControls({ hub: shell.hub, windows: shell.windows, mainWindow: () => window })
  const badge = installUnreadBadge({ hub: shell.hub, desk: shell.desk, mainWindow: () => window })
  const call = (channel: string) => inside(page).call(channel)
  await call('window:toggle-maximize')
  assert.deepEqual(await call('window:state'), { maximized: true })
  await call('window:toggle-maximize')
  assert.deepEqual(await call('window:state'), { maximized: false })

  inside(page).tell('desktop:unread-count', 1_000)
  inside(await openPage(`${LOCAL}/`)).tell('desktop:unread-count', 5)
  await nextTurn()
  assert.equal(seen.badge, 999)
  assert.equal(await call('window:close'), true)
  badge.apply()
  assert.equal(seen.badge, 999, 'the count outlives the window')
})

test('a window that waited for the server gets its page, at the latest with the next start', async () => {
  const { page, window, lines, log, web } = await open('data:text/html,no server')
  const localPage = () => `${LOCAL}/`
  let elsewhere = false
  const errorPage = () => 'data:text/html,trouble'
  const clock = createMadeUpClock()
  const windows = createUnavailableWindows({
    ...{ appWindows: () => [window], remoteShown: () => elsewhere, localPage, errorPage, serverReady: () => true },
    ...{ clock, log },
  })
  windows.add(window)
  web.fail(localPage(), 'ERR_CONNECTION_REFUSED')
  await windows.recover()
  await until('the failure', () => lines.length > 0)
  web.reply(localPage(), () => new Response('', { headers: { 'content-type': 'text/html' } }))
  await windows.recover()
  await until('the page', () => page.url() === localPage() && !page.loading())

  windows.failed(window)
  await until('the app’s own error page', () => page.url() === errorPage() && !page.loading())
  await clock.pass(1_000)
  await until('the page by itself', () => page.url() === localPage() && !page.loading())

  await page.load('data:text/html,elsewhere')
  windows.add(window)
  for (elsewhere of [true, false]) await windows.recover()
  elsewhere = true
  windows.failed(window)
  await nextTurn()
  assert.deepEqual([page.url(), page.loading()], ['data:text/html,elsewhere', false])
})

test('a page that dies, lacks its scripts or is broken off is shown again, but not over and over, nor over what has come in its place', async () => {
  const { page, inside, lines, log, web } = await open(`${LOCAL}/`)
  const clock = createMadeUpClock()
  const loads = () => web.requests.length
  recoverPage(page, {
    isLeft: (url) => url.startsWith(SAVED),
    openPlace: () => void page.load(`${LOCAL}/home`),
    clock,
    log,
  })
  const before = loads()
  inside(page).crash()
  await clock.pass(0)
  await until('the page', () => loads() === before + 1 && !page.loading())
  inside(page).crash()
  await clock.pass(9_000)
  assert.deepEqual([loads(), lines.length], [before + 1, 2])
  await page.load(`${LOCAL}/other`)
  await clock.pass(9_000)
  assert.deepEqual([loads(), page.url()], [before + 2, `${LOCAL}/other`])

  await clock.pass(10_000)
  const [lacksScripts, brokenOff] = ['import(', 'loadEventStart']
  for (const sign of [lacksScripts, brokenOff]) {
    const known = loads()
    inside(page).answerScripts((script) => script.includes(sign))
    await page.load(`${LOCAL}/`)
    await nextTurn()
    await clock.pass(0)
    await until('the whole page', () => loads() === known + 2 && !page.loading())
    inside(page).answerScripts(() => false)
    await clock.pass(30_000)
  }

  await page.load(`${SAVED}/`)
  await clock.pass(20_000)
  inside(page).crash()
  await clock.pass(0)
  await until('the place that the person left for', () => page.url() === `${LOCAL}/home`)
  await page.load('about:blank').catch(() => {})
  await until('the place again in a window that a site left white', () => page.url() === `${LOCAL}/home`)
})

test('a page whose script fails stays where it says something, such as that it needs a newer browser', async () => {
  const { page, inside, log, web } = await open(`${LOCAL}/`)
  const clock = createMadeUpClock()
  recoverPage(page, { isLeft: () => false, openPlace() {}, clock, log })
  for (const [innerText, loads] of [
    ['This page needs a newer browser.', 1],
    ['', 2],
  ] as const) {
    const known = web.requests.length
    const document = {
      body: { innerText },
      getElementById: () => ({}),
      querySelectorAll: () => [{ src: `${LOCAL}/app.js` }],
      addEventListener() {},
    }
    const { promise: looked, resolve } = Promise.withResolvers()
    inside(page).answerScripts((script) => {
      const look = new Function('document', 'fetch', 'setTimeout', `return ${script}`)
      const answer = script.includes('import(') && look(document, async () => ({ status: 200 }), setImmediate)
      if (answer) resolve(answer)
      return answer
    })
    await page.load(`${LOCAL}/`)
    await looked
    await nextTurn()
    inside(page).answerScripts(() => false)
    await clock.pass(0)
    assert.equal(web.requests.length - known, loads)
  }
})

test('two requests to start anew start it once, with the arguments that are left, and out of sight only where it is that', async () => {
  const { shell, seen } = createMemoryShell({ args: ['--flag', HIDDEN_START] })
  const clock = createMadeUpClock()
  const launch = createLaunchState()
  const relaunch = createRelaunch({ life: shell.life, launch, clock })
  relaunch()
  relaunch()
  await clock.pass(249)
  assert.deepEqual(seen.exits, [])
  await clock.pass(1)
  assert.deepEqual([seen.restarts, seen.exits], [[['--flag']], [0]])
  Object.assign(launch, { quitting: false, hiddenStart: true })
  relaunch()
  await clock.pass(250)
  assert.deepEqual(seen.restarts.at(-1), ['--flag', HIDDEN_START])
})
