import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import type { EnvironmentEntry, RemoteEntry } from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { guard } from '../../pages/senders/local-origin.ts'
import { createNewBotThere, installNewBotThere } from './new-bot-there.ts'

const own = 'http://127.0.0.1:8799'
const remote = (id: string, marks: Partial<RemoteEntry> = {}): RemoteEntry => ({
  id,
  kind: 'remote',
  name: id,
  origin: `https://${id}.example`,
  ...marks,
})
const studio = remote('studio')
const cloud = remote('cloud', { home: true })
const newBot = ['places-together:new-bot']

/** The main window on this computer's page, and the clicks that move it. */
async function mainWindow() {
  const { shell, openPage, inside } = createMemoryShell()
  const page = await openPage(`${own}/`)
  await settle()
  const clock = createMadeUpClock()
  const sent: unknown[][] = []
  let turn = 0
  /** Settles once the page has come to rest. */
  const go = async (url: string) => {
    await page.load(url)
    await settle()
  }
  /** What a click does: it leads to the place unless a test says otherwise. */
  let leads: (id: string) => Promise<unknown> = (id) => go(`https://${id}.example/`)
  const open = (id: string) => {
    turn += 1
    return leads(id)
  }
  const there = createNewBotThere({
    open,
    shown: () => (page.loading() ? undefined : page.url()),
    send: (...message) => void sent.push(message),
    waking: (url) => url === `${own}/home`,
    clock,
  })
  page.on('navigated', ({ url }) => there.navigated(url, own))
  page.on('stopped', there.arrived)
  return {
    hub: shell.hub,
    call: inside(page).call,
    page,
    go,
    clock,
    sent,
    open,
    turn: () => turn,
    there,
    lead: (to: typeof leads) => {
      leads = to
    },
  }
}

test('the place’s page makes the bot once it has loaded, and once only', async () => {
  const { page, go, sent, there, lead, clock } = await mainWindow()
  lead(async () => void page.load(`${studio.origin}/`))
  assert.equal(await there.ask(studio), true)
  assert.deepEqual([page.loading(), sent], [true, []])
  await until('the page', () => !page.loading())
  assert.deepEqual([sent, clock.waits()], [[newBot], []])
  await go(`${studio.origin}/again`)
  assert.equal(sent.length, 1)

  const bot = { botId: 'b', threadId: 't' }
  await there.ask(cloud, 'desktop-notifications:open', bot)
  await go(`${cloud.origin}/`)
  assert.deepEqual(sent.slice(1), [['desktop-notifications:open', bot]])
})

test('a place already on screen makes the bot too', async () => {
  const { go, sent, there, lead } = await mainWindow()
  await go(`${studio.origin}/`)
  lead(async () => {})
  await there.ask(studio)
  assert.deepEqual(sent, [newBot])
})

test('the wait outlasts My Cloud’s waking, but neither its time nor a way elsewhere', async () => {
  const cases: [meanwhile: (window: Awaited<ReturnType<typeof mainWindow>>) => Promise<unknown>, sends: unknown[][]][] =
    [
      [({ go }) => go(`${own}/`), [newBot]],
      [({ clock }) => clock.pass(44_999), [newBot]],
      [({ clock }) => clock.pass(45_000), []],
      [({ go }) => go('https://other.example/'), []],
    ]
  for (const [meanwhile, sends] of cases) {
    const window = await mainWindow()
    window.lead(() => window.go(`${own}/home`))
    await window.there.ask(cloud)
    await meanwhile(window)
    await window.go(`${cloud.origin}/`)
    assert.deepEqual(window.sent, sends)
  }
})

test('a switch that fails, or that the person calls off, makes no bot later', async () => {
  const { go, sent, there, lead } = await mainWindow()
  lead(async () => {})
  assert.equal(await there.ask(studio), true)
  await go(`${studio.origin}/`)
  await go(`${own}/`)
  lead(async () => {
    throw new Error('not saved')
  })
  await assert.rejects(there.ask(studio), /not saved/)
  await go(`${studio.origin}/`)
  assert.deepEqual(sent, [])
})

test('this computer’s page may ask it of saved servers and My Cloud, and makes the bot itself where it can', async () => {
  const { hub, call, sent, there, open, turn, page } = await mainWindow()
  const role = { id: 'x', role: 'owner' } as const
  const saved: EnvironmentEntry[] = [
    studio,
    cloud,
    remote('mine', { cloud: role }),
    remote('team', { team: role }),
    remote('other', { cloud: role }),
    { id: 'folder', kind: 'local', name: 'Work', dataDir: '/work' },
  ]
  const asked: string[] = []
  let inPlace: () => Promise<{ place: string } | undefined> = async () => ({ place: 'k' })
  installNewBotThere({
    hub,
    guard: (_, handler) => guard((from) => from.page === page, 'not here', handler),
    saved: () => saved,
    cloudOrigin: () => 'https://mine.example',
    inPlace(entry) {
      asked.push(entry.id)
      return inPlace()
    },
    turn,
    there,
    t: englishText.t,
  })
  const ask = (id: unknown) => call('environments:new-bot-there', id)

  for (const id of ['local', 'folder', 'team', 'other', 'gone', { id: 'studio' }])
    await assert.rejects(ask(id), /This place isn't here/)
  assert.deepEqual([await ask('studio'), page.url(), asked], [{ place: 'k' }, `${own}/`, ['studio']])

  inPlace = async () => {
    // Meanwhile the person chooses another place.
    await open('other')
    return undefined
  }
  assert.deepEqual([await ask('studio'), page.url(), sent], [true, 'https://other.example/', []])

  inPlace = () => Promise.reject(new Error('no session'))
  assert.deepEqual([await ask('studio'), page.url(), sent], [true, `${studio.origin}/`, [newBot]])
  asked.length = 0
  for (const id of ['cloud', 'mine'])
    assert.deepEqual([await ask(id), page.url(), asked], [true, `https://${id}.example/`, []])
  assert.equal(sent.length, 3)
})
