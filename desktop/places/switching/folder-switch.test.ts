import assert from 'node:assert/strict'
import { rmdirSync, statSync } from 'node:fs'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { settle } from '../../../test/support/made-up-clock.ts'
import type { EnvironmentEntry } from '../../ground/saved-places/environments.ts'
import { withActive, withoutEnvironment } from '../environments/edits.ts'
import { createMadeUpPlaces, LOCAL } from './made-up-places.ts'

async function start(...environments: EnvironmentEntry[]) {
  const desktop = createMemoryShell()
  return { ...(await createMadeUpPlaces(desktop, environments)), children: desktop.seen.children }
}

const cab = { id: 'cab', kind: 'remote', name: 'Cab', origin: 'https://cab.example' } as const
const failed = { ok: false, error: 'switch-failed' }
const toWork = ['stop', 'free own', 'lease work', 'start work 8799']
const back = ['lease own', 'start own 8799']

test('the server moves with its lease, and the window and the saved place follow', async () => {
  const { folders, dir, did, places } = await start()
  const moved = folders.switchLocalEnvironmentTo(dir('work'), 'w')
  assert.deepEqual(await folders.switchLocalEnvironmentTo(dir('own'), 'local'), { ok: false, error: 'busy' })
  assert.deepEqual(await moved, { ok: true })
  assert.deepEqual(did(), [...toWork, 'save w', `show ${LOCAL}/`])
  assert.deepEqual([folders.runsOn(dir('work')), folders.runsOn(dir('own'))], [true, false])

  await folders.switchLocalEnvironmentTo(dir('own'), 'local', { background: true })
  assert.deepEqual(did(), ['stop', 'free work', 'lease own', 'start own 8799'])
  assert.equal(places.current().activeId, 'w')
})

test('a server runs on until the person has said that no other computer uses the next folder', async () => {
  const { folders, dir, did, hold, broken } = await start()
  const question = 'ask about work'
  const move = () => folders.switchLocalEnvironmentTo(dir('work'), 'w')
  broken.add(question)
  let answer = hold(question)
  const refused = move()
  answer()
  assert.deepEqual([await refused, did()], [failed, []])

  broken.delete(question)
  answer = hold(question)
  const moved = move()
  await settle()
  assert.deepEqual(did(), [])
  answer()
  assert.deepEqual(await moved, { ok: true })
})

test('a folder that is made for bots opens to nobody else on this computer', async () => {
  const { folders, dir } = await start()
  rmdirSync(dir('work'))
  assert.deepEqual(await folders.switchLocalEnvironmentTo(dir('work'), 'w'), { ok: true })
  assert.equal(statSync(dir('work')).mode & 0o777, 0o700)
})

test('whatever fails, one server runs on the former folder again', async () => {
  const cases: [broken: string, did: string[]][] = [
    ['free own', ['stop', 'free own', 'start own 8799']],
    ['lease work', ['stop', 'free own', 'lease work', ...back]],
    ['start work 8799', [...toWork, 'free work', ...back]],
    ['answer work', [...toWork, 'stop', 'free work', ...back]],
    ['save w', [...toWork, 'save w', 'stop', 'free work', ...back]],
  ]
  for (const [what, expected] of cases) {
    const { folders, dir, did, places, broken, boxes, clock, children } = await start()
    broken.add(what)
    assert.deepEqual(await folders.switchLocalEnvironmentTo(dir('work'), 'w'), failed, what)
    assert.deepEqual(did(), expected, what)
    assert.deepEqual([places.current().activeId, boxes.length], ['local', 1])
    assert.ok(folders.runsOn(dir('own')))
    assert.equal(children.filter(({ running }) => running).length, 1)

    children.at(-1)?.exit()
    assert.ok(clock.waits().includes(1_000), 'a crash is mended again')
  }
})

test('a folder that can’t be taken back yet is asked for again before another move may begin', async () => {
  const { folders, dir, did, broken, clock, boxes, lines } = await start()
  broken.add('answer work').add('lease own')
  const moved = folders.switchLocalEnvironmentTo(dir('work'), 'w', { quiet: true })
  while (!lines.at(-1)?.endsWith('; retrying')) await settle()
  assert.deepEqual(did(), [...toWork, 'stop', 'free work', 'lease own', 'lease own'])
  assert.equal((await folders.switchLocalEnvironmentTo(dir('play'), 'p')).ok, false)
  broken.delete('lease own')
  await clock.pass(1_000)
  assert.deepEqual([await moved, did()], [failed, back])
  assert.deepEqual([folders.isSwitching(), folders.runsOn(dir('own')), boxes], [false, true, []])
})

test('a folder that could not be given back is still there to move to', async () => {
  const { folders, dir, did, broken } = await start()
  broken.add('answer work').add('free work')
  assert.deepEqual(await folders.switchLocalEnvironmentTo(dir('work'), 'w'), failed)
  assert.deepEqual([folders.runsOn(dir('own')), did().slice(-3)], [true, ['free work', ...back]])
  broken.clear()
  assert.deepEqual(await folders.switchLocalEnvironmentTo(dir('work'), 'w'), { ok: true })
  assert.deepEqual(did().slice(0, 3), ['stop', 'free own', 'start work 8799'])
})

test('nothing starts beside a server that won’t stop, and its folder stays taken', async () => {
  const old = await start()
  for (const child of old.children) child.stubborn = true
  const moved = old.folders.switchLocalEnvironmentTo(old.dir('work'), 'w')
  await old.clock.pass(9_500)
  assert.deepEqual([await moved, old.did(), old.lease.environment()], [failed, [], { path: old.dir('own') }])

  const fresh = await start()
  fresh.broken.add('save w')
  const release = fresh.hold('work')
  const other = fresh.folders.switchLocalEnvironmentTo(fresh.dir('work'), 'w')
  while (fresh.children.length < 2) await settle()
  const started = fresh.children.at(-1)
  assert.ok(started)
  started.stubborn = true
  release()
  await fresh.clock.pass(9_500)
  assert.deepEqual([await other, fresh.did()], [failed, [...toWork, 'save w']])
  assert.deepEqual([fresh.lease.environment(), fresh.boxes.length], [{ path: fresh.dir('work') }, 1])

  // Once it is gone, the person can go on.
  started.exit()
  fresh.broken.clear()
  assert.deepEqual(await fresh.folders.switchLocalEnvironmentTo(fresh.dir('own'), 'local'), { ok: true })
})

test('a place that was left for another moves neither the window nor the saved place', async () => {
  const computer = await start(cab)
  const { folders, dir, did, places, page, clicks, hold, broken, boxes } = computer
  const release = hold('work')
  const moved = folders.switchLocalEnvironmentTo(dir('work'), 'w')
  await clicks.ask('cab', async () => {
    places.persistEnvironments(withActive(places.current(), 'cab'))
    await page.load(cab.origin)
  })
  release()
  assert.deepEqual(await moved, { ok: true })
  assert.deepEqual(did().slice(-1), ['start work 8799'])
  assert.equal(places.current().activeId, 'cab')

  broken.add('lease own')
  const lost = folders.switchLocalEnvironmentTo(dir('own'), 'local')
  void clicks.ask('cab', () => {})
  assert.deepEqual([await lost, boxes], [failed, []])
})

test('while a newer click opens elsewhere, only what the local server shows follows it', async () => {
  for (const [path, activeId, follows] of [
    ['/', 'local', ['save w', `show ${LOCAL}/ beside`]],
    ['/home', 'local', []],
    // Its page is about to load.
    ['/', 'cab', []],
  ] as const) {
    const { folders, dir, did, page, places, clicks, hold } = await start(cab)
    await page.load(LOCAL + path)
    places.persistEnvironments(withActive(places.current(), activeId))
    did()
    const release = hold('work')
    const moved = folders.switchLocalEnvironmentTo(dir('work'), 'w')
    void clicks.ask('team', () => new Promise(() => {}))
    release()
    assert.deepEqual([await moved, did()], [{ ok: true }, [...toWork, ...follows]])
  }
})

test('a place that was forgotten during the move doesn’t keep the server', async () => {
  const { folders, dir, places, hold } = await start()
  const release = hold('work')
  const moved = folders.switchLocalEnvironmentTo(dir('work'), 'w')
  places.persistEnvironments(withoutEnvironment(places.current(), 'w'))
  release()
  assert.deepEqual([await moved, folders.runsOn(dir('own'))], [failed, true])
})
