import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Cookie } from '../../../platform/profiles.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { dropOthersCookies } from '../../places/servers/others-cookies.ts'
import type { RememberedPlace } from '../../places/start/home-places.ts'
import type { CloudSession } from '../../places/switching/cloud-places.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { parseCloudList } from '../clouds/cloud-list.ts'
import type { CloudTeam } from '../clouds/machine.ts'
import { createCloudPowerGate } from '../clouds/power-gate.ts'
import type { Moved } from './home.ts'
import type { HomeView } from './home-view.ts'
import { createHomeWindow } from './home-window.ts'
import { createReadyClock } from './ready-clock.ts'

const [cloud, lab] = ['https://a.example', 'https://lab.example']
const acme = 'https://acme.example'
const team: CloudTeam = { id: 'acme', name: 'Acme', role: 'member', machine: { status: 'ready', origin: acme } }
const listed = { id: 'lab', name: 'Lab', role: 'owner', runsOn: 'cloud', status: 'ready', origin: lab, primary: false }
const connected = (change: object = {}): CloudAccountState => ({
  status: 'connected',
  account: { id: 'ana', email: 'ana@example.com' },
  machine: { status: 'ready', origin: cloud },
  clouds: parseCloudList([listed]),
  teams: [team],
  ...change,
})

/** A window with a made-up account and Clouds. `went` has where it went, `asked` what the Clouds and the service heard. */
function made(state = connected()) {
  const clock = createMadeUpClock()
  const now = {
    state,
    moved: { origin: cloud, account: 'ana' } as Moved | undefined,
    /** What the Clouds' health answers; nothing for none, and "late" for one that lets everybody wait. */
    health: 200 as number | 'late' | undefined,
    /** The service answers once this has settled. */
    service: Promise.resolve() as Promise<unknown>,
    /** What the service says when it is asked anew. */
    news: undefined as CloudAccountState | undefined,
    /** The window's session there, and when it ends. */
    session: undefined as { expiresAt?: number } | undefined,
    /** What the window's cookies hold, by their domains. */
    cookies: new Map([['a.example', 'session']]),
    page: '',
    loads: true as boolean | 'untrusted',
    /** While the window goes to a server of the person's own. */
    onTheWay: () => {},
    fullDisk: false,
    code: undefined as Error | undefined,
    /** The folder that this computer's server runs on, and one on which it doesn't start. */
    folder: 'data',
    broken: '',
    /** The window shows a page of that server. */
    here: false,
    /** When the person last typed there. */
    typedAt: Number.NEGATIVE_INFINITY,
  }
  const [went, asked, views, dropped, lines]: [string[], string[], HomeView[], string[], string[]] = [
    [],
    [],
    [],
    [],
    [],
  ]
  const homes: string[] = []
  let remembered: RememberedPlace | undefined
  let there = true
  async function serve(folder: string) {
    if (now.folder === folder) return true
    went.push(`server on ${folder}`)
    await settle()
    if (now.broken === folder) return false
    now.folder = folder
    return true
  }
  const pair = (origin: string) => async () => {
    asked.push(`code ${origin}`)
    await now.service
    if (now.code) throw now.code
    return { origin, code: 'AAAA-BBBB-CCCC', expiresAt: clock.now() + 60_000 }
  }
  const window = createHomeWindow({
    account: () =>
      ({
        state: () => now.state,
        power: () => now.state.machine?.power,
        async wakeHome() {
          asked.push('wake')
          await now.service
        },
        setWaking() {},
        pairHome: (id?: string) => pair(id ? lab : cloud)(),
        pairTeam: pair(acme),
        freshen: () => undefined,
        async refresh() {
          now.state = now.news ?? now.state
        },
        failingUntil: () => 0,
        lastAttemptAt: () => 0,
      }) as unknown as CloudAccountClient,
    moved: async () => now.moved,
    readyClock: createReadyClock({ file: { read: () => ({}), write() {} }, now: clock.now }),
    places: {
      remembered: () => remembered,
      remember(place) {
        remembered = place
      },
      drop: ({ id }) => void dropped.push(id),
      left() {},
    },
    window: {
      there: () => there,
      ensure() {
        there = true
      },
      address: () => now.page,
      here: () => now.here,
      lastInput: () => now.typedAt,
      async toScreen() {
        now.here = false
        went.push('/home')
      },
      toServer: async ({ origin }) => {
        now.onTheWay()
        return now.loads === true ? went.push(`${origin}`) > 0 : now.loads
      },
      async toComputer(leaving) {
        now.here = true
        went.push(`computer${leaving ? ', leaving' : ''}`)
      },
      async toPlace(address) {
        if (now.fullDisk) throw new Error('Could not save.', { cause: { code: 'ENOSPC' } })
        now.here = false
        went.push(address.replace(/#.*/, ''))
        const { origin, searchParams } = new URL(address)
        now.page = origin + (searchParams.get('next') ?? '/')
        if (!now.loads) await new Promise(() => {})
      },
    },
    workspaces: {
      folder: () => now.folder,
      stranded: () => now.folder === 'clean',
      enter: () => serve('clean'),
      open: serve,
      leaveClean: () => serve('data'),
    },
    hosts: {
      resolves: async () => true,
      async forget() {},
    },
    async fetch(url, { method = '', signal }) {
      asked.push(method + url)
      if (now.health === 'late') await new Promise((_, fail) => signal?.addEventListener('abort', fail))
      if (typeof now.health !== 'number' || now.cookies.get('.example')) throw new TypeError('fetch failed')
      return new Response(null, { status: now.health })
    },
    sessionAt: async () => now.session as CloudSession | undefined,
    dropOthersCookies: (origin) =>
      dropOthersCookies(
        {
          list: async () =>
            [...now.cookies].map(([domain, value]) => ({ ...{ name: domain, domain, value }, path: '/' }) as Cookie),
          set: async (_, { name }) => void now.cookies.delete(name),
        },
        origin,
      ),
    gate: createCloudPowerGate({ power: () => now.state.machine?.power, clock }),
    say() {},
    publish: (view) => views.push(view),
    homeChanged: () => homes.push(window.current().kind),
    clock,
    t: englishText.t,
    log: (line) => lines.push(line),
  })
  const close = () => {
    there = false
  }
  return { window, clock, now, went, asked, views, homes, dropped, lines, close, remembered: () => remembered }
}

test('My Cloud opens with one code, and further looks leave its page alone', async () => {
  const { window, went, asked } = made()
  await window.show()
  await Promise.all([window.look(), window.look()])
  assert.deepEqual(went, [`${cloud}/pair`])
  assert.deepEqual(asked, [`${cloud}/api/health`, `code ${cloud}`])
})

test('while My Cloud is away the screen says so, and it opens by itself; a look never makes a window', async () => {
  const { window, clock, now, went, close } = made()
  now.health = undefined
  now.session = {}
  await window.show()
  assert.deepEqual([went, window.view()], [['/home'], { screen: 'offline' }])
  now.health = 200
  await clock.pass(2_000)
  assert.deepEqual(went, ['/home', cloud])
  close()
  now.state = connected({ machine: { status: 'ready', origin: 'https://new.example', formerOrigins: [cloud] } })
  await window.look()
  assert.equal(went.length, 2)
})

test('where the bots live here, My Cloud that was on screen last opens if it can, and else gives way to them', async () => {
  const power = { state: 'asleep', since: 1, sleeps: true }
  const cases: [what: string, change: object, went: string[]][] = [
    ['it runs', {}, [`${cloud}/pair`]],
    [
      'the service is silent',
      { state: connected({ status: 'unavailable', machine: undefined }), session: {} },
      [cloud],
    ],
    ['nobody is signed in', { state: { status: 'signed-out' }, session: {} }, ['computer']],
    ['it is away', { health: undefined }, ['computer, leaving']],
    ['its page doesn’t load', { session: {}, loads: false }, [cloud, 'computer, leaving']],
    ['its plan has ended', { state: connected({ machine: { status: 'stopped', origin: cloud } }) }, ['computer']],
    [
      'it takes long to wake',
      { state: connected({ machine: { status: 'ready', origin: cloud, power } }), service: new Promise(() => {}) },
      ['/home'],
    ],
  ]
  for (const [what, change, expected] of cases) {
    const { window, clock, now, went } = made()
    Object.assign(now, { moved: undefined }, change)
    void window.showLast(cloud)
    await clock.pass(40_000)
    assert.deepEqual(went, expected, what)
  }
})

test('My Cloud that refuses what others had the window keep for its domain opens with the next try', async () => {
  const { window, clock, now, went } = made()
  now.cookies.set('.a.example', 'x'.repeat(4_000)).set('.example', 'x'.repeat(4_000))
  await window.show()
  await clock.pass(2_000)
  assert.deepEqual([went.at(-1), [...now.cookies.keys()]], [`${cloud}/pair`, ['a.example', '.a.example']])

  const away = made()
  away.now.cookies.set('.example', 'a sign-in at another server')
  await away.window.show()
  await away.clock.pass(2_000)
  assert.equal(away.now.cookies.size, 2, 'each time that My Cloud is away, the person is signed out elsewhere')
})

test('the last click wins over looks, slow answers and screens', async () => {
  const { window, clock, now, went, remembered } = made()
  now.health = undefined
  await window.show()
  now.health = 200
  // Both at once, as a click on the offline screen and its focus are.
  await Promise.all([window.show({ cloud: 'lab', name: 'Lab' }), window.retry({ pressed: true }), window.look()])
  assert.deepEqual([went.at(-1), remembered()], [`${lab}/pair`, { cloud: 'lab' }])

  now.loads = false
  const overtaken = window.show('cloud')
  await clock.pass(1_000)
  assert.equal(went.at(-1), `${cloud}/pair`)
  now.loads = true
  void window.show({ cloud: 'lab' })
  // Its page still loads, but nobody waits for it any more.
  await overtaken
  await clock.pass(60_000)
  assert.deepEqual([window.shown()?.origin, went.at(-1)], [lab, `${lab}/pair`])
})

test('a place that was taken from the person and comes back takes the window from nobody', async () => {
  for (const [place, taken] of [
    [{ team: 'acme', name: 'Acme' }, { teams: [] }],
    [{ cloud: 'lab', name: 'Lab' }, { clouds: [] }],
  ] as const) {
    const { window, now, went } = made()
    now.session = {}
    await window.show(place)
    now.state = connected(taken)
    await window.look()
    now.state = connected()
    await window.look()
    assert.deepEqual(went.slice(1), [cloud])
  }
})

test('many fast clicks don’t use up the service’s codes', async () => {
  const { window, clock, went, asked } = made()
  for (let click = 0; click < 6; click += 1) {
    void window.show(click % 2 ? { cloud: 'lab' } : 'cloud')
    await clock.pass(60)
  }
  await clock.pass(300)
  assert.deepEqual([went.at(-1), asked.filter((request) => request.startsWith('code')).length], [`${lab}/pair`, 2])
})

test('a place that is clicked twice, or left for the one on screen again, is never called silent and takes no window', async () => {
  const { window, clock, now, went, views } = made()
  now.health = undefined
  await window.show()
  now.health = 200
  const before = views.length
  void window.show({ cloud: 'lab' })
  await clock.pass(10)
  void window.show({ cloud: 'lab' })
  await clock.pass(3_000)
  assert.deepEqual([went.at(-1), views.slice(before).filter(({ screen }) => screen !== 'opening')], [`${lab}/pair`, []])

  void window.show('cloud')
  window.stay()
  now.state = connected({ machine: { status: 'ready', origin: 'https://new.example', formerOrigins: [cloud] } })
  await window.look()
  assert.equal(went.at(-1), `${lab}/pair`)

  // A click that led nowhere from the screen leaves that with its place to wait for.
  now.health = undefined
  await window.show('cloud')
  window.stopOpening()
  window.cancel()
  now.health = 200
  await window.resume()
  assert.equal(went.at(-1), 'https://new.example')
})

test('a sleeping Cloud is woken once, and its own news begin nothing anew', async () => {
  const { window, now, asked, went } = made()
  const power = (state: string) => ({ status: 'ready', origin: cloud, power: { state, since: 1, sleeps: true } })
  now.state = connected({ machine: power('asleep') })
  const opened = window.show()
  await window.refresh()
  now.state = connected({ machine: power('waking') })
  await Promise.all([window.look(), window.look()])
  await opened
  assert.deepEqual([asked, went], [['wake', `code ${cloud}`], [`${cloud}/pair`]])
})

test('a Cloud that fell asleep since the service last spoke of it is woken, and never called silent', async () => {
  const { window, clock, now, went, views } = made()
  now.health = 'late'
  now.news = connected({
    machine: { status: 'ready', origin: cloud, power: { state: 'waking', since: 1, sleeps: true } },
  })
  void window.show()
  await clock.pass(3_000)
  assert.deepEqual([went, views.map(({ screen }) => screen).includes('waking')], [[`${cloud}/pair`], true])
})

test('a click that takes a while is answered by this computer’s screen, unless the page on screen says so itself', async () => {
  const power = { state: 'asleep', since: 1, sleeps: true }
  const cases: [string, object, boolean, string[]][] = [
    ['https://office.example/', {}, false, ['/home']],
    ['http://127.0.0.1:8799/', {}, true, ['/home']],
    ['http://127.0.0.1:8799/', { machine: { status: 'ready', origin: cloud, power } }, true, []],
  ]
  for (const [page, state, here, expected] of cases) {
    const { window, clock, now, went } = made(connected(state))
    Object.assign(now, { page, here, service: new Promise(() => {}) })
    void window.show('cloud')
    await clock.pass(3_500)
    assert.deepEqual(went, expected, page)
  }
})

test('only the service’s own word takes a Cloud away; a silent one just gives no code', async () => {
  const gone = Object.assign(new Error('no longer yours'), { gone: true })
  const away = made(connected({ status: 'unavailable', clouds: undefined }))
  away.now.code = gone
  await away.window.show({ cloud: 'lab', name: 'Lab', origin: lab })
  assert.deepEqual([away.dropped, away.window.view()], [[], { screen: 'offline', name: 'Lab' }])

  const told = made()
  told.now.code = gone
  void told.window.show({ cloud: 'lab', name: 'Lab' })
  // My Cloud comes next, and has no code either.
  await told.clock.pass(1_000)
  assert.deepEqual([told.dropped, told.asked.at(-1)], [['lab'], `code ${cloud}`])
})

test('each state of a Cloud has its screen, and none of them is asked anything', async () => {
  const cases: [object, HomeView][] = [
    [{ status: 'signed-out', account: undefined, message: 'restoring' }, { screen: 'signin' }],
    [{ machine: { status: 'provisioning', setup: { step: 'storage' } } }, { screen: 'setup', step: 'storage' }],
    [{ machine: { status: 'stopped', origin: cloud } }, { screen: 'plan', machine: 'stopped' }],
    [
      { clouds: parseCloudList([{ ...listed, name: 'Mine', primary: true, status: 'ended', deleteAfter: 9 }]) },
      { screen: 'ended', name: 'Mine', deleteAt: 9 },
    ],
  ]
  for (const [change, view] of cases) {
    const { window, went, asked } = made(connected(change))
    await window.show()
    assert.deepEqual([window.view(), went, asked], [view, ['/home'], []])
  }
})

test('a page that never loads gives way to the screen; one that the person left is nobody’s to explain', async () => {
  const { window, clock, now, went } = made()
  now.loads = false
  void window.show()
  await clock.pass(30_001)
  assert.deepEqual([went, window.view().screen], [[`${cloud}/pair`, '/home'], 'offline'])
  now.loads = true
  await clock.pass(60_000)
  window.failed(-102)
  await clock.pass(0)
  assert.equal(went.at(-1), '/home')
  window.cancel()
  const before = went.length
  await clock.pass(600_000)
  await window.look()
  window.failed(-102)
  await clock.pass(0)
  assert.equal(went.length, before)

  const full = made()
  full.now.fullDisk = true
  await full.window.show()
  assert.deepEqual(full.window.view(), { screen: 'offline', reason: englishText.t('native.common.diskFull') })
})

test('a place that the network cut off from its page comes back where the person was', async () => {
  const { window, clock, now, went } = made()
  now.session = {}
  await window.show()
  window.failed(-106, `${cloud}/chats/b1?view=2`)
  await clock.pass(2_000)
  assert.deepEqual(went, [cloud, '/home', `${cloud}/chats/b1?view=2`])
})

test('a place that hung until the app ended waits for the person, whatever the account says', async () => {
  const { window, clock, now, went } = made()
  await window.holdBack()
  now.state = connected({ clouds: [] })
  await Promise.all([window.look(), window.retry()])
  await clock.pass(600_000)
  assert.deepEqual([went, window.view().held], [['/home'], true])
  await window.retry({ pressed: true })
  assert.deepEqual(went, ['/home', `${cloud}/pair`])
})

test('where nothing moved the window stays as it was, and My Cloud opens only for whoever asks', async () => {
  const { window, now, went } = made()
  now.moved = undefined
  await window.show()
  await window.look()
  assert.deepEqual(went, ['computer'])
  await window.openCloud()
  assert.equal(went.at(-1), `${cloud}/pair`)
  for (const status of ['unavailable', 'reauth-required']) {
    now.state = connected({ status, machine: undefined, clouds: undefined })
    await window.look()
    assert.equal(went.at(-1), `${cloud}/pair`, status)
  }
  now.state = connected({ machine: undefined })
  await assert.rejects(window.openCloud(), /not ready/)
})

test('bots that move away from under a page of Settings take the window to the same one there', async () => {
  const { window, now, went } = made()
  now.moved = undefined
  await window.show()
  now.page = 'http://127.0.0.1:8799/settings/keys'
  now.moved = { origin: cloud, account: 'ana' }
  await window.look()
  assert.deepEqual(went, ['computer', '/home', `${cloud}/pair?next=%2Fsettings%2Fkeys`])
})

test('the window goes after bots that moved away once nobody types, also where somebody begins while My Cloud opens', async () => {
  const { window, clock, now, went, asked } = made()
  now.moved = undefined
  await window.show()
  now.moved = { origin: cloud, account: 'ana' }
  now.typedAt = clock.now()
  await window.look()
  await clock.pass(4_000)
  now.typedAt = clock.now()
  await clock.pass(4_000)
  assert.deepEqual(asked, [])
  const { promise, resolve } = Promise.withResolvers<void>()
  now.service = promise
  await clock.pass(4_000)
  assert.equal(asked.at(-1), `code ${cloud}`)
  now.typedAt = clock.now()
  resolve()
  await clock.pass(4_000)
  assert.deepEqual(went, ['computer'])
  await clock.pass(4_000)
  assert.deepEqual(went, ['computer', '/home', `${cloud}/pair`])
})

test('until a new sign-in is approved, the screen leads back to the page that asks for that', async () => {
  const { window, clock, now } = made(connected({ status: 'reauth-required' }))
  now.code = new Error('My Cloud is not ready to connect yet.')
  await window.show()
  now.state = { status: 'connecting' }
  void window.retry()
  await clock.pass(60_000)
  assert.deepEqual(window.view(), { screen: 'signin' })
})

test('whoever must sign in to hear that My Cloud is gone reads so, and it opens all the same once it answers', async () => {
  const { window, clock, now, went } = made(connected({ status: 'reauth-required' }))
  now.health = undefined
  now.session = {}
  await window.show()
  assert.equal(window.view().screen, 'signin')
  now.health = 200
  await clock.pass(60_000)
  assert.equal(went.at(-1), cloud)
})

test('a page whose session ended is signed in anew, once, and is back where it was', async () => {
  const { window, clock, now, went, asked } = made()
  const codes = () => asked.filter((request) => request.startsWith('code')).length
  await window.show()
  now.session = {}
  now.page = `${cloud}/chats/b1?view=2`
  await window.repair()
  assert.deepEqual([went.length, codes()], [1, 1], 'it was refused for another reason')

  now.session = undefined
  await clock.pass(60_000)
  // The page was quicker, and stands on the place's own sign-in page already.
  now.page = `${cloud}/pair?next=%2Fchats%2Fb1%3Fview%3D2`
  await Promise.all(Array.from({ length: 10 }, window.repair))
  assert.deepEqual([went.slice(1), codes()], [[`${cloud}/pair?next=%2Fchats%2Fb1%3Fview%3D2`], 2])
  assert.equal(now.page, `${cloud}/chats/b1?view=2`)

  // It doesn't stick: each page is refused within a second.
  for (let second = 0; second < 600; second += 1) {
    void window.repair()
    await clock.pass(1_000)
  }
  assert.ok(codes() >= 5 && codes() <= 9, String(codes()))
  assert.equal(now.page, `${cloud}/chats/b1?view=2`)

  // It sticks for half a minute each time. Of the ten codes in ten minutes, the person needs some for other places.
  await clock.pass(600_000)
  const before = codes()
  for (let time = 0; time < 20; time += 1) {
    void window.repair()
    await clock.pass(31_000)
  }
  assert.ok(codes() - before <= 7, String(codes() - before))
})

test('a place that sends its page to sign in although a code is on its way is tried again, back at its route', async () => {
  const { window, clock, now, went } = made()
  now.loads = false
  void window.show()
  await clock.pass(10)
  now.page = `${cloud}/pair?next=%2Fchats%2Fb1`
  now.loads = true
  window.sentAway()
  await clock.pass(5_000)
  assert.deepEqual(went, [`${cloud}/pair`, '/home', `${cloud}/pair?next=%2Fchats%2Fb1`])
})

test('a click wins over a page that is signed in anew, and one that leads back to it loses nothing', async () => {
  const { window, clock, now, went } = made()
  await window.show()
  await clock.pass(60_000)
  now.page = `${cloud}/chats/b1`
  void window.repair()
  await window.show({ cloud: 'lab' })
  await clock.pass(60_000)
  assert.deepEqual(went.slice(1), [`${lab}/pair`])

  now.page = `${lab}/chats/b2`
  void window.repair()
  window.stopOpening()
  window.stay()
  assert.equal(window.isRefused(), true)
  await window.resume()
  assert.equal(went.at(-1), `${lab}/pair?next=%2Fchats%2Fb2`)
})

test('a team’s session is renewed in time and under its page, also after the computer slept', async () => {
  const minute = 60_000
  const { window, clock, now, went, asked, dropped } = made()
  const since = () => asked.splice(0).filter((request) => !request.includes('health'))
  const renewal = [`code ${acme}`, `POST${acme}/api/auth/pair`]
  now.session = { expiresAt: clock.now() + 20 * minute }
  await window.show({ team: 'acme' })
  await clock.pass(9 * minute)
  assert.deepEqual(since(), [])
  await clock.pass(minute)
  assert.deepEqual(since(), renewal)
  await clock.pass(44 * minute)
  assert.deepEqual(since(), [])
  now.health = 400
  await clock.pass(minute)
  assert.deepEqual(since(), renewal, 'which the place refuses')
  now.health = 200
  await clock.pass(5 * minute)
  assert.deepEqual(since(), renewal)

  // Asleep: the time of day goes on, timers don't.
  clock.sleep(60 * minute)
  await window.repair()
  assert.deepEqual([since(), went], [renewal, [acme]])

  now.code = Object.assign(new Error('not yours any more'), { gone: true })
  await clock.pass(45 * minute)
  assert.deepEqual([dropped, went.at(-1)], [['acme'], cloud])
  await clock.pass(100 * minute)
  assert.deepEqual(since(), [`code ${acme}`], 'My Cloud’s session lasts')
})

const signedOut = connected({ status: 'signed-out', account: undefined })

test('whoever can’t reach the bots gets an empty workspace until somebody can, and never the copy that stayed here', async () => {
  const { window, now, went, asked, remembered } = made()
  now.session = {}
  await window.show({ cloud: 'lab' })
  asked.length = went.length = 0
  now.state = signedOut
  window.accountLeaving()
  await window.look()
  assert.deepEqual(went, [], 'its page leaves first')
  await Promise.all([window.show(), window.look()])
  assert.deepEqual(
    [went.splice(0), asked, remembered()],
    [['server on clean', 'computer, leaving'], [], { cloud: 'lab' }],
  )
  await assert.rejects(window.openCloud(), /not ready/)

  now.state = connected()
  await window.look()
  assert.deepEqual(went.splice(0), ['/home', 'server on data', lab])

  // The person has taken the window elsewhere: only the server comes back, unless that is a page of the empty workspace.
  for (const [here, goes] of [
    [false, ['server on data']],
    [true, ['/home', 'server on data', lab]],
  ] as const) {
    now.state = signedOut
    await window.show()
    window.cancel()
    now.here = here
    now.state = connected()
    went.length = 0
    await window.look()
    assert.deepEqual(went, goes)
  }

  const broken = made(connected({ account: { id: 'bo', email: 'bo@example.com' } }))
  Object.assign(broken.now, { broken: 'clean', session: {} })
  await broken.window.show()
  assert.deepEqual(broken.window.view(), { screen: 'signin', other: true })
  // A Cloud of their own opens, with the copy still stopped.
  broken.now.broken = ''
  await broken.window.show()
  await broken.window.show({ cloud: 'lab' })
  assert.deepEqual([broken.went.at(-1), broken.now.folder], [lab, 'clean'])
})

test('a window that is closed while this computer’s server goes to another workspace stays closed', async () => {
  const { window, went, close } = made(signedOut)
  const shows = window.show()
  while (!went.length) await undefined
  close()
  await shows
  assert.deepEqual(went, ['server on clean'])
})

test('a workspace opens beside My Cloud, stays whatever the account says, and runs on when the person goes back', async () => {
  const { window, now, went, lines } = made()
  now.session = {}
  await window.show()
  went.length = 0
  assert.equal(await window.showWorkspace('default'), true)
  await window.look()
  await window.retry()
  // The window was closed, and is wanted again.
  await window.show()
  assert.deepEqual(
    [went.splice(0), window.workspace()],
    [['server on default', 'computer, leaving', 'computer'], 'default'],
  )
  await window.show('cloud')
  assert.equal(await window.showWorkspace('default'), true)
  assert.deepEqual(went.splice(0), [cloud, 'computer, leaving'])

  await window.show('cloud')
  went.length = 0
  now.broken = 'work'
  assert.equal(await window.showWorkspace('work'), false)
  const overtaken = window.showWorkspace('play')
  await window.show({ cloud: 'lab' })
  assert.equal(await overtaken, false)
  await window.look()
  assert.deepEqual([went.splice(0), window.shown()?.origin], [['server on work', lab], lab])
  const why = 'is not the place on screen (it did not start, or another place was asked for meanwhile)'
  assert.deepEqual(lines.splice(0), [`home: profile work ${why}`, `home: profile play ${why}`])

  await window.showWorkspace('default')
  now.state = signedOut
  await window.look()
  assert.equal(await window.showWorkspace('default'), false)
  assert.deepEqual(lines, [
    'home: profile default not opened (My Cloud is no longer home: computer, clean workspace)',
    'home: profile default not opened (My Cloud is not home: computer, clean workspace)',
  ])
})

test('bots that moved to a server of the person’s own take the window back there, or the screen says where they are', async () => {
  const { window, clock, now, went } = made()
  now.moved = { server: { origin: 'https://garage.example', name: 'Garage' } }
  await window.show()
  await window.look()
  assert.deepEqual(went.splice(0), ['https://garage.example'])
  const away = { screen: 'offline', name: 'Garage', reason: 'Your bots are on Garage.' }
  assert.equal(window.serverFailed('https://garage.example/chats'), true)
  assert.deepEqual([window.view(), went.splice(0)], [away, ['/home']])
  now.loads = false
  await clock.pass(2_000)
  now.loads = true
  await clock.pass(4_000)
  assert.deepEqual(went, ['/home', 'https://garage.example'])

  // Nothing but a new certificate helps, and only the person can see to that.
  const expired = /^Your bots are on Garage\. The certificate of garage\.example can’t be trusted/
  window.serverFailed('https://garage.example/', -201)
  assert.match(window.view().reason ?? '', expired)
  now.loads = 'untrusted'
  await window.show()
  assert.match(window.view().reason ?? '', expired)
  now.loads = false
  await window.show()
  assert.deepEqual(window.view(), away)
  // The app's own requests can trust a certificate that the page's engine doesn't.
  now.onTheWay = () => window.serverFailed('https://garage.example/', -202)
  await window.show()
  assert.match(window.view().reason ?? '', expired)
})

test('whatever names the home hears of a new one, wherever the person is', async () => {
  const { window, now, went, homes } = made()
  now.moved = undefined
  await window.show()
  window.cancel()
  now.moved = { origin: cloud, account: 'ana' }
  await Promise.all([window.look(), window.look()])
  assert.deepEqual([went, homes], [['computer'], ['cloud']])
})
