import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createEmitter } from '../../../platform/emitter.ts'
import type { UpdateClient, UpdateEvents } from '../../../platform/updates.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { UPDATE_TEXT } from './update-errors.ts'
import { createUpdaterCoordinator } from './updater-coordinator.ts'
import { patched, type UpdaterState } from './updater-state.ts'

/** An app beside a feed and its files, which fail when they are told to. A failure comes as an event, and as the end. */
function begin({ nativeStaging = false } = {}) {
  const clock = createMadeUpClock()
  const { on, emit } = createEmitter<UpdateEvents>()
  const world = {
    newest: '',
    feedFails: '',
    fileFails: '',
    /** How the install ends. */
    end: 'restarts' as 'restarts' | 'declined' | object,
    file: Promise.resolve(),
    staged: Promise.resolve(),
  }
  const did: string[] = []
  const shown: UpdaterState['status'][] = []
  let state: UpdaterState = { status: 'idle' }
  function fail(message: string): never {
    const error = new Error(message)
    emit('error', error)
    throw error
  }
  const client: UpdateClient = {
    packageType: 'AppImage',
    portable: '',
    pkexec: '',
    installOnQuit() {},
    on,
    downloaded: () => undefined,
    async checkForUpdates() {
      did.push('check')
      emit('checking-for-update', undefined)
      if (world.feedFails) fail(world.feedFails)
      if (world.newest)
        emit('update-available', { version: world.newest, releaseNotes: [{ note: 'Two' }, {}, { note: 'One' }] })
      else emit('update-not-available', undefined)
    },
    async downloadUpdate() {
      const version = world.newest
      did.push(`download ${version}`)
      emit('download-progress', { percent: 42.4 })
      await world.file
      if (world.fileFails) fail(world.fileFails)
      emit('update-downloaded', { version })
      await world.staged
    },
    quitAndInstall() {},
  }
  const log: string[] = []
  const setState = (patch: Parameters<typeof patched>[1]) => {
    state = patched(state, patch)
    shown.push(state.status)
  }
  const way = {
    async run() {
      did.push('install')
      if (world.end instanceof Error) throw world.end
      return world.end
    },
  }
  const tell = (line: string) => log.push(line)
  const updater = createUpdaterCoordinator(client, setState, { way, nativeStaging, clock, log: tell })
  return {
    ...updater,
    clock,
    world,
    emit,
    log,
    state: () => state,
    /** What happened since the last look. */
    did: () => did.splice(0),
    shown: () => shown.splice(0),
    async look(byPerson = false) {
      await updater.check(byPerson)
      await settle()
      return state.status
    },
  }
}

test('a release comes unasked, stays over all checks, and makes way for a newer one alone', async () => {
  const { look, world, state, shown, did } = begin()
  world.newest = '2.0.0'
  await look()
  assert.deepEqual(shown(), ['checking', 'downloading', 'downloading', 'downloaded'])
  assert.deepEqual(state(), { status: 'downloaded', version: '2.0.0', releaseNotes: 'Two\nOne', percent: 42 })
  const before = state()
  for (const newest of ['2.0.0', '1.9.9', '2.0.0-beta.1', '']) {
    world.newest = newest
    await look()
  }
  world.feedFails = 'ENOSPC'
  for (let hour = 0; hour < 4; hour += 1) await look()
  assert.equal(state(), before)
  assert.deepEqual(
    did().filter((deed) => deed !== 'check'),
    ['download 2.0.0'],
  )

  Object.assign(world, { newest: '2.1.0', feedFails: '', fileFails: 'ECONNRESET' })
  assert.equal(await look(), 'idle', 'the file before it is gone')
  world.fileFails = ''
  assert.equal(await look(), 'downloaded')
  assert.equal(state().version, '2.1.0')
})

test('what failed by itself is told at the third time, and until the feed is there again', async () => {
  const { look, world, state, shown } = begin()
  const three = async () => [await look(), await look(), await look()]
  world.feedFails = 'HTTP 503'
  assert.deepEqual([await look(), await look()], ['idle', 'idle'])
  world.feedFails = ''
  await look()
  world.feedFails = 'HTTP 503'
  assert.deepEqual(await three(), ['idle', 'idle', 'error'])
  const { message, ...notice } = state()
  assert.match(message ?? '', /^Couldn't check for updates.*interrupted/)
  assert.equal(notice.messageCode, 'network')
  shown()
  await look()
  assert.deepEqual(shown(), ['error'])
  world.feedFails = ''
  await look(true)
  assert.deepEqual(shown(), ['checking', 'idle'])
})

test('the person reads how failed what they asked for, and what only they can mend', async () => {
  const { look, world, state, shown, check } = begin()
  world.feedFails = 'odd'
  assert.equal(await look(true), 'error')
  assert.deepEqual([state().message, shown()], ['odd', ['checking', 'error']])

  Object.assign(world, { newest: '2.0.0', feedFails: '', fileFails: 'ENOSPC: write' })
  await look(true)
  assert.deepEqual([state().messageCode, state().message], ['disk', UPDATE_TEXT.disk])

  // Asked for while it comes by itself, it counts as asked for.
  const arrival = Promise.withResolvers<void>()
  const other = begin()
  Object.assign(other.world, { newest: '2.0.0', fileFails: 'odd', file: arrival.promise })
  await other.look()
  other.world.newest = '2.1.0'
  await other.look(true)
  arrival.resolve()
  await settle()
  assert.deepEqual(other.state(), {
    status: 'error',
    version: '2.0.0',
    releaseNotes: 'Two\nOne',
    percent: 42,
    message: 'odd',
  })
  world.fileFails = ''
  await Promise.all([check(), check(true)])
  await settle()
  assert.equal(state().status, 'downloaded')
})

test('after a failure the app goes on looking by itself, but for a failed install', async () => {
  const { look, install, world, state, did, shown } = begin()
  const lose = async () => {
    Object.assign(world, { newest: '', feedFails: 'HTTP 503', fileFails: '' })
    await look(true)
    shown()
  }
  await lose()
  const failure = state()
  world.feedFails = 'ENOSPC'
  for (let hour = 0; hour < 4; hour += 1) await look()
  assert.deepEqual([state(), shown()], [failure, []])
  world.feedFails = ''
  assert.equal(await look(), 'idle')

  await lose()
  Object.assign(world, { newest: '2.0.0', feedFails: '', fileFails: 'ECONNRESET' })
  assert.equal(await look(), 'error', 'the file fails as the feed did')
  world.fileFails = ''
  assert.equal(await look(), 'downloaded')

  world.end = new Error('nothing there')
  await install()
  did()
  assert.equal(await look(), 'error')
  assert.deepEqual(did(), [])
})

test('an install locks the updater until the app ends or it fails', async () => {
  const { look, install, world, state, did, clock, emit, log } = begin()
  world.newest = '2.0.0'
  await look()
  world.end = new Error('nothing there')
  await install()
  assert.deepEqual([state().status, state().message], ['error', 'nothing there'])
  world.end = 'restarts'
  await look(true)
  did()
  await Promise.all([install(), install()])
  world.newest = '2.1.0'
  await look(true)
  assert.deepEqual(did(), ['install'])
  await clock.pass(120_000)
  assert.deepEqual([state().status, state().messageCode], ['installing', 'slowRestart'])
  assert.match(log.at(-1) ?? '', /exceeded two minutes/)
  emit('error', new Error('checksum'))
  assert.deepEqual([state().status, state().messageCode], ['error', 'integrity'])
})

test('an update that was put off, or goes on in a terminal, stays until a newer one is there', async () => {
  const { look, install, world, state } = begin()
  world.newest = '2.0.0'
  await look()
  for (const [end, status] of [
    ['declined', 'downloaded'],
    [{ command: 'sudo install', messageKey: 'why', message: 'Why' }, 'handed-off'],
  ] as const) {
    world.end = end
    await install()
    const left = state()
    assert.equal(left.status, status)
    await look()
    assert.equal(state(), left)
  }
  assert.deepEqual([state().command, state().messageKey], ['sudo install', 'why'])
  world.newest = '2.1.0'
  assert.equal(await look(), 'downloaded')
  assert.deepEqual([state().version, state().messageKey], ['2.1.0', undefined])
})

test('macOS: once the system has begun to take a release in, only a new start helps after a failure', async () => {
  const slow = begin({ nativeStaging: true })
  const staged = Promise.withResolvers<void>()
  Object.assign(slow.world, { newest: '2.0.0', staged: staged.promise })
  assert.equal(await slow.look(), 'preparing')
  await slow.install()
  await slow.look(true)
  await slow.clock.pass(300_000)
  const failed = { ...slow.state() }
  assert.deepEqual([failed.status, failed.retryable, failed.messageCode], ['error', false, 'prepareTimeout'])
  assert.match(failed.message ?? '', /too long\. Quit and reopen Marlzelk/)
  staged.resolve()
  await slow.install()
  await slow.look(true)
  assert.deepEqual(slow.state(), failed)
  assert.deepEqual(slow.did(), ['check', 'download 2.0.0'])

  const lost = begin({ nativeStaging: true })
  lost.world.newest = '2.0.0'
  assert.equal(await lost.look(), 'downloaded')
  assert.deepEqual(lost.clock.waits(), [])
  lost.emit('error', new Error('native stage lost'))
  assert.deepEqual([lost.state().status, lost.state().retryable], ['error', false])
})
