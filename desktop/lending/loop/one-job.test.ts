import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { SharedAction } from '../job.ts'
import { sharedResult } from '../jobs/shared-result.ts'
import { doJob, type LentScreen } from './one-job.ts'

test('a call on the screen has it to itself, renewed with the job, and gives it back at the end', async () => {
  const clock = createMadeUpClock()
  const seen: string[] = []
  const say = async (what: string) => void seen.push(what)
  const held: LentScreen = {
    async take() {
      seen.push('take')
      return {
        async renew() {
          seen.push('renews')
          await new Promise<void>((done) => clock.after(1_500, done))
          seen.push('renewed')
        },
        release: () => say('release'),
      }
    },
  }
  async function run(action: SharedAction, screen: LentScreen) {
    seen.length = 0
    const done = doJob({
      job: { id: 'j1', operation: { computer_id: 'g1', action } },
      grant: { enabled: true, folders: [], terminal: false, computer: true },
      renew: async () => true,
      async execute() {
        seen.push('act')
        await new Promise<void>((done) => clock.after(2_200, done))
        return sharedResult('done')
      },
      screen,
      signal: new AbortController().signal,
      clock,
    })
    await clock.pass(5_000)
    const { content, isError } = await done
    return [...seen, isError ? content[0] : 'fine']
  }

  // One that takes long is still under way as the next is due, and as the call ends.
  assert.deepEqual(await run('computer_call', held), ['take', 'act', 'renews', 'renewed', 'release', 'fine'])
  assert.deepEqual(await run('computer_tools', held), ['act', 'fine'])
  const text = 'The person is at the mouse'
  const refused = { take: () => Promise.reject(new Error(text)) }
  assert.deepEqual(await run('computer_call', refused), [{ type: 'text', text }])
})
