import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { jsonFile } from '../../ground/json-file.ts'
import type { Category } from './categories.ts'
import { desktopEvent, summarizeWindow } from './observed-window.ts'
import { createRoutineObservation } from './routine-observation.ts'

const WINDOW_MS = 600_000
const BEGIN = Date.parse('2026-11-02T13:00:00Z')
const REFUSAL = "consent 'routine_observation' is required to record events"

interface Told {
  readonly idempotency_key: string
  readonly context: { readonly desktop: ReturnType<typeof summarizeWindow> }
}

function observed(t: TestContext, saved?: object) {
  const folder = mkdtempSync(join(tmpdir(), 'observation-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'routine-observation.json')
  if (saved) writeFileSync(path, JSON.stringify(saved))
  const timers = createMadeUpClock()
  const facts = {
    idle: 0 as number | undefined,
    category: 'documentos' as Category | undefined,
    isWatching: false,
    available: true,
    setBack: 0,
  }
  const told: Told[] = []
  const asked: string[] = []
  const server = { answer: (): Response | Promise<Response> => Response.json({ ok: true }) }
  const observation = createRoutineObservation({
    file: jsonFile(path),
    idleSeconds: () => facts.idle,
    foreground: {
      supported: () => true,
      start() {
        facts.isWatching = true
      },
      stop() {
        facts.isWatching = false
      },
      category: () => facts.category,
    },
    async request(route, { json }) {
      asked.push(route)
      if (json) told.push(json as Told)
      return server.answer()
    },
    available: () => facts.available,
    changed() {},
    clock: { ...timers, now: () => BEGIN + timers.now() - facts.setBack },
    log() {},
  })
  const keys = () => told.map(({ idempotency_key: key }) => key.slice('desktop:2026-11-02T'.length, -8))
  return {
    observation,
    pass: timers.pass,
    timers,
    facts,
    told,
    keys,
    asked,
    server,
    file: () => JSON.parse(readFileSync(path, 'utf8')),
  }
}

test('a window is told by its numbers, the hour and whether it is a weekend', () => {
  const segments = [
    ...[{ s: 120, category: 'codigo' }, { s: 60, category: 'codigo' }, { s: 30, category: 'chat' }, { s: 60 }],
    ...[
      { s: 90, category: 'chat' },
      { s: 30, category: 'codigo' },
    ],
  ].map(({ s, category }) => ({ s, category: category as Category | undefined }))
  const desktop = {
    window_s: 600,
    active_s: 330,
    idle_s: 60,
    app_share: { chat: 0.364, codigo: 0.636 },
    switches: 2,
    focus_streak_s: 180,
  }
  const start = new Date(2026, 10, 1, 9, 10).getTime()
  assert.deepEqual(desktopEvent(start, segments), {
    kind: 'desktop_activity',
    purpose: 'routine_learning',
    idempotency_key: `desktop:${new Date(start).toISOString()}`,
    occurred_at: new Date(start + WINDOW_MS).toISOString(),
    context: { desktop, hour: 9.17, weekend: true },
  })
  const away = { window_s: 600, active_s: 0, idle_s: 600, app_share: {}, switches: 0, focus_streak_s: 0 }
  assert.deepEqual(summarizeWindow([{ s: 600, category: undefined }]), away)
})

test('nothing is looked at or sent until the person turns it on, and nothing after they turn it off', async (t) => {
  const { observation, pass, timers, facts, told, asked, server, file } = observed(t)
  observation.start()
  await pass(2 * WINDOW_MS)
  assert.deepEqual([asked, timers.waits(), facts.isWatching], [[], [], false])

  facts.available = false
  await assert.rejects(observation.set(true), /needs this computer's own server/)
  facts.available = true
  await observation.set(true)
  await pass(480_000)
  facts.idle = 120
  facts.category = 'chat'
  await pass(120_000)
  const { active_s, idle_s, app_share } = told[0]?.context.desktop ?? {}
  assert.deepEqual([told.length, active_s, idle_s, app_share], [1, 480, 120, { documentos: 1 }])
  const { today, lastSentAt } = observation.state()
  assert.deepEqual(today, { windows: 1, activeMinutes: 8, categories: { documentos: 8 } })
  assert.equal(lastSentAt, BEGIN + 3 * WINDOW_MS)

  const late = Promise.withResolvers<Response>()
  server.answer = () => late.promise
  await pass(WINDOW_MS)
  assert.equal(observation.state().pending, 1)
  await observation.set(false)
  late.resolve(new Response('{}', { status: 409 }))
  await pass(2 * WINDOW_MS)
  assert.deepEqual([told.length, timers.waits(), facts.isWatching], [2, [], false])
  assert.deepEqual([observation.state().pending, file().enabled, file().paused], [0, false, undefined])
})

test('while nobody answers the latest six windows wait, and one that is refused for good holds up no other', async (t) => {
  const { observation, pass, keys, told, server } = observed(t, { enabled: true })
  server.answer = () => Promise.reject(new Error('not running'))
  observation.start()
  await pass(8 * WINDOW_MS)
  const { pending, lastError, paused } = observation.state()
  assert.deepEqual([pending, lastError, paused], [6, 'The local server could not be reached (not running).', false])

  told.length = 0
  const answers = [new Response('', { status: 422 }), new Response('{}'), new Response('<busy>', { status: 429 })]
  server.answer = () => answers.shift() ?? Response.json({})
  await pass(WINDOW_MS)
  assert.deepEqual(keys(), ['13:30', '13:40', '13:50'])
  assert.deepEqual([observation.state().pending, observation.state().lastError], [4, 'The server answered 429.'])
  await observation.set(true)
  assert.deepEqual(keys().slice(3), ['13:50', '14:00', '14:10', '14:20'])
  assert.deepEqual([observation.state().pending, observation.state().lastError], [0, undefined])
})

test('a learning service that wants nothing for now is offered the same window again, and nothing new is seen', async (t) => {
  const { observation, pass, keys, facts, server, file } = observed(t, { enabled: true })
  server.answer = () => Response.json({ detail: REFUSAL }, { status: 409 })
  observation.start()
  await pass(WINDOW_MS)
  assert.deepEqual([file().paused, file().lastError, facts.isWatching], [true, REFUSAL, false])
  await pass(WINDOW_MS)
  assert.deepEqual([keys(), observation.state().pending], [['13:00', '13:00'], 1])
  server.answer = () => Response.json({})
  await observation.set(true)
  assert.deepEqual(
    [keys().length, observation.state().pending, facts.isWatching, file().paused],
    [3, 0, true, undefined],
  )
})

test('after a new start it asks whether the learning service listens again', async (t) => {
  const { observation, pass, told, asked, facts, server } = observed(t, { enabled: true, paused: true })
  let consent = false
  server.answer = () => Response.json({ consent, observation_paused: false })
  observation.start()
  await pass(WINDOW_MS + 15_000)
  assert.deepEqual([asked, facts.isWatching], [['/api/ostrevin/personal/desktop/summary'], false])
  consent = true
  await pass(WINDOW_MS)
  assert.deepEqual([told.length, facts.isWatching], [0, true])
  await pass(WINDOW_MS)
  assert.equal(told.length, 1)
})

test('a locked screen and sleep are seen by nobody, and a clock that is set back begins a new window', async (t) => {
  const { observation, pass, keys, told, facts } = observed(t, { enabled: true })
  observation.start()
  await pass(300_000)
  observation.suspend('lock')
  observation.suspend('sleep')
  observation.resume('sleep')
  assert.deepEqual([facts.isWatching, observation.state().systemPaused], [false, true])
  await pass(2 * WINDOW_MS)
  observation.resume('lock')
  assert.deepEqual([facts.isWatching, keys(), told[0]?.context.desktop.active_s], [true, ['13:00'], 300])

  facts.setBack = 3_600_000
  await pass(2 * WINDOW_MS)
  assert.deepEqual(keys().slice(1), ['12:20', '12:30'])
  facts.setBack += 300_000
  await pass(WINDOW_MS)
  for (const { context } of told) assert.ok(context.desktop.active_s <= 600)
})
