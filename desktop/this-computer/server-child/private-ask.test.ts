import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Child } from '../../../platform/children.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createPrivateAsk } from './private-ask.ts'

const type = 'marlzelk:login-handoff-result'
const NOT_READ = 'Marlzelk on this computer could not read that login.'

test('only the server that was asked answers, and only with what was asked for', async () => {
  const posts: object[] = []
  const child = { post: (message: object) => void posts.push(message) } as unknown as Child
  const other = { post() {} } as unknown as Child
  const ask = createPrivateAsk({ clock: createMadeUpClock(), randomId: () => 'r1' })
  const answer = (fields: object, from = child) => ask.receive(from, { type, requestId: 'r1', ...fields })

  const asked = ask.request(child, { kind: 'login', id: 'l1' })
  assert.deepEqual(posts, [{ type: 'marlzelk:login-handoff', requestId: 'r1', what: { kind: 'login', id: 'l1' } }])
  assert.equal(ask.receive(child, { type: 'another', requestId: 'r1' }), false)
  assert.equal(answer({ ok: true, login: { password: 'theirs' } }, other), true)
  assert.equal(answer({ ok: true, login: { password: 'p' } }), true)
  assert.equal(answer({ ok: false }), true)
  assert.partialDeepStrictEqual(await asked, { login: { password: 'p' } })

  const failures: [fields: object, message: string][] = [
    [{ ok: true, digest: 'd' }, NOT_READ],
    [{ ok: true, login: [] }, NOT_READ],
    [{ ok: 1, login: {} }, NOT_READ],
    [{ ok: false, error: ' ' }, NOT_READ],
    [{ ok: false, error: ' It is no longer saved. ' }, 'It is no longer saved.'],
    [{ ok: false, error: 'x'.repeat(301) }, 'x'.repeat(300)],
  ]
  for (const [fields, message] of failures) {
    const failing = ask.request(child, { kind: 'login', id: 'l1' })
    answer(fields)
    await assert.rejects(failing, { message })
  }
})

test('a server that can’t be asked or stays silent is told', async () => {
  const clock = createMadeUpClock()
  const ask = createPrivateAsk({ clock })
  const gone = () => {
    throw new Error('channel closed')
  }
  const notRunning = { message: 'Marlzelk on this computer is not running. Try again in a moment.' }
  await assert.rejects(ask.request(undefined, { kind: '1password' }), notRunning)
  await assert.rejects(ask.request({ post: gone } as unknown as Child, { kind: '1password' }), {
    message: 'Marlzelk on this computer could not be asked. Try again.',
  })
  assert.deepEqual(clock.waits(), [])

  const silent = ask.request({ post() {} } as unknown as Child, { kind: '1password' })
  const told = assert.rejects(silent, { message: 'Marlzelk on this computer did not answer. Try again.' })
  await clock.pass(10_000)
  await told
})
