import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { ownerAt } from '../../../test/support/pass-between.ts'
import { createAlone } from './bots-alone.ts'

test('bots that wait for a Cloud that nobody here knows go on, unless they live elsewhere', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'alone-'))
  const world = await openWorld({ home, clock: createMadeUpClock(), sockets: false })
  t.after(async () => {
    await world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const { call } = await ownerAt(world, await world.server({ name: 'PC' }))
  const here = async () => {
    const { routines } = Object((await call('GET', '/api/routines')).body)
    return [Object((await call('GET', '/api/home-lease/here')).body).state, routines[0].enabled]
  }
  let kept: unknown = null
  let note: unknown
  const { goOn, end } = createAlone({
    request: async (route, { method = 'GET', json } = {}) => Response.json((await call(method, route, json)).body),
    file: {
      read: () => kept,
      write(value) {
        kept = value
      },
    },
    folder: {
      read: () => note,
      write(value) {
        note = value
      },
    },
  })

  await call('POST', '/api/bots', { id: 'scout', name: 'Scout' })
  await call('POST', '/api/routines', { id: 'r1', botId: 'scout', title: 'Look', prompt: 'Look.', every: 10_000 })
  assert.deepEqual([await goOn(), await here()], [false, ['off', true]])
  assert.equal(note, null, 'the next start needn’t ask')
  note = { origin: 'https://cloud.example', account: 'ana' }
  await call('POST', '/api/home-lease/here', { v: 1, state: 'waiting' })
  await call('POST', '/api/move/freeze', { cloud: 'https://cloud.example' })
  assert.deepEqual([await goOn(), await here()], [false, ['waiting', true]])
  await call('DELETE', '/api/move/freeze', {})
  // That Cloud may go on with them.
  assert.deepEqual([await goOn(), await here()], [true, ['off', false]])

  // What is off here would go off on her Cloud. On anybody else's, it would run beside that one.
  await end('ben')
  assert.deepEqual(await here(), ['off', false])
  await end('ana')
  assert.deepEqual(await here(), ['waiting', true])
  await call('PATCH', '/api/routines/r1', { enabled: false })
  await end('ana')
  assert.deepEqual(await here(), ['waiting', false])
})
