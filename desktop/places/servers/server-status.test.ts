import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { ServerCheck } from './check-server.ts'
import { createServerStatus, type SavedServer, versionBehind } from './server-status.ts'

const ok: ServerCheck = { kind: 'ok', version: '0.1.140', install: 'npx' }
const refused: ServerCheck = { kind: 'failing', cause: 'refused' }
const attic: SavedServer = { id: 'attic', origin: 'http://192.168.1.20:8799', tunnelled: false }

function start(first: ServerCheck) {
  const clock = createMadeUpClock()
  const now = { saved: [attic], found: async (): Promise<ServerCheck> => first }
  const asked: [string, number][] = []
  const status = createServerStatus({
    entries: () => now.saved,
    check(origin) {
      asked.push([origin, clock.now()])
      return now.found()
    },
    appVersion: '0.1.147',
    onChange() {},
    random: () => 1,
    clock,
  })
  return { clock, now, status, times: () => asked.splice(0).map(([, at]) => at / 1_000), asked }
}

test('a server that fails is asked again ever later, is out of reach after two minutes, and back at once when tried', async () => {
  const { clock, now, status, times } = start(refused)
  status.recheck('attic')
  status.retry('attic')
  await clock.pass(60_000)
  assert.deepEqual(times(), [], 'nobody wants to know yet')

  status.sync()
  await clock.pass(1_000)
  const began = { id: 'attic', since: 60_000, version: null, behind: false, install: null, cause: 'refused' }
  assert.deepEqual(status.list(), [{ ...began, state: 'reconnecting' }])
  await clock.pass(1_200_000)
  assert.deepEqual(times(), [60, 62, 66, 74, 90, 122, 186, 314, 570, 870, 1170])
  assert.deepEqual(status.list(), [{ ...began, state: 'cantReach', reach: 'not-running' }])

  now.found = async () => ok
  status.retry()
  status.retry()
  await clock.pass(0)
  assert.deepEqual(times(), [1261])
  const connected = { state: 'connected', since: 1_261_000, version: '0.1.140', behind: true, install: 'npx' }
  assert.deepEqual(status.list(), [{ id: 'attic', ...connected, reach: 'needs-update' }])
  assert.deepEqual(clock.waits(), [60_000])
})

test('a server that only the person can open again is asked when they try it, and by nothing else', async () => {
  const { clock, status, times } = start({ kind: 'blocked', reason: 'signedOut' })
  status.sync()
  await clock.pass(3_600_000)
  status.retry()
  await clock.pass(0)
  assert.deepEqual(times(), [0])
  status.retry('attic')
  status.recheck('attic')
  await clock.pass(0)
  assert.deepEqual([times(), status.list()[0]?.reach], [[3600, 3600], 'access-removed'])
})

test('an answer counts only for the address and the look that it belongs to', async () => {
  const { clock, now, status, asked } = start(ok)
  const first = Promise.withResolvers<ServerCheck>()
  now.found = () => first.promise
  status.sync()
  now.found = () => Promise.reject(new Error('a surprise'))
  status.retry('attic')
  await clock.pass(0)
  first.resolve(ok)
  await clock.pass(0)
  assert.equal(status.list()[0]?.cause, 'unreachable')

  now.saved = [{ ...attic, origin: 'http://192.168.1.30:8799' }]
  now.found = async () => ok
  status.recheck('attic')
  await clock.pass(0)
  assert.deepEqual([asked.map(([origin]) => origin.slice(17, 19)), clock.waits()], [['20', '20', '30'], [60_000]])
  status.stop()
  status.sync()
  assert.deepEqual([status.list(), clock.waits()], [[], []])
})

test('releases are compared number by number', () => {
  const cases: [string | null, string, boolean][] = [
    ['0.1.9', '0.1.10', true],
    ['0.1.10', '0.1.9', false],
    ['0.1.140-beta.1', '0.1.147', true],
    ['0.1.147', '0.1.147', false],
    ['0.2.0', '0.1.147', false],
    ['unknown', '0.1.147', false],
    [null, '0.1.147', false],
    ['0.1.1', 'unknown', false],
  ]
  for (const [server, app, behind] of cases) assert.equal(versionBehind(server, app), behind, `${server} at ${app}`)
})
