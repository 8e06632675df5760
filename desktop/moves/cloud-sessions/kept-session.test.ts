import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { createKeptSession } from './kept-session.ts'
import { createMoveLease } from './move-lease.ts'
import type { CloudAnswer, OwnerSession } from './owner-session.ts'

const answer = (status: number, body: unknown = {}): CloudAnswer => ({ status, ok: status < 300, body, own: true })
const at = (origin: string) => ({ origin, grant: async () => ({ origin, code: '' }) })
const cloud = at('https://mine.test')

/** A Cloud that knows only the sessions that a test lets it know. */
function madeUpCloud() {
  const open: string[] = []
  const knows = (name: string) => !refused.has(name)
  const refused = new Set<string>()
  let opened = 0
  let failing: Error | undefined
  return {
    open,
    refuse: (...names: string[]) => names.map((name) => refused.add(name)),
    fail(error?: Error) {
      failing = error
    },
    opened: () => opened,
    async sessionAt({ origin }: { origin: string }): Promise<OwnerSession> {
      if (failing) throw failing
      opened += 1
      const name = `${opened}`
      open.push(name)
      return {
        origin,
        call: async () => answer(knows(name) ? 200 : 401, name),
        upload: async () => answer(knows(name) ? 200 : 401, name),
        fetch: async () => new Response(name, { status: knows(name) ? 200 : 401 }),
        async close() {
          open.splice(open.indexOf(name), 1)
        },
      }
    },
  }
}

test('one session serves all passes, and is signed out when the last who needs it lets go', async () => {
  const there = madeUpCloud()
  const kept = createKeptSession({ open: there.sessionAt })
  const [home, bots] = [kept.user(), kept.user()]
  for (const user of [bots, bots, kept]) {
    const session = await (user === kept ? kept.at(cloud) : bots.open(cloud))
    await session.call('GET', '/')
    await session.close()
  }
  // Its run ended without any need for a session.
  await home.release()
  assert.deepEqual(there.open, ['1'])
  await home.open(cloud)
  await bots.release()
  assert.deepEqual(there.open, ['1'])
  await home.release()
  assert.deepEqual([there.open, kept.held()], [[], false])

  there.fail(new Error('Too many codes.'))
  await assert.rejects(home.open(cloud), /Too many codes/)
  assert.equal(kept.held(), false)
  there.fail()
  await home.open(cloud)
  await home.open(at('https://other.test'))
  await settle()
  assert.deepEqual([there.open, there.opened()], [['3'], 3])
  await kept.end()
  assert.deepEqual(there.open, [])
})

test('a refused session is replaced once, and again when the new one has held for an hour', async () => {
  const there = madeUpCloud()
  const clock = createMadeUpClock()
  const kept = createKeptSession({ open: there.sessionAt, clock })
  const session = await kept.at(cloud)
  there.refuse('1')
  const both = await Promise.all([session.call('GET', '/'), session.call('GET', '/')])
  assert.deepEqual(
    both.map(({ body }) => body),
    ['2', '2'],
  )
  there.refuse('2')
  assert.equal((await session.call('GET', '/')).status, 401)
  assert.equal((await session.fetch('/')).status, 401)
  assert.equal(there.opened(), 2)
  await clock.pass(3_600_000)
  assert.equal(await (await session.fetch('/')).text(), '3')
})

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
  assert.deepEqual(asked, [{ v: 1, holder: 'me', release: true }])
})
