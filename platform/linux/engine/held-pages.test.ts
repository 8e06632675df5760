import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { after, test } from 'node:test'
import { endJammedEngine } from './held-pages.ts'

test('an engine that a page left busy ends for the next one, and only while that waits', async () => {
  const work = () => spawn('sh', ['-c', 'while :; do :; done'], { detached: true })
  const [needed, jammed] = [work(), work()]
  after(() => needed.kill('SIGKILL'))
  const ended = once(jammed, 'exit')
  await Promise.all([
    endJammedEngine({ pid: () => needed.pid }, () => false),
    endJammedEngine({ pid: () => jammed.pid }, () => true),
  ])
  await ended
  assert.equal(needed.signalCode, null)
})
