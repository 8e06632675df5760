import assert from 'node:assert/strict'
import { PassThrough } from 'node:stream'
import { test } from 'node:test'
import { connectEngine } from '../../engine/connection.ts'
import { ownWorld, runInOwnWorld } from './own-world.ts'

test('a page that is gone before it gets its answer doesn’t end the app', async () => {
  const output = new PassThrough()
  const logged = Promise.withResolvers<string>()
  const { root } = connectEngine({ input: new PassThrough(), output, log: logged.resolve })
  runInOwnWorld(root, 'keys', '', async () => {
    throw new Error('no such document')
  })
  const context = { id: 1, uniqueId: '1', name: ownWorld, auxData: { frameId: 'main' } }
  for (const [method, params] of Object.entries({
    'Runtime.executionContextCreated': { context },
    'Runtime.bindingCalled': { name: 'keys', payload: '""', executionContextId: 1 },
  }))
    output.write(`${JSON.stringify({ method, params })}\0`)
  assert.match(await logged.promise, /no such document/)
})
