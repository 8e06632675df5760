import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { type CloudTarget, openOwnerSession, type SessionKind } from './owner-session.ts'
import { unanswered } from './unanswered.ts'

const home = mkdtempSync(join(tmpdir(), 'sessions-'))
const clock = createMadeUpClock()
const world = await openWorld({ home, clock, sockets: false })
const cloud = await world.cloud({ name: 'My Cloud' })
const { origin } = cloud
after(async () => {
  await world.close()
  rmSync(home, { recursive: true, force: true })
})

const NOT_READY = 'My Cloud is not ready. Check it in Settings → Plan & billing, then try again.'
const target = { origin, grant: async () => ({ origin, code: cloud.admit() }) }
const open = (kind: SessionKind = {}, { grant = target.grant }: Partial<CloudTarget> = {}) =>
  openOwnerSession({ origin, grant }, { fetch: world.fetch, clock, ...kind })
let before = 0
const asked = () =>
  cloud
    .asked()
    .slice(before)
    .map(({ method, url, who, headers }) => `${method} ${url} ${who} ${headers['x-kiv-background'] ?? '-'}`)
beforeEach(() => {
  cloud.wish({})
  before = cloud.asked().length
})

test('a session is its owner’s at one Cloud until it signs out, and counts as use only when the person waits', async () => {
  for (const [kind, mark] of [
    [{}, '1'],
    [{ label: 'Move to My Cloud', background: false }, '-'],
  ] as const) {
    before = cloud.asked().length
    const session = await open(kind)
    const { ok, own, body } = await session.call('GET', '/api/config')
    assert.partialDeepStrictEqual({ ok, own, body }, { ok: true, own: true, body: { profile: {} } })
    assert.deepEqual(await (await session.fetch('/api/config')).json(), body)
    await session.close()
    assert.equal((await session.call('GET', '/api/config')).status, 401)
    assert.deepEqual(asked(), [
      `POST /api/auth/pair nobody ${mark}`,
      `GET /api/config owner ${mark}`,
      `GET /api/config owner ${mark}`,
      'POST /api/auth/logout owner 1',
      `GET /api/config nobody ${mark}`,
    ])
  }
})

test('no code goes to another address than the one it is for', async () => {
  const other = await world.cloud({ name: 'Another' })
  const elsewhere = async () => ({ origin: other.origin, code: other.admit() })
  await assert.rejects(open({}, { grant: elsewhere }), { message: NOT_READY })
  assert.deepEqual(asked(), [])

  cloud.wish({ wishes: [{ at: 'POST /api/auth/pair', answer: { redirect: `${other.origin}/api/auth/pair` } }] })
  await assert.rejects(open(), unanswered)
  assert.deepEqual(other.asked(), [])
})

test('why a session can’t open is told, and whether anybody answered', async () => {
  const refusedBy = (status: number) => () => Promise.reject(Object.assign(new Error(' Busy. '), { status }))
  const pairing = (answer: { status: number; body?: unknown } | { proxy: number }) => ({
    wishes: [{ at: 'POST /api/auth/pair', answer }],
  })
  const cases: [target: Partial<CloudTarget>, wish: object, message: string, unanswered: boolean][] = [
    [{ grant: refusedBy(503) }, {}, 'Busy.', true],
    [{ grant: refusedBy(429) }, {}, 'Busy.', false],
    [{ grant: () => Promise.reject(new Error()) }, {}, NOT_READY, false],
    [{}, pairing({ status: 504 }), 'This app could not sign in to My Cloud. Try again.', true],
    [{}, pairing({ status: 401 }), 'This app could not sign in to My Cloud. Try again.', false],
    [{}, pairing({ status: 200, body: { token: 'x' } }), 'This app could not sign in to My Cloud. Try again.', false],
  ]
  for (const [given, wish, message, silent] of cases) {
    cloud.wish(wish)
    await assert.rejects(open({}, given), (error: Error) => {
      assert.deepEqual([error.message, unanswered(error)], [message, silent])
      return true
    })
  }
})

test('a page from in between never counts as done, and long work gets the time it asks for', async () => {
  const session = await open()
  cloud.wish({ wishes: [{ at: 'PATCH /api/config', answer: { proxy: 200 } }] })
  const page = { status: 200, ok: false, body: null, own: false }
  assert.deepEqual(await session.call('PATCH', '/api/config', {}), page)

  cloud.wish({ wishes: [{ at: 'GET /api/config', fate: 'cut' }] })
  await assert.rejects(session.call('GET', '/api/config'), unanswered)

  const picture = '/api/cloud-send/chats/attachment/big.png'
  cloud.wish({ wishes: ['GET /api/config', `POST ${picture}`].map((at) => ({ at, fate: 'never' })) })
  const ended: string[] = []
  const asking = (name: string, work: Promise<unknown>) => work.catch((error) => ended.push(`${name} ${error.name}`))
  void asking('usual', session.call('GET', '/api/config'))
  void asking('long', session.call('GET', '/api/config', undefined, { timeoutMs: 1_800_000 }))
  void asking('picture', session.upload(picture, new Uint8Array(12_000_000), 'image/png'))
  await settle()
  await clock.pass(120_000)
  assert.deepEqual(ended, ['usual TimeoutError'])
  await clock.pass(1_680_000)
  assert.deepEqual(ended, ['usual TimeoutError', 'picture TimeoutError', 'long TimeoutError'])
})
