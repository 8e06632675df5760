import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createEmitter } from '../../../platform/emitter.ts'
import type { UpdateClient, UpdateEvents } from '../../../platform/updates.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { createDesktopPrefs } from '../preferences/desktop-prefs.ts'
import type { InstallWay } from './install-ways.ts'
import { createUpdater } from './updater.ts'

async function begin({ client = true, mode = 'restart' as InstallWay['mode'] } = {}) {
  const clock = createMadeUpClock()
  const { on, emit } = createEmitter<UpdateEvents>()
  const seen = { checks: 0, installs: 0, installsOnQuit: false, questions: [] as string[] }
  const feed = { newest: '2.0.0', file: Promise.resolve() }
  const answers: ((yes: boolean) => void)[] = []
  const made: UpdateClient = {
    packageType: 'AppImage',
    portable: '',
    pkexec: '',
    installOnQuit(on) {
      seen.installsOnQuit = on
    },
    on,
    downloaded: () => undefined,
    async checkForUpdates() {
      seen.checks += 1
      emit('update-available', { version: feed.newest })
    },
    async downloadUpdate() {
      await feed.file
    },
    quitAndInstall() {},
  }
  const updater = createUpdater({
    packaged: true,
    async openClient() {
      if (client) return made
      throw new Error('updater unavailable')
    },
    wayToInstall: () => ({
      mode,
      async run() {
        seen.installs += 1
        return 'restarts'
      },
    }),
    prefs: createDesktopPrefs({ read: () => ({}), write() {} }),
    confirmRestart(version, server) {
      seen.questions.push(`${server} ${version}`)
      return new Promise((done) => answers.push(done))
    },
    clock,
    log() {},
  })
  await updater.start()
  return { updater, clock, seen, feed, answer: (yes: boolean) => answers.shift()?.(yes) }
}

test('it looks by itself as long as the person wants that, and at once when they want it again', async () => {
  const { updater, clock, seen } = await begin()
  assert.equal(seen.installsOnQuit, true)
  await clock.pass(15_000)
  assert.deepEqual([seen.checks, updater.view().status], [1, 'downloaded'])
  assert.equal(updater.setAutomatic(false).automatic, false)
  await clock.pass(7_200_000)
  assert.deepEqual([seen.checks, seen.installsOnQuit], [1, false])
  updater.setAutomatic(true)
  await clock.pass(3_600_000)
  assert.equal(seen.checks, 3)
})

test('a server’s page learns one word, and the person is asked once', async () => {
  const { updater, clock, seen, answer } = await begin()
  const ask = () => updater.forServerPage('https://office')
  const [first, second] = [ask(), ask()]
  await settle()
  answer(false)
  assert.deepEqual([await first, await second], ['later', 'later'])
  await clock.pass(9_000)
  assert.equal(await ask(), 'later')
  assert.deepEqual(seen.questions, ['https://office 2.0.0'])

  await clock.pass(2_000)
  const third = ask()
  await settle()
  answer(true)
  assert.deepEqual([await third, seen.installs], ['installing', 1])

  const other = await begin()
  const overtaken = other.updater.forServerPage('https://office')
  await settle()
  Object.assign(other.feed, { newest: '2.1.0', file: new Promise(() => {}) })
  await other.clock.pass(15_000)
  other.answer(true)
  assert.deepEqual([await overtaken, other.seen.installs], ['downloading', 0])

  const byHand = await begin({ mode: 'handoff' })
  assert.equal(await byHand.updater.forServerPage('https://office'), 'later')
  assert.deepEqual([byHand.seen.questions, byHand.seen.installs], [[], 0], 'its command would come unseen')
})

test('a copy that nobody updates says so', async () => {
  const { updater } = await begin({ client: false })
  assert.deepEqual(
    [updater.view().messageCode, updater.state(), updater.unattended()],
    ['unavailable', undefined, 'none'],
  )
  assert.equal(await updater.forServerPage('https://office'), 'unavailable')
})
