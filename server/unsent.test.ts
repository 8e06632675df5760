import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'

/** What the page's code finds in a browser. */
function openBrowser(t: TestContext) {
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
}

test('what was written to a bot of My Cloud waits while that is another account’s', async (t) => {
  openBrowser(t)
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

test('the next page opens what was open with its own bots, unless those have long gone on elsewhere', async (t) => {
  openBrowser(t)
  const { keepOpen, wasOpen } = await import('./pages/chat/unsent.js')
  const bot = (id: string, updatedAt = 0) => ({ id, tasks: [{ threadId: id, updatedAt }] })
  for (const id of ['ada', 'ben', 'of-another-workspace']) keepOpen({ bot: id, thread: id })
  assert.equal(wasOpen([bot('ada', Date.now()), bot('ben')])?.thread, 'ben')
  assert.equal(wasOpen([bot('ada', Date.now() + 7 * 86_400_000), bot('ben')]), undefined)
})
