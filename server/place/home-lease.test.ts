import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMadeUpClock } from '../../test/support/made-up-clock.ts'
import { ownerAt } from '../../test/support/pass-between.ts'
import { openWorld } from '../world.ts'

const MINUTE = 60_000

async function openHere(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'lease-'))
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  t.after(async () => {
    await world.close()
    rmSync(home, { recursive: true, force: true })
  })
  return { world, clock }
}

test('bots work at one of two places at a time, and each run of a routine happens once', async (t) => {
  const { world, clock } = await openHere(t)
  const [computer, cloud] = [await world.server({ name: 'Mac' }), await world.cloud({ name: 'My Cloud' })]
  const [here, there] = [await ownerAt(world, computer), await ownerAt(world, cloud)]
  const routine = { id: 'r1', botId: 'zelk', title: 'r1', prompt: 'r1', every: MINUTE }
  for (const { call } of [here, there]) await call('POST', '/api/bots', { id: 'zelk', name: 'Zelk' })
  const lease = async (more: object) => {
    const { status, body } = await there.call('POST', '/api/home-lease', {
      v: 1,
      holder: 'mac',
      computer: 'Mac',
      ...more,
    })
    return { status, ...Object(body) }
  }
  const ran = () =>
    world.runs().flatMap(({ what, due = 0, place }) => (what === 'started' ? `${due / MINUTE} ${place.name}` : []))

  await here.call('POST', '/api/home-lease/here', { v: 1, state: 'waiting' })
  for (const { call } of [here, there]) await call('POST', '/api/routines', routine)
  await clock.pass(MINUTE + 1)
  const { routines } = await lease({})
  assert.equal((await lease({ holder: 'attic', computer: 'Attic' })).computer, 'Mac')
  // A server that starts anew waits, too.
  await computer.stop()
  await computer.start()
  await clock.pass(MINUTE)
  assert.deepEqual(ran(), ['1 My Cloud'])

  await here.call('POST', '/api/home-lease/here', { v: 1, state: 'running', routines })
  await there.call('POST', '/api/bots/zelk/messages', { text: 'Hello', sendId: 'hello' })
  await clock.pass(MINUTE - 2)
  const { body } = await here.call('GET', '/api/home-lease/here')
  await lease({ routines: Object(body).routines })
  const answered = async () =>
    JSON.stringify((await there.call('GET', '/api/bots?messages=9')).body).includes('hello-answer')
  assert.equal(await answered(), false)
  // The computer is gone without a word: nobody knows whether it still ran what fell due just then.
  await computer.stop()
  await clock.pass(3 * MINUTE)
  assert.deepEqual(ran(), ['1 My Cloud', '2 Mac', '5 My Cloud'])
  assert.equal(await answered(), true)
  // It comes back, and knows.
  await computer.start()
  const progress = Object((await here.call('GET', '/api/home-lease/here')).body)
  const late = await lease({ routines: progress.routines })
  await here.call('POST', '/api/home-lease/here', { v: 1, state: 'running', routines: late.routines })
  await clock.pass(0)
  assert.equal(ran().at(-1), '3 Mac')

  // It waits again, until there is no other place any more, and says for whom to whoever writes to a bot.
  const { threadId } = Object((await here.call('POST', '/api/bots/zelk/messages', { text: 'wait 600' })).body)
  const waitsFor = async (word: object) => {
    await here.call('POST', '/api/home-lease/here', { v: 1, ...word })
    return Object((await here.call('GET', `/api/threads/${threadId}/messages`)).body).waitsFor
  }
  assert.equal(await waitsFor({ state: 'waiting', computer: 'Attic' }), 'Attic')
  assert.equal(await waitsFor({ state: 'waiting' }), 'My Cloud')
  await clock.pass(3 * MINUTE)
  const before = ran()
  assert.equal(await waitsFor({ state: 'off' }), undefined)
  await clock.pass(0)
  assert.deepEqual(ran(), before, 'that place ran them')

  // An app that ends before it hears the answer knows as little as before, and runs nothing again.
  const next = { 'routine:r1': clock.now() - (clock.now() % MINUTE) }
  await lease({ routines: next })
  await clock.pass(3 * MINUTE)
  const { routines: after } = await lease({ routines: next })
  assert.ok(after['routine:r1'] > clock.now())

  // One that stands still while its server goes on can't have it wait.
  const count = ran().length
  await here.call('POST', '/api/home-lease/here', { v: 1, state: 'running', routines: after })
  await clock.pass(4 * MINUTE)
  assert.deepEqual(ran().slice(count), ['12 Mac', '13 Mac', '14 My Cloud', '15 My Cloud'])

  // Both slept, and the desktop wakes last.
  const word = { v: 1, state: 'running', routines: { 'routine:r1': clock.now() + 5 } }
  await here.call('POST', '/api/home-lease/here', word)
  clock.sleep(4 * MINUTE)
  await clock.pass(10)
  assert.doesNotMatch(String(ran().at(-1)), /Mac/)
  assert.equal(Object((await here.call('GET', '/api/home-lease/here')).body).state, 'waiting')
})

test('a Cloud whose disk was full as a computer’s lease ran out has nothing run again', async (t) => {
  const { world, clock } = await openHere(t)
  const cloud = await world.cloud({ name: 'My Cloud' })
  const { call } = await ownerAt(world, cloud)
  await call('POST', '/api/bots', { id: 'zelk', name: 'Zelk' })
  await call('POST', '/api/routines', { id: 'r1', botId: 'zelk', title: 'r1', prompt: 'r1', every: MINUTE })
  const ask = async (due: number) => {
    const body = { v: 1, holder: 'mac', computer: 'Mac', routines: { 'routine:r1': due } }
    return Object((await call('POST', '/api/home-lease', body)).body).routines?.['routine:r1']
  }
  const due = await ask(0)
  cloud.wish({ fullDisk: true })
  await clock.pass(3 * MINUTE + 1)
  cloud.wish({})
  assert.ok((await ask(due + MINUTE)) > due, 'the computer ran it once')
})
