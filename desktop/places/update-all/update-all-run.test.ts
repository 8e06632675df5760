import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { AppUpdater } from './app-update.ts'
import { type MadeUpMachine, madeUpMachine } from './made-up-machine.ts'
import { createUpdateAll, type UpdateAllView } from './update-all-run.ts'

const HOURS = 3_600_000

function begin({ here = madeUpMachine(), app }: { here?: ReturnType<typeof madeUpMachine>; app?: AppUpdater } = {}) {
  const clock = createMadeUpClock()
  const phases: string[] = []
  const changed = ({ rows }: UpdateAllView) => {
    const now = Object.entries(rows).map(([key, { phase, turns }]) => `${key} ${phase}${turns ? ` ${turns}` : ''}`)
    for (const one of now)
      if (phases.findLast((said) => said.split(' ')[0] === one.split(' ')[0]) !== one) phases.push(one)
  }
  const all = createUpdateAll({ here, app, changed, clock })
  const machineOf = (about?: Partial<MadeUpMachine>) => madeUpMachine(about, clock.now)
  const start = (machine: ReturnType<typeof madeUpMachine>, more = {}) =>
    all.start({ servers: [{ id: 'office', machine, latest: '0.0.9' }], machines: [], withApp: false, ...more })
  return { clock, phases, all, machineOf, start, row: (key = 'office') => all.view().rows[key] }
}

test('a server is updated once its chats have ended, and counts as done when the new release answers', async () => {
  const { clock, phases, all, machineOf, start, row } = begin()
  const office = machineOf({ chats: [2, 1, 0] })
  start(office)
  await clock.pass(10_000)
  assert.ok(office.isHeld)
  start(office)
  office.run = { outcome: 'running', at: 8_000 }
  // The new one answers while the run may still go back.
  office.version = '0.0.9'
  await clock.pass(3 * HOURS)
  assert.equal(row()?.phase, 'updating')
  office.isSilent = true
  await clock.pass(600_000)
  assert.equal(row()?.phase, 'restarting')
  Object.assign(office, { isSilent: false, isHeld: false, run: { outcome: 'updated', at: 8_000 } })
  office.asked.length = 0
  await clock.pass(10_000)
  assert.deepEqual([row()?.phase, row()?.version, all.view().running], ['done', '0.0.9', false])
  const expected = ['turns 2', 'turns 1', 'updating', 'restarting', 'done']
  assert.deepEqual(
    phases,
    expected.map((phase) => `office ${phase}`),
  )
  assert.deepEqual(office.asked, ['GET updates/server', 'GET marlzelk/environment', 'DELETE updates/hold'])
})

test('every other end is told as it was, and nothing stays held', async () => {
  const refuses = (status: number, body: object = {}) => ({
    'POST updates/server': () => Response.json(body, { status }),
  })
  const by = (outcome: string, version = '0.0.8') => ({
    'POST updates/server': () =>
      Response.json({ status: { mode: 'button', current: '', run: { outcome, at: 1 } } }, { status: 202 }),
    'GET updates/server': () =>
      Response.json({ mode: 'button', current: version, run: { outcome, at: 1, reason: 'no-room' } }),
  })
  const lost = () => Promise.reject(new TypeError('fetch failed')) as never
  const cases: [string, Partial<MadeUpMachine>, object][] = [
    ['too early', { instead: refuses(429) }, { why: 'too-soon' }],
    ['not an admin', { instead: refuses(403) }, { why: 'admin-only' }],
    ['signed out', { instead: refuses(401) }, { why: 'signed-out' }],
    ['a fault', { instead: refuses(500) }, { why: 'failed' }],
    [
      'by hand',
      { instead: refuses(409, { code: 'unavailable', status: { mode: 'none', current: '0.0.8', command: 'npx it' } }) },
      { why: 'by-hand', command: 'npx it' },
    ],
    [
      'its own newest is another',
      { instead: refuses(409, { code: 'up-to-date' }) },
      { why: 'mismatch', version: '0.0.8' },
    ],
    ['gone back', { instead: by('rolled-back') }, { why: 'run' }],
    [
      'came back as another',
      { version: '0.0.10', instead: by('updated', '0.0.10') },
      { why: 'mismatch', version: '0.0.10' },
    ],
    [
      'an old run of somebody else’s',
      { run: { outcome: 'rolled-back', at: -HOURS }, instead: { 'POST updates/server': lost } },
      { why: 'failed' },
    ],
    ['chats without end', { chats: [1] }, { why: 'chats' }],
    [
      'no count',
      { instead: { 'GET updates/engines': () => Response.json({}), 'GET updates/server': () => Response.json({}) } },
      { why: 'chats' },
    ],
    [
      'an older one',
      { instead: { 'POST updates/hold': () => Response.json({}, { status: 404 }) } },
      { why: 'no-hold' },
    ],
  ]
  for (const [what, about, expected] of cases) {
    const { clock, all, machineOf, start, row } = begin()
    const office = machineOf(about)
    start(office)
    await clock.pass(3 * HOURS)
    const { status, ...failure } = row()?.failure ?? { why: 'none' }
    assert.deepEqual(failure, expected, what)
    assert.deepEqual([all.view().running, office.isHeld ?? false], [false, false], what)
  }
})

test('a hold whose answer was lost is let go, and a server that dies in its update is given up soon', async () => {
  const { clock, all, machineOf, start, row } = begin()
  const office = machineOf()
  office.instead['POST updates/hold'] = () => {
    office.isHeld = true
    throw new TypeError('fetch failed')
  }
  start(office)
  await clock.pass(0)
  assert.deepEqual([row()?.failure, office.isHeld], [{ why: 'chats' }, false])

  office.instead = {}
  all.retry('office', { machine: office, latest: '0.0.9' })
  await clock.pass(0)
  office.isSilent = true
  await clock.pass(600_000)
  clock.sleep(9 * HOURS)
  await clock.pass(200_000)
  assert.equal(row()?.phase, 'restarting', 'this computer slept')
  await clock.pass(100_000)
  assert.deepEqual([row()?.failure, all.view().running], [{ why: 'not-back' }, false])

  Object.assign(office, { isSilent: false, version: '0.0.10' })
  all.retry('office', { machine: office, current: '0.0.10' })
  await clock.pass(0)
  assert.deepEqual([row()?.phase, row()?.version], ['done', '0.0.10'])
  all.retry('office', { failure: { why: 'held' } })
  assert.equal(row()?.phase, 'done')
})

test('a machine’s engines come before its server, which stays as it is where they fail', async () => {
  const { clock, all, machineOf, start, row } = begin()
  const coder = { name: 'Coder', current: '1.0.0', latest: '1.1.0' }
  const office = machineOf({ chats: [1, 1, 0], engines: [{ ...coder, state: 'waiting' }] })
  start(office, { machines: [{ id: 'office', machine: office }] })
  await clock.pass(0)
  assert.deepEqual(
    [row(), row('engines:office')?.phase, row('engines:office')?.turns],
    [undefined, 'engines-waiting', 1],
  )
  office.engines = [{ ...coder, state: 'failed', reason: 'no room' }]
  await clock.pass(4_000)
  assert.deepEqual(row('engines:office')?.failure, { why: 'engine', engine: 'Coder', reason: 'no room' })
  assert.deepEqual(row()?.failure, { why: 'engines' })
  assert.ok(!office.asked.includes('POST updates/server'))

  office.engines = [{ ...coder, state: 'updated' }]
  all.retry('engines:office', { machine: office })
  all.retry('office', { machine: office, latest: '0.0.9' })
  await clock.pass(0)
  assert.deepEqual([row('engines:office')?.phase, row()?.phase], ['done', 'updating'])
})

test('this app comes last, and holds its own computer until its install has ended', async () => {
  const here = madeUpMachine({ chats: [1, 0] })
  let state = { status: 'downloaded', version: '0.2.0' }
  const listeners = new Set<() => void>()
  const become = (status: string) => {
    state = { ...state, status }
    for (const listener of listeners) listener()
  }
  let installs = 0
  const app: AppUpdater = {
    state: () => state,
    check: async () => become('downloaded'),
    install() {
      installs += 1
      become('installing')
    },
    onState(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  const { clock, all, machineOf, start, row } = begin({ here, app })
  const office = machineOf()
  start(office, { withApp: true })
  await clock.pass(20_000)
  assert.deepEqual([row('app')?.phase, installs], ['waiting', 0])
  office.run = { outcome: 'running', at: 0 }
  await clock.pass(4_000)
  assert.deepEqual([row('app')?.phase, row('app')?.turns], ['turns', 1])
  await clock.pass(4_000)
  assert.deepEqual([row('app')?.phase, installs, here.isHeld], ['restarting', 1, true])
  here.isHeld = false
  await clock.pass(4_000)
  assert.ok(here.isHeld, 'somebody still types the password')
  become('error')
  await clock.pass(20_000)
  assert.deepEqual([row('app')?.failure, here.isHeld, listeners.size], [{ why: 'install' }, false, 0])

  all.retry('app', undefined)
  await clock.pass(0)
  become('handed-off')
  await clock.pass(20_000)
  assert.deepEqual([row('app')?.phase, installs, here.isHeld], ['handed-off', 2, true])
})
