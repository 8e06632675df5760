import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createLocalServer } from './local-server.ts'
import { createServerLauncher, type ServerLauncherNeeds } from './server-launcher.ts'

function launch(probe: ServerLauncherNeeds['probe']) {
  const { shell, seen } = createMemoryShell()
  const clock = createMadeUpClock()
  const { startServerOn } = createServerLauncher({
    server: createLocalServer({ packaged: true }),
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
  })
  const start = startServerOn(8799)
  return { start, clock, child: seen.children[0] }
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
