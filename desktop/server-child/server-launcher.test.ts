import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../platform/memory/shell.ts'
import { createMadeUpClock } from '../../test/support/made-up-clock.ts'
import { createLocalServer } from './local-server.ts'
import { createServerLauncher } from './server-launcher.ts'

test('a port that somebody holds and never answers on costs a second, not the whole budget', async () => {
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
    probe: () => new Promise(() => {}),
  })
  const start = startServerOn(8799)
  seen.children[0]?.exit(1)
  await clock.pass(1_000)
  assert.deepEqual(await start, { proc: null, reason: 'exited', abort: false })
})
