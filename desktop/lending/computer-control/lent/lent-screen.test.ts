import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../../test/support/made-up-clock.ts'
import type { SharedJob } from '../../job.ts'
import { createScreenControl } from '../screen/screen-control.ts'
import { createLentScreen } from './lent-screen.ts'
import { SCREEN_LOCKED } from './screen-refusals.ts'

test('a bot elsewhere gets the screen unless it is locked, or its call would take the mouse out of somebody’s hand', async () => {
  const now = { locked: false, idle: 0 }
  const seen: string[] = []
  const screen = createLentScreen({
    isLocked: () => now.locked,
    idleSeconds: () => now.idle,
    async lease(id) {
      seen.push(id)
      return { async renew() {}, release: async () => void seen.push('released') }
    },
  })
  const take = (tool_name: string) => {
    const operation = { computer_id: 'grant', action: 'computer_call', tool_name } as const
    return screen.take({ id: tool_name, operation } satisfies SharedJob, new AbortController().signal)
  }
  await (await take('list_windows')).release()
  await assert.rejects(take('drag'), /^Error: The person is using this computer right now, so drag was not performed/)
  now.idle = 30
  const held = await take('drag')
  await held.release()
  now.idle = 0
  await take('drag')
  now.locked = true
  await assert.rejects(take('list_windows'), { message: SCREEN_LOCKED })
  assert.deepEqual(seen, ['list_windows', 'released', 'drag', 'released', 'drag'])
})

test('a Mac asks for what it hasn’t allowed once in ten minutes, however often bots call', async () => {
  const clock = createMadeUpClock()
  let asked = 0
  const record = { mode: 'unavailable', reason: 'Screen Recording required' }
  const request = async () => {
    asked += 1
  }
  const on = (platform: string) => createScreenControl({ connection: () => record, request, clock, platform })
  const mac = on('darwin')
  for (const ms of [0, 599_999, 1]) {
    await clock.pass(ms)
    mac.askForPermissions()
  }
  on('linux').askForPermissions()
  assert.equal(asked, 2)
})
