import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { createHurry, endJammedEngine } from './held-pages.ts'

test('an engine that a page left busy ends for the next one, and only while that waits', async (t) => {
  const work = () => spawn('sh', ['-c', 'while :; do :; done'], { detached: true })
  const [needed, jammed] = [work(), work()]
  t.after(() => needed.kill('SIGKILL'))
  const ended = once(jammed, 'exit')
  await Promise.all([
    endJammedEngine({ pid: () => needed.pid }, () => false),
    endJammedEngine({ pid: () => jammed.pid }, () => true),
  ])
  await ended
  assert.equal(needed.signalCode, null)
})

test('a page that keeps the engine busy stands still until what the person waits for is there', {
  timeout: 60_000,
}, async (t) => {
  const loop = 'while :; do :; done'
  const engine = spawn('sh', ['-c', `sh -c '${loop}' --type=renderer & echo $!; ${loop}`], { detached: true })
  t.after(() => process.kill(-(engine.pid ?? 0), 'SIGKILL'))
  const [said] = await once(engine.stdout.setEncoding('utf8'), 'data')
  const [busy = ''] = said.split('\n')
  const standsStill = (pid: string) => readFileSync(`/proc/${pid}/stat`, 'latin1').includes(') T ')
  const menu = Promise.withResolvers<void>()
  createHurry({ pid: () => engine.pid })(menu.promise)
  while (!standsStill(busy)) await sleep(50)
  menu.resolve()
  while (standsStill(busy)) await sleep(50)
})
