import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createCloudAccountClient } from '../../desktop/cloud/cloud-account/cloud-account.ts'
import { englishText } from '../../desktop/ground/words/native-text.ts'
import { createMadeUpClock } from '../../test/support/made-up-clock.ts'
import { openWorld } from '../world.ts'

test('a person approves a computer, which then knows their plan and Clouds and opens each once with a code', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'world-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const clock = createMadeUpClock()
  await clock.pass(1)
  const world = await openWorld({ home, clock, sockets: false })
  t.after(world.close)
  const cloud = await world.cloud({ name: 'My Cloud' })
  const hosted = await world.hosted()

  let saved: unknown = null
  const pages: string[] = []
  const account = createCloudAccountClient({
    store: {
      read: async () => saved,
      async write(record) {
        saved = record
      },
    },
    openBrowser: async (url) => pages.push(url),
    platform: 'linux',
    deviceName: 'Attic',
    appVersion: '1.0.0',
    origin: hosted.origin,
    env: { KIV_CLOUD_ORIGIN: hosted.origin },
    fetch: world.fetch,
    clock,
    t: englishText.t,
    log: assert.fail,
  })
  const post = async (path: string, body: object, headers = {}) => {
    const answer = await world.fetch(hosted.origin + path, { method: 'POST', headers, body: JSON.stringify(body) })
    return { status: answer.status, body: JSON.parse(await answer.text()) }
  }

  await account.start()
  const { enrollment } = await account.begin()
  const code = enrollment?.userCode
  assert.deepEqual(pages, [`${hosted.origin}/cloud/desktop?code=${code}`])
  assert.equal((await post('/cloud/desktop/device', { code, email: 'ana@example.com' })).status, 200)
  await clock.pass(5_000)
  const { status, account: who, machine, entitlement } = account.state()
  assert.deepEqual([status, who?.email, machine?.origin], ['connected', 'ana@example.com', cloud.origin])
  assert.deepEqual([entitlement?.plan, account.homeTarget()], ['free', { origin: cloud.origin }])

  const { token } = saved as { token: string }
  const signed = { authorization: `Bearer ${token}` }
  const { body: grant } = await post('/api/cloud/desktop/pairing', {}, signed)
  const enter = () =>
    world.fetch(`${cloud.origin}/api/auth/pair`, {
      method: 'POST',
      body: JSON.stringify({ code: grant.code, label: 'Attic' }),
    })
  assert.deepEqual([(await enter()).status, (await enter()).status], [200, 400])

  // A restart of the service forgets nobody, and a sign-out is final.
  await hosted.stop()
  await hosted.start()
  hosted.accounts().setPlan(who?.id ?? '', { tier: 'max', until: clock.now() + 86_400_000 })
  assert.equal((await account.refresh()).entitlement?.tier, 'max')
  await account.signOut()
  assert.deepEqual([(await post('/api/cloud/desktop/pairing', {}, signed)).status, saved], [401, null])
})
