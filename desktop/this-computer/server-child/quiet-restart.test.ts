import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createQuietRestart } from './quiet-restart.ts'

function begin(more: { answers?: boolean; work?: object }) {
  const { shell } = createMemoryShell()
  const start = () => shell.startChild('server', { name: 'server', env: {} })
  const clock = createMadeUpClock()
  const work: object | null = null
  const state = { child: start(), work, answers: true, ends: true, quitting: false, stops: 0, ...more }
  void createQuietRestart({
    child: () => state.child,
    async busy() {
      if (!state.answers) throw new Error('not running')
      return state.work
    },
    async replace() {
      state.stops += 1
      return state.ends
    },
    isQuitting: () => state.quitting,
    clock,
  })()
  return { state, start, clock }
}

test('a server starts anew once it answers, nothing works there, and it does end', async () => {
  const { state, clock } = begin({ answers: false })
  await clock.pass(10_000)
  Object.assign(state, { answers: true, work: { name: 'Zelk' } })
  await clock.pass(10_000)
  assert.equal(state.stops, 0)
  Object.assign(state, { work: null, ends: false })
  await clock.pass(2_000)
  assert.equal(state.stops, 1)
  state.ends = true
  await clock.pass(10_000)
  assert.equal(state.stops, 2)
})

test('one that was replaced meanwhile, or that a quit is about to end, is left alone', async () => {
  for (const change of ['replaced', 'quitting']) {
    const { state, start, clock } = begin({ work: { name: 'Zelk' } })
    await clock.pass(1_000)
    Object.assign(state, { work: null }, change === 'replaced' ? { child: start() } : { quitting: true })
    await clock.pass(10_000)
    assert.equal(state.stops, 0, change)
  }
})
