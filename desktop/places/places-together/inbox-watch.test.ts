import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Wish } from '../../../server/control.ts'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { openWorldWindow } from '../../../test/support/world-window.ts'
import type { EnvironmentEntry } from '../../ground/saved-places/environments.ts'
import { createInboxWatch } from './inbox-watch.ts'
import type { TunnelState } from './way-to-server.ts'

test('a place is marked while something waits in it that the person can’t see, and it may sleep on', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'inboxes-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  t.after(world.close)
  const cloud = await world.cloud({ name: 'cloud' })
  const office = await world.server({ name: 'office' })
  const identity = office.identity()
  const window = openWorldWindow(world)
  await window.signIn(cloud)
  await window.signIn(office)
  const places = [cloud, office].map(({ name, origin }) => ({ id: name, kind: 'remote' as const, name, origin }))

  let saved = { activeId: 'local', environments: places as EnvironmentEntry[] }
  let tunnel: TunnelState | undefined
  let visible = true
  const naps: string[] = []
  let told = 0
  const { waiting } = createInboxWatch({
    saved: () => saved,
    local: async () => Response.json({ count: 3 }),
    fetch: world.fetch,
    cookieFetch: window.fetch,
    pin: (id) => (id === 'office' ? identity : undefined),
    tunnel: () => tunnel,
    asleep: (origin) => origin === cloud.origin && cloud.power().state() === 'asleep',
    fallsAsleep(answer, origin) {
      const falls = answer.status === 503
      if (falls) naps.push(origin)
      return falls
    },
    shown: () => visible,
    changed() {
      told += 1
    },
    clock,
  })
  const marked = () => ['local', 'cloud', 'office'].filter(waiting).join(' ')
  const counts = () => office.asked().filter(({ url }) => url === '/api/inbox/count')
  const inboxes = (answer: Wish['answer'], fate?: Wish['fate']) => {
    for (const place of [cloud, office]) place.wish({ wishes: [{ at: 'GET /api/inbox', answer, fate }] })
  }
  const later = async () => {
    await clock.pass(120_000)
    await clock.pass(0)
    return marked()
  }

  inboxes({ status: 200, body: { count: 2 } })
  assert.equal(marked(), '')
  await clock.pass(0)
  assert.equal(marked(), 'cloud office', 'the place on screen shows its own')
  assert.equal(counts()[0]?.headers['x-kiv-background'], '1')
  assert.deepEqual([await later(), told], ['cloud office', 1])

  visible = false
  const before = counts().length
  await later()
  assert.equal(counts().length, before)
  visible = true

  cloud.power().doze()
  inboxes(undefined, 'lost')
  assert.deepEqual([await later(), naps], ['cloud office', [cloud.origin]])
  assert.equal(cloud.power().state(), 'asleep')
  for (const answer of [{ status: 404 }, { status: 200, body: { count: 'many' } }]) {
    inboxes({ status: 200, body: { count: 1 } })
    assert.equal(await later(), 'cloud office')
    inboxes(answer)
    assert.equal(await later(), 'cloud', `${answer.status}`)
  }
  assert.equal(cloud.power().state(), 'asleep', 'nothing has woken it')

  const known = counts().length
  office.wish({ identity: 'a3f1c2d4-0000-4000-8000-000000000001' })
  assert.deepEqual([await later(), counts().length], ['cloud', known], 'another server gets no sign-in')

  inboxes({ status: 200, body: { count: 1 } })
  const ssh = { target: 'me@office', remotePort: 8799, localPort: 20000, folder: 'marlzelk' }
  saved = { ...saved, environments: places.map((place) => (place.name === 'office' ? { ...place, ssh } : place)) }
  tunnel = 'down'
  const all = counts().length
  assert.deepEqual([await later(), counts().length], ['cloud', all])
  tunnel = 'up'
  assert.equal(await later(), 'cloud office')

  saved = { ...saved, activeId: 'office' }
  assert.equal(marked(), 'local cloud')
})
