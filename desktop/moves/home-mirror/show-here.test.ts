import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createShowHere } from './show-here.ts'

test('the window leaves My Cloud’s page only once nobody has typed there for a while, and stays if the bots run there again', async () => {
  const clock = createMadeUpClock()
  const facts = { running: true, cloud: true, typedAt: clock.now() }
  let opened = 0
  const showHere = createShowHere({
    isRunning: () => facts.running,
    showingCloud: () => facts.cloud,
    lastInput: () => facts.typedAt,
    openLocal() {
      opened += 1
      facts.cloud = false
    },
    clock,
    log() {},
  })
  showHere()
  await clock.pass(20_000)
  facts.typedAt = clock.now()
  showHere()
  await clock.pass(29_000)
  assert.equal(opened, 0)
  await clock.pass(1_000)
  assert.equal(opened, 1)

  Object.assign(facts, { cloud: true, typedAt: clock.now() })
  showHere()
  facts.running = false
  await clock.pass(60_000)
  assert.equal(opened, 1)
})
