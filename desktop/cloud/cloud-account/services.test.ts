import assert from 'node:assert/strict'
import { beforeEach, type TestContext, test } from 'node:test'
import { accountInWorld } from '../../../test/support/signed-in.ts'

type Made = Awaited<ReturnType<typeof accountInWorld>>
let made: Made

beforeEach(async (t) => {
  made = await accountInWorld(t as TestContext)
})
/** What the service answers to everything that is posted from now on. */
const answers = (status: number, body: unknown) =>
  made.hosted.wish({ wishes: [{ at: 'POST ', answer: { status, body } }] })
const inBetween = (status: number) => made.hosted.wish({ wishes: [{ at: 'POST ', answer: { proxy: status } }] })

test('a sign-in brings its services, whose tokens go to the service’s own address alone', async () => {
  const { account, hosted, signIn, clock } = made
  const asks = ['xResearchAccess', 'pagesAccess', 'connectedAppsAccess'] as const
  await account.start()
  for (const ask of asks) assert.equal(await account[ask](), null)
  await signIn()
  assert.equal(await account.xResearchAccess(), null)
  hosted.accounts().setPlan(account.state().account?.id ?? '', { tier: 'pro', until: clock.now() + 1_000 })
  for (const ask of asks) assert.match((await account[ask]())?.url ?? '', /^https:/)

  const pages = { cloudContractVersion: 1, ...(await account.pagesAccess()) }
  const research = await account.xResearchAccess()
  const apps = { ...pages, installationId: 'i1', token: 'a'.repeat(64) }
  const bad = [
    ['pagesAccess', { ...pages, url: 'https://other.example/pages' }],
    ['pagesAccess', { ...pages, token: research?.token }],
    ['xResearchAccess', { ...pages, token: 'short' }],
    ['connectedAppsAccess', { ...apps, url: 'http://apps.example' }],
    ['connectedAppsAccess', { ...apps, token: 'short' }],
    ['pagesAccess', { ...pages, cloudContractVersion: 2 }],
  ] as const
  for (const [ask, answer] of bad) {
    answers(200, answer)
    await assert.rejects(account[ask](), /^Error: Invalid Cloud .* response\.$/)
  }
  answers(200, { ...apps, url: 'https://apps.example/' })
  assert.equal((await account.connectedAppsAccess())?.url, 'https://apps.example/')
  answers(402, { error: 'subscription_inactive' })
  await assert.rejects(account.pagesAccess(), { status: 402 })
  inBetween(404)
  assert.equal(await account.pagesAccess(), null)
  account.quiesce()
  for (const ask of asks) await assert.rejects(account[ask](), /Another account is taking over/)
})

test('a report counts as told only once the service took it', async () => {
  const { account, machines, signIn } = made
  const installation = 'i'.repeat(22)
  const reports = [
    () => account.reportMove({ installation }),
    () => account.reportKept({ installation }),
    () => account.reportMoveStatus({ v: 1, phase: 'copying' }),
  ]
  await account.start()
  for (const report of reports) assert.equal(await report(), false)
  await signIn()
  for (const report of reports) assert.equal(await report(), true)
  const origin = machines[0]?.origin ?? ''
  assert.deepEqual([await account.movedTo(origin), await account.movedTo('https://a.example')], ['live', 'unknown'])
  answers(200, { cloudContractVersion: 1, state: 'sold' })
  assert.equal(await account.movedTo(origin), undefined)
  answers(404, { error: 'not_found' })
  assert.deepEqual([await reports[0]?.(), await account.movedTo(origin)], [false, undefined])
  inBetween(404)
  for (const ask of [...reports, () => account.movedTo(origin)]) await assert.rejects(ask(), { status: 404 })
})

test('the person’s word on product news reaches the service with an account or without, also while another account takes over', async () => {
  const { account, hosted, signIn, clock } = made
  await account.start()
  await assert.rejects(account.updatesConsent(), /Sign in to Zelk Cloud first/)
  const about = { installId: 'i1', textVersion: '2026-10-23' }
  const receipt = await account.updatesConsentByEmail({ ...about, email: 'ana@example.com' })
  await account.withdrawUpdatesConsent({ status: 'withdrawn', receipt })
  const unknown = account.withdrawUpdatesConsent({ status: 'withdrawn', receipt: 'r'.repeat(43) })
  await assert.rejects(unknown, { status: 404, code: 'unknown_receipt' })
  assert.ok(hosted.asked().every(({ who }) => who === 'nobody'))

  await signIn()
  assert.deepEqual(await account.updatesConsent(), { cloudContractVersion: 1, consent: null })
  answers(200, { cloudContractVersion: 1, consent: { status: 'declined' } })
  await assert.rejects(account.recordUpdatesConsent('opted_in', about.textVersion), /Invalid Cloud consent response/)
  hosted.wish({ wishes: [{ at: 'POST ', after: 5_000 }] })
  const recorded = account.recordUpdatesConsent('opted_in', about.textVersion)
  account.quiesce()
  await clock.pass(5_000)
  await recorded
})
