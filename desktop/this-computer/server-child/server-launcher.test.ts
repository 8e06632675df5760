import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createLocalServer, DESKTOP_PORTS, isServing, SPARE_PORTS } from './local-server.ts'
import { createServerLauncher, type ServerLauncherNeeds, UTILITY_SERVER_STOP_TIMEOUT_MS } from './server-launcher.ts'

function launch(probe: ServerLauncherNeeds['probe'], { taken = [] as number[] } = {}) {
  const { shell, seen } = createMemoryShell()
  const clock = createMadeUpClock()
  const server = createLocalServer({ packaged: true })
  const launcher = createServerLauncher({
    server,
    startChild: shell.startChild,
    keepPort(wanted) {
      if (taken.includes(wanted)) return undefined
      const number = wanted || 45000
      taken.push(wanted)
      return { number, descriptor: -1, release: () => void taken.splice(taken.indexOf(wanted), 1) }
    },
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
  })
  const start = launcher.startServerAgain()
  return { ...launcher, start, clock, child: seen.children[0], children: seen.children, server, taken }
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

test('the server takes the first of its ports that is free, another only for want of those, and keeps it', async () => {
  const failing: ServerLauncherNeeds['probe'] = async () => ({ outcome: 'exited' })
  for (const [taken, port] of [
    [[], 8799],
    [[8799, 18799], 28799],
    [DESKTOP_PORTS, SPARE_PORTS[0]],
    [[...DESKTOP_PORTS, SPARE_PORTS[0]], 45000],
  ] as const) {
    const first = launch(async () => ({ outcome: 'ready', latencyMs: 1 }), { taken: [...taken] })
    first.child?.write('marlzelk server on http://127.0.0.1')
    assert.ok((await first.start).proc)
    first.taken.length = 0
    const again = first.startServerAgain()
    first.children[1]?.write('marlzelk server on http://127.0.0.1')
    assert.ok((await again).proc)
    assert.deepEqual([first.server.port, first.taken], [port, []])
  }
  const failed = launch(failing)
  await failed.start
  assert.deepEqual(failed.taken, [], 'no page has anything there yet')
  const without = launch(failing, { taken: [...DESKTOP_PORTS, ...SPARE_PORTS] })
  await without.start
  assert.deepEqual([without.children, without.server.conflictOnly], [[], true])
})

test('whoever is quicker at each port that they know keeps nobody out', async () => {
  const tried: number[] = []
  const { start, startServerPackaged, children } = launch(async ({ port }) => {
    tried.push(port)
    if (port !== 45000) return { outcome: 'exited' }
    children.at(-1)?.write('marlzelk server on http://127.0.0.1:45000')
    return { outcome: 'ready', latencyMs: 1 }
  })
  await start
  assert.equal(await startServerPackaged(), true)
  assert.deepEqual(tried, [8799, ...DESKTOP_PORTS, 45000])
})

test('nobody asks a server anything once it is told to end, unless it won’t', async () => {
  const { start, clock, child, server, stopUtilityServer } = launch(async () => ({ outcome: 'ready', latencyMs: 1 }))
  child?.write('marlzelk server on http://127.0.0.1:8799')
  const { proc } = await start
  assert.ok(proc && child)
  Object.assign(server, { proc, ready: true })
  assert.equal(isServing(server), true)
  child.stubborn = true
  const stopped = stopUtilityServer(proc)
  assert.equal(isServing(server), false)
  await clock.pass(UTILITY_SERVER_STOP_TIMEOUT_MS)
  assert.deepEqual([await stopped, isServing(server)], [false, true])
  child.listening = false
  assert.equal(isServing(server), false, 'whoever has its port is somebody else')
})

test('a start that failed leaves nothing behind that stands still, and leaves work on old data to go on', async () => {
  for (const atWork of [false, true]) {
    const { start, clock, child } = launch(async () => ({ outcome: 'timeout', waitedMs: 60_000 }))
    assert.ok(child)
    Object.assign(child, { stubborn: true, atWork })
    await clock.pass(UTILITY_SERVER_STOP_TIMEOUT_MS)
    assert.deepEqual([(await start).abort, child.running], [atWork, atWork])
  }
})
