import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import { settle } from '../../../test/support/made-up-clock.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { withActive, withoutEnvironment } from '../environments/edits.ts'
import { createCloudPlaces, createCloudSessions } from './cloud-places.ts'
import { createMadeUpPlaces, LOCAL, noHome, noWorkspaces } from './made-up-places.ts'
import type { HomeWindow, OwnWorkspaces, SavedServers } from './neighbours.ts'
import { createSwitching } from './switching.ts'
import { installSwitchingChannels } from './switching-channels.ts'

const remote = (id: string, more: Partial<RemoteEntry> = {}): RemoteEntry => ({
  id,
  kind: 'remote',
  name: id.toUpperCase(),
  origin: `https://${id}.example`,
  ...more,
})
const saved = [
  remote('cab'),
  remote('ssh', { ssh: {} as NonNullable<RemoteEntry['ssh']> }),
  remote('team', { team: { id: 't1', role: 'member' } }),
  remote('own', { cloud: { id: 'c1', role: 'owner' } }),
  remote('cloud', { home: true }),
]

async function start({
  home = {},
  workspaces = {},
  servers = {},
  signedIn = false,
}: {
  home?: Partial<HomeWindow>
  workspaces?: Partial<OwnWorkspaces>
  servers?: Partial<SavedServers>
  signedIn?: boolean
} = {}) {
  const computer = await createMadeUpPlaces(createMemoryShell(), saved)
  const { dir, note, remember } = computer
  remember({ profile: 'mine' })
  const switching = createSwitching({
    ...computer,
    defaultDir: dir('own'),
    localPage: () => `${LOCAL}/`,
    home: {
      ...noHome,
      isMyCloud: (origin) => origin === 'https://cloud.example',
      show: async (place) => note(`home ${JSON.stringify(place)}`),
      openCloud: async () => note('open My Cloud'),
      openCloudSettings: () => note('Cloud settings'),
      stay: () => note('stay'),
      ...home,
    },
    workspaces: { ...noWorkspaces, ...workspaces },
    servers: {
      tunnelReady: async (id, ms) => note(`tunnel ${id} ${ms}`),
      async opens({ id }) {
        note(`ask ${id}`)
        return true
      },
      ...servers,
    },
    signedIn: async () => signedIn,
  })
  return { ...computer, ...switching }
}
const toWork = ['stop', 'free own', 'lease work', 'start work 8799', 'save w', `show ${LOCAL}/`]
const fromWork = ['stop', 'free work', 'lease own', 'start own 8799']

test('each kind of place opens in its own way, and only a listed Cloud keeps what the next launch opens', async () => {
  const profile = { profile: 'mine' }
  const toCab = ['save cab', 'show https://cab.example']
  const cases: [id: string, did: string[], remembered: unknown, given?: Parameters<typeof start>[0]][] = [
    ['gone', [], profile],
    ['local', [], profile],
    ['team', ['home {"team":"t1","name":"TEAM","origin":"https://team.example"}'], profile],
    ['own', ['home {"cloud":"c1","name":"OWN","origin":"https://own.example"}'], profile],
    ['w', toWork, undefined],
    ['cab', ['ask cab', ...toCab], undefined],
    ['cab', ['ask cab', ...toCab], { server: 'cab' }, { home: { away: () => true } }],
    ['cab', [], undefined, { servers: { opens: async () => false } }],
    ['ssh', ['tunnel ssh 10000', 'ask ssh', 'save ssh', 'show https://ssh.example'], undefined],
    ['cloud', ['open My Cloud'], undefined],
    ['cloud', ['home "cloud"'], undefined, { home: { cloudOrigin: () => 'https://cloud.example' } }],
    ['local', ['save local', `show ${LOCAL}/`], undefined, { home: { asking: () => true } }],
  ]
  for (const [id, did, remembered, given] of cases) {
    const computer = await start(given)
    await computer.goTo(id)
    assert.deepEqual([computer.did(), computer.remembered()], [did, remembered], id)
  }
})

test('My Cloud that can’t be reached leads to its settings, or to its page where the window is signed in', async () => {
  const openCloud = () => Promise.reject(new Error('asleep'))
  // Nobody could ask the account whose Cloud it is.
  const out = await start({ home: { openCloud, isMyCloud: () => false } })
  await out.goTo('cloud')
  assert.deepEqual(out.did(), ['Cloud settings'])
  const signedIn = await start({ home: { openCloud }, signedIn: true })
  await signedIn.goTo('cloud')
  assert.deepEqual(signedIn.did(), ['save cloud', 'show https://cloud.example'])
})

test('a click on a server whose page asks for a code leads back to its bots, where the window is signed in', async () => {
  for (const signedIn of [false, true]) {
    const { goTo, did, page } = await start({ signedIn })
    await goTo('cab')
    await page.load('https://cab.example/pair')
    did()
    await goTo('cab')
    assert.deepEqual(did(), signedIn ? ['ask cab', 'show https://cab.example'] : [])
  }
})

test('this computer always means its own folder, also after the place of another was left or forgotten', async () => {
  const { goTo, did, places, page } = await start()
  assert.deepEqual(await goTo('w'), { ok: true })
  await goTo('cab')
  did()
  places.persistEnvironments(withoutEnvironment(places.current(), 'cab'))
  assert.deepEqual(
    [await goTo('local'), did()],
    [{ ok: true }, ['save local', ...fromWork, 'save local', `show ${LOCAL}/`]],
  )

  // Neither the screen of a Cloud that wakes is this computer, nor one that asks for a code.
  for (const screen of ['/home', '/pair']) {
    await page.load(LOCAL + screen)
    await goTo('local')
    assert.deepEqual(did(), [`show ${LOCAL}/`], screen)
  }

  // A folder that the server still runs on needs no new server.
  await goTo('w')
  await goTo('ssh')
  did()
  await goTo('w')
  assert.deepEqual(did(), toWork.slice(-2))
})

test('the place clicked last opens, however long the server takes to move', async () => {
  for (const [last, origin] of [
    ['local', `${LOCAL}/`],
    ['p', `${LOCAL}/`],
    ['cab', 'https://cab.example/'],
  ] as const) {
    const { goTo, hold, places, folders, page, dir, boxes } = await start()
    const release = hold('work')
    const clicks = [goTo('w'), goTo('p'), goTo(last)]
    await settle()
    release()
    await Promise.all(clicks)
    assert.deepEqual([places.current().activeId, new URL(page.url()).href, boxes], [last, origin, []])
    if (last !== 'cab') assert.ok(folders.runsOn(dir(last === 'p' ? 'play' : 'own')))
  }
})

test('a click back to the place on screen undoes the one before, whose page never takes the window', async () => {
  const answer = Promise.withResolvers<boolean>()
  const { goTo, did, remembered } = await start({ servers: { opens: () => answer.promise } })
  const cab = goTo('cab')
  await settle()
  assert.equal(remembered(), undefined)
  await goTo('local')
  answer.resolve(true)
  await cab
  assert.deepEqual([did(), remembered()], [['stay'], { profile: 'mine' }])
})

test('a second click on a server whose page still loads leaves it what the next launch opens', async () => {
  for (const away of [false, true]) {
    const { goTo, mainWindow, remembered } = await start({ home: { away: () => away } })
    const { navigate } = mainWindow
    let again: Promise<unknown> | undefined
    mainWindow.navigate = (url) => {
      again ??= goTo('cab')
      return navigate(url)
    }
    await goTo('cab')
    await again
    assert.deepEqual(remembered(), away ? { server: 'cab' } : undefined)
  }
})

test('a server that was left while its page loaded is not what the next launch opens', async () => {
  const { goTo, mainWindow, remembered } = await start({ home: { away: () => true } })
  const { navigate } = mainWindow
  let back: Promise<unknown> | undefined
  mainWindow.navigate = (url) => {
    back ??= goTo('local')
    return navigate(url)
  }
  await goTo('cab')
  await back
  assert.equal(remembered(), undefined)
})

test('this computer’s pages list the places and choose one', async () => {
  const { shell, openPage, inside } = createMemoryShell()
  const { places } = await start()
  const chosen: string[] = []
  installSwitchingChannels({
    hub: shell.hub,
    guard: (_, handler) => handler,
    places,
    localOrigin: () => LOCAL,
    packaged: true,
    async goTo(id) {
      chosen.push(id)
      return { ok: true }
    },
  })
  const { call } = inside(await openPage(LOCAL))
  const { environments } = places.current()
  const state = { localOrigin: LOCAL, remote: false, packaged: true, activeId: 'local', environments }
  assert.deepEqual(await call('environments:state'), state)
  assert.deepEqual(
    [await call('environments:switch', 'w'), await call('environments:switch', 5)],
    [{ ok: true }, { ok: true }],
  )
  assert.deepEqual(chosen, ['w', 'local'])
})

test('this computer leads out of a workspace of its own, unless home is elsewhere', async () => {
  for (const [mode, waits, expected] of [
    ['local', undefined, ['cancel', 'settled', 'computer']],
    // A second click, which ends the wait for the workspace's work.
    ['local', { id: null }, ['settled', 'computer']],
    ['server', undefined, ['cancel', 'settled', 'open lab']],
  ] as const) {
    const did: string[] = []
    const { goTo } = await start({
      workspaces: {
        profile: () => 'lab',
        mode: () => mode,
        open: async (id) => did.push(`open ${id}`),
        computer: async () => did.push('computer'),
        settling: () => waits,
        cancel: () => did.push('cancel'),
        settled: async () => did.push('settled'),
      },
    })
    await goTo('local')
    assert.deepEqual(did, expected)
  }
})

test('where the bots live elsewhere this computer is a workspace beside them, never the copy that stayed', async () => {
  for (const [mode, expected] of [
    ['cloud', ['beside home']],
    ['server', ['beside home']],
    // Nobody here can reach the bots.
    [null, ['home undefined']],
  ] as const) {
    const { goTo, toThisComputer, did, note } = await start({
      home: { away: () => true },
      workspaces: { mode: () => mode, profile: () => 'lab', besideHome: async () => note('beside home') },
    })
    await goTo('local')
    assert.deepEqual(did(), expected)
    await toThisComputer()
    assert.deepEqual(did(), expected)
  }
})

test('a server that doesn’t answer gives way to the place chosen since, and to a workspace that runs', async () => {
  for (const [fails, activeId, folder] of [
    [false, 'w', 'work'],
    [true, 'local', 'own'],
  ] as const) {
    const { goTo, comeBack, places, page, folders, dir, hold, broken } = await start()
    await goTo('cab')
    broken.add('save local')
    if (fails) broken.add('answer work')
    const release = hold('work')
    const work = goTo('w')
    places.stayHere()
    const back = comeBack()
    await settle()
    release()
    await Promise.all([work, back])
    await until('this computer’s page', () => page.url() === `${LOCAL}/`)
    assert.deepEqual([places.current().activeId, folders.dir()], [activeId, dir(folder)])
  }

  const here = await start()
  await here.goTo('w')
  await here.goTo('cab')
  here.broken.add('answer own')
  here.places.stayHere()
  await here.comeBack()
  assert.deepEqual([here.places.current().activeId, here.page.url()], ['w', `${LOCAL}/`])

  const opened: string[] = []
  const { goTo, comeBack, places } = await start({
    workspaces: { profile: () => 'lab', open: async (id) => opened.push(id), computer: () => assert.fail('left') },
  })
  await goTo('cab')
  places.stayHere()
  await comeBack()
  assert.deepEqual(opened, ['lab'])

  const away = await start({ home: { away: () => true, cloudOrigin: () => 'https://cloud.example' } })
  await away.goTo('cab')
  away.places.stayHere()
  away.did()
  await away.comeBack()
  assert.deepEqual(away.did(), ['home "cloud"'], 'never the copy of bots that moved away')
})

test('a click on this computer from before its bots moved away leads to them in the end', async () => {
  const here = await start({
    home: {
      cancel: () => here.note('cancel'),
      refresh: async () => here.note('refresh'),
      resume: async () => here.note('resume'),
    },
  })
  await here.goTo('w')
  here.did()
  const answer = here.hold('own')
  const click = here.goTo('local')
  const follows = here.followBots()
  await settle()
  answer()
  await Promise.all([click, follows])
  assert.deepEqual(here.did().slice(-2), [`show ${LOCAL}/`, 'resume'])
})

test('a Cloud is listed and on screen before its page loads', async () => {
  const { places, did } = await start()
  let done = 0
  const clouds = createCloudPlaces({
    places,
    withCloudHome: (state) => state,
    checkoutDone: () => {
      done += 1
    },
    makeId: () => 'new',
  })
  clouds.activateCloud('https://cloud.example')
  clouds.activatePlace({ kind: 'own', id: 'c2', name: 'Lab', origin: 'https://lab.example' })
  assert.deepEqual([did(), done], [['save cloud', 'save new'], 1])
  assert.deepEqual(places.current().environments.at(-1), {
    ...remote('new'),
    name: 'Lab',
    origin: 'https://lab.example',
    cloud: { id: 'c2', role: 'owner' },
  })
  assert.throws(
    () => clouds.activateCloud('https://other.example'),
    /^Error: My Cloud could not be added to Servers\.$/,
  )
  assert.deepEqual([places.current(), done], [withActive(places.current(), 'new'), 1])
})

test('only a session at a Cloud counts as signed in', async () => {
  for (const [response, expected] of [
    [Response.json({ kind: 'session' }), true],
    [Response.json({ kind: 'loopback' }), false],
    [Response.json({ kind: 'session' }, { status: 401 }), false],
    [new Response('<p>'), false],
  ] as const)
    assert.equal((await createCloudSessions(async () => response)('https://cloud.example')) !== undefined, expected)
})
