import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { madeUpWindow, OWN_PAGE, WAKING_SCREEN } from '../../../test/support/made-up-window.ts'
import type { MadeHere } from '../switching/new-bot-there.ts'
import { createBotClicks } from './bot-clicks.ts'
import type { ShownPlace } from './clicks.ts'
import type { ChatSessions, OwnServer, OwnServers, ServerBehind, ServerKey } from './listed-bots.ts'
import { createMadeUpList } from './made-up-list.ts'
import { noServers } from './made-up-neighbours.ts'

const CLOUD_PAGE = 'https://cloud.example/'
const pages: Readonly<Record<string, ShownPlace>> = {
  [OWN_PAGE]: 'computer',
  [WAKING_SCREEN]: 'waking',
  [CLOUD_PAGE]: 'cloud',
}
const placeAt = (url: string) => pages[url] ?? 'other'

/** A server of the person's own with one bot, which may have made more. */
const key: ServerKey = 's0123abcd'
function ownServer() {
  const facts = { bots: ['ada'], made: [] as string[], state: 'ready' as OwnServer['state'], looks: 0 }
  const place = (wanted: string): ServerBehind | null =>
    wanted === key
      ? { id: 'vps', origin: 'https://vps.example', name: 'VPS', environmentId: 'e', reachable: () => true, ...facts }
      : null
  const servers: OwnServers = {
    ...noServers,
    places: () => [{ key } as OwnServer],
    place,
    row: (at, id) =>
      place(at) && facts.bots.includes(id) ? { home: key, id, threadId: `${id}-thread`, name: id } : null,
    async again() {
      facts.looks += 1
      facts.bots.push(...facts.made)
    },
  }
  return { facts, servers }
}

/** The list on this computer's page, and the window that its clicks move. */
async function listInWindow(t: TestContext) {
  const window = await madeUpWindow()
  const server = ownServer()
  const opened: string[] = []
  const leads = { to: undefined as string | undefined }
  const sessions = { asked: [] as unknown[], answer: async () => ({ ok: true }) }
  const open = async (place: string, page: string) => {
    opened.push(place)
    await window.go(leads.to ?? page)
  }
  const ensure: ChatSessions['ensure'] = (options) => {
    sessions.asked.push(options)
    return sessions.answer()
  }
  const list = await createMadeUpList(t, {
    servers: () => server.servers,
    sessions: () => ({ ensure, close() {}, reconcile() {}, drop() {} }),
    clicks: (listed) =>
      createBotClicks(listed, {
        click: window.click,
        placeAt,
        openPlace: (home) => open(home, home === 'cloud' ? CLOUD_PAGE : OWN_PAGE),
        openServer: (id) => open(id, `https://${id}.example/`),
        async newBotThere({ id }, inPlace): Promise<MadeHere | true> {
          const made = await inPlace()
          if (!made) opened.push(`new bot at ${id}`)
          return made ?? true
        },
        clock: window.clock,
      }),
  })
  list.together.set('computer', true)
  return { ...list, window, server, opened, leads, sessions, sent: window.sent }
}
const openPush = (bot: { id: string; threadId: string }) => [
  'desktop-notifications:open',
  { botId: bot.id, threadId: bot.threadId },
]

test('a click on a listed bot opens it on its own place’s page', async (t) => {
  const { together, told, settled, clock, bot, opened, leads, sent, window } = await listInWindow(t)
  // Both places have a bot of this id.
  const there = await bot('cloud', { id: 'nova', name: 'Nova', threadId: 'there' })
  const here = await bot('computer', { id: 'nova', name: 'Nova', threadId: 'here' })
  assert.equal(together.open('computer', 'nova'), false)
  await clock.pass(60_000)
  await told('computer')
  await told('cloud')
  assert.equal(together.open('computer', 'nobody'), false)

  assert.deepEqual([together.open('computer', 'nova'), opened], [true, []])
  await settled()
  assert.deepEqual([opened, sent], [['cloud'], [openPush(there)]])
  together.open('cloud', 'nova')
  await settled()
  assert.deepEqual([opened, sent.slice(1)], [['cloud', 'computer'], [openPush(here)]])

  leads.to = WAKING_SCREEN
  together.open('computer', 'nova')
  await settled()
  together.set('computer', false)
  await window.go(CLOUD_PAGE)
  assert.deepEqual([together.open('computer', 'nova'), sent.length], [false, 2])
})

test('a sleeping Cloud wakes for a click alone, and the click ends when the person goes elsewhere', async (t) => {
  const { together, facts, told, settled, asked, leads, sent, window, seen } = await listInWindow(t)
  const { other } = await told()
  facts.word = 'asleep'
  facts.asleep = true
  asked('cloud')
  const state = () => together.state('computer').other?.state
  leads.to = WAKING_SCREEN
  const zelk = other?.bots[0]?.id ?? ''
  const ends: [end: () => unknown, state: string][] = [
    [() => window.clock.pass(119_999), 'waking'],
    [() => window.clock.pass(1), 'asleep'],
    [() => window.go('https://vps.example/'), 'asleep'],
    [() => window.go(OWN_PAGE), 'asleep'],
  ]
  for (const [end, then] of ends) {
    const before = seen.changes
    if (state() === 'asleep') assert.equal(together.open('computer', zelk), true)
    assert.deepEqual([state(), together.state('computer').other?.bots], ['waking', other?.bots])
    await settled()
    await end()
    assert.equal(state(), then)
    assert.ok(seen.changes > before || then === 'waking')
  }
  await window.go(CLOUD_PAGE)
  assert.deepEqual([sent, asked('cloud')], [[], []])
})

test('the other place’s page makes a new bot, once that page can', async (t) => {
  const { together, sent, opened, window, told, settled, clock, places } = await listInWindow(t)
  assert.equal(together.newBot('computer'), true)
  await settled()
  assert.deepEqual([opened, sent], [['cloud'], [['places-together:new-bot']]])
  await window.clock.pass(10_000)
  assert.deepEqual(sent.slice(1), [['places-together:new-bot-cancel']])
  together.newBot('cloud')
  await settled()
  together.newBotHeard()
  await window.clock.pass(10_000)
  assert.deepEqual([opened, sent.slice(2)], [['cloud', 'computer'], [['places-together:new-bot']]])

  // A server from before there were such requests.
  places.cloud.wish({ wishes: [{ at: 'GET /api/bots', answer: { status: 200, body: { bots: [] } } }], record: true })
  await clock.pass(60_000)
  await told()
  assert.equal(together.newBot('computer'), false)
})

test('the button for a new bot shows the AIs of the other place, and asks for them once a minute at most', async (t) => {
  const { together, clock, asked, facts, places, settled } = await listInWindow(t)
  const choice = async () => {
    const answer = together.newBotChoice('computer')
    await settled()
    return answer
  }
  const ready = { home: 'cloud', state: 'ready', ais: [{ name: 'Built-in', kind: 'builtIn' }] }
  assert.deepEqual(await choice(), ready)
  assert.deepEqual(
    asked('cloud').flatMap(({ url }) => (url.startsWith('/api/auth') ? [] : [url])),
    ['/api/bots?messages=3', '/api/instances'],
  )
  await clock.pass(59_000)
  assert.deepEqual([await choice(), asked('cloud')], [ready, []])

  const ai = (displayName: string, snapshot = {}, more = {}) => ({
    ...{ displayName, driverKind: displayName, ...more },
    snapshot: { state: 'available', ...snapshot },
  })
  const instances = [
    ai('Ready'),
    ai('Signed out', { authenticated: false }),
    ai('Missing', { state: 'absent' }),
    ai('Free', { freeFallback: true }),
    ai('Agent', {}, { driverKind: 'clineAgent' }),
    ai('Signed-in agent', { authenticated: true }, { driverKind: 'clineAgent' }),
    ai('Own key', { authenticated: false }, { access: 'custom' }),
    ai('Ready', {}, { driverKind: 'another' }),
  ]
  places.cloud.wish({
    wishes: [{ at: 'GET /api/instances', answer: { status: 200, body: { instances } } }],
    record: true,
  })
  await clock.pass(1_000)
  await choice()
  // The list's next read brings them along.
  await clock.pass(60_000)
  assert.deepEqual(
    (await choice())?.ais?.map(({ name }) => name),
    ['Ready', 'Signed-in agent', 'Own key'],
  )
  facts.asleep = true
  assert.equal((await choice())?.state, 'asleep')
  facts.workspace = undefined
  assert.deepEqual([await choice(), together.newBot('computer')], [null, false])
})

test('a bot of My Cloud opens in place through a session there', async (t) => {
  const { together, told, sessions, facts } = await listInWindow(t)
  const [bot] = (await told()).other?.bots ?? []
  const open = (id = bot?.id ?? '') => together.openInPlace('computer', id, { fresh: true })
  assert.deepEqual([await open(), sessions.asked], [{ ok: true }, [{ fresh: true }]])
  assert.deepEqual([await open('nobody'), await together.openInPlace('cloud', 'zelk', { fresh: true })], [no, no])

  const opening = Promise.withResolvers<{ ok: boolean }>()
  sessions.answer = () => opening.promise
  facts.asleep = true
  const answer = open()
  assert.equal(together.state('computer').other?.state, 'waking')
  // Another account, whose own opening stays counted.
  facts.account = 'a2'
  await told()
  opening.resolve({ ok: true })
  assert.deepEqual(await answer, no)
  facts.account = 'a1'
  assert.equal((await told()).other?.state, 'asleep')
})
const no = { ok: false }

test('bots of a server open there or in place, a new one too', async (t) => {
  const { together, server, sessions, opened, sent, settled, window } = await listInWindow(t)
  const openInPlace = (id: string) => together.openInPlace('computer', id, { fresh: false, place: key })
  for (const [asking, id, at] of [
    ['computer', 'eve', key],
    ['computer', 'ada', 's99999999'],
    ['cloud', 'ada', key],
  ] as const)
    assert.equal(together.open(asking, id, at), false)
  for (const id of ['ada', '']) {
    assert.equal(together.open('computer', id, key), true)
    await settled()
  }
  assert.deepEqual([opened.splice(0), sent], [['vps', 'vps'], [openPush({ id: 'ada', threadId: 'ada-thread' })]])

  assert.deepEqual([await openInPlace('ada'), await openInPlace('eve'), server.facts.looks], [{ ok: true }, no, 0])
  assert.deepEqual(await together.newBot('computer', key), { place: key })
  server.facts.made = ['eve']
  assert.deepEqual(
    [await openInPlace('eve'), await openInPlace('bo'), server.facts.looks],
    [{ ok: true }, no, 1],
    'looked for once',
  )
  assert.deepEqual(await together.newBotInPlace('computer', 'vps'), { place: key })
  assert.equal(await together.newBotInPlace('cloud', 'vps'), null)
  await window.clock.pass(120_001)
  assert.deepEqual([await openInPlace('bo'), server.facts.looks], [no, 1])

  sessions.answer = () => Promise.reject(new Error('no way'))
  assert.deepEqual([await together.newBot('computer', key), opened.splice(0)], [true, ['new bot at vps']])
  server.facts.state = 'offline'
  assert.equal(await together.newBot('computer', key), false)
})
