import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { dropOthersCookies } from './others-cookies.ts'

test('of what a place is sent too much of, only what others left there goes, and the person stays signed in', async () => {
  const { cookies } = createMemoryShell().shell.profiles.get()
  const [office, shop] = ['https://office.example.com', 'https://shop.example.com']
  const sent = async () => (await cookies.list(office)).map(({ domain }) => domain)
  await cookies.set(office, { name: 'session', value: 'own' })
  for (const [value, stay] of [
    ['sign-in', ['office.example.com', '.example.com']],
    ['x'.repeat(5_000), ['office.example.com']],
  ] as const) {
    await cookies.set(shop, { name: 'session', value, domain: '.example.com' })
    await dropOthersCookies(cookies, office)
    assert.deepEqual(await sent(), stay)
  }
})
