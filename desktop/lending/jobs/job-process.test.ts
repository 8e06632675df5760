import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createChildren, type MemoryChild } from '../../../platform/memory/children.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createJobProcess } from './job-process.ts'
import { STOPPED } from './refusal.ts'
import type { AskedJob } from './shared-computer-access.ts'

/** The app's side of it, with a process that answers when a test has it do so. */
function openProcess() {
  const clock = createMadeUpClock()
  const ended: number[] = []
  const children = createChildren((child) => child.post({ groups: [] }))
  const jobs = createJobProcess({
    startChild: children.startChild,
    log() {},
    env: {},
    clock,
    killGroup: (group) => ended.push(group),
  })
  const job = {} as AskedJob
  const stop = new AbortController()
  return {
    clock,
    ended,
    jobs,
    stop,
    started: children.seen.children,
    async ask() {
      const answer = jobs.ask('shared operation', job, stop.signal)
      answer.catch(() => {})
      await clock.pass(0)
      await clock.pass(0)
      return { answer, child: children.seen.children.at(-1) as MemoryChild }
    },
  }
}
const answer = { content: [] }

test('the process starts with the first job and ends after a quiet minute, once nothing of a bot’s runs any more', async () => {
  const { ask, clock, started } = openProcess()
  assert.equal(started.length, 0)
  const first = await ask()
  first.child.post({ groups: [77] })
  first.child.post({ id: 1, answer })
  assert.equal(await first.answer, await first.answer)
  await clock.pass(600_000)
  assert.ok(first.child.running)
  first.child.post({ isKept: true })
  first.child.post({ groups: [] })
  await clock.pass(600_000)
  assert.ok(first.child.running, 'a server there still knows it')
  first.child.post({ isKept: false })
  await clock.pass(59_999)
  const second = await ask()
  assert.equal(second.child, first.child)
  await clock.pass(600_000)
  assert.ok(second.child.running, 'it is at work')
  second.child.post({ id: 2, error: { message: 'no', code: 'GONE' } })
  await assert.rejects(second.answer, { message: 'no', code: 'GONE' })
  await clock.pass(60_000)
  assert.ok(!second.child.running)
  assert.notEqual((await ask()).child, first.child)
})

test('one that stays silent after a stop is ended with its commands, and the next job has another', async () => {
  const { ask, clock, stop, ended } = openProcess()
  const { answer, child } = await ask()
  child.post({ groups: [77, 78] })
  stop.abort()
  await clock.pass(4_999)
  assert.deepEqual(child.heard.at(-1), { stop: 1 })
  assert.ok(child.running)
  await clock.pass(1)
  await assert.rejects(answer, { message: STOPPED })
  assert.deepEqual([ended, child.running], [[77, 78], false])
})

test('when it ends by itself, so do its commands, and whoever waits for it hears that', async () => {
  const { ask, ended } = openProcess()
  const { answer, child } = await ask()
  child.post({ groups: [77] })
  child.exit(1)
  await assert.rejects(answer, /^Error: The work was cut off on this computer/)
  assert.deepEqual(ended, [77])
  assert.ok((await ask()).child.running)
})

test('the app’s end waits for it no longer than five seconds', async () => {
  for (const stubborn of [false, true]) {
    const { ask, jobs, clock } = openProcess()
    const { child } = await ask()
    child.stubborn = stubborn
    let isClosed = false
    const closed = jobs.close().then(() => (isClosed = true))
    await clock.pass(4_999)
    assert.equal(isClosed, !stubborn)
    await clock.pass(1)
    await closed
    await clock.pass(0)
    assert.ok(!child.running)
  }
})
