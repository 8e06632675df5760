import assert from 'node:assert/strict'
import { test } from 'node:test'
import { accountInWorld } from '../../../test/support/signed-in.ts'
import type { MovedTo } from '../../cloud/cloud-account/move-reports.ts'
import { createGoneCheck } from './gone-check.ts'
import { oneHomeCloud } from './one-home-cloud.ts'

test('My Cloud counts by the service’s word of now, up to the computer that its things come home to', async (t) => {
  const { account, hosted, machines, clock, signIn } = await accountInWorld(t)
  assert.equal(oneHomeCloud(account.state()), null)
  await signIn()
  const { origin = '' } = machines[0] ?? {}
  const id = machines[0]?.identity() ?? ''
  const { account: who, deviceId } = account.state()
  const known = { origin, machine: origin, id, account: who?.id, signIn: deviceId, verified: true }
  const ready = { ...known, ready: true, moves: false, ended: false, paid: false }
  assert.deepEqual(oneHomeCloud(account.state()), ready)

  hosted.clouds().change(id, { moves: true })
  hosted.accounts().setPlan(who?.id ?? '', { tier: 'pro', until: clock.now() + 1e9 })
  await account.refresh()
  assert.deepEqual(oneHomeCloud(account.state()), { ...ready, moves: true, paid: true })

  const stopped = { ...ready, ready: false, stopped: true, paid: true }
  hosted.clouds().change(id, { status: 'ended' })
  await account.refresh()
  assert.deepEqual(oneHomeCloud(account.state()), stopped, 'one that only stopped has not ended')
  hosted.clouds().end(id)
  await account.refresh()
  assert.deepEqual(oneHomeCloud(account.state()), { ...stopped, ended: true })
  const installation = 'i'.repeat(43)
  await account.reportMove({ installation })
  await account.refresh()
  const homecoming = { installationId: installation, name: 'Attic' }
  assert.deepEqual(oneHomeCloud(account.state()), { ...stopped, ended: true, homecoming })

  const unheard = { ...account.state(), status: 'unavailable' } as const
  const nothing = { origin: null, machine: null, ready: false, moves: false, ended: false, paid: false }
  assert.deepEqual(oneHomeCloud(unheard), { ...nothing, account: who?.id, verified: false })
  const entitlement = { plan: 'pro', tier: 'team', status: 'active', expiresAt: 1e12, version: 1 } as const
  const team = { status: 'connected', account: { id: 'ben', email: '' }, entitlement } as const
  assert.deepEqual(oneHomeCloud(team), { ...nothing, account: 'ben', verified: true })
})

test('a Cloud found gone stays gone; any other word is asked for again ten minutes after the answer', async () => {
  let now = 0
  let account: string | undefined = 'ana'
  let word = Promise.resolve<MovedTo | undefined>('live')
  let asks = 0
  const gone = createGoneCheck({
    now: () => now,
    account: () => account,
    ask() {
      asks += 1
      return word
    },
  })
  const ask = async (at: number) => {
    now = at * 60_000
    return [await gone('https://ana.test'), asks]
  }
  assert.deepEqual(
    [await ask(0), await ask(9)],
    [
      [null, 1],
      [null, 1],
    ],
  )

  const slow = Promise.withResolvers<MovedTo>()
  word = slow.promise
  const waits = ask(10)
  assert.deepEqual(await ask(15), [null, 2], 'nobody asks while it is asked')
  slow.reject(new Error('no answer'))
  assert.deepEqual(await waits, [null, 2])
  word = Promise.resolve('deleted')
  assert.deepEqual(
    [await ask(24), await ask(25)],
    [
      [null, 2],
      ['deleted', 3],
    ],
  )
  word = Promise.resolve('live')
  assert.deepEqual(await ask(500), ['deleted', 3])
  account = 'ben'
  assert.deepEqual(await ask(500), [null, 4])
  account = undefined
  assert.deepEqual(await ask(900), [null, 4])
})
