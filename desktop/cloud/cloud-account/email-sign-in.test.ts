import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, type TestContext, test } from 'node:test'
import { accountInWorld } from '../../../test/support/signed-in.ts'

const ANA = 'ana@example.com'
let made: Awaited<ReturnType<typeof accountInWorld>>
beforeEach(async (t) => {
  made = await accountInWorld(t as TestContext)
  await made.account.start()
})
const mailed = (): string[] =>
  readFileSync(join(made.hosted.dataDir, 'mail.log'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line).code)
const wrongOf = (code = '') => (code === '11111111' ? '22222222' : '11111111')
const answers = (status: number, body: object) =>
  made.hosted.wish({ wishes: [{ at: 'POST ', answer: { status, body } }] })
const signInAsks = () => made.asked().filter((line) => line.includes('/sign-in/')).length

test('the code from the person’s mail signs this computer in, once', async () => {
  const { account, clock, file, pages } = made
  const now = clock.now()
  const sent = { outcome: 'sent', email: ANA, expiresAt: now + 600_000, resendAt: now + 30_000, signupOpen: true }
  assert.deepEqual(await account.emailStart(' Ana@Example.COM '), sent)
  assert.equal(account.state().status, 'signed-out')
  const [code = ''] = mailed()
  const typed = [code, `${code.slice(0, 4)} ${code.slice(4)}`]
  const verified = await Promise.all(typed.map(account.emailVerify))
  assert.deepEqual(
    verified.map(({ outcome }) => outcome),
    ['signed-in', 'signed-in'],
  )
  assert.deepEqual([account.state().status, pages], ['connected', []])
  assert.equal((file.record as { account: { email: string } }).account.email, ANA)

  const before = signInAsks()
  assert.deepEqual(await account.emailVerify(code), { outcome: 'expired' })
  assert.deepEqual(await account.emailStart(ANA), { outcome: 'blocked', reason: 'signed-in' })
  assert.equal(signInAsks(), before)
})

test('four wrong codes leave tries, the fifth ends them, and what is no code uses none', async () => {
  const { account, clock } = made
  await account.emailStart(ANA)
  const [code] = mailed()
  for (const triesLeft of [4, 3, 2, 1]) {
    assert.deepEqual(await account.emailVerify(wrongOf(code)), { outcome: 'wrong-code', triesLeft })
    assert.deepEqual(await account.emailVerify('1234 567'), { outcome: 'wrong-code', triesLeft })
  }
  assert.deepEqual(await account.emailVerify(wrongOf(code)), { outcome: 'expired' })
  assert.deepEqual(await account.emailVerify(code), { outcome: 'expired' })

  await account.emailStart(ANA)
  await clock.pass(600_000)
  const before = signInAsks()
  assert.deepEqual([await account.emailVerify(mailed().at(-1)), signInAsks()], [{ outcome: 'expired' }, before])
})

test('a code outlives failed starts for its own address, and none for another', async () => {
  const { account, hosted } = made
  await account.emailStart(ANA)
  answers(429, {})
  assert.deepEqual(await account.emailStart(ANA), { outcome: 'rate-limited' })
  hosted.wish({})
  assert.equal((await account.emailVerify(mailed()[0])).outcome, 'signed-in')
  await account.signOut()

  await account.emailStart(ANA)
  answers(429, {})
  await account.emailStart('bo@example.com')
  hosted.wish({})
  assert.deepEqual(await account.emailVerify(mailed()[1]), { outcome: 'expired' })

  // Of two starts at once the one begun last holds, whichever is answered first.
  hosted.wish({ wishes: [{ at: 'POST ', times: 1, after: 1_000 }] })
  const first = account.emailStart(ANA)
  const second = account.emailStart('bo@example.com')
  await made.clock.pass(1_000)
  assert.deepEqual([(await first).outcome, (await second).outcome], ['failed', 'sent'])
})

test('a token that nobody wants any more is ended at the service, and nobody is signed in', async () => {
  const { account, hosted, clock, file } = made
  await account.emailStart(ANA)
  hosted.wish({ wishes: [{ at: 'POST ', after: 1_000 }] })
  const verified = account.emailVerify(mailed()[0])
  await clock.pass(0)
  account.emailCancel()
  await clock.pass(1_000)
  assert.deepEqual([await verified, file.record, account.state().status], [{ outcome: 'failed' }, null, 'signed-out'])
  assert.equal(made.asked().at(-1), 'DELETE session')

  hosted.wish({})
  await account.begin()
  assert.deepEqual(await account.emailStart(ANA), { outcome: 'blocked', reason: 'connecting' })
  await account.cancel()
  assert.equal((await account.emailStart(ANA)).outcome, 'sent')
  // The disk takes nothing.
  Object.defineProperty(file, 'record', { get: () => null, set: (record) => assert.equal(record, null) })
  assert.deepEqual(await account.emailVerify(mailed().at(-1)), { outcome: 'failed' })
  assert.deepEqual([account.state().status, made.asked().at(-1)], ['signed-out', 'DELETE session'])
})

test('each refusal is one word, and a page in between never speaks for the service', async () => {
  const { account, hosted } = made
  const started: [number, object, string][] = [
    [403, { error: 'sso' }, 'sso'],
    [404, { error: 'unsupported' }, 'browser'],
    [404, { error: 'newer_word' }, 'failed'],
    [400, { error: 'invalid_request' }, 'invalid-email'],
    [200, { cloudContractVersion: 1, attempt: 'short', expiresIn: 600 }, 'failed'],
  ]
  for (const [status, body, outcome] of started) {
    answers(status, body)
    assert.deepEqual(await account.emailStart(ANA), { outcome })
  }
  const verified: [number, string, string][] = [
    [410, 'newer_word', 'expired'],
    [403, 'two_factor', 'two-factor'],
    [403, 'signup_closed', 'signup-closed'],
    [403, 'device_limit', 'device-limit'],
    [429, 'newer_word', 'rate-limited'],
    [200, 'no token', 'failed'],
  ]
  for (const [status, error, outcome] of verified) {
    hosted.wish({})
    await account.emailStart(ANA)
    answers(status, { error })
    assert.deepEqual(await account.emailVerify('12345678'), { outcome })
    assert.deepEqual(await account.emailVerify('12345678'), { outcome: 'expired' })
  }
  for (const [proxy, outcome] of [
    [404, 'browser'],
    [403, 'failed'],
    [429, 'failed'],
  ] as const) {
    hosted.wish({ wishes: [{ at: 'POST ', answer: { proxy } }] })
    assert.deepEqual(await account.emailStart(ANA), { outcome })
  }
  for (const address of ['', 'ana', '@example.com', 'ana@example', 'a na@example.com', 7]) {
    assert.deepEqual(await account.emailStart(address), { outcome: 'invalid-email' })
  }
})
