import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ORGANIZATION_ENDED } from '../../ground/token-forms.ts'
import { createMadeUpPortal, DAY_MS, ends, grant, MODELS, OTHER_TOKEN, policy, TOKEN, words } from './made-up-portal.ts'

const LOOK = 'GET /api/desktop/session'
const RENEW = 'POST /api/desktop/session/renew'

async function connected(given: Parameters<typeof createMadeUpPortal>[0] = { saved: grant }) {
  const made = createMadeUpPortal(given)
  await made.client.start()
  assert.equal(made.client.state().status, 'connected')
  made.told.length = 0
  return made
}

test('how a look at the portal ends decides what the bots’ server has, and when the next one comes', async () => {
  const otherDevice = { ...grant, id: '1'.repeat(36), revokedAt: null }
  type Case = [
    name: string,
    answer: () => Response | Promise<Response>,
    shows: string,
    has: 'it' | 'none',
    next: boolean,
  ]
  const cases: Case[] = [
    ['nobody answers', ends.nothing, 'unavailable retrying', 'it', true],
    ['a page of somebody’s', ends.page, 'unavailable retrying', 'it', true],
    ['an empty answer', () => new Response(''), 'unavailable retrying', 'it', true],
    ['out of order', ends.refusal(503, 'unavailable'), 'unavailable retrying', 'it', true],
    ['the organization’s end', ends.ended, ORGANIZATION_ENDED, 'it', true],
    ['revoked', ends.refusal(401, 'invalid_token'), 'reauth-required accessEnded', 'none', false],
    ['forbidden', ends.refusal(403, 'forbidden'), 'reauth-required accessEnded', 'none', false],
    ['another’s', () => Response.json({ device: otherDevice }), 'reauth-required accessEnded', 'none', false],
  ]
  for (const [name, answer, shows, has, next] of cases) {
    const { client, clock, told, answers, states, file, asked } = await connected()
    answers[LOOK] = answer
    await clock.pass(60_000)
    assert.deepEqual([words([client.state()]), clock.waits()], [[shows], next ? [60_000] : []], name)
    const connection = told.filter((one) => one.startsWith('connection')).map((one) => one.slice('connection '.length))
    assert.equal(connection.length, 1, name)
    assert.equal(
      connection[0] === 'none' ? undefined : JSON.parse(connection[0] ?? '').token,
      has === 'it' ? MODELS : undefined,
      name,
    )
    assert.equal(connection[0]?.includes('"suspended"'), answer === ends.ended, name)
    assert.doesNotMatch(JSON.stringify(states), new RegExp(`${TOKEN}|${MODELS}`))
    assert.deepEqual([file.record, asked.some((one) => one.startsWith('DELETE'))], [grant, false], name)
    assert.equal(client.state().organization?.name, has === 'it' ? 'Acme' : undefined, name)

    answers[LOOK] = undefined
    await (next ? clock.pass(60_000) : client.refresh())
    assert.equal(client.state().status, 'connected', name)
    assert.doesNotMatch(told.findLast((one) => one.startsWith('connection')) ?? '', /suspended|none/, name)
  }
})

test('a sign-in that has run out asks the portal nothing; one that the server doesn’t take is no connection', async () => {
  const over = createMadeUpPortal({ saved: { ...grant, expiresAt: 0 } })
  assert.deepEqual(words([await over.client.start()]), ['reauth-required expired'])
  await over.clock.pass(120_000)
  assert.deepEqual(over.asked, [])

  const { client, server } = createMadeUpPortal({ saved: grant })
  server.confirms = async (what, value) => {
    if (what === 'connection' && value) throw new Error('no server yet')
  }
  assert.deepEqual(words([await client.start()]), ['unavailable retrying'])
  assert.equal(client.connection(), undefined)
})

test('a computer whose time ran ahead is connected again once that is right', async () => {
  const { client, clock, asked, told } = await connected()
  clock.sleep(40 * DAY_MS)
  await clock.pass(60_000)
  assert.deepEqual(words([client.state()]), ['reauth-required expired'])
  const [before, toldBefore] = [asked.length, told.length]
  await clock.pass(120_000)
  assert.deepEqual([asked.length, told.length], [before, toldBefore])
  clock.sleep(-40 * DAY_MS)
  await clock.pass(60_000)
  assert.equal(client.state().status, 'connected')
})

test('it is renewed at each start and near its end; another token counts only once it is saved', async () => {
  for (const isSaved of [true, false]) {
    const made = createMadeUpPortal({ saved: { ...grant, expiresAt: 3 * DAY_MS } })
    const { client, clock, asked, requests, answers, file, config, session } = made
    config.capabilities = { desktopEnrollment: true, deviceRenewal: 1 }
    const device = { id: grant.deviceId, organizationId: grant.organizationId, email: grant.email }
    answers[RENEW] = () => Response.json({ device, expiresAt: 30 * DAY_MS, accessToken: OTHER_TOKEN })
    const { write } = file
    file.write = async (next) => {
      if (!isSaved) throw new Error('locked')
      await write(next)
    }
    await client.start()
    assert.deepEqual(asked, ['GET /api/public/config', `${RENEW} as t`, `${LOOK} as ${isSaved ? 'u' : 't'}`])
    assert.equal(requests[1]?.body, '{"platform":"linux","appVersion":"0.1.86"}')
    assert.equal(Object(file.record).token, isSaved ? OTHER_TOKEN : TOKEN)
    // Later ends are used also where they can't be kept.
    assert.equal(client.state().expiresAt, 30 * DAY_MS)
    const renewals = () => asked.filter((one) => one.startsWith(RENEW)).length
    await client.refresh()
    assert.equal(renewals(), 1)
    clock.sleep(24 * DAY_MS)
    await client.refresh()
    assert.equal(renewals(), 2)
    // An earlier end is no word of this portal's.
    session.device = { ...session.device, expiresAt: 29 * DAY_MS }
    assert.deepEqual(words([await client.refresh()]), ['reauth-required accessEnded'])
  }
})

test('the organization’s rules hold until it says otherwise, and the portal learns which do', async () => {
  const { client, told, session, file, asked, requests, config } = createMadeUpPortal({ saved: grant })
  config.capabilities = { deviceRenewal: 1 }
  session.policy = { ...policy, fine: 'print' }
  await client.start()
  const inForce = { ...policy, organizationName: 'Acme' }
  assert.deepEqual([client.policy(), Object(file.record).policy], [inForce, inForce])
  const { organizationId, expiresAt } = grant
  assert.deepEqual(JSON.parse(told.at(-1)?.replace('policy ', '') ?? ''), { ...inForce, organizationId, expiresAt })
  assert.doesNotMatch(told.find((one) => one.startsWith('connection')) ?? '', /policy|remoteAccess/)
  assert.deepEqual(
    [asked.at(-1), Object(JSON.parse(String(requests.at(-1)?.body))).policyVersion],
    ['POST /api/desktop/heartbeat as t', 2],
  )

  session.policy = { ...policy, version: 3, computers: 'all' }
  await client.refresh()
  assert.equal(client.policy()?.version, 2)
  delete session.policy
  await client.refresh()
  assert.deepEqual([client.policy(), told.at(-1)], [undefined, 'policy none'])
})

test('of its looks, only small pictures that are whole count', async () => {
  const png = (width: number, height = 1) => {
    const bytes = Buffer.alloc(33)
    bytes.write('\x89PNG\r\n\x1a\n', 'latin1')
    bytes.write('IHDR', 12)
    bytes.writeUInt32BE(width, 16)
    bytes.writeUInt32BE(height, 20)
    return `data:image/png;base64,${bytes.toString('base64')}`
  }
  const icon = { id: '0'.repeat(36), name: 'Notes', image: png(8) }
  const empty = { logo: null, icons: [] }
  const cases: [given: unknown, shown: object][] = [
    [
      { logo: png(256), icons: [{ ...icon, more: 1 }], more: 1 },
      { logo: png(256), icons: [icon] },
    ],
    [undefined, empty],
    [{}, empty],
    [{ logo: 'https://portal.example/logo.png', icons: [] }, empty],
    [{ logo: png(257), icons: [] }, empty],
    [{ logo: png(1, 100_000), icons: [] }, empty],
    [{ logo: `data:image/png;base64,${'A'.repeat(80)}`, icons: [] }, empty],
    [{ logo: png(1) + 'A'.repeat(98_304), icons: [] }, empty],
    [{ logo: null, icons: [icon, icon] }, empty],
  ]
  const { client, session, told, file } = await connected()
  for (const [given, shown] of cases) {
    session.branding = given
    await client.refresh()
    assert.deepEqual([client.state().status, client.state().branding], ['connected', shown])
  }
  assert.doesNotMatch(JSON.stringify([told, file.record]), /base64/)
})

test('packages come with a sign-in at a portal that has some, and go with it', async () => {
  const { client, clock, packages, asked, answers, session, config } = createMadeUpPortal({ saved: grant })
  const pointer = { version: 1, digest: 'd'.repeat(64) }
  session.library = pointer
  answers['GET /api/public/config'] = ends.page
  await client.start()
  const { portalOrigin, organizationId, deviceId } = grant
  const identity = { portalOrigin, organizationId, deviceId }
  const news = (capable: boolean | undefined, given?: object) => [
    ['synchronized', { identity, capable, pointer: given, generation: 0 }],
  ]
  // Not known isn't no.
  await clock.pass(0)
  assert.deepEqual(packages.splice(0).slice(1), news(undefined))
  answers['GET /api/public/config'] = undefined
  config.capabilities = { library: 1 }
  await clock.pass(540_000)
  assert.equal(asked.filter((one) => one.endsWith('config')).length, 2)
  packages.length = 0
  await clock.pass(60_000)
  assert.deepEqual(packages.splice(0), news(true, pointer))

  const route = `/api/desktop/library/blobs/${pointer.digest}`
  answers[`GET ${route}`] = () => new Response('bytes')
  assert.equal(Buffer.from(await client.fetchPackageBytes(route, 5, { generation: 0 })).toString(), 'bytes')
  await assert.rejects(client.fetchPackageBytes(route, 4, { generation: 0 }), /too large/)
  answers[`GET ${route}`] = () => new Response('busy', { status: 429, headers: { 'retry-after': '120' } })
  await assert.rejects(client.fetchPackageBytes(route, 5, { generation: 0 }), { status: 429, retryAfter: 120 })
  await assert.rejects(client.fetchPackageBytes(LOOK, 5, { generation: 0 }), /Unsupported/)

  answers[LOOK] = ends.refusal(401, 'invalid_token')
  await client.refresh()
  await client.disconnect()
  assert.deepEqual(packages, [['clear'], ['clear']])
})
