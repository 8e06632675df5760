import assert from 'node:assert/strict'
import { test } from 'node:test'
import { accountInWorld } from '../../test/support/signed-in.ts'

test('a person approves a computer, which then knows their plan and Clouds until they sign out', async (t) => {
  const { account, hosted, clock, pages, file, post, signIn } = await accountInWorld(t)
  assert.equal(await signIn(), 200)
  assert.match(pages.join(), /\/cloud\/desktop\?code=\w{5}-\w{5}$/)
  const { status, account: who, machine, entitlement } = account.state()
  assert.deepEqual([status, who?.email, machine?.status], ['connected', 'ana@example.com', 'ready'])
  assert.equal(entitlement?.plan, 'free')

  // A restart of the service forgets nobody, and a sign-out is final.
  await hosted.stop()
  await hosted.start()
  hosted.accounts().setPlan(who?.id ?? '', { tier: 'max', until: clock.now() + 86_400_000 })
  assert.equal((await account.refresh()).entitlement?.tier, 'max')
  const signed = { authorization: `Bearer ${(file.record as { token: string }).token}` }
  await account.signOut()
  const { status: refusal } = await post('/api/cloud/desktop/pairing', {}, signed)
  assert.deepEqual([refusal, file.record], [401, null])
})
