import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../test/support/made-up-clock.ts'
import { realRandom } from '../random.ts'
import { createComputerAsks } from './computer-asks.ts'

test('the card of a bot that can’t use this computer is drawn anew once that has another reason', async () => {
  const drawn: string[] = []
  const asks = createComputerAsks({
    clock: createMadeUpClock(),
    random: realRandom,
    changed: (thread) => drawn.push(thread),
  })
  const says = (reason: string) => {
    const report = { paused: false, terminal: false, screen: { ready: false, reason } }
    return asks.hear(report, { heard: -1, answers: [] }, new AbortController().signal)
  }
  await says('unsupported')
  asks.trying({ thread: 'talk', need: 'screen', bot: 'Zelk', why: '', goOn() {} })
  for (const reason of ['unsupported', 'off', 'off']) await says(reason)
  assert.deepEqual([drawn.length, asks.in('talk')?.reason], [2, 'off'])
})
