import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createCloudPowerGate } from '../../cloud/clouds/power-gate.ts'
import { createDeviceLinks, type LinkNeeds, type Visit } from './device-links.ts'

test('a Cloud’s link comes back whenever it ends, leaves a sleeping Cloud alone, and each site is noted once', async () => {
  const clock = createMadeUpClock()
  const gate = createCloudPowerGate({ clock })
  const place = { id: 'cloud', kind: 'remote', name: 'My Cloud', origin: 'https://cloud.example' } as const
  type About = Parameters<LinkNeeds['connect']>[0]
  const dialled: { readonly at: number; readonly about: About; end(code: number): void }[] = []
  const noted: Visit[] = []
  const grant = { id: 'g1', secret: 's1', enabled: true, folders: [], terminal: false, computer: false }
  const links = createDeviceLinks({
    link: {
      connect(about) {
        const end = Promise.withResolvers<number>()
        dialled.push({ at: clock.now() / 1000, about, end: end.resolve })
        return end.promise
      },
      cookies: async () => 'session=1',
      record: (visit) => void noted.push(visit),
    },
    grantOf: () => ({ ...grant, sessionId: null, environmentId: null }),
    lends: () => ({ internet: true, chrome: false, botBrowser: false }),
    gateOf: () => gate,
    changed() {},
    clock,
  })
  const stop = new AbortController()
  void links.keep(place, stop.signal)
  const last = () => dialled.at(-1) as (typeof dialled)[number]
  const times = () => dialled.map(({ at }) => at)

  await clock.pass(0)
  assert.equal(last().about.url, 'wss://cloud.example/api/shared-computers/g1/link')
  assert.deepEqual(last().about.headers, {
    cookie: 'session=1',
    origin: place.origin,
    'x-kiv-background': '1',
    'x-kiv-computer-secret': 's1',
  })
  for (let tries = 0; tries < 4; tries += 1) {
    last().end(1006)
    await clock.pass(60_000)
  }
  assert.deepEqual(times().slice(0, 5), [0, 5, 75, 180, 240])

  last().about.opened()
  last().about.traffic()
  assert.equal(links.browses('cloud'), true)
  await clock.pass(5_000)
  assert.deepEqual([links.isOpen('cloud'), links.browses('cloud')], [true, false])
  for (const refused of [undefined, undefined, 'private address']) last().about.visited({ host: 'a.example', refused })
  await clock.pass(10 * 60_000)
  last().about.visited({ host: 'a.example' })
  assert.deepEqual(
    noted.map(({ host, refused }) => [host, refused]),
    [
      ['a.example', undefined],
      ['a.example', 'private address'],
      ['a.example', undefined],
    ],
  )

  const before = dialled.length
  last().end(4001)
  await clock.pass(140_000)
  assert.deepEqual([dialled.length, gate.asleep()], [before, true])
  await clock.pass(20_000)
  assert.equal(dialled.length, before + 1)
  stop.abort()
  last().end(1000)
  await clock.pass(120_000)
  assert.equal(dialled.length, before + 1)
})
