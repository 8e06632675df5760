import assert from 'node:assert/strict'
import { test } from 'node:test'
import { settle } from '../../../test/support/made-up-clock.ts'
import { ORGANIZATION_ENDED } from '../../ground/token-forms.ts'
import { createMadeUpPortal, ends, MODELS, ORIGIN, TOKEN, words } from './made-up-portal.ts'
import { portalOrigin } from './portal-address.ts'

const POLL = 'POST /api/desktop/enrollment/token'
const pending = ends.refusal(400, 'authorization_pending')
const wanted = { portalOrigin: `${ORIGIN}/` }

test('the person approves this computer on the portal’s own page; until then nothing is saved', async () => {
  const { client, clock, states, asked, requests, pages, told, answers, file } = createMadeUpPortal()
  await client.start()
  assert.deepEqual(client.state(), { status: 'signed-out' })
  answers[POLL] = pending
  const page = `${ORIGIN}/enroll?code=ABCDE-FGH23`
  assert.deepEqual(await client.begin(wanted), {
    status: 'connecting',
    enrollment: { userCode: 'ABCDE-FGH23', verificationUri: page, expiresAt: 600_000 },
  })
  await clock.pass(10_000)
  assert.deepEqual([pages, file.record, told], [[page], null, []])
  await client.reopen()
  assert.deepEqual(pages, [page, page])

  answers[POLL] = undefined
  await clock.pass(5_000)
  const { status, email, organization, providers } = client.state()
  assert.deepEqual([status, email, organization?.name], ['connected', 'ana@example.com', 'Acme'])
  assert.deepEqual(providers, [{ id: 'openai', configured: true, models: ['gpt-acme'] }])
  assert.deepEqual([Object(file.record).token, client.connection()?.token], [TOKEN, MODELS])
  assert.doesNotMatch(JSON.stringify(states), new RegExp(`${TOKEN}|${MODELS}|ddddd`))
  assert.doesNotMatch(told.join(), new RegExp(TOKEN))
  assert.ok(requests.every(({ redirect, credentials }) => redirect === 'error' && credentials === 'omit'))
  assert.equal(asked.at(-1), 'GET /api/desktop/session as t')
  await client.reopen()
  assert.equal(pages.length, 2)
})

test('what the portal says while the person is asked decides how it goes on', async () => {
  const cases: [answer: () => Response | Promise<Response>, then: string, nextMs?: number][] = [
    [pending, 'connecting', 5_000],
    [ends.refusal(400, 'slow_down', { interval: 10 }), 'connecting', 10_000],
    [ends.refusal(429, 'too_many'), 'connecting', 5_000],
    [ends.refusal(502, 'bad_gateway'), 'connecting', 5_000],
    [ends.page, 'connecting', 5_000],
    [ends.nothing, 'connecting', 5_000],
    [() => Response.json({ accessToken: 'x' }), 'connecting', 5_000],
    [ends.refusal(400, 'access_denied'), 'signed-out denied'],
    [ends.refusal(404, 'not_found'), 'signed-out completeFailed'],
    [ends.ended, 'signed-out'],
  ]
  for (const [answer, then, nextMs] of cases) {
    const { client, clock, answers } = createMadeUpPortal()
    answers[POLL] = answer
    await client.begin(wanted)
    await clock.pass(5_000)
    assert.deepEqual([words([client.state()]), clock.waits()], [[then], nextMs ? [nextMs] : []], then)
    if (answer === ends.ended) assert.equal(client.state().notice, ORGANIZATION_ENDED)
    if (answer !== pending) continue
    await clock.pass(600_000)
    assert.deepEqual(words([client.state()]), ['signed-out codeExpired'])
  }
})

test('a sign-in begins only at a portal that offers it, and opens no other page', async () => {
  const cases: [route: string, answer: () => Response, then: string][] = [
    ['GET /api/public/config', () => Response.json({ desktopContractVersion: 2 }), 'signed-out startFailed'],
    ['GET /api/public/config', () => Response.json({ access: ORGANIZATION_ENDED }), 'signed-out'],
    ['GET /api/public/config', ends.page, 'signed-out startFailed'],
    [
      'POST /api/desktop/enrollment',
      () =>
        Response.json({
          deviceCode: 'd'.repeat(43),
          userCode: 'ABCDE-FGH23',
          verificationUriComplete: 'https://elsewhere.example/enroll?code=ABCDE-FGH23',
          expiresIn: 600,
          interval: 5,
        }),
      'signed-out startFailed',
    ],
  ]
  for (const [route, answer, then] of cases) {
    const { client, clock, answers, pages } = createMadeUpPortal()
    answers[route] = answer
    assert.deepEqual(words([await client.begin(wanted)]), [then])
    assert.deepEqual([pages, clock.waits()], [[], []])
  }
  const { client, asked } = createMadeUpPortal()
  const addresses = [
    'acme',
    'file:///etc',
    'http://10.0.0.1',
    `${ORIGIN}/x`,
    `${ORIGIN}?a`,
    'https://a:b@portal.example',
  ]
  for (const address of addresses) await assert.rejects(client.begin({ portalOrigin: address }), /exact HTTPS address/)
  assert.deepEqual(asked, [])
  assert.equal(portalOrigin('http://127.0.0.1:8080/'), 'http://127.0.0.1:8080')
})

test('whoever cancels is signed in nowhere, however late the answer comes', async () => {
  // While the portal answers, while that is saved, and while the bots' server takes it.
  for (const moment of ['answer', 'save', 'server']) {
    const { client, clock, answers, asked, file, server, told } = createMadeUpPortal()
    const late = Promise.withResolvers<void>()
    const write = file.write
    if (moment === 'answer')
      answers[POLL] = () =>
        late.promise.then(() =>
          Response.json({
            accessToken: TOKEN,
            expiresAt: 1e12,
            device: { id: '0'.repeat(36), organizationId: '0'.repeat(36), email: 'a' },
          }),
        )
    if (moment === 'save')
      file.write = async (next) => {
        if (next) await late.promise
        return write(next)
      }
    if (moment === 'server') server.confirms = async (_, value) => value && late.promise
    await client.begin(wanted)
    await clock.pass(5_000)
    const cancelled = client.cancel()
    late.resolve()
    await cancelled
    await settle()
    await settle()
    assert.deepEqual(words([client.state()]), ['signed-out'], moment)
    assert.equal(asked.filter((one) => one.startsWith('DELETE')).length, 1, moment)
    assert.equal(
      told.findLast((one) => one.startsWith('connection')),
      'connection none',
      moment,
    )
    assert.deepEqual([client.connection(), clock.waits()], [undefined, []], moment)
  }
})

test('one that can’t be saved is ended at the portal, and the person hears of it', async () => {
  const { client, clock, asked, file } = createMadeUpPortal()
  file.write = async (next) => {
    if (next) throw new Error('locked')
  }
  await client.begin(wanted)
  await clock.pass(5_000)
  assert.deepEqual(words([client.state()]), ['signed-out completeFailed'])
  assert.equal(asked.at(-1), 'DELETE /api/desktop/session as t')
})
