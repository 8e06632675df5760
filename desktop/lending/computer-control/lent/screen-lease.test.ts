import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createScreenLease } from './screen-lease.ts'

const url = () => 'http://127.0.0.1:1/lock'
const failing = (fetch: typeof globalThis.fetch, signal = new AbortController().signal) =>
  createScreenLease({ fetch, url, limitMs: 50 })('job', signal).then(
    () => 'taken',
    (error) => error.message,
  )

test('a job takes the screen, keeps it, and gives it back also after it was stopped', async () => {
  const asked: unknown[] = []
  const take = createScreenLease({
    url,
    headers: () => ({ 'x-owner': 'me' }),
    async fetch(_, { headers, body } = {}) {
      asked.push([Object(headers)['x-owner'], JSON.parse(String(body))])
      return new Response('{}')
    },
  })
  const stop = new AbortController()
  const lease = await take('job', stop.signal)
  await lease.renew()
  stop.abort()
  await lease.release()
  const actions = ['acquire', 'acquire', 'release']
  assert.deepEqual(
    asked,
    actions.map((action) => ['me', { id: 'job', action }]),
  )
})

test('each refusal says its own reason, and never that a person is there', async () => {
  const answer = (status: number, body?: object) => async () => new Response(body && JSON.stringify(body), { status })
  const busy = 'Another bot on this computer is using its screen right now.'
  assert.equal(await failing(answer(409, { error: ` ${busy} `, code: 'bot' })), busy)
  assert.equal(await failing(answer(403, { error: 'Not in Acme.', code: 'managed_policy' })), 'Not in Acme.')
  const unclear: [typeof globalThis.fetch, string][] = [
    [answer(404, { error: 'no route' }), 'its server answered 404: no route'],
    [answer(500), 'its server answered 500'],
    [answer(409), 'its server answered 409'],
    [() => Promise.reject(new Error('refused')), 'its server could not be reached'],
    [
      (_, { signal } = {}) => new Promise((_, fail) => signal?.addEventListener('abort', () => fail(signal.reason))),
      'its server did not answer within 0.05 seconds',
    ],
  ]
  for (const [fetch, detail] of unclear) {
    const told = await failing(fetch)
    assert.ok(
      told.startsWith(`Marlzelk on this computer could not check whether its screen is free (${detail}), so`),
      told,
    )
    assert.match(told, /This is not a person using the computer\./)
  }
  const ended = AbortSignal.abort(new Error('the turn ended'))
  assert.equal(await failing((_, { signal } = {}) => Promise.reject(signal?.reason), ended), 'the turn ended')
})
