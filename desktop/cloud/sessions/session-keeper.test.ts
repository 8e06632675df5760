import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { Purpose } from './session-keeper.ts'
import { createSessionKeeper } from './session-keeper.ts'

const MINUTE = 60_000

async function clouds(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'sessions-'))
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  t.after(async () => {
    await world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const [mine, acme] = [await world.cloud({ name: 'My Cloud' }), await world.cloud({ name: 'Acme', kind: 'team' })]
  const now = { account: 'ana', asleep: false }
  const codes: string[] = []
  const keeper = createSessionKeeper({
    account: () => now.account,
    isAsleep: () => now.asleep,
    fetch: world.fetch,
    clock,
  })
  const at = (cloud: typeof mine, purpose: Purpose) =>
    keeper.at(
      {
        origin: cloud.origin,
        async grant() {
          codes.push(`${now.account} ${cloud.name}`)
          return { origin: cloud.origin, code: cloud.admit() }
        },
      },
      purpose,
    )
  const signedOut = () => mine.asked().filter(({ url }) => url === '/api/auth/logout')
  return { mine, acme, now, codes, keeper, at, clock, signedOut }
}

test('whoever works at a Cloud shares its session, which is signed out some minutes after the last of them', async (t) => {
  const { mine, acme, now, codes, keeper, at, clock, signedOut } = await clouds(t)
  for (let bot = 0; bot < 12; bot += 1) {
    for (const cloud of [mine, acme]) {
      const session = await at(cloud, 'team')
      assert.ok((await session.call('GET', '/api/config')).ok)
      await session.close()
    }
    await clock.pass(5 * MINUTE)
  }
  assert.deepEqual(codes, ['ana My Cloud', 'ana Acme'])
  const other = await at(mine, 'mirror')
  assert.equal(codes.length, 3, 'the person finds each purpose by its own name')

  now.asleep = true
  await clock.pass(30 * MINUTE)
  assert.deepEqual(signedOut(), [], 'that would wake it')
  now.asleep = false
  await clock.pass(10 * MINUTE)
  const marks = signedOut().map(({ who, headers }) => `${who} ${headers['x-kiv-background']}`)
  assert.deepEqual(marks, ['owner 1', 'owner 1'], 'and never counts as the person’s use')
  assert.ok((await other.call('GET', '/api/config')).ok, 'whoever comes late signs in again')
  assert.equal(codes.length, 4)
  await keeper.end()
  assert.equal(signedOut().length, 3)
})

test('a session never serves another account, and what was kept for the last words is the keeper’s no more', async (t) => {
  const { acme, mine, now, codes, keeper, at, signedOut } = await clouds(t)
  const hers = await at(acme, 'team')
  now.account = 'ben'
  await at(acme, 'team')
  assert.deepEqual(codes, ['ana Acme', 'ben Acme'])
  await keeper.end()
  await assert.rejects(hers.call('GET', '/api/config'), { message: 'Another Zelk Cloud account signed in.' })

  await at(mine, 'mirror')
  now.account = 'ana'
  const last = await keeper.giveAway(mine.origin, 'mirror')
  await keeper.end()
  assert.ok((await last?.call('GET', '/api/config'))?.ok)
  assert.deepEqual([signedOut(), await keeper.giveAway(mine.origin, 'mirror')], [[], undefined])
})

test('a Cloud that forgets its sessions costs one more code, and not one with each request', async (t) => {
  const { mine, codes, at, clock } = await clouds(t)
  const session = await at(mine, 'move')
  mine.wish({ wishes: [{ at: 'GET /api/config', times: 2, answer: { status: 401 } }] })
  const both = await Promise.all([session.call('GET', '/api/config'), session.call('GET', '/api/config')])
  assert.deepEqual([both.map(({ ok }) => ok), codes.length], [[true, true], 2])
  mine.wish({ wishes: [{ at: 'GET /api/config', answer: { status: 401 } }] })
  for (let asked = 0; asked < 3; asked += 1) assert.equal((await session.fetch('/api/config')).status, 401)
  assert.equal(codes.length, 2)
  for (let minutes = 0; minutes < 60; minutes += 5) {
    await session.call('GET', '/api/bots')
    await clock.pass(5 * MINUTE)
  }
  await session.call('GET', '/api/config')
  assert.equal(codes.length, 3, 'the new one had held for an hour')
})
