import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { accountInWorld } from '../../../test/support/signed-in.ts'
import { createMadeUpAccount, ends } from './made-up-service.ts'

const MINUTE_MS = 60_000
const DAY_MS = 1_440 * MINUTE_MS

/** Somebody without a Cloud. */
async function newcomer(t: TestContext, signedIn = true) {
  const made = await accountInWorld(t, [])
  if (signedIn) await made.signIn()
  else await made.account.start()
  made.pages.length = 0
  const posts = () => made.asked().filter((line) => line === 'POST checkout').length
  const answers = (status: number, body: unknown) =>
    made.hosted.wish({ wishes: [{ at: 'POST ', answer: { status, body } }] })
  return { ...made, posts, answers }
}

test('a plan is paid for in the browser, and theirs once the session says so', async (t) => {
  const { account, hosted, clock, pages, posts } = await newcomer(t)
  const presses = [account.checkout('pro', 'app_menu'), account.checkout('pro', 'app_menu')] as const
  const [{ outcome, state }] = await Promise.all(presses)
  assert.deepEqual([pages.length, posts()], [1, 1])
  const shown = { plan: 'pro', startedAt: clock.now(), link: true }
  assert.deepEqual([outcome, state.checkout, clock.waits()], ['opened', shown, [3_000]])
  assert.doesNotMatch(JSON.stringify(account.state()), /payments/)
  assert.deepEqual([account.checkoutLink(), account.checkoutPending()], [pages[0], true])
  await clock.pass(3_000)
  assert.deepEqual(clock.waits(), [3_000])
  // What the page says of the plan counts for nothing.
  assert.equal((await account.reopenCheckout('max', 'app_card')).outcome, 'opened')
  assert.deepEqual([pages[1], posts()], [pages[0], 1])

  const { id = '', email = '' } = account.state().account ?? {}
  await hosted.checkouts().paid({ id, email, version: 0 }, 'pro')
  const { entitlement, machine } = await account.refresh()
  assert.deepEqual([entitlement?.tier, machine?.status], ['pro', 'ready'])
  account.checkoutDone()
  assert.equal(account.state().checkout?.done, true)
  await clock.pass(DAY_MS)
  assert.deepEqual([account.state().checkout, account.checkoutLink()], [undefined, undefined])
})

test('whoever isn’t signed in approves this computer first, and the browser leads them on', async (t) => {
  const { account, clock, pages, posts, post } = await newcomer(t, false)
  const { outcome, state } = await account.checkout('pro', 'app_card')
  const checkout = { plan: 'pro', startedAt: clock.now(), signIn: true }
  assert.deepEqual([outcome, state.status, state.checkout], ['signing-in', 'connecting', checkout])
  assert.match(pages[0] ?? '', /\?code=[\w-]+&next=checkout&plan=pro&src=app_card$/)
  await post('/cloud/desktop/device', { code: state.enrollment?.userCode, email: 'ana@example.com' })
  await clock.pass(5_000)
  assert.deepEqual([account.state().status, account.state().checkout], ['connected', checkout])
  assert.deepEqual([pages.length, posts()], [1, 0])

  await account.reopenCheckout('max', 'app_menu')
  await account.reopenCheckout('max', 'app_menu')
  assert.deepEqual([posts(), account.state().checkout?.plan, pages[2]], [1, 'pro', pages[1]])
  await account.signOut()
  assert.equal(account.state().checkout, undefined)

  // Nothing is left of a purchase whose sign-in came to nothing.
  const again = await account.checkout('pro', 'app_card')
  await post('/cloud/desktop/device', { code: again.state.enrollment?.userCode })
  await clock.pass(5_000)
  assert.deepEqual([account.state().message, account.state().checkout], ['enrollment-ended', undefined])
})

test('after the sign-in nobody buys what they have, and a service without offers sells on its own page', async (t) => {
  const { account, hosted, clock, pages, post } = await newcomer(t, false)
  const { id } = hosted.accounts().of('ana@example.com')
  hosted.accounts().setPlan(id, { tier: 'team', until: clock.now() + DAY_MS })
  const { enrollment } = (await account.checkout('pro', 'app_card')).state
  await post('/cloud/desktop/device', { code: enrollment?.userCode, email: 'ana@example.com' })
  await clock.pass(5_000)
  assert.deepEqual([account.state().status, account.state().checkout, pages.length], ['connected', undefined, 1])

  const old = createMadeUpAccount()
  old.answers['POST checkout'] = ends.refusal(404, 'not_found')
  await old.account.start()
  await old.account.checkout('max', 'app_card')
  await old.clock.pass(5_000)
  assert.match(old.pages[1] ?? '', /\/cloud\?checkout=start&plan=max&src=app_card$/)
  assert.equal(old.account.state().checkout?.link, true)
})

test('each refusal is one word, and opens nothing', async (t) => {
  const { account, hosted, pages, answers, asked } = await newcomer(t)
  const cases: [number, object, string, number][] = [
    [409, {}, 'conflict', 1],
    [401, { error: 'invalid_token' }, 'failed', 1],
    [429, {}, 'rate-limited', 0],
    [503, {}, 'failed', 0],
    [200, { cloudContractVersion: 1, url: 'https://evil.example/pay' }, 'failed', 0],
    [200, { url: 'https://checkout.payments.example/pay' }, 'failed', 0],
  ]
  for (const [status, body, outcome, reads] of cases) {
    answers(status, body)
    const before = asked().length
    assert.equal((await account.checkout('pro', 'app_card')).outcome, outcome)
    assert.equal(asked().length - before, 1 + reads, `${status}`)
  }
  hosted.wish({ wishes: [{ at: 'POST ', answer: { proxy: 409 } }] })
  assert.equal((await account.checkout('pro', 'app_card')).outcome, 'failed')
  assert.deepEqual([pages, account.state().checkout], [[], undefined])
  await assert.rejects(account.checkout('pro', 'app_website'), /^Error: Invalid Cloud checkout/)
  await assert.rejects(account.checkout('Pro <b>', 'app_card'), /^Error: Invalid Cloud checkout/)
  await assert.rejects(account.interest('other' as 'another_cloud'), /^Error: Invalid Cloud interest/)
  hosted.wish({})
  await account.interest('another_cloud')
})

test('a browser that takes its time brings no purchase into the next sign-in', async (t) => {
  const { account, pages, clock } = await newcomer(t)
  const { push } = pages
  pages.push = () => {
    pages.push = push
    void account.signOut().then(() => account.begin())
    return 1
  }
  const bought = await account.checkout('pro', 'app_card')
  assert.deepEqual([bought.outcome, account.state().checkout], ['failed', undefined])
  await clock.pass(1)
  // The sign-in goes on asking whether it was approved.
  assert.deepEqual([account.state().status, clock.waits()], ['connecting', [4_999]])
})

test('a checkout that is still open after a restart is followed, until it is paid or grows old', async (t) => {
  const { account, hosted, clock, pages, posts } = await newcomer(t)
  const { id = '', email = '' } = account.state().account ?? {}
  hosted.checkouts().start({ id, email, version: 0 }, { plan: 'starter', source: 'app_card' })
  const { checkout } = await account.refresh()
  assert.deepEqual([checkout, clock.waits()], [{ plan: 'starter', startedAt: clock.now() }, [3_000]])
  await clock.pass(30 * MINUTE_MS)
  assert.deepEqual([account.state().checkout, account.checkoutPending()], [checkout, false])
  assert.ok((clock.waits()[0] ?? 0) > MINUTE_MS, 'nobody watches a checkout for ever')
  await account.reopenCheckout('pro', 'app_card')
  assert.deepEqual([posts(), pages.length, account.state().checkout?.plan], [1, 1, 'starter'])
})

test('what may be bought is told without a sign-in, and asked for rarely', async (t) => {
  const { account, hosted, clock, asked, signIn } = await newcomer(t, false)
  const config = '/api/public/config'
  const asks = () => asked().filter((line) => line.includes(config)).length
  const answer = (status: number, body: object) =>
    hosted.wish({ wishes: [{ at: `GET ${config}`, answer: { status, body } }] })
  answer(503, {})
  assert.deepEqual([await account.offer(), await account.offer(), asks()], [undefined, undefined, 1])
  await clock.pass(30_000)
  hosted.wish({})
  const [offer] = await Promise.all([account.offer(), account.offer()])
  assert.deepEqual([offer?.recommended, offer?.plans[0]?.trialDays, asks()], ['pro', 7, 2])
  await clock.pass(10 * MINUTE_MS)
  answer(404, {})
  assert.deepEqual(await account.offer(), { plans: [], recommended: '', signInOnly: true })
  await clock.pass(10 * MINUTE_MS)
  hosted.wish({})

  await signIn()
  assert.deepEqual([await account.offer(), asks()], [account.state().offer, 3])
  // Somebody who pays has no offer of their own, and is no new customer.
  const { id = '' } = account.state().account ?? {}
  hosted.accounts().setPlan(id, { tier: 'pro', until: clock.now() + DAY_MS })
  await account.refresh()
  const { plans = [], creditUsd, refundDays } = (await account.offer()) ?? {}
  assert.deepEqual([plans.length, plans[0]?.trialDays, creditUsd, refundDays], [4, undefined, undefined, 14])
})
