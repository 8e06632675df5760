import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createMadeUpClock } from '../../test/support/made-up-clock.ts'
import { ownerAt } from '../../test/support/pass-between.ts'
import { openWorld } from '../world.ts'

test('a held bot answers nobody and runs nothing, and what goes on is as it was; its line leads to where it lives', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'travellers-'))
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  t.after(async () => {
    await world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const place = await world.cloud({ name: 'My Cloud' })
  const owner = await ownerAt(world, place)
  const ask = async (at: string, body?: object) => {
    const [method = '', route = ''] = at.split(' ')
    const answer = await owner.call(method, route, body)
    return { status: answer.status, ...Object(answer.body) }
  }
  const team = { id: 'acme', name: 'Acme' }
  const to = (state: string, there = team) => ask('POST /api/bot-moves/atlas', { v: 1, state, team: there })
  await ask('POST /api/bots', { id: 'atlas', name: 'Atlas' })
  for (const [id, enabled] of [
    ['r1', true],
    ['r2', false],
  ] as const)
    await ask('POST /api/routines', { id, botId: 'atlas', title: 'Look', prompt: 'Look.', every: 10_000, enabled })
  const say = () => ask('POST /api/bots/atlas/messages', { text: 'Hello' })

  await say()
  assert.partialDeepStrictEqual(await to('moving'), { status: 409, busy: 'Atlas' })
  await clock.pass(5_000)
  const held = await to('moving')
  assert.deepEqual(held, { status: 200, movedTo: { state: 'moving', team, held: ['routine:r1'] } })
  assert.deepEqual(await to('moving'), held)
  assert.equal((await to('moving', { id: 'zeta', name: 'Zeta' })).status, 409)
  const before = world.runs().length
  assert.deepEqual([(await say()).status, (await ask('PATCH /api/routines/r1', { enabled: true })).status], [409, 409])
  await clock.pass(30_000)
  assert.equal(world.runs().length, before)

  for (let time = 0; time < 2; time += 1) assert.equal((await ask('DELETE /api/bot-moves/atlas')).status, 200)
  await clock.pass(9_000)
  const due = world.runs().flatMap((run) => run.due ?? [])
  assert.deepEqual([due, (await say()).status], [[40_000], 200])

  await clock.pass(5_000)
  assert.partialDeepStrictEqual(await to('moved'), { status: 409, held: false })
  await to('moving')
  for (let time = 0; time < 2; time += 1)
    assert.deepEqual((await to('moved')).movedTo, { state: 'moved', team, held: ['routine:r1'] })
  assert.equal((await ask('PATCH /api/routines/r1', { enabled: true })).status, 404)
  await ask('DELETE /api/bot-moves/atlas')
  assert.partialDeepStrictEqual(await ask('GET /api/bot-moves/atlas'), { movedTo: { team } })

  // Neither the one that left takes up room, nor the first one that each place has, to which nobody has talked.
  for (let at = 1; at <= 50; at += 1) assert.equal((await ask('POST /api/bots', { name: `Bot ${at}` })).status, 200)
  assert.partialDeepStrictEqual(await ask('POST /api/bots', { name: 'One more' }), {
    status: 409,
    error: 'this workspace is limited to 50 bots',
  })

  // It comes back onto its line, is given up once, and then works here from its arrival on.
  assert.equal((await to('returning', { id: 'zeta', name: 'Zeta' })).status, 409)
  const line = (await ask('GET /api/bot-moves/atlas')).movedTo
  assert.partialDeepStrictEqual((await to('returning')).movedTo, { state: 'moving', back: true, team })
  await ask('DELETE /api/bot-moves/atlas')
  assert.deepEqual((await ask('GET /api/bot-moves/atlas')).movedTo, line)
  assert.partialDeepStrictEqual(await to('arrived'), { status: 409, held: false })
  await to('returning')
  assert.equal((await ask('PATCH /api/routines/r2', { enabled: true })).status, 200)
  await clock.pass(30_000)
  assert.equal(world.runs().flatMap((run) => run.due ?? []).length, 1)
  assert.equal((await to('arrived')).status, 200)
  assert.equal((await ask('GET /api/bot-moves/atlas')).movedTo, undefined)
  const { routines } = await ask('GET /api/routines')
  assert.deepEqual(
    routines.map(({ enabled }: { enabled: boolean }) => enabled),
    [false, true],
  )

  await to('moving')
  await to('moved')
  assert.equal((await to('back', { id: 'zeta', name: 'Zeta' })).status, 409)
  for (let time = 0; time < 2; time += 1) assert.equal((await to('back')).status, 200)
  assert.equal((await say()).status, 200)
})
