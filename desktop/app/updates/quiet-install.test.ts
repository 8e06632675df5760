import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { awayNow, createQuietInstall } from './quiet-install.ts'
import { openQuietRecord } from './quiet-record.ts'
import { quietSignals } from './quiet-signals.ts'

const CLOUD = 'https://cloud'
const MINUTE = 60_000

/** A computer whose person was last here eleven minutes ago, with an update that is ready. */
function computer() {
  const { shell, system } = createMemoryShell({ system: 'macos' })
  const window = shell.windows.make({ title: '', box: { width: 800, height: 600 }, bridge: { script: '' } })
  const now = {
    /** In seconds. */
    idle: 660 as number | undefined,
    time: 100 * MINUTE,
    typedAt: 0,
    busy: undefined as string | undefined,
    asleep: false,
    newest: '2.0.0' as string | undefined,
    /** What servers answer; a number is a status alone. */
    answers: { '/api/move/freeze': { frozen: false } } as Record<string, object | number>,
    asked: () => {},
  }
  system.setIdle(now.idle)
  const asked: string[] = []
  const answer = async (url: string, { method = 'GET', headers }: RequestInit) => {
    now.asked()
    asked.push(`${method} ${url}${new Headers(headers).has('x-kiv-background') ? ' unasked' : ''}`)
    const said = now.answers[url] ?? (url.endsWith('hold') ? {} : 404)
    return typeof said === 'number' ? Response.json({}, { status: said }) : Response.json(said)
  }
  const signals = quietSignals({
    power: shell.power,
    window: () => window,
    lastInput: () => now.typedAt,
    local: answer,
    place: () => CLOUD,
    cloudFetch: answer,
    asleep: () => now.asleep,
    busy: () => now.busy,
  })
  let saved: unknown
  const file = {
    read: () => saved,
    write(value: unknown) {
      saved = value
    },
  }
  const launch = (version = '1.0.0') => openQuietRecord({ file, version, now: () => now.time })
  let installs = 0
  function quiet(record = launch()) {
    const updater = {
      installable: () => now.newest,
      async install() {
        installs += 1
      },
    }
    return createQuietInstall({ updater, signals, record, now: () => now.time, log() {} })
  }
  return { now, system, window, signals, launch, quiet, asked, saved: () => saved, installs: () => installs }
}

test('whoever has locked the screen, or left, is away', () => {
  const here = { locked: false, idleMs: 0, outOfSightMs: 0 }
  const cases: [Partial<typeof here>, string | undefined][] = [
    [{ locked: true }, 'locked'],
    [{ idleMs: 10 * MINUTE }, 'away'],
    [{ idleMs: 10 * MINUTE - 1 }, undefined],
    [{ idleMs: 30_000, outOfSightMs: 2 * MINUTE }, 'out of sight'],
    [{ idleMs: 29_999, outOfSightMs: 2 * MINUTE }, undefined],
    [{ idleMs: 30_000, outOfSightMs: 2 * MINUTE - 1 }, undefined],
  ]
  for (const [signs, why] of cases) assert.equal(awayNow({ ...here, ...signs }), why)
})

test('an update installs itself once nobody is here and nothing is at work', async () => {
  const { now, system, quiet, asked, saved, installs } = computer()
  const { look, failed } = quiet()
  const usual = { ...now }
  const freeze = '/api/move/freeze'
  async function stays(signs: Partial<typeof now>) {
    Object.assign(now, usual, signs)
    system.setIdle(now.idle)
    assert.equal(await look(), false, JSON.stringify(signs))
  }
  for (const here of [{ idle: 599 }, { idle: undefined }, { busy: 'move' }, { typedAt: now.time - 29_000 }])
    await stays(here)
  assert.equal(asked.length, 0, 'no server is asked while somebody is here')
  for (const [route, answer] of [
    [freeze, { busy: '', what: 'sign-in' }],
    [freeze, 503],
    [`${CLOUD}/api/live/call`, { call: {} }],
    ['/api/updates/hold', 409],
  ] as const)
    await stays({ answers: { ...usual.answers, [route]: answer } })
  // They come back while the servers answer.
  await stays({ asked: () => system.setIdle(0) })
  assert.deepEqual([saved(), installs()], [undefined, 0])

  Object.assign(now, usual)
  system.setIdle(now.idle)
  asked.length = 0
  now.typedAt = now.time + MINUTE // Before the clock was set back.
  assert.deepEqual(await Promise.all([look(), look()]), [true, true])
  assert.equal(installs(), 1)
  const [call, hold] = ['GET /api/live/call', 'POST /api/updates/hold']
  assert.deepEqual(asked.splice(0), [`GET ${freeze}`, call, `GET ${CLOUD}/api/live/call unasked`, hold])
  assert.deepEqual(saved(), { v: 1, from: '1.0.0', to: '2.0.0', tries: 1, at: now.time, window: true })
  failed()
  failed()
  assert.deepEqual(asked.splice(0), ['DELETE /api/updates/hold'])
  assert.deepEqual(saved(), { v: 1, from: '1.0.0', to: '2.0.0', tries: 1 })
  now.asleep = true
  await look()
  assert.ok(!asked.some((url) => url.includes(CLOUD)), 'a question would wake it')
})

test('closed, the window stays so after the update, and the person reads once what came', async () => {
  const { now, system, window, quiet, launch, saved } = computer()
  window.hide()
  system.setIdle(30)
  const { look } = quiet()
  assert.equal(await look(), false)
  now.time += 2 * MINUTE
  assert.equal(await look(), true)
  now.time += 20_000
  const first = launch('2.0.0')
  assert.deepEqual([first.isHiddenStart, first.updated()], [true, '2.0.0'])
  const second = launch('2.0.0')
  assert.deepEqual([second.isHiddenStart, second.updated()], [false, '2.0.0'])
  second.seen()
  assert.deepEqual([launch('2.0.0').updated(), saved()], [undefined, null])
})

test('what comes back three times on the old version waits for the person', async () => {
  const { now, quiet, launch, installs } = computer()
  for (let tries = 0; tries < 4; tries += 1) await quiet().look()
  assert.equal(installs(), 3)
  assert.equal(quiet().promises('2.0.0'), false)
  assert.equal(launch().isHiddenStart, false)
  now.newest = '2.1.0'
  assert.equal(await quiet().look(), true)
})
