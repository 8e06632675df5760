import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createCookieRequests } from '../../ground/cookie-requests.ts'
import type { EnvironmentsState, RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { Change } from './account-change.ts'
import { createHandOver } from './hand-over.ts'
import { createPlaceStash } from './place-stash.ts'

const at = (id: string, more: Partial<RemoteEntry> = {}) =>
  ({ id, kind: 'remote', name: id, origin: `https://${id}.clouds.test`, ...more }) as const
const folder = { id: 'work', kind: 'local', name: 'Work', dataDir: '/work' } as const
const all: EnvironmentsState = {
  environments: [
    at('office', { origin: 'https://office.test' }),
    at('lab', { cloud: { id: 'c1', role: 'owner' } }),
    at('mine', { home: true, color: 'red' }),
    folder,
    at('acme', { team: { id: 't1', role: 'member' } }),
  ],
  activeId: 'lab',
}
const account = { id: 'a', email: 'a@example.org' }
const change = (fate: Change['fate'] = 'waits'): Change => ({
  from: account.id,
  old: undefined,
  fate,
  next: undefined,
  waiting: [],
  overtaken: () => false,
})
const next = { account } as NonNullable<Change['next']>

async function computer(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'hand-over-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const session = createMemoryShell().shell.profiles.get()
  const path = join(home, 'account-places.json')
  const did: string[] = []
  const facts = { saved: all, mine: undefined as string | undefined, broken: '' }
  const act = (what: string) => {
    did.push(what)
    if (facts.broken === what) throw new Error(`no ${what}`)
  }
  for (const [url, domain] of [
    ['https://office.test'],
    ['https://mine.clouds.test'],
    ['https://acme.clouds.test'],
    ['https://lab.clouds.test', '.clouds.test'],
  ] as const) {
    await session.cookies.set(url, { name: 'session', value: '1', path: '/', ...(domain && { domain }) })
  }

  const launch = () =>
    createHandOver({
      places: {
        current: () => facts.saved,
        persistEnvironments(saved) {
          act('save')
          facts.saved = saved
        },
      },
      stash: createPlaceStash({ path, now: () => 7 }),
      mine: () => facts.mine,
      circles: () => [{ id: 'mine', name: 'mine', color: 'red', kind: 'cloud', opens: true }],
      cookieRequests: createCookieRequests(session.fetch),
      session: () => ({
        cookies: session.cookies,
        async clear(what) {
          act(`clear ${URL.parse(what?.origin ?? '')?.hostname.split('.')[0]} ${what?.kinds ?? 'all'}`)
          await session.clear(what)
        },
        clearCache: async () => act('clear answers'),
      }),
      leaveWindow: async (left) => act(`window leaves ${left.map(({ id }) => id).join(' ')}`),
      ask() {},
      stopWork() {},
      goodbyes() {},
      endLending() {},
      placeWindow() {},
      tell() {},
      log: (line) => void did.push(line),
    })
  return {
    home,
    path,
    facts,
    launch,
    did: () => did.splice(0),
    ids: () => facts.saved.environments.map(({ id }) => id),
    cookies: async () => (await session.cookies.list()).map(({ domain }) => domain),
  }
}

test('an account’s places leave the list, the window and its sessions, and come back as they were', async (t) => {
  const { facts, launch, did, ids, cookies, path } = await computer(t)
  const { note, takeAway, bringBack } = launch()
  note(change())
  await takeAway(change())
  assert.deepEqual(did(), [
    'save',
    'window leaves lab mine acme',
    'clear lab cookies',
    'clear mine cookies',
    'clear acme all',
    'clear answers',
  ])
  assert.deepEqual([ids(), facts.saved.activeId, await cookies()], [['office', 'work'], 'local', ['office.test']])

  // The team was listed for the next account too, under an id of its own.
  const acme = at('other', { origin: 'https://acme.clouds.test' })
  facts.saved = { ...facts.saved, environments: [...facts.saved.environments, acme] }
  bringBack(next)
  assert.deepEqual(ids(), ['office', 'work', 'other', 'lab', 'mine'])
  assert.deepEqual(facts.saved.environments.at(-1), all.environments[2])
  assert.deepEqual(Object.keys(JSON.parse(readFileSync(path, 'utf8'))), ['a'])

  // My Cloud may have been saved by hand: then only the sign-in knows it.
  facts.saved = all
  facts.mine = 'https://office.test'
  note(change())
  await takeAway(change())
  assert.deepEqual(ids(), ['work'])
})

test('what can’t be noted keeps a switch from beginning, and whatever fails later keeps nothing else from leaving', async (t) => {
  const { home, path, facts, launch, did, cookies } = await computer(t)
  const { note, takeAway } = launch()
  facts.broken = 'save'
  note(change())
  await assert.rejects(async () => takeAway(change()), /no save/)
  assert.deepEqual([did().length, await cookies()], [6, ['office.test']])

  rmSync(path)
  rmSync(home, { recursive: true })
  writeFileSync(home, 'no folder any more')
  assert.throws(() => note(change()))
  note(change('leaves'))
})

test('a leave that was cut short is finished at the next start, and an account that never left keeps its places', async (t) => {
  const { facts, launch, ids, cookies, did } = await computer(t)
  launch().note(change())
  const back = launch()
  back.isHere('a')
  assert.deepEqual([await back.onlyFor('a'), did(), ids().length], [false, [], 5])

  launch().note(change())
  const next = launch()
  next.isHere('b')
  // The engine ended just then.
  facts.broken = 'clear lab cookies'
  await assert.rejects(next.onlyFor('b'))
  facts.broken = ''
  assert.equal(await next.onlyFor('b'), true)
  assert.deepEqual([ids(), await cookies()], [['office', 'work'], ['office.test']])
  did()
  assert.deepEqual([await launch().onlyFor('b'), did()], [false, []])
  // The crash came before the places were back.
  launch().isHere('a')
  assert.equal(ids().length, 5)
  assert.equal(facts.saved.activeId, 'local')
})

test('an account that vanished takes along all that the window had of it, whoever comes next', async (t) => {
  for (const next of ['b', undefined]) {
    const { facts, launch, ids, cookies } = await computer(t)
    facts.mine = 'https://office.test'
    // Her Cloud answered elsewhere before.
    const former = at('mine', { origin: 'https://former.clouds.test', home: true })
    facts.saved = { ...all, environments: [former] }
    launch().isHere('a')
    facts.saved = all
    launch().isHere('a')
    facts.mine = undefined
    // The service lists other Clouds for whoever came instead.
    const theirs = at('theirs', { home: true })
    const { environments } = facts.saved
    if (next)
      facts.saved = { ...facts.saved, environments: [...environments.filter(({ id }) => id !== 'mine'), theirs] }
    const { isHere, onlyFor, keepOnly } = launch()
    if (next) isHere(next)
    await onlyFor(next)
    keepOnly([next])
    assert.deepEqual([ids(), await cookies()], [next ? ['work', 'theirs'] : ['work'], []])
  }
})

test('a Cloud that a full disk kept off the list and out of the notes leaves the window with its account', async (t) => {
  const { home, facts, launch, cookies } = await computer(t)
  facts.saved = { ...all, environments: [] }
  facts.mine = 'https://mine.clouds.test'
  const { isHere, onlyFor } = launch()
  await onlyFor('a')
  rmSync(home, { recursive: true })
  writeFileSync(home, 'no room')
  isHere('a')
  rmSync(home)
  // The sign-in may have ended by then, and nobody says any more which Cloud it was.
  facts.mine = undefined
  isHere('a')
  await launch().onlyFor('b')
  assert.equal((await cookies()).includes('mine.clouds.test'), false)

  const leaving = await computer(t)
  Object.assign(leaving.facts, { saved: { ...all, environments: [] }, mine: 'https://mine.clouds.test' })
  const { note, takeAway } = leaving.launch()
  note(change('leaves'))
  await takeAway(change('leaves'))
  assert.equal((await leaving.cookies()).includes('mine.clouds.test'), false)
})

test('kept places that can’t be read are kept beside the new ones', async (t) => {
  for (const text of ['{"b": {"places"', '{"b": 7}']) {
    const { home, path, launch } = await computer(t)
    writeFileSync(path, text)
    writeFileSync(`${path}.12.tmp`, 'names of an account that has left')
    const { note } = launch()
    note(change())
    note(change())
    const [kept = '', ...others] = readdirSync(home).filter((name) => name !== 'account-places.json')
    assert.deepEqual([readFileSync(join(home, kept), 'utf8'), others], [text, []])
    assert.deepEqual(Object.keys(JSON.parse(readFileSync(path, 'utf8'))), ['a'])
  }
})
