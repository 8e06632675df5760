import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { createAwakeHold } from './awake-hold.ts'
import { isReachable } from './reachable.ts'
import { createRoutineWake } from './routine-wake.ts'

function computer() {
  const { shell, system, seen } = createMemoryShell()
  const log: string[] = []
  const hold = createAwakeHold({ owner: 'bots', keepAwake: shell.power.keepAwake, log: (line) => log.push(line) })
  return { power: shell.power, system, log, hold, holds: () => seen.awake.length }
}

function routines(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'awake-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const clock = createMadeUpClock()
  const here = computer()
  const server = { answers: async (): Promise<unknown> => ({ hold: true, reason: 'due', at: 1_700_000_000_000 }) }
  const file = join(folder, 'routine-wake.json')
  const wake = createRoutineWake({ ...here, file, clock, askServer: () => server.answers() })
  return { ...here, wake, clock, server, file }
}

test('a hold that died is replaced at once, but not again and again, and refusals are told once', async () => {
  const { system, log, hold, holds } = computer()
  hold.follow(true, 'wanted')
  hold.follow(true, 'still wanted')
  await settle()
  assert.equal(holds(), 1)
  system.loseHolds()
  assert.equal(holds(), 1)
  system.loseHolds()
  assert.equal(holds(), 0, 'whatever ends them would end each new one')
  hold.follow(true, 'wanted')
  assert.equal(holds(), 1)

  log.length = 0
  system.loseHolds({ refusing: true })
  for (let looks = 0; looks < 3; looks += 1) {
    await settle()
    hold.follow(true, 'wanted')
  }
  await settle()
  system.grantHolds()
  hold.follow(true, 'wanted')
  await settle()
  hold.follow(false, 'done')
  assert.deepEqual(log, [
    'keep awake: the hold for bots ended by itself',
    'keep awake: the system refuses a hold for bots',
    'keep awake: the system grants a hold for bots',
    'done',
  ])
  assert.equal(holds(), 0)
})

test('the computer stays awake while a routine runs or is due, on mains power and unless the person says no', async (t) => {
  const { wake, clock, server, system, holds, log, file } = routines(t)
  const now = async () => {
    await settle()
    const { hold, reason, at } = await wake.look()
    assert.equal(holds(), hold ? 1 : 0)
    return [reason, at]
  }
  wake.start()
  wake.start()
  assert.deepEqual(await now(), ['due', 1_700_000_000_000])
  assert.equal(log[0], 'routine wake: requested an awake hold (due at 2023-11-14T22:13:20.000Z)')
  system.power('battery')
  await settle()
  assert.equal(holds(), 0, 'without waiting for the next look')
  assert.deepEqual(await now(), ['battery', null])
  system.power('mains')
  await settle()
  assert.equal(holds(), 1)

  for (const [said, reason, at] of [
    [{ hold: true, reason: 'running' }, 'running', null],
    [{ hold: true, at: 1e300 }, 'due', null],
    [{ hold: 'yes' }, 'idle', null],
    [undefined, 'idle', null],
  ] as const) {
    server.answers = async () => said
    assert.deepEqual(await now(), [reason, at])
  }
  server.answers = async () => ({ hold: true })
  await clock.pass(60_000)
  assert.equal(holds(), 1)

  const { keepAwake, reason } = await wake.choose(false)
  assert.deepEqual([keepAwake, reason, holds()], [false, 'off', 0])
  assert.equal((await wake.choose(true)).reason, 'due')
  rmSync(file)
  mkdirSync(file)
  assert.equal((await wake.choose(false)).keepAwake, true, 'what can’t be saved changes nothing')
})

test('what the server was asked before it stopped keeps nothing awake after it', async (t) => {
  const { wake, clock, server, holds } = routines(t)
  const late = Promise.withResolvers<unknown>()
  server.answers = () => late.promise
  wake.start()
  const asked = wake.look()
  wake.stop()
  late.resolve({ hold: true })
  assert.equal((await asked).reason, 'stopped')
  await clock.pass(600_000)
  assert.equal(holds(), 0)
})

test('the phone link while it works, or the tailnet share alone, lets others reach this computer', () => {
  for (const [link, share, reachable] of [
    [{ enabled: true }, undefined, true],
    [{ enabled: true, error: 'no answer' }, { on: false }, false],
    [{ enabled: true, error: 'no answer' }, { on: true }, true],
    [{ enabled: false }, { on: true }, true],
    [undefined, undefined, false],
  ] as const)
    assert.equal(isReachable(link, share), reachable)
})
