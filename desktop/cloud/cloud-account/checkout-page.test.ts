import assert from 'node:assert/strict'
import { test } from 'node:test'
import { checkoutDestination } from './checkout-page.ts'

test('nobody is sent to pay anywhere but at the payment provider’s', () => {
  const live = 'https://checkout.payments.example/buy/pro?session=1'
  const practice = 'https://test-checkout.payments.example/buy/pro'
  const open = (url: unknown, staging = false) => checkoutDestination(url, { staging })
  assert.deepEqual([open(live), open(practice, true)], [live, practice])
  assert.deepEqual([open(practice), open(live, true)], [undefined, undefined])
  const others = [
    live.replace('https', 'http'),
    live.replace('.example', '.example.evil.example'),
    live.replace('//', '//ana:secret@'),
    `${live}#`,
    live.padEnd(2_049, 'x'),
    'javascript:alert(1)',
    'file:///etc/passwd',
    'marlzelk://cloud',
    '',
    null,
  ]
  for (const url of others) assert.equal(open(url), undefined, String(url))
})
