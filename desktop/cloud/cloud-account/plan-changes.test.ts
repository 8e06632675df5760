import assert from 'node:assert/strict'
import { beforeEach, type TestContext, test } from 'node:test'
import { accountInWorld } from '../../../test/support/signed-in.ts'
import { cancelSurvey } from './plan-renewal.ts'

const MONTH_MS = 30 * 86_400_000
let made: Awaited<ReturnType<typeof accountInWorld>>
let until: number

/** Somebody who pays for the plan of their Cloud. */
beforeEach(async (t) => {
  made = await accountInWorld(t as TestContext)
  await made.signIn()
  const { account, hosted, clock } = made
  until = clock.now() + MONTH_MS
  hosted.accounts().setPlan(account.state().account?.id ?? '', { tier: 'pro', until })
  await account.refresh()
  made.pages.length = 0
})
type Answer = { readonly status: number; readonly body?: unknown } | { readonly proxy: number }
const answers = (at: string, answer: Answer) =>
  made.hosted.wish({ wishes: [{ at: `POST /api/cloud/desktop/${at}`, answer }] })
/** What was asked meanwhile, such as "POST feedback". */
async function askedDuring<Result>(run: () => Promise<Result>): Promise<[Result, string[]]> {
  const before = made.asked().length
  const result = await run()
  return [result, made.asked().slice(before)]
}

test('a cancelled plan runs to its end, and the person may think again', async () => {
  const { account } = made
  const id = account.state().clouds?.[0]?.id
  const survey = { answer: 'price', expected: ' Too much. ', improve: '', cloudId: 'other' }
  const [cancelled, asks] = await askedDuring(() => account.cancelPlan(survey))
  const renewal = { trial: false, cancelled: true, renewsAt: null, endsAt: until, keptDays: 30 }
  assert.deepEqual(cancelled, { outcome: 'cancelled', renewal, surveyed: true, state: account.state() })
  assert.deepEqual(asks, ['POST feedback', `POST clouds/${id}/cancel`, 'GET session'])
  assert.deepEqual(account.state().renewal, renewal)
  const [kept, keepAsks] = await askedDuring(() => account.keepPlan())
  assert.deepEqual([kept.outcome, account.state().renewal?.cancelled], ['kept', false])
  assert.deepEqual(keepAsks, [`POST clouds/${id}/keep`, 'GET session'])

  answers('feedback', { status: 500 })
  const unheard = await account.cancelPlan({ improve: 'Tell me sooner.' })
  assert.deepEqual([unheard.outcome, 'surveyed' in unheard && unheard.surveyed], ['cancelled', false])
})

test('a cancel that nobody answered counts as done if the session shows it', async () => {
  const { account, hosted } = made
  const cancel = { at: `POST /api/cloud/desktop/clouds/${account.state().clouds?.[0]?.id}/` }
  hosted.wish({ wishes: [{ ...cancel, fate: 'lost' }] })
  const cancelled = await account.cancelPlan()
  assert.deepEqual([cancelled.outcome, account.state().renewal?.cancelled], ['cancelled', true])
  assert.equal('renewal' in cancelled && cancelled.renewal?.endsAt, until)
  hosted.wish({ wishes: [{ ...cancel, answer: { proxy: 502 } }] })
  assert.equal((await account.keepPlan()).outcome, 'failed')
  // The plan may have been kept elsewhere since the session was read.
  hosted.wish({ wishes: [{ answer: { proxy: 502 } }] })
  assert.equal((await account.cancelPlan()).outcome, 'failed')
})

test('a refused cancel changes nothing, and an older service does it on its own page', async () => {
  const { account, pages, hosted } = made
  const cases: [number, string, string, number][] = [
    [404, 'not_found', 'failed', 1],
    [409, 'not_renewable', 'failed', 1],
    [403, 'forbidden', 'failed', 0],
    [502, 'provider_error', 'failed', 0],
    [404, 'Not found.', 'browser', 0],
    [501, 'unsupported', 'browser', 0],
  ]
  for (const [status, error, outcome, reads] of cases) {
    answers('clouds/', { status, body: { error } })
    const [result, asks] = await askedDuring(() => account.cancelPlan({}))
    assert.deepEqual([result.outcome, asks.length], [outcome, 1 + reads], error)
  }
  assert.deepEqual(pages, Array(2).fill(`${hosted.origin}/cloud/personal/billing`))
  hosted.accounts().setPlan(account.state().account?.id ?? '', undefined)
  await account.refresh()
  const [result, asks] = await askedDuring(() => account.cancelPlan({ answer: 'price' }))
  assert.deepEqual([result.outcome, asks], ['failed', []])
})

test('a survey is sent whole, or not at all', () => {
  const long = 'x'.repeat(2_001)
  const cases: [unknown, object | undefined][] = [
    [
      { answer: 'broken', expected: ' a ', improve: ' b ' },
      { answer: 'broken', expected: 'a', improve: 'b' },
    ],
    [
      { answer: null, expected: 'only words' },
      { answer: 'other', expected: 'only words' },
    ],
    [{ answer: 'later', expected: 7, improve: ['no'] }, { answer: 'later' }],
    [{ answer: 'keep', expected: 'words' }, undefined],
    [{ answer: 'price', expected: long }, undefined],
    [
      { answer: 'price', expected: ` ${long.slice(1)} ` },
      { answer: 'price', expected: long.slice(1) },
    ],
    [{ answer: null, expected: '  ' }, undefined],
    ['price', undefined],
    [[], undefined],
    [null, undefined],
  ]
  for (const [given, sent] of cases) assert.deepEqual(cancelSurvey(given), sent, JSON.stringify(given)?.slice(0, 60))
})

test('a bigger plan is bought for the price that was shown, once', async () => {
  const { account, clock } = made
  const unconfirmed = { outcome: 'refused', code: 'confirmation_required' }
  const [refused, none] = await askedDuring(() => account.upgrade('max', 'app_usage'))
  assert.deepEqual([refused, none], [unconfirmed, []])
  const prices = { trial: false, price: 9_900, chargeNow: 5_000, tax: 0 }
  const dates = { nextBillingAt: until, expiresAt: clock.now() + 600_000 }
  const preview = { plan: 'max', from: 'pro', ...prices, ...dates }
  assert.deepEqual(await account.upgradePreview('max', 'app_usage'), { outcome: 'preview', preview })
  assert.deepEqual(await account.upgrade('starter', 'app_usage'), unconfirmed)
  assert.deepEqual(await account.upgrade('max', 'app_usage'), { outcome: 'upgraded', tier: 'max' })
  assert.equal(account.state().entitlement?.tier, 'max')
  assert.deepEqual(await account.upgrade('max', 'app_usage'), unconfirmed)
  for (const [plan, source] of [
    ['gold', 'app_usage'],
    ['max', 'somewhere'],
  ]) {
    await assert.rejects(account.upgradePreview(plan, source), /^Error: Invalid Cloud upgrade/)
  }
})

test('an upgrade’s price grows old, and each refusal has its word', async () => {
  const { account, clock, pages, hosted } = made
  const preview = () => account.upgradePreview('max', 'app_room')
  await preview()
  await clock.pass(600_000)
  assert.equal((await account.upgrade('max', 'app_room')).outcome, 'refused')

  const previews: [Answer, string][] = [
    [{ status: 409, body: { error: 'price_changed' } }, 'refused'],
    [{ status: 202, body: { cloudContractVersion: 1, status: 'pending' } }, 'settled'],
    [{ status: 200, body: { cloudContractVersion: 1, tier: 'pro', price: 1 } }, 'failed'],
    [{ status: 503, body: { error: 'temporarily_unavailable' } }, 'browser'],
    [{ status: 404, body: {} }, 'browser'],
    [{ proxy: 404 }, 'failed'],
  ]
  for (const [answer, outcome] of previews) {
    answers('upgrade/preview', answer)
    assert.equal((await preview()).outcome, outcome, JSON.stringify(answer))
  }
  assert.deepEqual(pages, Array(2).fill(`${hosted.origin}/cloud`))
  const changes: [Answer, string][] = [
    [{ status: 402, body: { error: 'payment_failed' } }, 'refused'],
    [{ status: 502, body: { error: 'provider_error' } }, 'failed'],
    [{ status: 504, body: {} }, 'unconfirmed'],
    [{ proxy: 502 }, 'unconfirmed'],
  ]
  for (const [answer, outcome] of changes) {
    hosted.wish({})
    await preview()
    answers('upgrade', answer)
    const [result, asks] = await askedDuring(() => account.upgrade('max', 'app_room'))
    assert.deepEqual([result.outcome, asks], [outcome, ['POST upgrade', 'GET session']])
  }
})

test('My Cloud gets more room where the service can give it', async () => {
  const { account } = made
  assert.deepEqual([await account.roomNotNow('room-1'), await account.restartNow()], [true, 'current'])
  assert.deepEqual(await account.growDisk(20), { supported: true, disk: { gb: 20, maxGb: 100 } })
  assert.deepEqual(await account.growDisk(200), { supported: true, refused: true })
  await assert.rejects(account.growDisk(0), /Invalid Cloud disk size/)
  answers('', { proxy: 404 })
  assert.deepEqual([await account.roomNotNow('room-1'), await account.restartNow()], [false, 'failed'])
  assert.deepEqual(await account.growDisk(20), { supported: false })
  answers('', { status: 200, body: { state: 'sideways', disk: { gb: 0, maxGb: 100 } } })
  assert.equal(await account.restartNow(), 'failed')
  await assert.rejects(account.growDisk(20), /Invalid Cloud disk response/)
})
