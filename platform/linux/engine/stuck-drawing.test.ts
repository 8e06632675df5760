import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { test } from 'node:test'
import type { EnginePage } from '../pages/engine-page.ts'
import { endStuckDrawing } from './stuck-drawing.ts'

test('drawing that never ends begins anew, without the page that wanted it, once something else can’t be seen', async (t) => {
  const work = `sh -c 'while :; do :; done' --type=$KIND; echo ended; read _`
  const engine = spawn('sh', ['-c', work], { detached: true, env: { ...process.env, KIND: 'gpu-process' } })
  t.after(() => process.kill(-(engine.pid ?? 0), 'SIGKILL'))
  const sent: string[] = []
  const session = { ended: () => false, send: async (order: string) => sent.push(order) }
  const before = { session: async () => session } as unknown as EnginePage
  const neverCame = { session: () => Promise.reject(new Error('the disk is full')) } as unknown as EnginePage
  await Promise.all(
    [before, neverCame].map((one) => endStuckDrawing({ pid: () => engine.pid }, { run: async () => 0 }, one)),
  )
  assert.deepEqual([sent, engine.stdout.readableLength], [[], 0])
  const ended = once(engine.stdout, 'data')
  // While other tests run, it may have less than all of a processor.
  while (!sent.length) await endStuckDrawing({ pid: () => engine.pid }, { run: () => new Promise(() => {}) }, before)
  await ended
  assert.equal(sent[0], 'Page.crash')
})
