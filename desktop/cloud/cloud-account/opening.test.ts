import assert from 'node:assert/strict'
import { test } from 'node:test'
import { accountInWorld } from '../../../test/support/signed-in.ts'
import { type CloudHomeGrant, signInCloudSession } from '../clouds/pairing-grant.ts'

const TEN_MINUTES = 600_000
const DAY = 24 * 3_600_000

async function signedIn(t: Parameters<typeof accountInWorld>[0]) {
  const made = await accountInWorld(t, ['My Cloud', 'Client B'])
  const team = await made.world.cloud({ name: 'Acme', kind: 'team' })
  await made.signIn()
  const clouds = made.account.state().clouds ?? []
  const [mine, other] = clouds
  assert.ok(mine?.origin && other?.origin)
  /** What the service answers to a route from now on. */
  const answers = (at: string, status: number, body: unknown, headers = {}) =>
    made.hosted.wish({ wishes: [{ at, answer: { status, body, headers } }] })
  return { ...made, mine, other, team, answers }
}

test('each Cloud opens by a code of its own, once, and the service gives ten of them in ten minutes', async (t) => {
  const { account, world, mine, other, team, clock } = await signedIn(t)
  const enter = (grant: CloudHomeGrant) =>
    signInCloudSession({ origin: grant.origin, mine: grant.origin, pair: async () => grant, fetch: world.fetch })
  const grants = [await account.pairHome(), await account.pairHome(other.id), await account.pairTeam(team.identity())]
  assert.deepEqual(
    grants.map(({ origin }) => origin),
    [mine.origin, other.origin, team.origin],
  )
  for (const grant of grants) assert.deepEqual([await enter(grant), await enter(grant)], [true, false])
  const pair = () => account.pairHome()
  const another = { pair, fetch: world.fetch, mine: mine.origin ?? '' }
  assert.equal(await signInCloudSession({ ...another, origin: team.origin }), false)
  assert.equal(await signInCloudSession({ ...another, origin: team.origin, mine: team.origin }), false)

  for (let code = 5; code <= 10; code += 1) await account.pairHome()
  await assert.rejects(account.pairHome(), { status: 429, retryAfter: 600 })
  await clock.pass(TEN_MINUTES)
  await account.pairHome()
})

test('only a fresh code for the very Cloud is one', async (t) => {
  const { account, mine, other, answers, clock } = await signedIn(t)
  const expiresAt = clock.now() + TEN_MINUTES
  const good = { cloudContractVersion: 1, origin: mine.origin, code: 'ABCD-2345-WXYZ', expiresAt }
  answers('POST ', 200, { ...good, credential: 'secret', url: 'https://evil.example/pair' })
  const { cloudContractVersion, ...grant } = good
  assert.deepEqual(await account.pairHome(), grant)
  const bad = [
    { origin: other.origin },
    { cloudContractVersion: 2 },
    { code: 'abcd-2345-wxyz' },
    { code: 'ABCD-2345-WXY0' },
    { code: 'ABCD-2345-WXYZ-' },
    { expiresAt: clock.now() },
    { expiresAt: expiresAt + 61_000 },
  ]
  for (const fields of bad) {
    answers('POST ', 200, { ...good, ...fields })
    await assert.rejects(account.pairHome(), { message: 'Invalid Cloud pairing response.' }, JSON.stringify(fields))
  }

  // The service's clock says which one is fresh.
  for (const later of [0, 3_600_000]) {
    const date = new Date(clock.now() + later).toUTCString()
    answers('POST ', 200, { ...good, expiresAt: expiresAt + later }, { date })
    const left = (await account.pairHome()).expiresAt - clock.now()
    assert.equal(Math.round(left / 2_000), 300, `this computer's clock is ${later} ms behind`)
  }
  const behind = new Date(clock.now() - 10_000).toUTCString()
  answers('POST ', 200, good, { date: behind })
  assert.equal((await account.pairHome()).code, good.code, 'whatever names the time of its answers is a little behind')
  const before = account.ahead()
  await clock.pass(DAY)
  assert.equal(Math.round((account.ahead() - before) / DAY), 1, 'somebody set this computer’s clock since')
})

test('why a Cloud doesn’t open is said in words, and whoever lost it learns that it is gone', async (t) => {
  const { account, other, team, hosted, answers, asked } = await signedIn(t)
  const openings = {
    other: [() => account.pairHome(other.id), 'Client B is no longer one of your Clouds.', 'Client B'],
    team: [() => account.pairTeam(team.identity()), "You're no longer in Acme.", 'Acme'],
  } as const
  for (const [open, goneWords, name] of Object.values(openings)) {
    answers('POST ', 404, { error: 'not_found' })
    await assert.rejects(open(), { message: goneWords, gone: true })
    answers('POST ', 409, { error: 'not_running' })
    await assert.rejects(open(), { message: `${name} isn't running right now.` })
    answers('POST ', 503, { error: 'unavailable' })
    await assert.rejects(open(), { status: 503 })
    hosted.wish({ wishes: [{ at: 'POST ', answer: { proxy: 404 } }] })
    await assert.rejects(open(), { status: 404, opaque: true })
  }
  hosted.wish({})
  hosted.clouds().change(other.id, { status: 'setting_up' })
  await account.refresh()
  const before = asked().length
  await assert.rejects(account.pairHome(other.id), { message: "Client B isn't ready to open yet." })
  await assert.rejects(account.pairHome(team.identity()), { gone: true })
  await account.signOut()
  await assert.rejects(account.pairHome(), { message: 'My Cloud is not ready to connect yet.' })
  await assert.rejects(account.pairTeam(team.identity()), { message: "You're no longer in this team.", gone: true })
  await assert.rejects(account.exportHome(), { message: 'Sign in to Zelk Cloud first.' })
  assert.deepEqual(asked().slice(before), ['DELETE session'])
})

test('My Cloud that doesn’t answer says the service’s own reason, but a "too often" stays what it is', async (t) => {
  const { account, mine, hosted, asked } = await signedIn(t)
  const { account: who, deviceId, expiresAt, entitlement } = account.state()
  const cloud = { state: 'ready', origin: mine.origin, unreachable: { cause: 'host', since: 1 } }
  const session = { cloudContractVersion: 1, expiresAt, device: { id: deviceId }, account: who, entitlement, cloud }
  const refuse = (status: number, headers = {}) =>
    hosted.wish({
      wishes: [
        { at: 'GET ', answer: { status: 200, body: session } },
        { at: 'POST ', answer: { status, body: { error: 'no' }, headers } },
      ],
    })
  refuse(503)
  await assert.rejects(account.pairHome(), { status: 503, message: /restarted by our hosting provider/ })
  const before = asked().length
  refuse(429, { 'retry-after': '120' })
  await assert.rejects(account.pairHome(), { status: 429, retryAfter: 120, message: /very often/ })
  assert.deepEqual(asked().slice(before), ['POST pairing'])
})

test('My Cloud is woken only while it sleeps, and the state knows it first', async (t) => {
  const { account, machines, clock, asked } = await signedIn(t)
  const before = asked().length
  assert.equal(await account.wakeHome(), undefined)
  machines[0]?.power().sleep()
  await account.refresh()
  assert.deepEqual([await account.wakeHome(), account.power()?.state], ['waking', 'waking'])
  await clock.pass(60_000)
  await account.refresh()
  assert.equal(await account.wakeHome(), undefined)
  assert.deepEqual(
    asked()
      .slice(before)
      .filter((route) => !route.endsWith('session')),
    ['POST wake'],
  )
})

test('an ended Cloud starts once more to give its things back, until it is deleted', async (t) => {
  const { account, machines, hosted, mine, clock, answers } = await signedIn(t)
  assert.deepEqual(await account.exportHome(), { notHeld: true })
  hosted.clouds().change(mine.id, { status: 'ended' })
  machines[0]?.power().sleep()
  assert.deepEqual(await account.exportHome(), { starting: true })
  await clock.pass(60_000)
  const held = await account.exportHome({ installation: 'x'.repeat(22) })
  assert.equal('grant' in held && held.grant.origin, mine.origin)
  hosted.wish({ wishes: [{ at: 'POST ', answer: { proxy: 410 } }] })
  await assert.rejects(account.exportHome(), { status: 410 })
  hosted.wish({})
  hosted.clouds().change(mine.id, { status: 'deleted' })
  assert.deepEqual(await account.exportHome(), { deleted: true })
  const grant = { cloudContractVersion: 1, code: 'ABCD-2345-WXYZ', expiresAt: clock.now() + 1 }
  answers('POST ', 200, { ...grant, origin: 'http://cloud.example' })
  await assert.rejects(account.exportHome(), { message: 'Invalid Cloud export response.' })
})
