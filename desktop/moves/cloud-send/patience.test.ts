import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { CloudAnswer, OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { unanswered } from '../../cloud/sessions/unanswered.ts'
import { wait } from '../../ground/clock.ts'
import { answered, createPatience, patientSession } from './patience.ts'

const MINUTE = 60_000
const noAnswer = () => new TypeError('fetch failed')
const status = (status: number, message = 'x') => Object.assign(new Error(message), { status })
const behind = (cause: unknown) => new Error('x', { cause })

let clock: ReturnType<typeof createMadeUpClock>
beforeEach(() => {
  clock = createMadeUpClock()
})

test('no answer is told apart from a refusal and from the app’s own mistakes', () => {
  const silent = [
    noAnswer(),
    new TypeError('terminated'),
    new DOMException('too long', 'TimeoutError'),
    new DOMException('called off', 'AbortError'),
    status(502),
    behind(behind(status(503))),
    behind(behind(behind(behind(noAnswer())))),
  ]
  const spoken = [
    undefined,
    status(401),
    status(429),
    new TypeError('x is not a function'),
    new Error('My Cloud is not ready.'),
    behind(behind(behind(behind(behind(noAnswer()))))),
  ]
  for (const error of silent) assert.equal(unanswered(error), true, String(error))
  for (const error of spoken) assert.equal(unanswered(error), false, String(error))
})

test('a refusal is final, while a Cloud in trouble or a page from in between is waited for', () => {
  const answer = { status: 403, ok: false, body: {}, own: true }
  const refuse = () => new Error('My Cloud said no.')
  const failing = (given: Partial<CloudAnswer>) => {
    try {
      return answered({ ...answer, ...given }, 'It did not list.', refuse)
    } catch (error) {
      return [(error as Error).message, unanswered(error)]
    }
  }
  assert.deepEqual(failing({ ok: true, status: 200 }), { ...answer, ok: true, status: 200 })
  assert.deepEqual(failing({}), ['My Cloud said no.', false])
  assert.deepEqual(failing({ status: 500 }), ['It did not list.', true])
  assert.deepEqual(failing({ own: false }), ['It did not list.', true])
})

/** Runs until it ends, and says when and how. */
async function ending(work: Promise<unknown>) {
  let ended: unknown
  work.then(
    (value) => (ended = { value, at: clock.now() }),
    ({ message, cause, ...fields }) => (ended = { error: { message, cause, ...fields }, at: clock.now() }),
  )
  while (!ended) await clock.pass(5_000)
  return ended as { value?: unknown; error?: object; at: number }
}

test('a check gives up only when its next wait would end ten minutes after the last answer', async () => {
  const ends: unknown[] = []
  const waits = createPatience({ clock, timeOfDay: () => 1_000_000 + clock.now(), onWait: (until) => ends.push(until) })
  const cause = noAnswer()
  const { error, at } = await ending(waits.run(() => Promise.reject(cause)))
  assert.equal(at, 525_000)
  assert.partialDeepStrictEqual(error, { message: 'My Cloud did not answer for 9 min.', cause })
  assert.partialDeepStrictEqual(error, { code: 'slow', progressed: false })
  const until = [15, 45, 105, 225, 525].flatMap((seconds) => [1_000_000 + seconds * 1_000, undefined])
  assert.deepEqual(ends, until)

  const began = clock.now()
  const timesOut = () => wait(clock, 2 * MINUTE).then(() => Promise.reject(new DOMException('slow', 'TimeoutError')))
  const slow = createPatience({ clock })
  slow.moved()
  const stalled = await ending(slow.run(timesOut))
  assert.equal(stalled.at - began, 585_000)
  assert.partialDeepStrictEqual(stalled.error, {
    message: 'My Cloud did not answer for 10 min.',
    progressed: true,
  })
})

test('a Cloud that answers now and then is never given up, and a refusal ends the check at once', async () => {
  const patience = createPatience({ clock })
  const lastsFor = (ms: number) => {
    const until = clock.now() + ms
    return async () => {
      if (clock.now() < until) throw noAnswer()
      return 'done'
    }
  }
  assert.partialDeepStrictEqual(await ending(patience.run(lastsFor(6 * MINUTE), { counts: false })), { value: 'done' })
  assert.equal(patience.progressed, false)
  assert.partialDeepStrictEqual(await ending(patience.run(lastsFor(6 * MINUTE))), { value: 'done' })
  assert.equal(patience.progressed, true)
  const refused = await ending(patience.run(() => Promise.reject(status(403, 'No.'))))
  assert.deepEqual(refused.error, { message: 'No.', cause: undefined, status: 403 })
})

test('the person’s stop ends a wait within seconds', async () => {
  const patience = createPatience({ clock, stopped: () => clock.now() >= 31_000 })
  const { error, at } = await ending(patience.run(() => Promise.reject(noAnswer())))
  assert.partialDeepStrictEqual(error, { message: 'The move stopped.', code: 'stopped' })
  assert.equal(at, 35_000)
})

test('a pass waits out a short outage where the same request twice does no harm', async () => {
  const answer = (status: number) => ({ status, ok: status === 200, body: null, own: true })
  const sessionOf = (...given: (number | Error)[]) => {
    const requests: number[] = []
    const session = patientSession(
      {
        async call() {
          requests.push(clock.now())
          const next = given.shift() ?? 200
          if (next instanceof Error) throw next
          return answer(next)
        },
      } as Partial<OwnerSession> as OwnerSession,
      { clock },
    )
    return { requests, ask: (method: string, route: string) => ending(session.call(method, route)) }
  }

  const gateways = sessionOf(503, noAnswer(), 502, 504, 200)
  assert.partialDeepStrictEqual(await gateways.ask('POST', '/api/cloud-send/chats?v=1'), { value: answer(200) })
  assert.deepEqual(gateways.requests, [0, 5_000, 20_000, 50_000, 110_000])

  assert.partialDeepStrictEqual(await sessionOf(503, 503, 503, 503, 503).ask('GET', '/api/x'), { value: answer(503) })
  assert.partialDeepStrictEqual(await sessionOf(500).ask('GET', '/api/x'), { value: answer(500) })
  assert.partialDeepStrictEqual(await sessionOf(503).ask('POST', '/api/cloud-send/chatsettings'), {
    value: answer(503),
  })

  const silent = sessionOf(200, ...Array.from({ length: 5 }, noAnswer))
  await silent.ask('GET', '/api/x')
  assert.partialDeepStrictEqual((await silent.ask('GET', '/api/x')).error, {
    message: 'fetch failed',
    progressed: true,
  })
})
