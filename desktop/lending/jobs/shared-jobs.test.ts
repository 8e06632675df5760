import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { JobGrant, SharedAction } from '../job.ts'
import type { JobProcess } from './job-process.ts'
import { STOPPED } from './refusal.ts'
import { createSharedJobs } from './shared-jobs.ts'

test('a dead disk holds up other servers for half a minute at most, and nothing of a grant’s secret leaves the app', async () => {
  const clock = createMadeUpClock()
  const asked: unknown[] = []
  const ask: JobProcess['ask'] = (_, job, signal) => {
    asked.push(job)
    return new Promise((_, stopped) => signal.addEventListener('abort', () => stopped(new Error(STOPPED))))
  }
  const protectedPaths = () => ['/home/ana/.ssh']
  const execute = createSharedJobs({ jobs: { ask }, home: '/home/ana', protectedPaths, clock })
  const grant: JobGrant = { enabled: true, folders: [], terminal: true }
  const stop = new AbortController()
  const begin = (action: SharedAction) =>
    execute({ ...grant, secret: 'KEY' } as JobGrant, { computer_id: 'grant', action }, stop.signal)

  const [reads, runs] = [begin('read_file'), begin('run_command')]
  await clock.pass(30_000)
  const refusal = (text: string) => ({ content: [{ type: 'text', text }], isError: true })
  assert.deepEqual(await reads, refusal('The disk of this folder does not answer'))
  stop.abort()
  assert.deepEqual(await runs, refusal(STOPPED))
  const operation = { computer_id: 'grant', action: 'read_file' }
  assert.deepEqual(asked[0], { grant, operation, home: '/home/ana', protectedPaths: protectedPaths() })
})
