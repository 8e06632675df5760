import assert from 'node:assert/strict'
import { test } from 'node:test'
import { accountInWorld } from '../../test/support/signed-in.ts'
import { openWorld } from '../world.ts'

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

test('the Cloud that somebody buys is theirs alone, and is there again on the next day', async (t) => {
  const { hosted, clock, world } = await accountInWorld(t, [])
  const people = ['ana@example.com', 'ben@example.com']
  const listed = (service: Pick<typeof hosted, 'clouds'>) =>
    people.map((email) =>
      service
        .clouds()
        .of({ email })
        .own.map(({ name, machine }) => [name, machine?.identity()]),
    )
  for (const email of people) await hosted.checkouts().paid(hosted.accounts().of(email), 'pro')
  const [anas, bens] = listed(hosted)
  assert.deepEqual([anas?.length, bens?.length], [1, 1])
  assert.notDeepEqual(anas, bens)

  await world.close()
  const again = await openWorld({ home: world.home, clock, sockets: false })
  t.after(again.close)
  assert.deepEqual(listed(await again.hosted()), [anas, bens])
})
