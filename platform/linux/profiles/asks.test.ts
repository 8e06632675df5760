import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Session } from '../engine/session.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { createAsks } from './asks.ts'

test('a page that asks without end doesn’t have the app ask back as often', async () => {
  let [binding, sent] = ['', 0]
  const ears = new Map<string, (event: object) => void>()
  const session = {
    on: (name: string, run: (event: object) => void) => void ears.set(name, run),
    send(method: string, { name = '' }: { name?: string }) {
      if (method === 'Runtime.addBinding') binding = name
      if (method === 'Runtime.evaluate') sent += 1
      return new Promise(() => {})
    },
  }
  createAsks({ answer: async () => true, log() {} })(
    { frame: () => ({}) } as unknown as EnginePage,
    session as unknown as Session,
  )
  ears.get('Runtime.executionContextCreated')?.({ context: { id: 1, auxData: { frameId: 'main' } } })
  const payload = JSON.stringify({ id: 1, what: 'check', name: 'camera' })
  for (let times = 0; times < 1000; times += 1)
    ears.get('Runtime.bindingCalled')?.({ name: binding, payload, executionContextId: 1 })
  await import('./question.ts')
  await new Promise(setImmediate)
  assert.equal(sent, 100)
})
