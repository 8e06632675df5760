import assert from 'node:assert/strict'
import { test } from 'node:test'

test('what was written to a bot of My Cloud waits while that is another account’s', async (t) => {
  const storage: Record<string, unknown> = {}
  const methods = {
    getItem: (key: string) => storage[key] ?? null,
    setItem(key: string, text: string) {
      storage[key] = text
    },
    removeItem: (key: string) => void delete storage[key],
  }
  const globals = {
    addEventListener() {},
    location: { origin: 'http://127.0.0.1' },
    // Its keys are those of what it holds, as in the browser.
    localStorage: new Proxy(storage, { get: (_, name) => methods[name as keyof typeof methods] }),
  }
  for (const [name, value] of Object.entries(globals)) {
    const before = Object.getOwnPropertyDescriptor(globalThis, name)
    Object.defineProperty(globalThis, name, { value, configurable: true, writable: true })
    t.after(() => (before ? Object.defineProperty(globalThis, name, before) : Reflect.deleteProperty(globalThis, name)))
  }
  const sent: string[] = []
  t.mock.method(globalThis, 'fetch', async (path: string) => {
    sent.push(path)
    return Response.json({})
  })
  const { deliver, draft, livesAt, unsent, write } = await import('./pages/chat/unsent.js')

  const at = '/api/in-place/cloud'
  write({ bot: 'ada', thread: 'a', at, text: 'Hello, Ada' })
  livesAt(at, [{ id: 'ben' }])
  write({ bot: 'ben', thread: 'b', at, text: 'Hello, Ben' })
  await deliver(at)
  assert.deepEqual(sent, [`${at}/api/bots/ben/messages`])
  assert.equal(unsent().length, 1)
  assert.equal(draft('a'), '')

  livesAt(at, [{ id: 'ada' }])
  await deliver(at)
  assert.deepEqual(sent.slice(1), [`${at}/api/bots/ada/messages`])
})
