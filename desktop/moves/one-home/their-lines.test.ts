import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createBlade } from '../../../test/support/cuts.ts'
import { openTwoHomes } from '../../../test/support/home-between.ts'

test('a bot that came here from My Cloud by itself goes back with all others, and works there', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'lines-'))
  const two = await openTwoHomes(home)
  t.after(async () => {
    await two.world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const { here, there, clock } = two
  for (const side of [here, there]) await side.call('POST', '/api/bots', { id: 'juno', name: 'Juno' })
  const team = { id: 'computer-here', name: 'Here' }
  for (const state of ['moving', 'moved']) await there.call('POST', '/api/bot-moves/juno', { v: 1, state, team })
  await here.call('POST', '/api/bots/juno/messages', { text: 'Hello', threadId: 'trip', sendId: 'm1' })
  await here.call('POST', '/api/routines', { id: 'r1', botId: 'juno', title: 'Look', prompt: 'Look.', every: 60_000 })
  await clock.pass(5_000)

  // This computer's server is slow to say who it is.
  let asked = 0
  const installation = async () => {
    asked += 1
    return asked > 4 ? 'here' : null
  }
  await two.run(createBlade(), { needs: { installation } })
  const line = await there.call('GET', '/api/bot-moves/juno')
  const trip = await there.call('GET', '/api/threads/trip/messages')
  const { automations } = Object((await there.call('GET', '/api/cloud-send/manifest')).body)
  assert.deepEqual([line.ok, Object(line.body).movedTo], [true, undefined])
  assert.equal(Object(trip.body).messages[0].text, 'Hello')
  assert.deepEqual(automations, [{ key: 'routine:r1', on: true }])
})
