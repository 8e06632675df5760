import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Asker } from './asks.ts'
import { createPermissions } from './permissions.ts'

test('what the person allows a site counts also where a company’s rules keep the app’s extension from running', async () => {
  const set: object[] = []
  const root = { send: async (_: string, wish: object) => void set.push(wish) }
  const permissions = createPermissions({
    extension: async () => assert.fail(),
    inSettings: async () => assert.fail(),
    engine: { root: async () => root as never },
    inMemory: false,
    log: assert.fail,
  })
  permissions.set({ ask: () => true, check: () => false })
  const place = { url: () => 'http://127.0.0.1:8799/' }
  const asker = { page: place, frame: { ...place, main: true } } as unknown as Asker
  assert.equal(await permissions.answer({ id: 1, what: 'media', audio: true, video: false }, asker), true)
  const [origin, permission] = ['http://127.0.0.1:8799', { name: 'microphone' }]
  assert.deepEqual(set, [{ permission, setting: 'granted', origin }])
})
