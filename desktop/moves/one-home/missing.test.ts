import assert from 'node:assert/strict'
import { test } from 'node:test'
import { missing } from '../../../test/support/made-up-move.ts'
import type { MoveCheck } from '../cloud-send/check/check.ts'
import type { MoveGaps } from '../cloud-send/check/gaps.ts'
import { gapKey, gapSummary, gapsForLog, holdsAll } from './missing.ts'
import { whatStayed } from './what-stayed.ts'

const report = ({ gaps = {}, ...rest }: Partial<Omit<MoveCheck, 'gaps'>> & { gaps?: Partial<MoveGaps> } = {}) => ({
  ...missing(gaps),
  ...rest,
})
const chat = (threadId: string, missing: number, path: 'equal' | 'inside' | 'broken' = 'equal') =>
  ({ threadId, missing, unstamped: 0, path }) as const

const full = report({
  gaps: {
    items: [{ key: 'bot:b9', kind: 'bot', label: 'Archie' }],
    memory: ['a.md', 'b.md'].map((path) => ({ bot: 'b1', path })),
    connections: ['mcp:linear'],
    conversations: ['t2'],
    files: ['workspaces/b1/plan.pdf'],
  },
  chats: [chat('t1', 3), chat('t3', 0, 'broken'), chat('t4', 0, 'inside')],
  attachments: ['scan.png'],
  secrets: { equal: ['a'], differs: [], missing: ['b'] },
  names: { b1: 'Scout', 'room:r1': 'Launch room' },
  owners: { t1: 'b1', t2: 'b1', t3: 'room:r1' },
})

test('the same things missing have the same key, and any progress gives another', () => {
  const key = gapKey(full)
  assert.match(key, /^[0-9a-f]{24}$/)
  const same: Partial<MoveCheck>[] = [
    { gaps: { ...full.gaps, memory: full.gaps.memory.toReversed() }, names: {}, owners: {} },
    { chats: [chat('t3', 0, 'broken'), chat('t1', 3)] },
  ]
  for (const change of same) assert.equal(gapKey({ ...full, ...change }), key)
  const others: Partial<MoveCheck>[] = [{ attachments: [] }, { chats: [chat('t1', 2), chat('t3', 0, 'broken')] }]
  for (const change of others) assert.notEqual(gapKey({ ...full, ...change }), key)
})

test('the service hears kinds and counts, the log ids too, and neither a name', () => {
  assert.equal(
    gapSummary(full),
    '1 items, 2 memory, 1 connections, 1 conversations, 1 files, 2 chats (3 rows, 1 broken paths), 1 attachments, 1 credentials missing',
  )
  const rooms = Array.from({ length: 12 }, (_, at) => ({ id: `room-${at}`, name: `Room ${at}` }))
  assert.equal(
    gapsForLog(report({ gaps: { rooms, settings: ['no id at all'] }, chats: [chat('t-2', 2), chat('t-3', 0)] })),
    `12 rooms (${rooms
      .slice(0, 10)
      .map(({ id }) => id)
      .join(', ')}, 2 more), 1 settings, 1 chat paths (t-2)`,
  )
  assert.equal(gapsForLog(report({ tooBig: ['film.mp4', 'photo.raw'] })), '2 oversized attachments')
  assert.deepEqual([gapSummary(report()), gapsForLog(report())], ['something', 'something'])
})

test('the person reads what stayed here by the names they know it by', () => {
  const lines = whatStayed(full).map(({ label, error }) => `${label}: ${error}`)
  assert.deepEqual(lines, [
    "Archie: It didn't reach My Cloud.",
    "Scout: 2 of its memory notes didn't reach My Cloud.",
    "Scout: One of its files didn't reach My Cloud.",
    "Scout: Parts of 2 chats didn't reach My Cloud.",
    "Launch room: Part of one chat didn't reach My Cloud.",
    "linear: It didn't reach My Cloud. Add it there again if a bot needs it.",
    "An attachment: It didn't reach My Cloud.",
    "A sign-in or key: It didn't reach My Cloud. Add it there again if a bot needs it.",
  ])
  assert.equal(whatStayed({ ...full, names: {}, owners: {} })[1]?.label, 'A bot')
  assert.deepEqual(whatStayed(report()), [])

  const items = Array.from({ length: 20 }, (_, at) => ({ key: `bot:${at}`, kind: 'bot', label: `Bot ${at}` }) as const)
  const many = whatStayed(report({ gaps: { items } }))
  assert.deepEqual([many.length, many.at(-1)], [8, { label: '13 more', error: "They didn't reach My Cloud." }])
})

test('a backup may replace this computer’s things only once the Cloud has all of them', () => {
  const item = (kind: 'login' | 'secret' | 'bot') => ({ key: `${kind}:1`, kind, label: '' })
  const harmless = report({
    gaps: { connections: ['mcp:linear'], items: [item('login'), item('secret')] },
    chats: [chat('t1', 0, 'broken')],
  })
  assert.equal(holdsAll(harmless), true)
  const lacking = [
    report({ gaps: { items: [item('bot')] } }),
    report({ gaps: { runs: ['run'] } }),
    report({ chats: [chat('t1', 2)] }),
    report({ attachments: ['scan.png'] }),
  ]
  for (const one of lacking) assert.equal(holdsAll(one), false)
})
