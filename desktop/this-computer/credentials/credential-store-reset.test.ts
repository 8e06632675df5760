import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { settle } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { localOnly, setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { installCredentialStoreIpc } from './credential-store-reset.ts'

let desktop: ReturnType<typeof createMemoryShell>
let unreadable: boolean
let quitting: boolean
let moveAside: () => Promise<void>
let events: string[]

const call = async (channel: string, url = 'http://127.0.0.1:8799/') =>
  desktop.inside(await desktop.openPage(url)).call(`credential-store:${channel}`)

beforeEach(() => {
  desktop = createMemoryShell()
  unreadable = true
  quitting = false
  events = []
  moveAside = async () => void events.push('moved')
  setLocalOrigin('http://127.0.0.1:8799')
  installCredentialStoreIpc({
    hub: desktop.shell.hub,
    guard: localOnly,
    windowFor: ({ page }) => desktop.shell.windows.holding(page),
    store: { unreadable: () => unreadable, moveAside: () => moveAside() },
    desk: desktop.shell.desk,
    isQuitting: () => quitting,
    relaunch: () => events.push('relaunched'),
    appName: 'Marlzelk',
    t: englishText.t,
    log: (line) => events.push(line),
  })
})

test('unreadable keys are moved aside once the person agrees, and the app starts again', async () => {
  assert.equal(await call('unreadable'), true)
  const reset = call('reset')
  const { detail, buttons, preferred } = await desktop.person.answer('Reset saved keys')
  assert.match(detail ?? '', /^Marlzelk restarts/)
  assert.equal(buttons[preferred ?? 0], 'Cancel')
  assert.equal(await reset, 'reset')
  const restarting = 'saved keys reset by the person: unreadable credential store moved aside, restarting'
  assert.deepEqual(events, ['moved', restarting, 'relaunched'])
})

test('nothing is touched without need, without a yes, while the app quits, or for a page from elsewhere', async () => {
  const cancelled = call('reset')
  await desktop.person.answer()
  assert.equal(await cancelled, 'cancelled')

  const tooLate = call('reset')
  quitting = true
  await desktop.person.answer(0)
  assert.equal(await tooLate, 'quitting')

  quitting = false
  const needless = call('reset')
  while (!desktop.seen.boxes.length) await settle()
  unreadable = false
  await desktop.person.answer(0)
  assert.deepEqual([await needless, await call('reset')], ['readable', 'readable'])
  await assert.rejects(call('reset', 'https://elsewhere.test/'), /only available while using the local server/)
  assert.deepEqual(events, [])
})

test('a file that can’t be moved is told, one that is gone is no trouble', async () => {
  moveAside = () => Promise.reject(new Error('read-only'))
  const failing = call('reset')
  await desktop.person.answer(0)
  assert.equal((await desktop.person.answer()).detail, 'read-only')
  assert.equal(await failing, 'failed')
  assert.deepEqual(events.splice(0), ['saved keys reset failed: read-only'])

  moveAside = () => Promise.reject(Object.assign(new Error('gone'), { code: 'ENOENT' }))
  const reset = call('reset')
  await desktop.person.answer(0)
  assert.equal(await reset, 'reset')
})
