import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toldApart } from './pages/chat/told-apart.js'
import { lastWritten } from './pages/chat/written-to.js'

test('of two bots with one name, the one that somebody has written to keeps it, else the older one', () => {
  const fresh = { id: 'fresh', name: 'Zelk', createdAt: 1, messages: [] }
  const own = { id: 'own', name: 'Zelk', createdAt: 2, messages: [{ text: 'Hello!' }] }
  assert.deepEqual(toldApart([fresh, own]), { own: 'Zelk', fresh: 'Zelk (2)' })
  assert.deepEqual(toldApart([{ ...own, messages: [] }, fresh]), { fresh: 'Zelk', own: 'Zelk (2)' })
  const elsewhere = [{ id: 'a', name: 'Ada' }, fresh, { id: 'b', name: 'Zelk', preview: 'Hello!' }]
  assert.deepEqual(toldApart(elsewhere), { a: 'Ada', b: 'Zelk', fresh: 'Zelk (2)' })
})

test('a page opens with the conversation that was last written in, not with a bot that has only just moved there', () => {
  const own = { threadId: 'own', messages: [{}], tasks: [{ threadId: 'own', updatedAt: 1 }] }
  const fresh = { threadId: 'fresh', messages: [], tasks: [{ threadId: 'fresh', updatedAt: 3 }] }
  assert.equal(lastWritten([fresh, own])?.thread, 'own')
  const withTask = { ...fresh, tasks: [...fresh.tasks, { threadId: 'task', updatedAt: 2 }] }
  assert.equal(lastWritten([withTask, own])?.thread, 'task')
  assert.equal(lastWritten([fresh])?.thread, 'fresh')
})
