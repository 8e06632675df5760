import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { test } from 'node:test'
import { endLeftProgram } from './left-program.ts'

test('only a program that still runs what was written down is ended', async (t) => {
  const left = spawn('sleep', ['61.5'], { stdio: 'ignore' })
  t.after(() => left.kill('SIGKILL'))
  await once(left, 'spawn')
  const pid = left.pid as number
  assert.equal(await endLeftProgram({ pid, command: 'sleep 62' }), false)
  assert.equal(left.exitCode ?? left.signalCode, null, 'it runs something else')

  const ended = once(left, 'exit')
  assert.equal(await endLeftProgram({ pid, command: 'sleep 61.5' }), true)
  assert.deepEqual(await ended, [null, 'SIGTERM'])
  assert.equal(await endLeftProgram({ pid, command: 'sleep 61.5' }), false)
})
