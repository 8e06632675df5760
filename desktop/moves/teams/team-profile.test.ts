import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { RunningPlace } from '../../../server/machine.ts'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { ownerAt } from '../../../test/support/pass-between.ts'
import { createTeamProfiles } from './team-profile.ts'

/** This computer and a team in whose window the person is signed in. */
async function both(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'profile-'))
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  t.after(async () => {
    await world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const here = await world.server({ name: 'Here' })
  const acme = await world.cloud({ name: 'Acme', kind: 'team' })
  const me = await ownerAt(world, here)
  const body = JSON.stringify({ code: acme.admit(), cookie: true })
  const paired = await world.fetch(`${acme.origin}/api/auth/pair`, { method: 'POST', body })
  const cookie = paired.headers.get('set-cookie')?.split(';')[0] ?? ''
  const asked = (place: RunningPlace) =>
    place
      .asked()
      .filter(({ url }) => !url.startsWith('/api/auth/'))
      .map(({ method, url }) => `${method} ${url}`)
  const start = (askHere: Parameters<typeof createTeamProfiles>[0]['askHere'] = (route) => me.fetch(route)) =>
    createTeamProfiles({
      fetch: (url, { headers, ...init }) =>
        world.fetch(url, { ...init, headers: { ...Object.fromEntries(new Headers(headers)), cookie } }),
      askHere,
      clock,
      log() {},
    })
  /** Opens the team's Cloud and lets its looks pass. */
  async function open(profiles: ReturnType<typeof createTeamProfiles>) {
    const before = asked(acme).length
    const done = profiles.opened(acme.origin)
    await clock.pass(20_000)
    await done
    return asked(acme).slice(before)
  }
  return { here, acme, me, asked, start, open, world }
}

test('name and picture of this computer fill an empty team profile, each once', async (t) => {
  const { world, acme, here, me, asked, start, open } = await both(t)
  const { path } = (await me.upload('/api/attachments', Buffer.from('a face'), 'image/png')).body as { path: string }
  const profile = { name: ' Ada \n Sea ', email: 'ada@sea.test', aboutMe: 'I sail.', avatarUrl: `/api/${path}` }
  await me.call('PATCH', '/api/config', { profile })
  acme.wish({ wishes: [{ at: 'GET /api/me', times: 2, answer: { status: 401 } }] })

  const profiles = start()
  const looks = Array(3).fill('GET /api/me')
  assert.deepEqual(await open(profiles), [...looks, 'POST /api/attachments', 'PUT /api/me'])
  assert.deepEqual(await open(profiles), [], 'once in a run')

  const before = asked(here).length
  assert.deepEqual(await open(start()), ['GET /api/me'])
  assert.equal(asked(here).length, before, 'this computer is asked only when something is missing')
  const { body } = await (await ownerAt(world, acme)).call('GET', '/api/me')
  const { name, avatarUrl, seeded } = Object(body)
  assert.deepEqual([name, seeded], ['Ada Sea', ['name', 'avatarUrl']])
  assert.match(avatarUrl, /^\/api\/attachments\/[\w-]+\.png$/)
})

test('what is no small picture stays here, and a team that couldn’t be asked is asked again', async (t) => {
  const { acme, me, here, start, open } = await both(t)
  const look = 'GET /api/me'
  for (const [avatarUrl, wishes] of [
    ['https://elsewhere.test/face.png', []],
    ['/api/attachments/face.svg', []],
    ['/api/attachments/face.png', [{ at: 'GET /api/attachments/face.png', answer: { proxy: 200 } }]],
  ] as const) {
    await me.call('PATCH', '/api/config', { profile: { avatarUrl } })
    here.wish({ wishes: [...wishes] })
    assert.deepEqual(await open(start()), [look], avatarUrl)
  }

  const cases = [
    [{ at: 'GET /api/me', answer: { status: 404, body: {} } }, 1, 0],
    [{ at: 'GET /api/me', answer: { status: 401 } }, 10, 10],
  ] as const
  for (const [wish, first, second] of cases) {
    acme.wish({ wishes: [wish] })
    const profiles = start()
    const looks = [(await open(profiles)).length, (await open(profiles)).length]
    assert.deepEqual(looks, [first, second], JSON.stringify(wish))
  }
  acme.wish({})
  const stopped = start(() => Promise.reject(new Error('not running')))
  assert.deepEqual([await open(stopped), await open(stopped)], [[look], [look]])
})
