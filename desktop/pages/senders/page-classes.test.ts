import assert from 'node:assert/strict'
import { afterEach, beforeEach, test } from 'node:test'
import type { Sender } from '../../../platform/hub.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { setLocalOrigin } from './local-origin.ts'
import { createPageClasses, type PageClassFacts } from './page-classes.ts'

const LOCAL = 'http://127.0.0.1:8799'
const CLOUD = 'https://me.cloud.example'
const OWN = 'https://second.cloud.example'
const SAVED = 'https://saved.example'

const page = (url: string) => ({ url: () => url }) as Sender['page']
const from = (shown: Sender['page'], { main = true, url = shown.url() } = {}) =>
  ({ page: shown, frame: { main, url: () => url } }) as Sender

/** The classes while the window shows this address, as the place on screen or not. */
function classes(url: string, more: Partial<PageClassFacts<string>> = {}) {
  const shown = page(`${url}/chat?x`)
  const made = createPageClasses<string>({
    mainWindow: () => ({ alive: () => true, page: shown }) as AppWindow,
    activeOrigin: () => (url === LOCAL ? undefined : url),
    savedOrigins: () => [CLOUD, OWN, SAVED],
    myCloud: () => CLOUD,
    ownCloud: (origin) => (origin === OWN ? 'second' : undefined),
    homeOrigin: () => undefined,
    rememberedCloud: () => undefined,
    signInRestored: () => true,
    isRemoteClient: () => false,
    ...more,
  })
  return { ...made, asks: from(shown), shown }
}

beforeEach(() => setLocalOrigin(LOCAL))
afterEach(() => setLocalOrigin(undefined))

test('each page in the window is exactly what the app knows it to be', () => {
  const rows = [
    [LOCAL, 'local', undefined, false],
    [CLOUD, 'cloud', undefined, true],
    [OWN, undefined, 'second', true],
    [SAVED, undefined, undefined, false],
  ] as const
  for (const [url, asking, own, isOwn] of rows) {
    const { asks, ...is } = classes(url)
    assert.deepEqual(
      [is.cloudPageAsking(asks), is.ownCloudPage(asks), is.ownCloudAsking(asks)],
      [asking, own, isOwn],
      url,
    )
    assert.equal(is.updaterPageAllowed(asks), url !== SAVED)
    assert.equal(is.activePageOrigin(asks), url === LOCAL ? undefined : url)
    assert.equal(is.workspaceOnly(() => 'done')(asks), 'done')
  }
})

test('a frame, another window, another place on screen or an ended sign-in makes a stranger of it', () => {
  const strangers: [ReturnType<typeof classes>, Sender | undefined][] = [
    [classes(CLOUD), from(classes(CLOUD).shown)],
    [classes(CLOUD, { activeOrigin: () => SAVED }), undefined],
    [classes(CLOUD, { myCloud: () => undefined }), undefined],
    [classes(CLOUD, { mainWindow: () => undefined }), undefined],
  ]
  const framed = classes(CLOUD)
  strangers.push([framed, from(framed.shown, { main: false })], [framed, { page: framed.shown, frame: undefined }])
  for (const [is, sender = is.asks] of strangers) {
    assert.deepEqual([is.cloudPageAsking(sender), is.ownCloudAsking(sender)], [undefined, false])
    assert.throws(() => is.thisComputerOnly('clipboard:write-text', () => assert.fail())(sender), /only available/)
    assert.throws(
      () => is.cloudPageSender('plan:read', () => assert.fail())(sender),
      /plan:read is only available in this app's window/,
    )
  }
})

test('while the next place’s page is on its way, the one that is still there lets the person choose another', () => {
  for (const url of [LOCAL, CLOUD]) {
    const { workspaceOnly, asks } = classes(url, { activeOrigin: () => SAVED })
    assert.equal(workspaceOnly(() => 'done')(asks), 'done')
  }
  const { workspaceOnly, asks } = classes('https://stranger.example')
  assert.throws(() => workspaceOnly(() => assert.fail())(asks), /only available/)
})

test('this computer’s page keeps its own controls only while it is the place on screen', () => {
  const { localWorkspaceOnly, asks, shown, requireMainWindowSender } = classes(LOCAL)
  const guarded = localWorkspaceOnly('environments:state', () => 'done')
  assert.equal(guarded(asks), 'done')
  for (const sender of [from(page(`${LOCAL}/`)), from(shown, { main: false, url: `${LOCAL}/frame` })])
    assert.throws(() => guarded(sender), { message: 'These controls are only available in the main desktop window' })
  assert.throws(() => guarded(from(page(SAVED))), /environments:state is only available while using the local server/)
  requireMainWindowSender(asks)
  assert.throws(() => requireMainWindowSender(from(page(`${LOCAL}/`))), {
    message: 'The desktop client window is unavailable',
  })
})

test('home’s page, wherever it lives, does what this computer’s page does; an update is offered early', () => {
  const home = classes(CLOUD, { homeOrigin: () => CLOUD })
  assert.equal(home.localOrHome('call:active', () => 'done')(home.asks), 'done')
  assert.throws(() => classes(CLOUD).localOrHome('call:active', () => assert.fail())(home.asks), /call:active/)

  const early = { myCloud: () => undefined, rememberedCloud: () => CLOUD }
  for (const [restored, remote, offered] of [
    [false, false, true],
    [true, false, false],
    [false, true, false],
  ] as const) {
    const is = classes(CLOUD, { ...early, signInRestored: () => restored, isRemoteClient: () => remote })
    assert.deepEqual([is.updaterPageOffered(is.asks), is.updaterPageAllowed(is.asks)], [offered, false])
  }
})
