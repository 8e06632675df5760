import assert from 'node:assert/strict'
import { test } from 'node:test'
import { botsOfPlace } from './bot-rows.ts'

const bot = { id: 'b1', threadId: 't1', name: 'Nova' }
const rows = (...bots: unknown[]) => botsOfPlace({ bots }, 'cloud').bots
const row = (fields: object) => {
  const { home, id, threadId, name, ...more } = rows({ ...bot, ...fields })[0] ?? {}
  assert.deepEqual([home, id, threadId, name], ['cloud', 'b1', 't1', 'Nova'])
  return more
}

test('a row holds the name, look and state of a bot, and nothing else that its place sends', () => {
  const look = { color: '#0af', mascotBody: 'round', mascotFaceColor: 'rgb(1, 2, 3)' }
  const kept = { title: 'Research', section: 'Finance', ...look }
  const sent = { ...kept, title: ' Research ', mascotMaterial: 'a;b', chiefOfStaff: true, soul: 'secret', createdAt: 5 }
  assert.deepEqual(row(sent), { ...kept, chief: true })
  assert.deepEqual(row({ title: '', section: 'a\u0007b', chiefOfStaff: 1 }), {})

  const long = rows({ ...bot, name: ` ${'x'.repeat(79)}😀` })[0]?.name
  assert.equal(long, 'x'.repeat(79), 'no half of a sign')
})

test('bots that are hidden, moved away or malformed have no row, and others keep their order', () => {
  const gone = [
    { hidden: true },
    { sidebarHidden: true },
    { movedTo: 'cloud' },
    { id: 'a b' },
    { threadId: 5 },
    { name: ' ' },
  ]
  const last = { ...bot, id: 'b2' }
  assert.deepEqual(
    rows(bot, null, ...gone.map((fields) => ({ ...bot, ...fields })), last).map(({ id }) => id),
    ['b1', 'b2'],
  )
  assert.equal(rows(...Array.from({ length: 501 }, () => bot)).length, 500)
  for (const sent of [undefined, 'text', { bots: 'none' }])
    assert.deepEqual(botsOfPlace(sent, 'cloud'), { bots: [], sections: [], newBot: false })
})

test('a place that sends without end keeps nobody busy, and what it sent first counts', () => {
  const endless = { ...bot, id: 'b2', tasks: Array.from({ length: 200_000 }, () => ({ updatedAt: 1 })) }
  assert.deepEqual(
    rows(bot, endless).map(({ id }) => id),
    ['b1'],
  )
})

test('a place’s departments come in its own order, each once, and its word on new bots must be a plain yes', () => {
  const sent = { sections: [' Sales ', '', 'Finance', 'Sales', 7, 'x'.repeat(61)], together: { newBot: true } }
  assert.deepEqual(botsOfPlace(sent, 'cloud'), { bots: [], sections: ['Sales', 'Finance'], newBot: true })
  assert.equal(botsOfPlace({ together: { newBot: 'yes' } }, 'cloud').newBot, false)
})

test('a bot waits, works or has news by its conversations, those of routines and the archive aside', () => {
  const busy = { busy: true, unread: true, updatedAt: 9 }
  const cases: [what: string, fields: object, expected: object][] = [
    [
      'waiting goes before work',
      { busy: true, tasks: [{ activity: 'waiting-on-you', unread: true }] },
      { waiting: true, unread: true },
    ],
    ['a routine’s run', { tasks: [{ ...busy, routineRunId: 'r1' }, { updatedAt: 3 }] }, { lastAt: 3 }],
    ['archived, whatever the mark says', { unread: true, tasks: [{ ...busy, archivedAt: null }] }, { unread: true }],
    ['its own work', { busy: true }, { working: true }],
    ['a conversation at work', { tasks: [{ activity: 'working' }] }, { working: true }],
    ['only its conversations tell of news', { unread: true, tasks: [{ updatedAt: -1 }] }, {}],
    ['the newest time', { tasks: [{ updatedAt: 5 }, { updatedAt: 8 }, { updatedAt: 'x' }] }, { lastAt: 8 }],
  ]
  for (const [what, fields, expected] of cases) assert.deepEqual(row(fields), expected, what)

  const tasks = [
    { threadId: 't2', title: 'Another' },
    { threadId: 't1', title: ' Taxes ' },
  ]
  assert.deepEqual(row({ tasks }), { chat: 'Taxes' })
})

test('the preview is the start of the newest words, and never of a message before them', () => {
  const said = { kind: 'text', role: 'bot', text: ' **Done.** ' }
  const steps = [{ kind: 'activity', text: 'step' }, { kind: 'digest' }, { kind: 'compaction' }]
  const cases: [what: string, message: object, preview?: string][] = [
    ['as written', said, '**Done.**'],
    ['the person’s own', { ...said, role: 'user', text: '[From me] hi', attachments: [] }, '[From me] hi'],
    ['a long one', { ...said, text: 'x'.repeat(350) }, 'x'.repeat(300)],
    ['a card', { kind: 'options', text: 'Choose' }],
    ['a file', { ...said, attachments: ['f1'] }],
    ['what bots ask each other', { ...said, peerAsk: { from: 'b2' } }],
    ['what sets a bot up', { ...said, setupSuggestion: true }],
    ['another bot in the person’s place', { ...said, role: 'user', text: '[From @Zelk] do it' }],
    ['nothing', { ...said, text: ' ' }],
    ['the system', { ...said, role: 'system' }],
  ]
  for (const [what, message, preview] of cases) {
    const messages = [{ ...said, text: 'before' }, message, ...steps]
    assert.deepEqual(row({ messages }), preview === undefined ? {} : { preview }, what)
  }
  assert.deepEqual(row({ messages: [] }), {})
})
