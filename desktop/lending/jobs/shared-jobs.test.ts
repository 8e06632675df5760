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
  const execute = createSharedJobs({ jobs: { ask, isRunning: () => true }, home: '/home/ana', protectedPaths, clock })
  const grant: JobGrant = { enabled: true, folders: [], terminal: true, computer: false }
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

test('a screen that nothing here controls is refused with what would mend it, and a Mac asks the person', async () => {
  const asked: unknown[] = []
  const ask = async (...all: unknown[]) => void asked.push(all.slice(0, 2))
  let permissions = 0
  const execute = createSharedJobs({
    jobs: { ask: ask as unknown as JobProcess['ask'], isRunning: () => true },
    home: '/home/ana',
    protectedPaths: () => [],
    screen: {
      connection: () => ({ mode: 'unavailable', reason: 'Accessibility required; see /home/ana' }),
      askForPermissions: () => (permissions += 1),
    },
  })
  const lent = new AbortController()
  const { signal } = lent
  const grant = { enabled: true, folders: [], terminal: false, computer: true }
  const operation = { computer_id: 'grant', action: 'computer_tools' } as const
  for (const whose of [{}, { own: true }, { cloud: {} }]) {
    const { content } = await execute({ ...grant, ...whose }, operation, signal, signal)
    assert.match(Object(content[0]).text, /^Computer control needs permission on this computer: allow Accessibility/)
  }
  assert.deepEqual([permissions, asked], [2, []])

  for (let job = 0; job < 2; job += 1) await execute(grant, { ...operation, action: 'read_file' }, signal, signal)
  lent.abort()
  assert.deepEqual(asked.slice(2), [['end of lending', 'grant']])
})
