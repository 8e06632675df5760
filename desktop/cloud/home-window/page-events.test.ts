import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createNewerPage } from './newer-page.ts'
import { createPageEvents, type PageEvent } from './page-events.ts'

const cloud = 'https://a.example'

test('each event of the place on screen has what follows it, and those of any other page have nothing', async () => {
  const clock = createMadeUpClock()
  const did: string[] = []
  let address = ''
  const note = (what: string) => async () => void did.push(what)
  const { tell } = createPageEvents({
    home: {
      shown: () => ({ kind: 'cloud', origin: cloud }),
      repair: note('repair'),
      sentAway: note('sentAway'),
      failed: (code) => void did.push(`failed ${code}`),
    },
    newer: { loaded: note('loaded') },
    address: () => address,
    clock,
  })
  const chats = `${cloud}/chats/b1`
  const cases: [string, PageEvent, string[]][] = [
    [chats, { what: 'answered', url: `${cloud}/api/bots`, status: 401 }, ['repair']],
    [chats, { what: 'answered', url: `${cloud}/api/bots`, status: 403 }, []],
    [chats, { what: 'answered', url: 'https://b.example/api/bots', status: 401 }, []],
    [`${cloud}/pair`, { what: 'answered', url: `${cloud}/api/bots`, status: 401 }, []],
    [chats, { what: 'navigated', url: chats }, ['loaded']],
    [chats, { what: 'navigated', url: 'https://b.example/pair' }, []],
    [`${cloud}/pair`, { what: 'navigated', url: `${cloud}/pair?next=%2Fcode=1` }, ['sentAway']],
    [chats, { what: 'failed', url: chats, code: -102 }, ['failed -102']],
  ]
  for (const [at, event, expected] of cases) {
    address = at
    assert.deepEqual([tell(event), did.splice(0)], [expected.length > 0, expected], JSON.stringify(event))
  }

  const withCode = `${cloud}/pair#code=AAAA`
  address = withCode
  tell({ what: 'navigated', url: withCode })
  await clock.pass(29_999)
  assert.deepEqual(did, [])
  await clock.pass(1)
  assert.deepEqual(did.splice(0), ['failed undefined'], 'its code was spent')
  tell({ what: 'navigated', url: withCode })
  address = chats
  tell({ what: 'navigated', url: chats })
  await clock.pass(60_000)
  assert.deepEqual(did, ['loaded'])
})

test('a newer page waits until the person leaves the old one alone, and never wakes a Cloud', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'world-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  t.after(world.close)
  const place = await world.cloud({ name: 'My Cloud' })
  const now = { awake: true, reloads: 0, touch: () => {} }
  const newer = createNewerPage({
    isShown: (origin) => origin === place.origin,
    isAwake: () => now.awake,
    page: {
      reload() {
        now.reloads += 1
        void newer.loaded(place.origin)
      },
      onInput(run) {
        now.touch = run
        return () => {}
      },
    },
    fetch: world.fetch,
    clock,
  })
  place.wish({ version: '1' })
  void newer.loaded(place.origin)
  await clock.pass(180_000)
  assert.deepEqual([now.reloads, newer.isUpdate()], [0, false])

  now.awake = false
  place.wish({ version: '2' })
  const before = place.asked().length
  await clock.pass(600_000)
  assert.deepEqual([place.asked().length, now.reloads], [before, 0])
  now.awake = true
  await clock.pass(60_000)
  for (let minute = 0; minute < 3; minute += 1) {
    await clock.pass(31_000)
    now.touch()
    await clock.pass(29_000)
    assert.equal(now.reloads, 0, 'the person types')
  }
  await clock.pass(60_000)
  assert.deepEqual([now.reloads, newer.isUpdate(), newer.isUpdate()], [1, true, false])
  await clock.pass(600_000)
  assert.equal(now.reloads, 1)

  place.wish({ wishes: [{ answer: { status: 200, body: 'We are back soon' } }] })
  void newer.loaded(place.origin)
  await clock.pass(600_000)
  assert.equal(now.reloads, 1, 'nothing better to show yet')
  place.wish({ version: '2' })
  await clock.pass(180_000)
  assert.equal(now.reloads, 2)
  assert.ok(place.asked().every(({ headers }) => headers['x-kiv-background'] === '1'))
})
