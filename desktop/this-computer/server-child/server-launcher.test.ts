import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createLocalServer, isServing } from './local-server.ts'
import { createServerLauncher, type ServerLauncherNeeds, UTILITY_SERVER_STOP_TIMEOUT_MS } from './server-launcher.ts'

function launch(probe: ServerLauncherNeeds['probe'], { free = 8799 as number | undefined } = {}) {
  const { shell, seen } = createMemoryShell()
  const clock = createMadeUpClock()
  const server = createLocalServer({ packaged: true })
  const { startServerAgain, stopUtilityServer } = createServerLauncher({
    server,
    startChild: shell.startChild,
    watch() {},
    isCurrent: () => true,
    ready: () => true,
    isQuitting: () => false,
    entry: () => ({ entry: 'server', compileCacheDir: null }),
    environment: () => ({}),
    dataDir: () => '/data',
    receive() {},
    atSpawn: [],
    atHealthReady: [],
    atExit: [],
    mark() {},
    analytics: { stage() {}, serverFailed() {} },
    proxyKnown: async () => {},
    log() {},
    clock,
    probe,
    findPort: async () => free,
  })
  const start = startServerAgain()
  return { start, clock, child: seen.children[0], children: seen.children, server, stop: stopUtilityServer }
}

test('a port that somebody holds and never answers on costs a second, not the whole budget', async () => {
  const { start, clock, child } = launch(() => new Promise(() => {}))
  child?.exit(1)
  await clock.pass(1_000)
  assert.deepEqual(await start, { proc: null, reason: 'exited', abort: false })
})

test('who answers in the name of a child that never listened is not taken for the server', async () => {
  const inItsName: ServerLauncherNeeds['probe'] = async () => ({ outcome: 'ready', latencyMs: 1 })
  const taken = launch(inItsName)
  await taken.clock.pass(100)
  taken.child?.exit(1)
  await taken.clock.pass(1_000)
  assert.deepEqual(await taken.start, { proc: null, reason: 'exited', abort: false })

  const own = launch(inItsName)
  own.child?.write('marlzelk server on http://127.0.0.1:8799')
  assert.ok((await own.start).proc)
})

test('a server whose port was taken comes back where there is one, and one that fails by itself is not tried twice', async () => {
  for (const [outcome, free, starts] of [
    ['foreign-owner', 18799, 2],
    ['foreign-owner', 8799, 2],
    ['exited', 18799, 2],
    ['exited', 8799, 1],
    ['exited', undefined, 1],
  ] as const) {
    const again = launch(async () => ({ outcome }), { free })
    await again.start
    assert.deepEqual([again.children.length, again.server.port], [starts, free ?? 8799], `${outcome} ${free}`)
  }
})

test('nobody asks a server anything once it is told to end, unless it won’t', async () => {
  const { start, clock, child, server, stop } = launch(async () => ({ outcome: 'ready', latencyMs: 1 }))
  child?.write('marlzelk server on http://127.0.0.1:8799')
  const { proc } = await start
  assert.ok(proc && child)
  Object.assign(server, { proc, ready: true })
  assert.equal(isServing(server), true)
  child.stubborn = true
  const stopped = stop(proc)
  assert.equal(isServing(server), false)
  await clock.pass(UTILITY_SERVER_STOP_TIMEOUT_MS)
  assert.deepEqual([await stopped, isServing(server)], [false, true])
  child.listening = false
  assert.equal(isServing(server), false, 'whoever has its port is somebody else')
})
