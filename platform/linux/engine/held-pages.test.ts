import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs, { readFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { workOf } from '../processes.ts'
import { createHurry, endJammedEngine } from './held-pages.ts'
import type { Session } from './session.ts'
import { endWhatStandsStill } from './standing-still.ts'

test('an engine that a page left busy ends for the next one, and only while that waits', async (t) => {
  // Nobody looks whether it works before the third second.
  const work = () => spawn('sh', ['-c', 'sleep 1; while :; do :; done'], { detached: true })
  const [needed, jammed] = [work(), work()]
  const ended = once(jammed, 'exit')
  t.after(() => needed.kill('SIGKILL'))
  const left = endJammedEngine({ pid: () => needed.pid }, () => false).then(() => {
    assert.equal(needed.signalCode, null)
    needed.kill('SIGKILL')
  })
  await Promise.all([left, endJammedEngine({ pid: () => jammed.pid }, () => true)])
  await ended
})

/** An engine and a page of it, which says its number. Both work without end. */
function startBusyEngine() {
  const loop = 'while :; do :; done'
  return spawn('sh', ['-c', `sh -c '${loop}' --type=renderer & echo $!; ${loop}`], { detached: true })
}

test('an engine ends that goes on with what a page had asked for, while the person waits for something', async () => {
  const engine = startBusyEngine()
  const ended = once(engine, 'exit')
  createHurry({ pid: () => (engine.signalCode ? undefined : engine.pid) }, 500)(new Promise(() => {}))
  await ended
})

test('a page that keeps the engine busy stands still until what the person waits for is there', async (t) => {
  const engine = startBusyEngine()
  t.after(() => process.kill(-(engine.pid ?? 0), 'SIGKILL'))
  const [said] = await once(engine.stdout.setEncoding('utf8'), 'data')
  const [busy = ''] = said.split('\n')
  const standsStill = (pid: string) => readFileSync(`/proc/${pid}/stat`, 'latin1').includes(') T ')
  const menu = Promise.withResolvers<void>()
  // For a moment, this computer has no more files to give.
  const short = () => {
    setImmediate(syncBuiltinESMExports)
    throw Object.assign(new Error('too many open files'), { code: 'EMFILE' })
  }
  t.mock.method(fs, 'readdirSync', short, { times: 1 })
  syncBuiltinESMExports()
  createHurry({ pid: () => engine.pid })(menu.promise)
  while (!standsStill(busy)) await sleep(50)
  engine.kill('SIGSTOP')
  menu.resolve()
  while (standsStill(busy)) await sleep(50)
})

test('an engine that stands still ends, or only its helper that does; one that answers or works goes on', async (t) => {
  const start = (script = 'read _') => spawn('sh', ['-c', script], { detached: true })
  const [frozen, hung, working, served, helper] = [start(), start(), start('while :; do :; done'), start(), start()]
  const all = [frozen, hung, working, served, helper]
  t.after(() => all.forEach((one) => void one.kill('SIGKILL')))
  await Promise.all(all.map((one) => once(one, 'spawn')))
  for (const { pid } of [frozen, helper]) process.kill(pid ?? 0, 'SIGSTOP')
  t.mock.timers.enable({ apis: ['setInterval'] })
  const silence = new Promise(() => {})
  const answer = Promise.resolve({ processInfo: [{ type: 'GPU', id: helper.pid }] })
  for (const engine of [frozen, hung, working, served]) {
    const root = { send: () => (engine === served ? answer : silence), onEnd() {} } as unknown as Session
    endWhatStandsStill({ engine: engine.pid ?? 0, root, log() {} })
  }
  const ended = Promise.all([frozen, hung, helper].map((one) => once(one, 'exit')))
  for (let looks = 0; looks < 6; looks += 1) {
    for (const before = workOf(working.pid ?? 0); workOf(working.pid ?? 0) === before; ) await sleep(10)
    // Programs that save power stop those at work now and then.
    working.kill('SIGSTOP')
    t.mock.timers.tick(10_000)
    working.kill('SIGCONT')
  }
  await ended
  assert.deepEqual([working.signalCode, served.signalCode], [null, null])
})
