import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { dropSignIn } from '../saving/drop-sign-in.ts'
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

test('a server that is forgotten leaves its domain a sign-in that others there may need, and nothing that they choke on', async () => {
  for (const [value, stay] of [
    ['sign-in', 2],
    ['x'.repeat(5_000), 0],
  ] as const) {
    const profile = createMemoryShell().shell.profiles.get()
    const { origin, host } = new URL('https://example.com')
    await profile.cookies.set(origin, { name: 'for all', value, domain: `.${host}` })
    await profile.cookies.set(origin, { name: 'for some', value, domain: `.${host}`, path: '/api' })
    await profile.cookies.set(origin, { name: 'own', value })
    await dropSignIn(origin, profile)
    assert.equal((await profile.cookies.list()).length, stay)
  }
})
