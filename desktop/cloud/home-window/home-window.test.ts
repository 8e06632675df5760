import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import type { RememberedPlace } from '../../places/start/home-places.ts'
import type { CloudSession } from '../../places/switching/cloud-places.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { parseCloudList } from '../clouds/cloud-list.ts'
import type { CloudTeam } from '../clouds/machine.ts'
import { createCloudPowerGate } from '../clouds/power-gate.ts'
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
    moved: true,
    /** What the Clouds' health answers; nothing for none. */
    health: 200 as number | undefined,
    /** The window's session there, and when it ends. */
    session: undefined as { expiresAt?: number } | undefined,
    page: '',
    loads: true,
    fullDisk: false,
    code: undefined as Error | undefined,
    known: true,
  }
  const [went, asked, views, dropped]: [string[], string[], HomeView[], string[]] = [[], [], [], []]
  let remembered: RememberedPlace | undefined
  let there = true
  const pair = (origin: string) => async () => {
    asked.push(`code ${origin}`)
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
        },
        setWaking() {},
        pairHome: (id?: string) => pair(id ? lab : cloud)(),
        pairTeam: pair(acme),
        freshen: () => undefined,
      }) as unknown as CloudAccountClient,
    moved: async () => (now.moved ? { origin: cloud, account: 'ana' } : undefined),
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
      toScreen: () => void went.push('/home'),
      toComputer: async (leaving) => went.push(`computer${leaving ? ', leaving' : ''}`),
      async toPlace(address) {
        if (now.fullDisk) throw new Error('The disk is full.')
        went.push(address.replace(/#.*/, ''))
        const { origin, searchParams } = new URL(address)
        now.page = origin + (searchParams.get('next') ?? '/')
        if (!now.loads) await new Promise(() => {})
      },
    },
    hosts: {
      resolves: async () => now.known,
      async forget() {},
    },
    async fetch(url, { method = '' }) {
      asked.push(method + url)
      if (now.health === undefined) throw new TypeError('fetch failed')
      return new Response(null, { status: now.health })
    },
    sessionAt: async () => now.session as CloudSession | undefined,
    gate: createCloudPowerGate({ power: () => now.state.machine?.power, clock }),
    say() {},
    publish: (view) => views.push(view),
    clock,
    t: englishText.t,
    log() {},
  })
  const close = () => {
    there = false
  }
  return { window, clock, now, went, asked, views, dropped, close, remembered: () => remembered }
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

test('the last click wins over looks, slow answers and screens', async () => {
  const { window, clock, now, went, remembered } = made()
  now.health = undefined
  await window.show()
  now.health = 200
  // Both at once, as a click on the offline screen and its focus are.
  await Promise.all([window.show({ cloud: 'lab', name: 'Lab' }), window.retry({ pressed: true }), window.look()])
  assert.deepEqual([went.at(-1), remembered()], [`${lab}/pair`, { cloud: 'lab' }])

  now.loads = false
  void window.show('cloud')
  await clock.pass(10)
  now.loads = true
  await window.show({ cloud: 'lab' })
  await clock.pass(60_000)
  assert.deepEqual([window.shown()?.origin, went.at(-1)], [lab, `${lab}/pair`])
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
    [{ status: 'signed-out', account: undefined }, { screen: 'signin' }],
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
  assert.deepEqual(full.window.view(), { screen: 'offline', reason: 'The disk is full.' })
})

test('where nothing moved the window stays as it was, and My Cloud opens only for whoever asks', async () => {
  const { window, now, went } = made()
  now.moved = false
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
