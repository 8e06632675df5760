import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { test } from 'node:test'
import { endLeftProgram } from './left-program.ts'

test('only a program that still runs what was written down is ended', async (t) => {
  const left = spawn('cat', ['-u'])
  t.after(() => left.kill('SIGKILL'))
  // Linux tells no command line of a program that is only just starting.
  left.stdin.write('.')
  await once(left.stdout, 'data')
  const pid = left.pid as number
  assert.equal(await endLeftProgram({ pid, command: 'cat -v' }), false)
  assert.equal(left.exitCode ?? left.signalCode, null, 'it runs something else')

  const ended = once(left, 'exit')
  assert.equal(await endLeftProgram({ pid, command: 'cat -u' }), true)
  assert.deepEqual(await ended, [null, 'SIGTERM'])
  assert.equal(await endLeftProgram({ pid, command: 'cat -u' }), false)
})
