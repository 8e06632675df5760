import assert from 'node:assert/strict'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMadeUpClock, settle } from '../../../../test/support/made-up-clock.ts'
import { createConnectionStore } from '../connection-store.ts'
import type { Handshake } from './handshake.ts'
import type { Inspection } from './inspect-driver.ts'
import { createLinuxRuntime } from './linux-runtime.ts'
import { createOptIn } from './opt-in.ts'
import { type Reason, Trouble } from './reasons.ts'
import { daemonRoot, makeDaemonFiles, removeLeftFolders } from './runtime-folders.ts'
import { publicStatus } from './runtime-records.ts'
import { type Refusal, refuse } from './validate-driver.ts'

const inspection = {
  status: 'ready',
  path: '/opt/cua-driver',
  source: 'bundled',
  fileIdentity: { ino: '1' },
  driverVersion: '0.63.3',
  manifestSchema: '1',
  session: 'x11',
  commandEnv: {},
  doctor: { ok: true, probes: [], warnings: [] },
} as unknown as Inspection
const handshake = { identity: { pid: 7 }, tools: ['click'] } as unknown as Handshake

function folderOf(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'runtime-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/** A runtime whose daemons are made up, with its real files. */
function makeRuntime(
  t: TestContext,
  {
    session = 'x11',
    isSame = true,
    refusal,
  }: { session?: 'x11' | 'wayland'; isSame?: boolean; refusal?: Refusal } = {},
) {
  const folder = folderOf(t)
  const clock = createMadeUpClock()
  const told: string[] = []
  const daemons: { end(how?: object): void; stopped: boolean }[] = []
  let answer = Promise.resolve(handshake)
  let health: Reason | undefined
  const optIn = createOptIn(join(folder, 'choice.json'))
  const full = { disk: false }
  const store = createConnectionStore({ path: join(folder, 'connection.json'), log() {} })
  const runtime = createLinuxRuntime({
    store: {
      ...store,
      persist(next) {
        if (full.disk) throw Object.assign(new Error('no room'), { code: 'ENOSPC' })
        store.persist(next)
      },
    },
    optIn,
    changed: ({ status, reasonCode }) => told.push(reasonCode ? `${status} ${reasonCode}` : status),
    env: { XDG_RUNTIME_DIR: folder },
    clock,
    inspect: async () => refusal ?? { ...inspection, session },
    start() {
      const end = Promise.withResolvers<{ exitCode: number | null; exitSignal: string | null }>()
      const daemon = {
        stopped: false,
        end: (how = {}) => end.resolve({ exitCode: 1, exitSignal: null, ...how }),
      }
      daemons.push(daemon)
      return {
        pid: 7,
        ended: end.promise,
        async stop() {
          daemon.stopped = true
          daemon.end()
        },
      }
    },
    probe: () => answer,
    async checkHealth() {
      if (health) throw new Trouble(health)
    },
    validate: async () => () => isSame,
  })
  return {
    folder,
    clock,
    told,
    daemons,
    runtime,
    optIn,
    full,
    answers(next: Promise<Handshake>) {
      answer = next
    },
    lose(reason: Reason) {
      health = reason
    },
    folders: () => readdirSync(join(folder, 'marlzelk-cua')),
  }
}
const UP = ['checking checking-driver', 'starting starting-daemon', 'ready']

test('it is off until the person turns it on, stays on for the next launch, and leaves nothing when they turn it off', async (t) => {
  const { runtime, told, daemons, optIn, folders } = makeRuntime(t)
  await runtime.initialize()
  assert.deepEqual(told.splice(0), ['disabled opt-in-required'])
  const [one, same] = await Promise.all([runtime.enable(), runtime.enable()])
  assert.deepEqual([told.splice(0), one, daemons.length, folders().length], [UP, same, 1, 1])
  assert.equal(optIn.read(), true)
  assert.doesNotMatch(JSON.stringify(publicStatus(one)), /driver\.sock|"ino"/)

  await runtime.disable()
  assert.deepEqual(
    [told, daemons[0]?.stopped, folders(), optIn.read()],
    [['disabled opt-in-required'], true, [], false],
  )
})

test('on a full disk the bots go on after a wish to start anew, but off is off, and so is an end of the app', async (t) => {
  for (const end of ['disable', 'shutdown'] as const) {
    const { runtime, daemons, full, folder } = makeRuntime(t)
    await runtime.enable()
    full.disk = true
    await assert.rejects(runtime.retry(), /no room/)
    assert.equal(daemons[0]?.stopped, false)
    // Nothing can be put in the place of either file any more.
    rmSync(join(folder, 'connection.json'))
    mkdirSync(join(folder, 'connection.json'))
    assert.match((await runtime[end]()).status, /disabled|stopped/)
    assert.equal(daemons[0]?.stopped, true)
  }
})

test('a driver of which nobody can be told doesn’t run on', async (t) => {
  const { runtime, daemons, full, answers } = makeRuntime(t)
  const slow = Promise.withResolvers<Handshake>()
  answers(slow.promise)
  const failed = assert.rejects(runtime.enable(), /no room/)
  while (daemons.length < 1) await settle()
  full.disk = true
  slow.resolve(handshake)
  await failed
  assert.equal(daemons[0]?.stopped, true)
})

test('a daemon that dies is told of once, whenever it dies, and none that was stopped is', async (t) => {
  const { runtime, told, daemons, answers, folders } = makeRuntime(t)
  await runtime.enable()
  told.length = 0
  daemons[0]?.end({ exitCode: 3 })
  await settle()
  assert.deepEqual([told.splice(0), runtime.connection().exitCode, folders()], [['error daemon-exited'], 3, []])

  const waiting = Promise.withResolvers<Handshake>()
  answers(waiting.promise)
  const retried = runtime.retry()
  while (daemons.length < 2) await settle()
  daemons[1]?.end()
  await settle()
  waiting.reject(new Trouble('daemonSilent'))
  assert.equal((await retried).reasonCode, 'daemon-exited')
  assert.deepEqual(told, ['stopped runtime-stopped', ...UP.slice(0, 2), 'error daemon-exited'])
})

test('off and on again while it starts ends the first daemon and keeps the second', async (t) => {
  const { runtime, daemons, answers } = makeRuntime(t)
  const first = Promise.withResolvers<Handshake>()
  answers(first.promise)
  const begun = runtime.enable()
  while (daemons.length < 1) await settle()
  const off = runtime.disable()
  answers(Promise.resolve(handshake))
  const again = await runtime.enable()
  first.resolve(handshake)
  await Promise.all([begun, off])
  assert.deepEqual([again.status, runtime.connection().status], ['ready', 'ready'])
  assert.deepEqual(
    daemons.map(({ stopped }) => stopped),
    [true, false],
  )
})

test('a driver that may not run isn’t started, and the person reads why; nor is one that was exchanged since', async (t) => {
  const refused = makeRuntime(t, { refusal: refuse('anybodyWrites', { path: '/d' }, { path: '/d' }) })
  const { message, driver, ...told } = await refused.runtime.enable()
  assert.deepEqual(
    [told.status, told.enabled, message, driver?.path, refused.daemons],
    ['error', true, 'Cua Driver path is world-writable: /d', '/d', []],
  )

  const { runtime, daemons, folders } = makeRuntime(t, { isSame: false })
  const { status, reasonCode, enabled } = await runtime.enable()
  assert.deepEqual([status, reasonCode, enabled, daemons, folders()], ['error', 'driver-changed', true, [], []])
})

test('on Wayland, a daemon that lost what it works with is stopped, with what the person can do', async (t) => {
  const { runtime, clock, told, daemons, lose } = makeRuntime(t, { session: 'wayland' })
  await runtime.enable()
  await clock.pass(30_000)
  assert.equal(runtime.connection().status, 'ready')
  lose('healthPortal')
  await clock.pass(30_000)
  assert.deepEqual([told.at(-1), daemons[0]?.stopped], ['error wayland-portal-unavailable', true])
  assert.deepEqual(clock.waits(), [])
})

test('a yes counts only from a file that nobody else could have written, and for these terms', (t) => {
  const path = join(folderOf(t), 'choice.json')
  const optIn = createOptIn(path)
  optIn.turnOn()
  assert.equal(optIn.read(), true)
  const yes = readFileSync(path, 'utf8')
  chmodSync(path, 0o644)
  assert.equal(optIn.read(), false)
  const others = [yes.replace('2', '1'), yes.replace('true', 'true, "more": 1'), 'x']
  for (const text of others) {
    rmSync(path)
    writeFileSync(path, text, { mode: 0o600 })
    assert.equal(optIn.read(), false, text)
  }
  writeFileSync(`${path}.real`, yes, { mode: 0o600 })
  rmSync(path)
  symlinkSync(`${path}.real`, path)
  assert.equal(optIn.read(), false)
})

test('daemons have their sockets where only the person gets in, and what killed apps left there goes', async (t) => {
  const folder = folderOf(t)
  const root = daemonRoot({ XDG_RUNTIME_DIR: folder })
  assert.equal(root, join(folder, 'marlzelk-cua'))
  const left = (pid: number, name: string) => `${pid}-${name}-abc`
  const gone = 2 ** 22 + 1
  const kept = [left(process.pid, '00000001'), left(gone, '00000002'), left(gone, '00000003'), 'other']
  for (const name of [...kept, left(gone, '00000004'), left(gone, '00000005')])
    mkdirSync(join(root, name), { mode: 0o700 })
  writeFileSync(join(root, kept[1] as string, 'notes'), '')
  chmodSync(join(root, kept[2] as string), 0o750)
  writeFileSync(join(root, left(gone, '00000004'), 'driver.pid'), '1')
  const socket = createServer().listen(join(root, left(gone, '00000004'), 'driver.sock'))
  await new Promise((heard) => socket.on('listening', heard))
  assert.equal(removeLeftFolders(root), 2)
  assert.deepEqual(readdirSync(root).sort(), kept.sort())
  socket.close()

  chmodSync(folder, 0o755)
  assert.equal(daemonRoot({ XDG_RUNTIME_DIR: folder }, folder), join(folder, `marlzelk-cua-${process.getuid?.()}`))
  const long = join(folder, 'x'.repeat(80))
  assert.deepEqual([makeDaemonFiles(long, 'a'.repeat(36)), existsSync(long)], [undefined, false])
})
