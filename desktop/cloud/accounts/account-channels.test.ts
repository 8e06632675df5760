import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Sender } from '../../../platform/hub.ts'
import { englishText } from '../../ground/words/native-text.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { installAccountChannels } from './account-channels.ts'
import type { Accounts } from './accounts.ts'
import { onlyOn } from './accounts-sheet.ts'

type Page = 'own' | 'place' | 'stranger'

function pages() {
  const handlers = new Map<string, (from: Sender, ...values: unknown[]) => unknown>()
  const facts = { state: { status: 'connected' } as CloudAccountState, outcome: 'signed-out' }
  const asked: unknown[] = []
  const client = {
    state: () => facts.state,
    signOut: async () => asked.push('client'),
  } as unknown as CloudAccountClient
  const accounts = {
    async signOut(id: string) {
      asked.push(id)
      if (facts.outcome === 'failed') throw new Error('kiv_device_secret')
      if (facts.outcome === 'full disk') throw Object.assign(new Error('kiv_device_secret'), { code: 'ENOSPC' })
      return { outcome: facts.outcome }
    },
    addVerify: async (code: string) => ({ outcome: 'switched', email: `${code}@example.org` }),
  } as unknown as Accounts
  const { signOutActive } = installAccountChannels({
    hub: {
      answer(channel, handler) {
        handlers.set(channel, handler)
        return () => {}
      },
    },
    ownPage: onlyOn((from) => String(from) === 'own', "this app's own page"),
    mayKnow: (from) => String(from) !== 'stranger',
    accounts: async () => accounts,
    client: () => client,
    t: englishText.t,
  })
  const ask = async (page: Page, verb: string, value?: unknown) =>
    handlers.get(`accounts:${verb}`)?.(page as unknown as Sender, value)
  return { ask, facts, asked, channels: [...handlers.keys()], signOut: () => signOutActive(client) }
}
const account = { id: 'a', email: 'a@example.org' }

test('pages learn who is in use and nothing more, and only the app’s own may change it', async () => {
  const { ask, facts, channels, asked } = pages()
  const cases: [Partial<CloudAccountState>, unknown][] = [
    [{ status: 'connected', account, deviceId: 'd' }, account],
    [{ status: 'unavailable', account }, account],
    [
      { status: 'reauth-required', account },
      { ...account, signIn: true },
    ],
    [{ status: 'connecting', account }, undefined],
    [{ status: 'signed-out' }, undefined],
  ]
  for (const [state, active] of cases) {
    facts.state = state as CloudAccountState
    assert.deepEqual(await ask('own', 'list'), { active })
    assert.deepEqual(await ask('place', 'who'), { signedIn: Boolean(active), email: active && account.email })
  }
  facts.state = { status: 'unavailable', message: 'restore-failed' }
  assert.deepEqual(await ask('own', 'list'), { active: undefined, locked: true })
  assert.equal(await ask('stranger', 'who'), undefined)
  for (const channel of channels.filter((name) => name !== 'accounts:who')) {
    await assert.rejects(ask('place', channel.slice('accounts:'.length)), /only available on this app's own page/)
  }
  assert.deepEqual(asked, [])
})

test('a sign-out tells who is in use then, and never why it failed, but for a full disk', async () => {
  const { ask, facts, asked, signOut } = pages()
  facts.state = { status: 'connected', account }
  const view = { active: account }
  assert.deepEqual(await ask('own', 'sign-out', 'b'.repeat(200)), { outcome: 'signed-out', view })
  assert.deepEqual(await ask('own', 'add-verify', '1'), { outcome: 'switched', email: '1@example.org', view })
  facts.outcome = 'failed'
  assert.deepEqual(await ask('own', 'sign-out', { id: 'a' }), { outcome: 'failed', view })
  facts.outcome = 'full disk'
  await assert.rejects(async () => ask('own', 'sign-out', 'a'), { message: englishText.t('native.common.diskFull') })
  facts.outcome = 'moving'
  await assert.rejects(signOut(), /Sign out once the move has finished/)
  facts.state = { status: 'signed-out' }
  await signOut()
  assert.deepEqual(asked, ['b'.repeat(128), '', 'a', 'a', 'client'])
})
