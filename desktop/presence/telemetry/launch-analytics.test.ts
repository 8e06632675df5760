import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DesktopPrivacy } from '../../pages/files/privacy-switches.ts'
import { createCollector } from './collector.ts'
import { createLaunchAnalytics } from './launch-analytics.ts'
import { createLaunchStages } from './launch-stages.ts'

const NOON = Date.parse('2026-11-29T12:00:00Z')

const ASKED = { usageData: true, dailyCheckin: true, onboarded: true }
interface Given {
  readonly choice?: boolean | null
  readonly lastVersion?: string
  /** Nothing where the settings can't be read. */
  readonly privacy?: DesktopPrivacy | undefined
  readonly env?: Readonly<Record<string, string>>
}

function launch(given: Given) {
  const { lastVersion, env = {}, ...person } = { choice: true, privacy: ASKED, ...given }
  const facts = { ids: 0, ...person }
  const sent: { url: string; init: RequestInit; body: { properties: Record<string, unknown>; timestamp: string } }[] =
    []
  let now = NOON
  const stages = createLaunchStages(() => now)
  const send = createCollector({
    env: { KIV_COLLECTOR_URL: 'https://collector.example', KIV_COLLECTOR_KEY: 'k1' },
    async fetch(url, init) {
      sent.push({ url, init, body: JSON.parse(String(init.body)) })
      return new Response('{}')
    },
  })
  assert.ok(send)
  const analytics = createLaunchAnalytics({
    ...{ send, env, lastVersion, version: '0.1.170', platform: 'darwin' },
    choice: () => facts.choice,
    privacy: () => facts.privacy,
    analyticsId() {
      facts.ids += 1
      return 'a1'
    },
  })
  stages.hearAll(analytics.stage)
  return {
    ...{ facts, stages, analytics, sent },
    later: (ms: number) => {
      now += ms
    },
    told: () => sent.map(({ body: { properties, timestamp } }) => [properties.stage, properties.ms, timestamp]),
  }
}

test('the makers hear each stage once, and nothing beyond what is told here', () => {
  const { stages, later, sent, told } = launch({})
  stages.reached('started', { hidden: false })
  later(1_500)
  stages.reached('server_spawned')
  stages.reached('server_spawned')
  later(2_000)
  stages.reached('server_failed', { reason: '/home/ana/diary.txt' })
  assert.deepEqual(told(), [
    ['started', 0, '2026-11-29T12:00:00.000Z'],
    ['server_spawned', 1_500, '2026-11-29T12:00:01.500Z'],
    ['server_failed', 3_500, '2026-11-29T12:00:03.500Z'],
  ])
  assert.equal(sent[2]?.body.properties.reason, 'other')

  const [{ url, init, body } = assert.fail()] = sent
  const { launch_id: id, ...properties } = body.properties
  assert.match(String(id), /^[0-9a-f-]{36}$/)
  assert.deepEqual(
    { ...body, properties },
    {
      api_key: 'k1',
      event: 'desktop_launch',
      distinct_id: 'a1',
      timestamp: '2026-11-29T12:00:00.000Z',
      properties: {
        ...{ stage: 'started', ms: 0, first_launch: true, updated: false, hidden: false, telemetry: 'launch' },
        ...{ app_version: '0.1.170', platform: 'desktop', surface: 'main', $os: 'Mac OS X' },
        $process_person_profile: false,
      },
    },
  )
  assert.equal(url, 'https://collector.example/i/v0/e/')
  const { method, credentials, redirect, headers } = init
  assert.deepEqual(
    [method, credentials, redirect, new Headers(headers).get('user-agent')],
    ['POST', 'omit', 'error', 'Marlzelk'],
  )
})

test('what the person said decides, then their settings, and silence only where no “no” can be hidden', () => {
  const cases: [Given, number][] = [
    [{ lastVersion: '0.1.1' }, 1],
    [{ choice: false }, 0],
    [{ choice: null }, 1],
    [{ choice: null, lastVersion: '0.1.113' }, 1],
    [{ choice: null, lastVersion: '0.2.0' }, 1],
    [{ choice: null, lastVersion: '0.1.112' }, 0],
    [{ choice: null, lastVersion: 'nightly' }, 0],
    [{ choice: null, privacy: { ...ASKED, onboarded: false } }, 0],
    [{ privacy: { ...ASKED, onboarded: false } }, 1],
    [{ privacy: { ...ASKED, usageData: false } }, 0],
    // Settings that can't be read.
    [{ privacy: undefined }, 0],
    [{ env: { DO_NOT_TRACK: '1' } }, 0],
    [{ env: { KIV_TELEMETRY: '0' } }, 0],
  ]
  for (const [given, events] of cases) {
    const { stages, sent, facts } = launch(given)
    stages.reached('started')
    assert.deepEqual([sent.length, facts.ids], [events, events], JSON.stringify(given))
  }
})

test('stages wait for the person’s answer, and a “no” is for good', () => {
  const asking = { ...ASKED, onboarded: false }
  for (const answer of [true, false]) {
    const { facts, stages, analytics, later, told } = launch({ choice: null, privacy: asking })
    stages.reached('started')
    later(2_000)
    stages.reached('server_ready')
    analytics.chosen()
    assert.deepEqual([told(), facts.ids], [[], 0])
    later(60_000)
    facts.choice = answer
    analytics.chosen()
    facts.choice = true
    analytics.chosen()
    const all = [
      ['started', 0, '2026-11-29T12:00:00.000Z'],
      ['server_ready', 2_000, '2026-11-29T12:00:02.000Z'],
    ]
    assert.deepEqual(told(), answer ? all : [])
  }
})

test('an app without an address or a key for it has nobody to tell', () => {
  const fetch = () => assert.fail()
  const cases = [{}, { KIV_COLLECTOR_URL: 'https://c.example' }, { KIV_COLLECTOR_URL: 'c', KIV_COLLECTOR_KEY: 'k' }]
  for (const env of cases) assert.equal(createCollector({ env, fetch }), undefined)
})
