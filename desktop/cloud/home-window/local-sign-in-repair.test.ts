import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createLocalSignInRepair } from './local-sign-in-repair.ts'

test('a window signed out of its own server drops its old session there and loads again, once a minute', async () => {
  const { shell } = createMemoryShell()
  const { cookies } = shell.profiles.get()
  const origin = 'http://127.0.0.1:8799'
  for (const name of ['kiv_session_8799_a', 'kiv_session_8800_b', 'theme'])
    await cookies.set(origin, { name, value: 'x' })
  const clock = createMadeUpClock()
  const now = { ready: false, reloads: 0, open: true }
  const page = {
    reload() {
      now.reloads += 1
    },
  }
  const repair = createLocalSignInRepair({
    ready: () => now.ready,
    origin: () => origin,
    cookies: () => cookies,
    window: () => (now.open ? { page } : undefined),
    clock,
    log() {},
  })
  const names = async () => (await cookies.list()).map(({ name }) => name)

  await assert.rejects(repair, /not ready/)
  assert.equal((await names()).length, 3)
  now.ready = true
  await repair()
  assert.deepEqual([await names(), now.reloads], [['kiv_session_8800_b', 'theme'], 1])
  await clock.pass(59_999)
  await assert.rejects(repair, /already tried/)
  await clock.pass(1)
  now.open = false
  await repair()
  assert.equal(now.reloads, 1)
})
