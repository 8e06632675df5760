import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import type { CloudAnswer, OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { createMoveLease } from './move-lease.ts'

const answer = (status: number, body: unknown = {}): CloudAnswer => ({ status, ok: status < 300, body, own: true })

test('a computer keeps its turn for all of its moves, and gives it up after its last word', async () => {
  const clock = createMadeUpClock()
  const asked: unknown[] = []
  let reply = async () => answer(200)
  const lease = createMoveLease({
    session: async () =>
      ({
        call(_method: string, _route: string, body: unknown) {
          asked.push(body)
          return reply()
        },
      }) as unknown as OwnerSession,
    holder: async () => 'me',
    label: async () => ' PC ',
    clock,
    log() {},
  })
  const [home, bots] = [lease.user(), lease.user()]
  const mine = { v: 1, holder: 'me', label: 'PC' }
  reply = async () => answer(409, { label: 'Studio' })
  assert.deepEqual(await home.take(), { name: 'Studio' })
  reply = async () => answer(404)
  assert.equal(await home.take(), null)
  await clock.pass(600_000)
  assert.deepEqual(asked.splice(0), [mine, mine])

  reply = async () => answer(200)
  await home.take()
  await bots.take()
  await bots.release()
  const late = Promise.withResolvers<CloudAnswer>()
  reply = () => late.promise
  await clock.pass(180_000)
  const released = home.release()
  await settle()
  assert.deepEqual(asked.splice(0), [mine, mine, mine])
  reply = async () => answer(200)
  late.resolve(answer(200))
  await released
  await clock.pass(600_000)
  const letGo = { v: 1, holder: 'me', release: true }
  assert.deepEqual(asked.splice(0), [letGo])

  // Nobody waited for the answer.
  const unheard = Promise.withResolvers<CloudAnswer>()
  reply = () => unheard.promise
  void home.take()
  await settle()
  void home.release()
  reply = async () => answer(200)
  unheard.resolve(answer(200))
  await clock.pass(600_000)
  assert.deepEqual(asked, [mine, letGo])
})
