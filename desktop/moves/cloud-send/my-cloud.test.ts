import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createSessionKeeper } from '../../cloud/sessions/session-keeper.ts'
import { createMyCloudTarget } from './my-cloud.ts'

test('looking at My Cloud never counts as its use; a move there does', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'my-cloud-'))
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  t.after(async () => {
    await world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const cloud = await world.cloud({ name: 'My Cloud' })
  const { origin } = cloud
  let cookie = ''
  let isMine = true
  let mayReconnect = false
  const target = createMyCloudTarget({
    home: () => (isMine ? { origin, grant: async () => ({ origin, code: cloud.admit() }) } : undefined),
    asleep: () => false,
    cookieFetch: (url, init) =>
      world.fetch(url, { ...init, headers: { ...Object.fromEntries(new Headers(init.headers)), cookie } }),
    async reconnect(at) {
      if (!mayReconnect) return false
      const body = JSON.stringify({ code: cloud.admit(), cookie: true })
      const answer = await world.fetch(`${at}/api/auth/pair`, { method: 'POST', body })
      cookie = answer.headers.get('set-cookie')?.split(';')[0] ?? ''
      return true
    },
    sessionAt: createSessionKeeper({ fetch: world.fetch, clock }).at,
  })
  const asked = () => cloud.asked().map(({ url, headers }) => `${url} ${headers['x-kiv-background'] ?? 'use'}`)

  assert.equal((await target.read('/api/cloud-send')).status, 401)
  mayReconnect = true
  assert.equal((await target.read('/api/cloud-send')).ok, true)
  await (await target.open()).call('GET', '/api/config')
  await (await target.open('move')).call('GET', '/api/config')
  assert.deepEqual(asked(), [
    '/api/cloud-send 1',
    '/api/cloud-send 1',
    '/api/auth/pair use',
    '/api/cloud-send 1',
    ...['/api/auth/pair 1', '/api/config 1'],
    ...['/api/auth/pair use', '/api/config use'],
  ])

  isMine = false
  assert.equal(target.origin(), null)
  await assert.rejects(target.open(), { message: 'This computer has no My Cloud yet.' })
})
