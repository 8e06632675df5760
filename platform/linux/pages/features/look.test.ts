import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createEmitter } from '../../../emitter.ts'
import type { PageEvents } from '../../../pages.ts'
import type { Session } from '../../engine/session.ts'
import type { EnginePage } from '../engine-page.ts'
import { look } from './look.ts'

test('a zoomed page that ends while it is readied does no harm', async () => {
  const gone = Promise.reject(new Error('the page is gone'))
  gone.catch(() => {})
  const session = { onEnd() {}, send: () => gone } as unknown as Session
  const page = { session: async () => session } as unknown as EnginePage
  const { operations, prepare } = look({ page, events: createEmitter<PageEvents>(), living() {} })
  operations.setZoom(2)
  prepare?.(session, 'page')
  // What nobody catches would fail the test, as it would end the app.
  await new Promise(setImmediate)
  assert.equal(operations.zoom(), 2)
})
