import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toldApart } from './pages/chat/told-apart.js'

test('of two bots with one name, the one that somebody has written to keeps it, else the older one', () => {
  const fresh = { id: 'fresh', name: 'Zelk', createdAt: 1, messages: [] }
  const own = { id: 'own', name: 'Zelk', createdAt: 2, messages: [{ text: 'Hello!' }] }
  assert.deepEqual(toldApart([fresh, own]), { own: 'Zelk', fresh: 'Zelk (2)' })
  assert.deepEqual(toldApart([{ ...own, messages: [] }, fresh]), { fresh: 'Zelk', own: 'Zelk (2)' })
  const elsewhere = [{ id: 'a', name: 'Ada' }, fresh, { id: 'b', name: 'Zelk', preview: 'Hello!' }]
  assert.deepEqual(toldApart(elsewhere), { a: 'Ada', b: 'Zelk', fresh: 'Zelk (2)' })
})
