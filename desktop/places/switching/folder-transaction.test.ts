import assert from 'node:assert/strict'
import { existsSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { DataDirLeaseError } from '../../this-computer/lease/lease-record.ts'
import { type FolderOperations, reviveAfterFailedSwitch, switchLocalEnvironment } from './folder-transaction.ts'

const there = mkdtempSync(join(tmpdir(), 'switch-'))
const held = new DataDirLeaseError('in use')

/** Runs a move whose operations list themselves; some fail, or answer something of their own. */
async function move(answers: Partial<Record<keyof FolderOperations, unknown>> = {}, targetDir = there, port = 8799) {
  const did: string[] = []
  const lines: string[] = []
  const step =
    (name: keyof FolderOperations, usual?: unknown) =>
    async (...given: unknown[]) => {
      did.push([name, ...given].join(' ').replace(targetDir, 'DIR'))
      const answer = name in answers ? answers[name] : usual
      if (answer instanceof Error) throw answer
      return answer as never
    }
  const answer = await switchLocalEnvironment({
    targetDir,
    targetId: 'work',
    port,
    deps: {
      stopChild: step('stopChild'),
      releaseLease: step('releaseLease'),
      createDir: step('createDir'),
      acquireLease: step('acquireLease'),
      startChild: step('startChild', { pid: 7 }),
      probeReady: step('probeReady', 'ready'),
      rollback: step('rollback'),
      persistActive: step('persistActive'),
      log: (line) => lines.push(line.replace(targetDir, 'DIR')),
    },
  }).catch((error: Error) => error.message)
  return { answer, did, lines }
}

const whole = [
  'stopChild',
  'releaseLease',
  'acquireLease DIR',
  'startChild 8799',
  'probeReady 8799 7',
  'persistActive work',
]

test('a move that goes through saves the place last, and makes a folder only once the former one is free', async () => {
  assert.deepEqual(await move(), { answer: { ok: true }, did: whole, lines: [] })
  const made = await move({}, join(there, 'new'), 9000)
  const [stop, release, ...rest] = whole.map((call) => call.replace('8799', '9000'))
  assert.deepEqual(made.did, [stop, release, 'createDir DIR', ...rest])
})

test('whatever fails once the former folder is free is undone exactly once', async () => {
  const noDisk = join(there, 'disk', 'work')
  const fresh = join(there, 'new')
  const full = new Error('disk full')
  const cases: [Parameters<typeof move>, did: number, error: string, line: string][] = [
    [[{}, noDisk], 2, 'unavailable', 'target unavailable'],
    [[{ createDir: full }, fresh], 3, 'unavailable', 'cannot create directory (disk full)'],
    [[{ acquireLease: held }], 3, 'locked', 'lease held (in use)'],
    [[{ acquireLease: full }], 3, 'locked', 'lease acquisition failed (disk full)'],
    [[{ startChild: full }], 4, 'start-failed', 'child start threw (disk full)'],
    [[{ startChild: undefined }], 4, 'start-failed', 'child did not start'],
    [[{ startChild: { pid: undefined } }], 4, 'start-failed', 'child did not start'],
    [[{ probeReady: full }], 5, 'probe-failed', 'health probe threw (disk full)'],
    [[{ probeReady: 'exited' }], 5, 'exited', 'health probe returned exited'],
    [[{ probeReady: '' }], 5, 'unhealthy', 'health probe returned '],
    [[{ persistActive: full }], 6, 'persist-failed', 'active-ID persistence failed (disk full)'],
  ]
  for (const [given, count, error, line] of cases) {
    const { answer, did, lines } = await move(...given)
    assert.deepEqual([answer, lines], [{ ok: false, error, rolledBack: true }, [`switch to DIR aborted: ${line}`]])
    assert.equal(did.indexOf('rollback 8799'), count, did.join())
    assert.equal(did.length, count + 1, did.join())
  }
  assert.ok(!existsSync(join(there, 'disk')), 'nothing stands in a missing disk’s place')

  const { answer, lines } = await move({ acquireLease: held, rollback: new Error('no way back') })
  assert.deepEqual(answer, { ok: false, error: 'locked', rolledBack: false })
  assert.equal(lines.at(-1), 'switch rollback failed: no way back')
})

test('while the former folder is still held, a failure is the caller’s, and nothing is undone', async () => {
  const stuck = new Error('the server child did not stop')
  const refused = { answer: stuck.message, lines: [] }
  assert.deepEqual(await move({ stopChild: stuck }), { ...refused, did: whole.slice(0, 1) })
  assert.deepEqual(await move({ releaseLease: stuck }), { ...refused, did: whole.slice(0, 2) })
})

test('a revival asks again for a folder in use, but not for a child that didn’t come', async () => {
  const cases: [refusals: number, child: object | undefined, did: string, answer: boolean][] = [
    [0, {}, 'acquire start', true],
    [2, {}, 'acquire 1000 acquire 2000 acquire start', true],
    [9, {}, 'acquire 1000 acquire 2000 acquire 4000 acquire', false],
    [0, undefined, 'acquire start', false],
  ]
  for (const [refusals, child, expected, answer] of cases) {
    const clock = createMadeUpClock()
    const did: unknown[] = []
    let left = refusals
    const revived = reviveAfterFailedSwitch({
      previousDir: there,
      acquireLease() {
        did.push('acquire')
        left -= 1
        if (left >= 0) throw held
      },
      startChild() {
        did.push('start')
        return child
      },
      log() {},
      clock: {
        ...clock,
        after(ms, run) {
          did.push(ms)
          return clock.after(ms, run)
        },
      },
    })
    await clock.pass(10_000)
    assert.deepEqual([await revived, did.join(' ')], [answer, expected])
  }
})
