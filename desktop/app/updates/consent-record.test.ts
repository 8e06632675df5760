import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseUpdatesConsent, withReplacedReceipts } from './consent-record.ts'

const base = { status: 'opted_in', version: '2026-10-23', at: 1 } as const
const [one, two] = ['a'.repeat(43), 'b'.repeat(43)] as const

test('a consent record needs its answer; malformed extras are left out', () => {
  for (const broken of [
    null,
    [],
    { ...base, status: 'yes' },
    { ...base, version: 'A' },
    { ...base, at: 0 },
    { ...base, at: 1.5 },
  ])
    assert.equal(parseUpdatesConsent(broken), null)
  assert.deepEqual(
    parseUpdatesConsent({
      ...base,
      account: 'a\u0000',
      email: ' Me@Example.com ',
      receipt: 'short',
      replacedReceipts: [one, one, 7],
      receiptEmails: { [one]: 'OLD@example.com', [two]: 'not@queued.com' },
      pendingAccounts: [{ ...base, account: 'x', email: 'dropped' }, { ...base }],
      pending: 'true',
      other: 1,
    }),
    {
      ...base,
      email: 'me@example.com',
      replacedReceipts: [one],
      receiptEmails: { [one]: 'old@example.com' },
      pendingAccounts: [{ ...base, account: 'x' }],
    },
  )
  assert.deepEqual(parseUpdatesConsent({ ...base, replacedReceipts: [], receiptEmails: null }), base)
})

test('withdrawn receipts leave the queue, new ones join it with their address', () => {
  const queued = withReplacedReceipts(base, [one, two], undefined, 'me@example.com')
  assert.deepEqual(queued.receiptEmails, { [one]: 'me@example.com', [two]: 'me@example.com' })
  assert.deepEqual(withReplacedReceipts(queued, [], one).replacedReceipts, [two])
  assert.deepEqual(withReplacedReceipts(withReplacedReceipts(queued, [], one), [], two), base)
})
