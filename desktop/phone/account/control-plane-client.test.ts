import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openTestWorld } from '../../../test/support/test-world.ts'
import { TOKEN_PREFIXES } from '../../ground/token-forms.ts'
import { createControlPlaneClient } from './control-plane-client.ts'
import { ControlPlaneError, problemOf, sentenceOf } from './control-plane-error.ts'
import { resolveCompanionControlPlaneURL } from './control-plane-origin.ts'

const credential = `${TOKEN_PREFIXES.installation}${'a'.repeat(22)}.${'b'.repeat(43)}`
const accountToken = 'a'.repeat(40)
const me = { clientInstanceId: randomUUID(), name: 'Attic', platform: 'linux', appVersion: '1.0.0' }

/** A client whose control plane gives these answers in turn. */
function clientWith(...answers: readonly (() => Response)[]) {
  const asked: { readonly route: string; readonly headers: Headers; readonly body: unknown }[] = []
  const client = createControlPlaneClient({
    baseURL: ' https://connect.example/ ',
    async fetch(url, { method, headers, body }) {
      const route = `${method} ${new URL(url).pathname}`
      asked.push({ route, headers: new Headers(headers), body: body && JSON.parse(String(body)) })
      const answer = answers[asked.length - 1]
      if (!answer) throw new TypeError('fetch failed')
      return answer()
    },
  })
  return { client, asked }
}
const json =
  (body: unknown, status = 200, headers = {}) =>
  () =>
    Response.json(body, { status, headers })

test('a person signs in with a mailed code, and this computer keeps its credential, its address and its name', async (t) => {
  const { world } = await openTestWorld(t)
  const controlPlane = await world.controlPlane()
  const client = createControlPlaneClient({ baseURL: controlPlane.origin, fetch: world.fetch, clock: world.clock })
  assert.equal(await client.health(), true)
  assert.deepEqual(await client.requestOTP(' Me@Example.COM '), { email: 'me@example.com' })
  const { code } = JSON.parse(readFileSync(join(controlPlane.dataDir, 'mail.log'), 'utf8'))
  const signedIn = await client.verifyOTP('me@example.com', `${code.slice(0, 4)} ${code.slice(4)}`)
  assert.equal((await client.me(signedIn.accountToken)).email, 'me@example.com')

  const known = { ...me, accountToken: signedIn.accountToken, kind: 'desktop' as const }
  const first = await client.ensureInstallation({ ...known, currentCredential: '' })
  assert.deepEqual(await client.ensureInstallation({ ...known, currentCredential: first.credential }), first)
  const renewed = await client.ensureInstallation({ ...known, currentCredential: '' })
  assert.deepEqual([renewed.installation, renewed.credential === first.credential], [first.installation, false])

  const address = await client.ensureEndpoint(renewed.credential, { appVersion: '1.0.0', legacyDevices: 1 })
  assert.deepEqual(await client.getEndpoint(renewed.credential), { ...address.endpoint, status: 'ready' })
  await client.deleteEndpoint(renewed.credential)
  assert.equal(await client.getEndpoint(renewed.credential), null)
  const again = await client.ensureEndpoint(renewed.credential)
  assert.deepEqual([again.endpoint, again.connectorToken === address.connectorToken], [address.endpoint, false])

  await client.revokeInstallation(signedIn.accountToken, renewed.installation.id)
  await assert.rejects(client.getEndpoint(renewed.credential), { status: 401 })
  await client.signOut(signedIn.accountToken)
  await assert.rejects(client.me(signedIn.accountToken), { code: 'unauthorized', status: 401 })
  // Where the request looks like a browser's, it says whose page it is; elsewhere it must not.
  for (const { url, headers } of controlPlane.asked())
    assert.equal(headers.origin, url.startsWith('/api/auth/') ? controlPlane.origin : undefined)
})

test('whatever goes wrong has one code, and tells the person what helps', async () => {
  const reference = randomUUID()
  const page = (status: number) => () => new Response('<!doctype html>', { status })
  const cases: [() => Response, Partial<ControlPlaneError>, string?, string?][] = [
    [
      json({ error: 'endpoint_unavailable' }, 502, { 'x-request-id': reference }),
      { code: 'endpoint_unavailable', status: 502, requestId: reference },
      'failed',
      `error reference. Reference: ${reference}.`,
    ],
    [
      json({ error: 'endpoint_capacity' }, 503, { 'retry-after': '600' }),
      { retryAfterMs: 600_000 },
      'busy',
      'in 10 minutes,',
    ],
    [
      json({ error: 'endpoint_capacity' }, 503, { 'retry-after': '45' }),
      { retryAfterMs: 45_000 },
      'busy',
      'in 45 seconds,',
    ],
    [
      json({ error: 'endpoint_capacity' }, 503, { 'retry-after': 'Sat, 02 Jan 2027' }),
      { retryAfterMs: 0 },
      'busy',
      'a few minutes',
    ],
    [
      json({ error: 'rate_limited' }, 429, { 'retry-after': '999999', 'x-request-id': 'no' }),
      { retryAfterMs: 86_400_000, requestId: '' },
    ],
    [json({ error: 'Not Now' }, 503), { code: 'control_plane_unavailable' }, 'unreachable'],
    [json({ error: 'constructor' }, 400), { code: 'constructor' }, 'failed', 'could not be completed'],
    [page(404), { code: 'not_found', status: 404 }, 'failed'],
    [page(418), { code: 'request_failed' }, 'failed'],
    [page(200), { code: 'invalid_response', status: 200 }],
    [json({ error: 'relay_capable', tunnel: 'retired' }, 409), { tunnel: 'retired' }],
    [json({ error: 'relay_capable', tunnel: 'gone' }, 409), { tunnel: undefined }],
    [json({ error: 'conflict', tunnel: 'full' }, 409), { tunnel: undefined }],
    // With a token that this computer wouldn't keep, each try would make an address and take it back.
    [
      json({ endpoint: { url: 'https://a.example' }, connectorToken: 'c'.repeat(39) }),
      { code: 'invalid_response', status: 0 },
    ],
    [json({ endpoint: { url: 'http://a.example' }, connectorToken: 'c'.repeat(40) }), { code: 'invalid_response' }],
  ]
  for (const [answer, expected, problem, says] of cases) {
    const error = await clientWith(answer)
      .client.ensureEndpoint(credential)
      .then(
        () => undefined,
        (error) => error,
      )
    assert.ok(error instanceof ControlPlaneError)
    assert.deepEqual({ ...error, ...expected }, { ...error })
    if (problem) assert.equal(problemOf(error), problem)
    if (says) assert.ok(sentenceOf(error).includes(says), sentenceOf(error))
  }
  await assert.rejects(clientWith().client.health(), { code: 'network_unavailable', status: 0 })
  await assert.rejects(clientWith(json({ ok: true, service: 'other' })).client.health(), {
    code: 'control_plane_unavailable',
  })
})

test('a malformed e-mail address, code or token is never sent', async () => {
  const { client, asked } = clientWith()
  await assert.rejects(client.requestOTP('me@example'), { code: 'invalid_email' })
  for (const code of ['1234567', '123456789', `${' '.repeat(30)}12345678`])
    await assert.rejects(client.verifyOTP('me@example.com', code), { code: 'invalid_otp' })
  await assert.rejects(client.getEndpoint('kiv_installation_short'), { code: 'signed_out', status: 401 })
  await assert.rejects(client.me('too short'), { code: 'signed_out', status: 401 })
  await client.signOut('too short')
  assert.deepEqual(asked, [])
})

test('a sign-in counts only for the address that was typed, with the token meant for this app', async () => {
  const user = { id: 'u1', email: 'me@example.com' }
  const signed = { 'set-auth-token': accountToken }
  for (const answer of [
    json({ user, token: accountToken }),
    json({ user: { ...user, email: 'you@example.com' } }, 200, signed),
  ])
    await assert.rejects(clientWith(answer).client.verifyOTP(user.email, '1234 5678'), {
      code: 'invalid_response',
      status: 200,
    })
  const { client, asked } = clientWith(json({ user, token: 'b'.repeat(40) }, 200, signed))
  assert.deepEqual(await client.verifyOTP(' Me@Example.com', '1234-5678'), { accountToken, user })
  assert.deepEqual(asked[0]?.body, { email: 'me@example.com', otp: '12345678', name: 'me' })
})

test('an outage replaces no credential, and an older control plane is asked again in its own words', async () => {
  const known = { ...me, accountToken, currentCredential: credential }
  const away = clientWith(json({}, 503))
  await assert.rejects(away.client.ensureInstallation(known), { code: 'control_plane_unavailable' })
  assert.equal(away.asked.length, 1)

  const installation = { id: randomUUID(), clientInstanceId: me.clientInstanceId }
  const older = clientWith(
    json({}, 401),
    json({ installations: [] }),
    json({ error: 'invalid_request' }, 400),
    json({ installation, credential }),
  )
  await older.client.ensureInstallation({ ...known, kind: 'desktop' })
  assert.deepEqual(
    older.asked.map(({ route, body }) => [route, Object(body).kind]),
    [
      ['GET /v1/installations/self', undefined],
      ['GET /v1/installations', undefined],
      ['POST /v1/installations', 'desktop'],
      ['POST /v1/installations', undefined],
    ],
  )
})

test('no code goes to a control plane that this launch was not told of', () => {
  const cases: [boolean, string | undefined, string][] = [
    [true, undefined, 'https://connect.marlzelk.example'],
    [false, undefined, ''],
    [true, '', ''],
    [true, 'http://127.0.0.1:8080/', 'http://127.0.0.1:8080'],
    [true, 'http://192.168.0.2', ''],
    [true, 'https://a.example/path', ''],
    [true, 'https://me@a.example', ''],
  ]
  for (const [packaged, named, origin] of cases) {
    const env = named === undefined ? {} : { KIV_CONTROL_PLANE_URL: named }
    assert.equal(resolveCompanionControlPlaneURL({ packaged, env }), origin, named)
  }
  assert.throws(() => createControlPlaneClient({ baseURL: '', fetch }), { code: 'control_plane_unavailable' })
})
