import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Child } from '../../platform/children.ts'
import { createPhoneLinkFact } from './older-phones-fact.ts'

test('the server knows how many phones need a newer app, once their old way in is gone', () => {
  const told: unknown[] = []
  const child = {
    post: ({ olderPhoneApps }: { olderPhoneApps: number }) => told.push(olderPhoneApps),
  } as unknown as Child
  let isRetired = false
  const fact = createPhoneLinkFact({ retired: () => isRetired, server: () => child, log: assert.fail })
  const devices = [{ e2eAt: 5 }, {}, {}]
  fact.observe({ devices })
  isRetired = true
  fact.observe({ devices })
  // What can't be read says nothing of them.
  fact.observe({ devices: [], devicesUnreadable: true })
  fact.observe(undefined)
  fact.serverStarted()
  assert.deepEqual(told, [0, 2, 2])
})
