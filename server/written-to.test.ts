import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toldApart } from './pages/chat/told-apart.js'
import { lastWritten } from './pages/chat/written-to.js'

/** What a page keeps in the browser. */
function pageStorage() {
  const kept = new Map<string, string>()
  const setItem = (key: string, text: string) => void kept.set(key, text)
  return { getItem: (key: string) => kept.get(key) ?? null, setItem } as Storage
}

test('of two bots with one name, the one that somebody has written to keeps it, else the older one', () => {
  const fresh = { id: 'fresh', name: 'Zelk', createdAt: 1, messages: [] }
  const own = { id: 'own', name: 'Zelk', createdAt: 2, messages: [{ text: 'Hello!' }] }
  const storage = pageStorage()
  assert.deepEqual(toldApart([{ ...own, messages: [] }, fresh], storage), { fresh: 'Zelk', own: 'Zelk (2)' })
  assert.deepEqual(toldApart([fresh, own], storage), { own: 'Zelk', fresh: 'Zelk (2)' })
  const elsewhere = [{ id: 'a', name: 'Ada' }, fresh, { id: 'b', name: 'Zelk', preview: 'Hello!' }]
  assert.deepEqual(toldApart(elsewhere, pageStorage()), { a: 'Ada', b: 'Zelk', fresh: 'Zelk (2)' })

  const both = [{ ...fresh, messages: [{ text: 'Hello!' }] }, own]
  assert.deepEqual(toldApart(both, storage), { own: 'Zelk', fresh: 'Zelk (2)' }, 'whoever has a number keeps it')
  const third = { id: 'third', name: 'Zelk', createdAt: 0, messages: [{ text: 'Hello!' }] }
  const withoutOwn = [...both.slice(0, 1), third, { ...own, hidden: true }]
  assert.deepEqual(toldApart(withoutOwn, storage), { third: 'Zelk', fresh: 'Zelk (2)' })
  assert.deepEqual(toldApart(both.slice(0, 1), storage), { fresh: 'Zelk' }, 'alone, it needs none')
})

test('a page opens with the conversation that was last written in, not with a bot that has only just moved there', () => {
  const own = { threadId: 'own', messages: [{}], tasks: [{ threadId: 'own', updatedAt: 1 }] }
  const fresh = { threadId: 'fresh', messages: [], tasks: [{ threadId: 'fresh', updatedAt: 3 }] }
  assert.equal(lastWritten([fresh, own])?.thread, 'own')
  const withTask = { ...fresh, tasks: [...fresh.tasks, { threadId: 'task', updatedAt: 2 }] }
  assert.equal(lastWritten([withTask, own])?.thread, 'task')
  assert.equal(lastWritten([fresh])?.thread, 'fresh')
})
