import assert from 'node:assert/strict'
import { test } from 'node:test'
import { settle } from '../../../test/support/made-up-clock.ts'
import { createMadeUpAccount, DAY_MS, ends, token, told } from './made-up-service.ts'
import { createServiceRequests } from './service-requests.ts'

const PAID = { plan: 'max', status: 'active', expiresAt: 20 * DAY_MS, version: 1 }
const QUARTER_MS = 900_000

async function signedIn(options?: Parameters<typeof createMadeUpAccount>[0]) {
  const made = createMadeUpAccount(options)
  made.file.record = made.grant
  await made.account.start()
  made.states.length = 0
  made.asked.length = 0
  return made
}

test('the person approves on the service’s page, and only then somebody is signed in', async () => {
  const { account, clock, states, asked, pages, answers, file } = createMadeUpAccount()
  assert.deepEqual(told([account.state()]), ['signed-out restoring'])
  await account.start()
  answers['POST token'] = ends.refusal(400, 'authorization_pending')
  const { enrollment } = await account.begin()
  assert.deepEqual(enrollment, { userCode: 'ABCDE-FGH23', expiresAt: 900_000 })
  assert.equal(pages[0]?.endsWith('/cloud/desktop?code=ABCDE-FGH23'), true)
  await clock.pass(5_000)
  // A proxy's page and the service's own troubles never end the wait.
  for (const end of [ends.page, ends.refusal(503, 'unavailable'), ends.nothing]) {
    answers['POST token'] = end
    await clock.pass(5_000)
  }
  assert.equal(account.state().status, 'connecting')
  answers['POST token'] = undefined
  await clock.pass(5_000)
  const { status, entitlement, account: who } = account.state()
  assert.deepEqual([status, entitlement?.plan, who?.email], ['connected', 'free', 'ana@example.com'])
  assert.deepEqual(asked.slice(-2), ['POST token', 'GET session (signed)'])
  assert.equal((file.record as { token: string }).token, token)
  assert.doesNotMatch(JSON.stringify(states), new RegExp(`${token}|ddddd`))
})

test('a sign-in that ends without a yes says how', async () => {
  const cases = [
    [ends.refusal(400, 'access_denied'), 'signed-out enrollment-ended'],
    [ends.refusal(400, 'invalid_request'), 'signed-out signin-failed'],
    [ends.refusal(400, 'authorization_pending'), 'signed-out enrollment-expired'],
  ] as const
  for (const [end, message] of cases) {
    const { account, clock, answers } = createMadeUpAccount()
    await account.start()
    answers['POST token'] = end
    await account.begin()
    await clock.pass(900_000)
    assert.deepEqual(told([account.state()]), [message])
  }
  const { account, answers, pages } = createMadeUpAccount()
  await account.start()
  answers['POST authorize'] = () => Response.json({ verificationUriComplete: 'https://evil.example/' })
  assert.deepEqual([told([await account.begin()]), pages], [['signed-out signin-failed'], []])
})

test('a token that can’t be saved, or that nobody wants any more, is ended at the service', async () => {
  const unsaved = createMadeUpAccount()
  await unsaved.account.start()
  unsaved.file.write = async (record) => {
    if (record) throw new Error('no keyring')
  }
  await unsaved.account.begin()
  await unsaved.clock.pass(5_000)
  assert.deepEqual(told([unsaved.account.state()]), ['signed-out signin-failed'])
  assert.equal(unsaved.asked.at(-1), 'DELETE session (signed)')
  assert.deepEqual(unsaved.lines, ['[cloud] the sign-in could not be saved: no keyring'])

  // While the service answers, and while that is saved.
  for (const moment of ['answer', 'save']) {
    const { account, clock, answers, asked, file, grant } = createMadeUpAccount()
    const late = Promise.withResolvers<void>()
    const { write } = file
    if (moment === 'answer') {
      const { origin: _, token: accessToken, ...identity } = grant
      answers['POST token'] = () => late.promise.then(() => Response.json({ ...identity, accessToken }))
    } else
      file.write = async (record) => {
        if (record) await late.promise
        return write(record)
      }
    await account.start()
    await account.begin()
    await clock.pass(5_000)
    void account.cancel()
    late.resolve()
    await settle()
    await settle()
    assert.deepEqual(told([account.state()]), ['signed-out'], moment)
    assert.equal(asked.filter((route) => route.startsWith('DELETE')).length, 1, moment)
    assert.ok(!asked.includes('GET session (signed)'))
  }
})

test('whoever is signed in isn’t kept waiting by a service that says nothing', async () => {
  const { account, clock, states, answers, file, session, grant } = createMadeUpAccount()
  file.record = grant
  const answer = Promise.withResolvers<Response>()
  answers['GET session'] = () => answer.promise
  const started = account.start()
  await clock.pass(3_000)
  answer.resolve(Response.json(session))
  await started
  assert.deepEqual(told(states), ['unavailable unreachable', 'connected'])
  assert.equal(states[0]?.account?.email, 'ana@example.com')
})

test('a paid plan outlasts troubles of the service for a quarter of an hour, and no malformed answer replaces it', async () => {
  const { account, clock, session, answers, file } = await signedIn()
  session.entitlement = PAID
  await account.refresh()
  assert.deepEqual((file.record as { planHint: unknown }).planHint, { tier: 'max', active: true })
  const failures = [ends.refusal(503, 'down'), ends.page, () => Response.json({ ...session, entitlement: {} })]
  for (const end of failures) {
    answers['GET session'] = end
    await account.refresh()
  }
  const { status, entitlement, checking } = account.state()
  assert.deepEqual([status, entitlement?.tier, checking], ['connected', 'max', true])
  await clock.pass(QUARTER_MS)
  const late = account.state()
  assert.deepEqual(told([late]), ['unavailable verification-expired'])
  assert.deepEqual([late.entitlement, late.lastPlan], [undefined, { tier: 'max', active: true }])
  answers['GET session'] = undefined
  await clock.pass(300_000)
  assert.equal(account.state().status, 'connected')
})

test('a paid plan lasts by the service’s clock, however far ahead this computer’s is', async () => {
  const { account, clock, session, answers } = await signedIn()
  await clock.pass(2 * DAY_MS)
  session.entitlement = { ...PAID, expiresAt: DAY_MS + 60_000 }
  answers['GET session'] = () => Response.json(session, { headers: { date: new Date(DAY_MS).toUTCString() } })
  assert.deepEqual(told([await account.refresh()]), ['connected'])
  answers['GET session'] = ends.nothing
  await clock.pass(61_000)
  assert.deepEqual(told([account.state()]), ['unavailable verification-expired'])
})

test('a clock that was months ahead for a moment ends no sign-in', async () => {
  const { account, clock, states, asked } = await signedIn()
  const { now } = clock
  Object.assign(clock, { now: () => now() + 90 * DAY_MS })
  assert.deepEqual(told([await account.refresh()]), ['reauth-required expired'])
  const before = [asked.length, states.length]
  await clock.pass(DAY_MS / 24)
  assert.deepEqual([asked.length, states.length], before)
  Object.assign(clock, { now })
  await clock.pass(60_000)
  assert.equal(account.state().status, 'connected')
})

test('only the service’s own word ends a sign-in, and then nothing asks again by itself', async () => {
  const { account, clock, answers, asked } = await signedIn()
  answers['GET session'] = () => Response.json({ error: 'invalid_origin' }, { status: 403 })
  await account.refresh()
  assert.equal(account.state().status, 'connected')
  answers['GET session'] = ends.refusal(401, 'invalid_token')
  assert.deepEqual(told([await account.refresh()]), ['reauth-required access-ended'])
  const before = asked.length
  await clock.pass(DAY_MS)
  assert.equal(account.freshen(), undefined)
  assert.deepEqual([asked.length, asked.includes('DELETE session (signed)')], [before, false])
})

test('the session is read at the pace of what happens, and five people who look at once make one read', async () => {
  const { account, clock, asked, answers } = await signedIn()
  assert.deepEqual(clock.waits(), [300_000])
  await clock.pass(20_000)
  assert.equal(account.freshen(), undefined)
  assert.deepEqual(clock.waits(), [40_000])
  await clock.pass(40_000)
  asked.length = 0
  await clock.pass(60_000)
  await Promise.all(Array.from({ length: 5 }, () => account.freshen()))
  assert.equal(asked.length, 1)
  answers['GET session'] = ends.refusal(503, 'down')
  const waits = []
  for (let failure = 1; failure <= 4; failure += 1) {
    await account.refresh()
    waits.push(clock.waits()[0])
  }
  assert.deepEqual(waits, [15_000, 30_000, 60_000, 120_000])
})

test('signing out leaves nothing, whatever the service says, and blocks a new sign-in only while the file is there', async () => {
  const { account, answers, file, asked } = await signedIn()
  answers['DELETE session'] = ends.page
  const { write } = file
  file.write = async () => Promise.reject(new Error('read-only'))
  assert.deepEqual(told([await account.signOut()]), ['unavailable signout-storage-failed'])
  asked.length = 0
  await account.begin()
  assert.deepEqual([asked, account.state().reset], [[], true])
  file.write = write
  assert.deepEqual(told([await account.signOut()]), ['signed-out signout-local-only'])
  assert.deepEqual([file.record, asked], [null, ['DELETE session (signed)']])
  assert.equal((await account.begin()).status, 'connecting')
})

test('signing in again shows one wait, and cancelling it opens no browser', async () => {
  for (const cancels of [false, true]) {
    const { account, answers, states, pages } = await signedIn()
    await assert.rejects(account.signInAgain(), /still signed in/)
    answers['GET session'] = ends.refusal(401, 'invalid_token')
    await account.refresh()
    states.length = 0
    const again = account.signInAgain()
    if (cancels) await account.cancel()
    await again
    assert.deepEqual(pages.length, cancels ? 0 : 1)
    assert.deepEqual([...new Set(told(states))], cancels ? ['connecting', 'signed-out'] : ['connecting'])
  }
})

test('a locked keyring keeps the saved sign-in, and clearing it is offered after a while', async () => {
  const { account, clock, states, asked, file, grant } = createMadeUpAccount()
  file.record = grant
  const { read } = file
  file.read = () => Promise.reject(new Error('locked'))
  await account.start()
  await account.begin()
  await clock.pass(164_000)
  assert.deepEqual([told(states), account.state().reset], [['unavailable restore-failed'], undefined])
  await clock.pass(1_000)
  assert.deepEqual([states.length, account.state().reset, asked], [2, true, []])
  file.read = read
  await clock.pass(60_000)
  assert.equal(account.state().status, 'connected')
})

test('a saved sign-in that never opens here is removed; one whose read hangs can be cleared', async () => {
  for (const record of [{ token: 'x' }, { ...createMadeUpAccount().grant, origin: 'https://other.example' }]) {
    const { account, file } = createMadeUpAccount({ saved: record })
    assert.deepEqual([told([await account.start()]), file.record], [['signed-out restore-removed'], null])
  }
  const { account, clock, file, grant } = createMadeUpAccount()
  file.record = grant
  file.read = () => new Promise(() => {})
  void account.start()
  // Each read that hangs counts as failed after two minutes.
  await clock.pass(500_000)
  assert.equal(account.state().reset, true)
  const clearing = account.resetSaved()
  await clock.pass(5_000)
  assert.deepEqual([told([await clearing]), file.record], [['signed-out'], null])
  assert.equal((await account.begin()).status, 'connecting')
})

test('once another account takes over, nothing more is asked or written for this one', async () => {
  const { account, asked, file, answers, grant } = await signedIn()
  let answer = (_: Response) => {}
  answers['GET session'] = () => new Promise((done) => (answer = done))
  const read = account.refresh()
  await settle()
  account.quiesce()
  file.record = null
  answer(Response.json({ ...grant, expiresAt: 40 * DAY_MS }))
  await read
  await account.refresh()
  assert.deepEqual([account.freshen(), asked.length, file.record], [undefined, 1, null])
  assert.deepEqual(told([await account.reload()]), ['signed-out'])
})

test('a state that follows from another one goes round after it', async () => {
  const made = createMadeUpAccount()
  const seen: (boolean | undefined)[] = []
  made.file.record = made.grant
  // Whoever hears that somebody is signed in begins to wake their Cloud.
  made.states.push = (state) => {
    if (state.status === 'connected') made.account.setWaking(true)
    return seen.push(state.waking)
  }
  await made.account.start()
  assert.deepEqual(seen, [undefined, true])
})

test('what may take the service long is waited for, however silent it is', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const { ask } = createServiceRequests({
    ...{ origin: 'https://cloud.example', appVersion: '1.2.3', now: Date.now },
    async fetch(_, { signal }) {
      await Promise.resolve()
      t.mock.timers.tick(40_000)
      signal?.throwIfAborted()
      return Response.json('done')
    },
  })
  assert.equal(await ask('upgrade', { timeoutMs: 120_000 }), 'done')
  await assert.rejects(ask('session'), { name: 'TimeoutError' })
})
