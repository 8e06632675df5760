import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BotMove } from './move-record.ts'
import { createMoveTable, travellersOf } from './move-table.ts'

const acme = { id: 'acme', name: 'Acme' }
const named = (id: string) => ({ id, name: id.toUpperCase() })
const move = (id: string, phase: BotMove['phase'], more: Partial<BotMove> = {}): BotMove => ({
  bot: named(id),
  team: acme,
  phase,
  ...more,
})

test('a bot goes one way at a time, and only one that this computer takes part in keeps its server from stopping', () => {
  let everything = false
  const table = createMoveTable({
    everything: { travellers: () => [], decides: () => everything },
    team: {
      travellers: () => travellersOf([move('a', 'switch'), move('b', 'done'), move('c', 'copy', { stopped: true })]),
    },
    chosen: {
      here: true,
      after: ['everything'],
      travellers: () => travellersOf([move('d', 'copy', { bots: [named('d'), named('e')] }), move('f', 'final')]),
    },
  })
  const going = (kind: 'team' | 'chosen') => [...'abcdef'].filter((id) => table.elsewhere(kind, id)).join('')
  assert.deepEqual([going('chosen'), going('team')], ['a', 'def'])
  assert.equal(table.needsHere()?.id, 'f')
  const waits = () => [table.waitsFor('chosen'), table.waitsFor('team')]
  assert.deepEqual(waits(), [undefined, undefined])
  everything = true
  assert.deepEqual(waits(), ['everything', undefined])
})
