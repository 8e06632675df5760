import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import contract from './bridge-contract.json' with { type: 'json' }
import { type MadeUpPage, openPage, type PageOptions, remoteOrigin } from './made-up-page.ts'
import { createPageBridges } from './page-bridges.ts'
import { HOME_PAGE, REMOTE_SAFE } from './page-keys.ts'

type Run = (...values: unknown[]) => unknown

const company = '--kiv-company-desktop=1'
const development = '--kiv-cloud-desktop=1'
const client = '--marlzelk-remote-client'
const rendering = '--kiv-software-rendering=1'
const own = (more: PageOptions = {}) => openPage({ switches: [company], ...more })
const remote = (more: PageOptions = {}) => own({ origin: remoteOrigin, ...more })

/** The operation at a dotted path. */
const at = ({ fwb }: MadeUpPage, path: string) =>
  path.split('.').reduce<unknown>((group, name) => (group as Record<string, unknown> | undefined)?.[name], fwb) as Run

/** What callbacks of this subscription are told. */
function follow(page: MadeUpPage, path: string) {
  const heard: unknown[][] = []
  const off = at(page, path)((...values: unknown[]) => heard.push(values)) as () => void
  return { heard, off }
}

test('each kind of page gets exactly its keys, and only pages of other servers cost questions', () => {
  const cases: [string, MadeUpPage, number, string, string][] = [
    ['this computer', own({ path: '/chat' }), 85, 'placeMove saveFile', 'lentFiles'],
    ['no hosted service', own({ switches: [] }), 76, 'cloudAdd', 'cloudAccount cloudPlan cloudSendPage organization'],
    ['development', own({ switches: [development] }), 79, 'cloudAccount', 'organization accountSheet'],
    ['another server', remote(), 25, 'lendComputer', 'copyText home updater cloudAccount setCredential'],
    ['another server, plain', remote({ switches: [] }), 21, 'cloudAdd', 'cloudPlan placesTogether'],
    ['home', remote({ now: { 'home:page': true } }), 33, 'openLogsFolder', 'saveFile companion appInstall'],
    ['own Cloud', remote({ now: { 'this-computer:page': true } }), 37, 'lentFiles relaunch', 'pickFolder approvals'],
    ['offered the update', remote({ now: { 'update:offered': true } }), 26, 'updater', 'updateAll'],
    ['unclear answers', remote({ now: { 'home:page': 'yes', 'update:offered': 1 } }), 25, 'rail', 'home updater'],
  ]
  for (const [name, page, count, has, lacks] of cases) {
    assert.equal(Object.keys(page.fwb).length, count, name)
    for (const key of has.split(' ')) assert.ok(key in page.fwb, `${name} has ${key}`)
    for (const key of lacks.split(' ')) assert.ok(!(key in page.fwb), `${name} lacks ${key}`)
    assert.deepEqual(page.sent(), [], name)
  }
  assert.deepEqual(own().asked(), [])
  const questions = ['home:page', 'update:offered', 'this-computer:page']
  assert.deepEqual(remote().asked(), questions)
  assert.deepEqual(remote({ now: { 'home:page': true } }).asked(), [...questions, 'home:updating'])
})

test('pages of the last two releases find all they call', () => {
  const page = own()
  assert.equal(contract.paths.length, 260)
  assert.deepEqual(
    contract.paths.filter((path) => at(page, path) === undefined),
    [],
  )
  assert.deepEqual(
    contract.remoteSafe.filter((key) => !REMOTE_SAFE.includes(key)),
    [],
  )
  assert.deepEqual(
    contract.homePage.filter((key) => ![...REMOTE_SAFE, ...HOME_PAGE].includes(key)),
    [],
  )
})

test('every operation runs as it is sent to pages', async () => {
  const everything = { 'home:page': true, 'this-computer:page': true, 'update:offered': true }
  for (const page of [own(), remote({ now: everything })]) {
    page.acts = true
    const run = async (name: string, member: unknown): Promise<void> => {
      if (typeof member === 'object' && member)
        for (const [key, value] of Object.entries(member)) await run(`${name}.${key}`, value)
      if (typeof member !== 'function') return
      const failure = await new Promise((settle) => settle(member(() => {}))).catch((error) => error)
      assert.ok(!(failure instanceof ReferenceError || failure instanceof TypeError), `${name}: ${failure}`)
    }
    await run('fwb', page.fwb)
  }
})

test('facts of the desktop stand on the page', () => {
  const switches = ['--kiv-app-version=0.1.127', client, rendering]
  const { fwb } = own({ switches })
  assert.deepEqual(fwb.app, { version: '0.1.127', ownPage: true })
  assert.deepEqual([fwb.platform, fwb.softwareRendering, fwb.remoteClient?.active], ['linux', true, true])
  assert.equal(fwb.home?.updating, false)
  const home = remote({ now: { 'home:page': true, 'home:updating': true } })
  assert.deepEqual(home.fwb.app, { version: '', ownPage: false })
  assert.equal(home.fwb.home?.updating, true)
})

test('what needs the person’s click sends nothing without it', async () => {
  const place = 'Choose a place to open it.'
  const login = 'Turn on the switch to open Marlzelk at login.'
  const between = "Choose this from Settings on this computer's page."
  const ownCloud = () => remote({ now: { 'this-computer:page': true } })
  const cases: [string, unknown[], MadeUpPage, string | undefined][] = [
    ['workspaces.open', ['a'], remote(), place],
    ['workspaces.open', ['a'], own(), undefined],
    ['workspaces.local.edit', ['a', {}], remote(), 'Choose a change.'],
    ['workspaces.places', [], remote(), undefined],
    ['workspaces.menu', [], remote(), 'Choose Places to see them.'],
    ['rail.openComputer', ['phone'], own(), 'Choose Switch to This computer.'],
    ['rail.act', ['plan'], own(), 'Choose what to open.'],
    ['openAtLogin.set', [true], remote({ now: { 'home:page': true } }), login],
    ['openAtLogin.set', [false], remote({ now: { 'home:page': true } }), login],
    ['exportDiagnostics', [], remote({ now: { 'home:page': true } }), 'Choose to save a report.'],
    ['openAtLogin.set', [true], own(), undefined],
    ['openExternal', ['https://a.example'], ownCloud(), 'Choose the link to open it.'],
    ['openExternal', ['https://a.example'], own(), undefined],
    ['copyText', ['hello'], ownCloud(), 'Choose Copy to copy it.'],
    ['copyText', ['hello'], own(), undefined],
    ['openHtmlInBrowser', ['<p>'], ownCloud(), 'Choose the page to open it.'],
    ['relaunch', [], ownCloud(), 'Choose to restart Marlzelk.'],
    ['placesTogether.setCommandsBetween', ['a', 'b', true], own(), between],
    ['placesTogether.setCommandsBetween', ['a', 'b', false], own(), undefined],
    ['appUpdate.request', [], remote(), 'Choose Update app.'],
  ]
  for (const [path, given, page, words] of cases) {
    const call = () => at(page, path)(...given) as Promise<unknown>
    if (words) await assert.rejects(call, { message: words })
    else await call()
    assert.equal(page.sent().length, words ? 0 : 1, path)
    page.acts = true
    await call()
    assert.equal(page.sent().length, 1, path)
  }
  for (const [path, given] of [
    ['openExternal', 'https://a.example'],
    ['workspaces.color', 'rose'],
  ] as const) {
    const cloud = ownCloud()
    cloud.acts = true
    const calls = Array.from({ length: 9 }, () => at(cloud, path)(given))
    assert.equal((await Promise.allSettled(calls)).filter(({ status }) => status === 'fulfilled').length, 1, path)
  }
  const page = remote()
  page.acts = true
  await assert.rejects(async () => at(page, 'placesTogether.setCommandsBetween')('a', 'b', false), { message: between })
  const acting = own()
  acting.acts = true
  await assert.rejects(async () => at(acting, 'rail.act')('settings'), { message: 'Choose what to open.' })
  assert.deepEqual([...page.sent(), ...acting.sent()], [])
})

test('another server’s page closes or hides the window only by a click on it', async () => {
  for (const name of ['minimize', 'toggleMaximize', 'close']) {
    const page = remote()
    const call = async () => at(page, `windowControls.${name}`)()
    page.acts = true // such as by the key that opens the app's menu
    page.click(false)
    await assert.rejects(call, { message: 'Choose a button of the window.' })
    page.click()
    await call()
    assert.equal(page.sent().length, 1, name)
    const here = own()
    await at(here, `windowControls.${name}`)()
    assert.equal(here.sent().length, 1)
  }
})

test('only what an operation names is sent, each value in its form', async () => {
  const named = (name: string) => ({ toString: () => name, token: 'secret' })
  const bytes = new Uint8Array([7, 9, 8])
  const cases: [string, unknown[], unknown[]][] = [
    ['copyText', ['hello', { channel: 'evil:other' }], ['clipboard:write-text', 'hello']],
    ['openLogsFolder', ['/etc'], ['desktop:open-logs']],
    ['rail.openComputer', ['../../etc'], ['rail:open-computer', '']],
    ['workspaces.menu', [{ from: 'howto', origin: 'x' }], ['workspaces:menu', 'howto']],
    ['workspaces.menu', [{ from: 'elsewhere' }], ['workspaces:menu']],
    ['workspaces.open', [named('a')], ['workspaces:open', 'a']],
    ['workspaces.add', ['link', {}, 'code'], ['workspaces:add', 'link']],
    ['workspaces.add', ['link', 'x', 'code'], ['workspaces:add', 'link', 'x', 'code']],
    ['workspaces.probe', [], ['workspaces:probe', '', '']],
    ['workspaces.color', [null], ['workspaces:color', null]],
    ['workspaces.local.create', [named('Work')], ['workspaces:local-new', 'Work', null]],
    [
      'workspaces.local.edit',
      ['a', { name: 'Office', color: 'blue' }],
      ['workspaces:local-edit', 'a', { name: 'Office' }],
    ],
    ['workspaces.local.edit', ['a', { color: null }], ['workspaces:local-edit', 'a', { color: null }]],
    ['placesTogether.set', [1, 'notice'], ['places-together:set', false, 'notice']],
    ['placesTogether.openInPlace', ['cloud', true, 's1'], ['places-together:open-in-place', 's1', 'cloud', true]],
    ['placesTogether.openInPlace', ['b', 1, 'cloud'], ['places-together:open-in-place', 'b', false]],
    ['placesTogether.arrange', [Array(2500).fill(0)], ['places-together:arrange', Array(2000).fill(0)]],
    ['cloudAccount.checkout', [named('max')], ['cloud-account:checkout', 'max', 'undefined']],
    ['cloudAccount.cancelPlan', [], ['cloud-account:cancelPlan', null]],
    ['cloudAdd.start', ['pro', 'Client B', null, null], ['cloud-add:start', 'pro', 'Client B', null]],
    ['cloudAdd.start', ['pro', 'B', 'red', named('card')], ['cloud-add:start', 'pro', 'B', 'red', 'card']],
    ['cloudSendPage.moveBots', [['a', 1]], ['cloud-send:move-bots', ['a', '1'], { folder: true, commands: false }]],
    ['lendComputer.set', ['s1', true], ['lend:set', 's1', true]],
    ['lendComputer.wish', [], ['lend:wish', '', false]],
    ['companion.start', [['lan', 1]], ['companion:start', ['lan']]],
    ['companion.start', ['lan'], ['companion:start']],
    ['talkShortcut.set', [{ enabled: false, key: 1, extra: 'x' }], ['talk-shortcut:set', { enabled: false }]],
    [
      'appInstall.install',
      [{ id: 'a', name: 'A', path: '/x', desktopShortcut: 'yes', iconPng: new DataView(bytes.buffer, 1) }],
      ['app-install:install', { id: 'a', name: 'A', desktopShortcut: false, iconPng: new Uint8Array([9, 8]) }],
    ],
    ['appInstall.cleanup', ['a'], ['app-install:cleanup', null]],
    ['updateAll.start', [['a'], 1, 'x'], ['update-all:start', ['a'], false, []]],
    ['updatesConsent.choose', [{ email: 7 }], ['updates-consent:choose', { status: 'undefined' }]],
  ]
  const page = own()
  page.acts = true
  for (const [path, given, sent] of cases) {
    await at(page, path)(...given)
    assert.deepEqual(page.sent(), [sent], path)
  }
  const other = remote()
  other.acts = true
  await at(other, 'lendComputer.set')('s1', true)
  assert.deepEqual(other.sent(), [['lend:set', null, true]])
})

test('answers and refusals reach the page as far as it may know them', async () => {
  const refusal = new Error('The folder is gone.')
  const page = own({
    answers: {
      'rail:offer': { available: 'yes', hidden: true, places: ['a'] },
      'call:active': 'dropped',
      'desktop:save-file': refusal,
      'desktop:reveal-file': refusal,
      'update:get-state': 'now',
      'server-install:tunnels': refusal,
    },
  })
  assert.deepEqual(await at(page, 'rail.state')(), { available: false, hidden: true })
  assert.equal(await at(page, 'callActive')(true), undefined)
  assert.equal(at(page, 'getPathForFile')({}), '')
  await assert.rejects(async () => at(page, 'saveFile')('/a'), { message: 'The folder is gone.' })
  await assert.rejects(async () => at(page, 'revealInFolder')('/a'), /^Error: Error invoking remote method/)
  assert.throws(() => at(page, 'beginScreenPreviewIntent')(), /refused/)

  const updater = follow(page, 'updater.onState')
  const tunnels = follow(page, 'serverInstall.onTunnels')
  await Promise.resolve()
  page.tell('update:state', 'later')
  page.tell('server-install:tunnels', [])
  updater.off()
  page.tell('update:state', 'latest')
  assert.deepEqual([updater.heard, tunnels.heard], [[['now'], ['later']], [[[]]]])

  const cloudPage = remote()
  const answers = ['placeOnRail', 'cloudAwake', 'openInPlace', 'commandsBetween'].map((name) =>
    at(cloudPage, `placesTogether.${name}`)(),
  )
  assert.deepEqual(await Promise.all(answers), [null, false, { ok: false }, []])
  assert.deepEqual(cloudPage.sent(), [])
})

test('links and clicked notifications wait for the page to listen', () => {
  const page = own()
  const cases: [string, string, unknown[]][] = [
    ['chat:open', 'onChatLink', []],
    ['desktop-notifications:open', 'desktopNotifications.onOpen', []],
    ['package:install', 'onPackageInstall', [['live']]],
  ]
  for (const [channel, path, forLater] of cases) {
    page.tell(channel, 'old')
    page.tell(channel, 'new')
    if (path !== 'desktopNotifications.onOpen') page.tell(channel, 42)
    const first = follow(page, path)
    page.tell(channel, 'live')
    const later = follow(page, path)
    assert.deepEqual([first.heard, later.heard], [[['new'], ['live']], forLater], channel)
    first.off()
    first.off()
    page.tell(channel, 'last')
    assert.equal(first.heard.length, 2)
    assert.deepEqual(later.heard.at(-1), ['last'])
  }
})

test('Settings open once, for all who listen by the end of the turn', async () => {
  const page = own()
  page.tell('app:open-settings', 'https://x.example')
  page.tell('app:open-settings', 'cloud')
  page.tell('app:open-settings')
  follow(page, 'onOpenAppSettings').off()
  await Promise.resolve()
  const early = [follow(page, 'onOpenAppSettings'), follow(page, 'onOpenAppSettings')]
  assert.deepEqual(early[0]?.heard, [])
  await Promise.resolve()
  const late = follow(page, 'onOpenAppSettings')
  await Promise.resolve()
  assert.deepEqual(
    [...early, late].map(({ heard }) => heard),
    [[['cloud']], [['cloud']], []],
  )

  for (const value of ['organization', 'marlzelk://cloud', { section: 'cloud' }, ['cloud']])
    page.tell('app:open-settings', value)
  assert.deepEqual(late.heard, [['organization'], [undefined], [undefined], [undefined]])
  assert.equal(page.hears('app:open-settings'), 1)
})

test('a new bot is made once, and only while somebody still waits for it', () => {
  mock.timers.enable({ apis: ['Date'] })
  const page = remote()
  const listen = () => follow(page, 'placesTogether.onNewBot')
  page.tell('places-together:new-bot')
  page.tell('places-together:new-bot-cancel')
  listen().off()
  page.tell('places-together:new-bot')
  mock.timers.tick(10_001)
  listen().off()
  assert.deepEqual(page.sent(), [])

  page.tell('places-together:new-bot')
  mock.timers.tick(10_000)
  const { heard } = listen()
  assert.deepEqual([heard, listen().heard], [[[]], []])
  page.tell('places-together:new-bot')
  assert.equal(heard.length, 2)
  assert.deepEqual(page.sent(), [['places-together:new-bot-heard'], ['places-together:new-bot-heard']])
  mock.timers.reset()
})

test('the rail’s page hears what was told before it listened; the page beside it hears little', () => {
  const page = own({ path: '/rail' })
  for (const look of [{ skin: 'atelier', paint: 1 }, 'lagoon', {}]) page.tell('rail:look', look)
  page.tell('rail:unread', false)
  const [skin, look, dot] = [follow(page, 'rail.onSkin'), follow(page, 'rail.onLook'), follow(page, 'rail.onUnread')]
  page.tell('rail:look', { skin: 'lagoon' })
  for (const told of [true, 'yes', null]) page.tell('rail:unread', told)
  assert.deepEqual(skin.heard, [['atelier'], ['lagoon']])
  assert.deepEqual(look.heard, [[{ skin: 'atelier', paint: 1 }], [{ skin: 'lagoon' }]])
  assert.deepEqual(dot.heard, [[false], [true], [null], [null]])
  assert.deepEqual(follow(page, 'rail.onUnread').heard, [])

  const beside = remote()
  const names = ['state', 'drawsFrame', 'setHidden', 'onState', 'openComputer', 'onAct', 'setUnread', 'showLook']
  assert.deepEqual(Object.keys(beside.fwb.rail ?? {}), names)
  const [state, act] = [follow(beside, 'rail.onState'), follow(beside, 'rail.onAct')]
  beside.tell('rail:state', { available: true, hidden: 1, places: ['a'] })
  for (const action of ['plan', 'settings', 'javascript:0', { action: 'plan' }]) beside.tell('rail:act', action)
  assert.deepEqual([state.heard, act.heard], [[[{ available: true, hidden: false }]], [['plan']]])
})

test('pages leave room for the rail at any zoom, and the rail’s page keeps its size', () => {
  const page = remote({ path: '/rail', switches: ['--kiv-screen-scale=2'] })
  const { document } = page.world
  const other = { rules: 'the page’s own' }
  document.adoptedStyleSheets = [other]
  const rules = () => document.adoptedStyleSheets[1]?.rules ?? ''
  page.world.devicePixelRatio = 2
  page.tell('rail:beside', 36, true)
  assert.match(rules(), /padding-left: 36px !important/)
  assert.match(rules(), /inset 36px 0 0 var\(--color-frame, var\(--color-panel\)\)/)
  page.world.devicePixelRatio = 2.5
  page.resize()
  assert.match(rules(), /--rail-beside: 28.8px/)
  page.tell('rail:beside', 9999, false)
  assert.match(rules(), /inset 160px 0 0 var\(--color-panel\)/)
  assert.equal(document.adoptedStyleSheets.length, 2)
  page.tell('rail:beside', 'wide')
  assert.deepEqual(document.adoptedStyleSheets, [other])
  assert.equal(document.documentElement.style.zoom, '')

  const rail = own({ path: '/rail' })
  const zooms = [1.25, 1].map((factor) => {
    rail.world.devicePixelRatio = factor
    rail.resize()
    return rail.world.document.documentElement.style.zoom
  })
  assert.deepEqual(zooms, ['0.8', ''])
})

test('language and usage data are read once, then follow the person’s choices', async () => {
  const now = { 'desktop-language:read': 7, 'desktop-analytics:read': true, 'desktop-analytics:id': 'id' }
  const page = own({ now })
  const [language, usage] = [at(page, 'desktopLanguage.choice'), at(page, 'desktopAnalytics.enabled')]
  assert.deepEqual([language(), language(), usage(), usage()], [null, null, true, true])
  assert.deepEqual(page.asked(), ['desktop-language:read', 'desktop-analytics:read'])
  at(page, 'desktopLanguage.set')('de')
  at(page, 'desktopAnalytics.set')('yes')
  assert.deepEqual([language(), usage()], ['de', false])
  at(page, 'desktopLanguage.shown')('pt-br')
  const { heard, off } = follow(page, 'desktopLanguage.onChange')
  page.tell('desktop-language:changed', 'ja')
  page.tell('desktop-language:changed', 42)
  off()
  page.tell('desktop-language:changed', 'fr')
  assert.deepEqual([heard, language()], [[['ja']], 'fr'])
  at(page, 'desktopAnalytics.id')()
  at(page, 'desktopAnalytics.id')()
  assert.deepEqual(page.asked(), ['desktop-analytics:id', 'desktop-analytics:id'])

  const theirs = remote()
  assert.deepEqual(Object.keys(theirs.fwb.desktopAnalytics ?? {}), ['enabled'])
  assert.equal(await at(theirs, 'desktopLanguage.set')('ja'), false)
  theirs.acts = true
  at(theirs, 'desktopLanguage.shown')('th')
  at(theirs, 'desktopLanguage.set')('ja')
  assert.deepEqual(theirs.sent(), [['desktop-language:set', 'ja']])
})

test('a company backup carries the listed keys of this computer’s page and nothing else', () => {
  const requestId = '11111111-1111-4111-8111-111111111111'
  const collect = (page: MadeUpPage, request: unknown = { requestId }) => {
    page.tell('company-backups:collect-client-state', request)
    return page.sent()
  }
  const answer = (state: object) => [['company-backups:client-state', { requestId, ...state }]]
  const page = own()
  for (const [key, value] of ['kiv-drafts first', 'kiv-skin dark', 'auth-token x'].map((entry) => entry.split(' ')))
    page.stored.set(key as string, value as string)
  assert.deepEqual(collect(page), answer({ clientState: { 'kiv-drafts': 'first', 'kiv-skin': 'dark' } }))
  for (const request of [null, {}, { requestId: 'bad' }, { requestId: 7 }]) assert.deepEqual(collect(page, request), [])
  page.stored.set('kiv-drafts', '😀'.repeat(600_000))
  assert.deepEqual(collect(page), answer({ unavailable: true }))
  page.stored.clear()
  page.world.location.origin = remoteOrigin
  assert.deepEqual(collect(page), answer({ unavailable: true }))
  for (const other of [remote(), own({ switches: [] }), own({ switches: [company, client] })])
    assert.deepEqual(collect(other), [])
})

test('each window passes the facts of its kind', () => {
  const cases: [string, { packaged?: boolean; remoteClient?: boolean; cloudHere?: boolean }, string[][]][] = [
    ['installed', { packaged: true }, [[company, rendering], [company], [company, rendering]]],
    ['development', {}, [[development, rendering], [development], [rendering]]],
    ['no hosted service', { cloudHere: false }, [[rendering], [], [rendering]]],
    ['thin client', { packaged: true, remoteClient: true }, [[client, rendering], [client], [client, rendering]]],
  ]
  for (const [name, { packaged = false, remoteClient = false, cloudHere = !remoteClient }, expected] of cases) {
    const bridges = createPageBridges({
      localOrigin: () => 'http://127.0.0.1:8799',
      screenScale: () => 2,
      version: '1.2.3',
      softwareRendering: true,
      packaged,
      isRemoteClient: () => remoteClient,
      cloudHere: () => cloudHere,
    })
    const facts = ['--kiv-local-origin=http://127.0.0.1:8799', '--kiv-screen-scale=2', '--kiv-app-version=1.2.3']
    const passed = [bridges.mainWindow, bridges.rail, bridges.savedApp].map(({ switches }) => switches?.())
    assert.deepEqual(
      passed,
      expected.map((more) => [...facts, ...more]),
      name,
    )
  }
})
