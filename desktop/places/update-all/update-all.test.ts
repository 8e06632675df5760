import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { madeUpMachine } from './made-up-machine.ts'
import { type ServerSurvey, serverPlan } from './survey.ts'
import { openUpdateAll } from './update-all.ts'

test('a server gets the release that it names itself, or the first reason why it keeps its own', () => {
  const check = { current: '0.0.8', latest: '0.0.9', available: true, command: 'npx it' }
  const status = { mode: 'button', current: '0.0.8' }
  const kept = (why: string, more = {}) => ({ updates: false, why, current: '0.0.8', latest: '0.0.9', ...more })
  const cases: [ServerSurvey, object][] = [
    [
      { reach: 'ok', check, status },
      { updates: true, current: '0.0.8', latest: '0.0.9', activeTurns: 0 },
    ],
    [{ reach: 'signed-out' }, { updates: false, why: 'signed-out' }],
    [{ reach: 'ok' }, { updates: false, why: 'by-hand' }],
    [
      { reach: 'ok', check: { ...check, available: false } },
      { updates: false, why: 'up-to-date', current: '0.0.8' },
    ],
    [{ reach: 'ok', check, adminOnly: true }, kept('admin-only')],
    [{ reach: 'ok', check }, kept('by-hand', { command: 'npx it' })],
    [{ reach: 'ok', check, status: { ...status, mode: 'held', run: { outcome: 'running' } } }, kept('updating')],
    [{ reach: 'ok', check, status: { ...status, mode: 'held' } }, kept('held')],
    [
      { reach: 'ok', check, status: { ...status, mode: 'none', command: 'pull' } },
      kept('by-hand', { command: 'pull' }),
    ],
    [{ reach: 'ok', check, status: { ...status, retryAt: 101 } }, kept('too-soon')],
  ]
  for (const [survey, plan] of cases) assert.deepEqual(serverPlan(survey, 100), plan)
})

test('a page can have nothing updated but what was looked at, where it was looked at', async () => {
  const clock = createMadeUpClock()
  const [office, here] = [madeUpMachine({}, clock.now), madeUpMachine()]
  let saved = [
    { id: 'office', origin: office.origin },
    { id: 'open', origin: 'http://zelk.example' },
  ]
  const all = openUpdateAll({ servers: () => saved, fetch: office.fetch, here, changed() {}, clock })
  assert.deepEqual(all.start(['office'], true, []).rows, {})
  await clock.pass(0)

  const { servers, app } = await all.survey(true)
  assert.deepEqual([servers.map(({ plan }) => plan.updates), app], [[true, false], null])
  assert.ok(!JSON.stringify(servers).includes('zelk.example'))
  assert.equal(office.asked.length, 3)
  const before = saved
  saved = [{ id: 'office', origin: 'https://another.example' }]
  all.start(['office'], false, ['office'])
  await clock.pass(0)
  assert.equal(office.asked.length, 3)

  saved = before
  office.instead['POST updates/server'] = () => Response.json({}, { status: 429 })
  all.start(['office', 'open'], false, [])
  await clock.pass(0)
  assert.deepEqual(Object.keys(all.view().rows), ['office'])
  // It took a newer one by itself meanwhile.
  office.version = office.latest = '0.0.10'
  await all.retry('office')
  await clock.pass(0)
  assert.equal(all.view().rows.office?.version, '0.0.10')
})
