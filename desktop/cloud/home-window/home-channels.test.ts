import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Sender } from '../../../platform/hub.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { installHomeChannels } from './home-channels.ts'
import type { HomeWindow } from './home-window.ts'
import { createPageOperation } from './page-operation.ts'

const cloud = 'https://a.example'

test('this computer’s screen and the place’s own page each have their channels, and nobody else has any', async () => {
  const handlers = new Map<string, (from: Sender, ...values: unknown[]) => unknown>()
  const claim = (channel: string, run: (from: Sender, ...values: unknown[]) => unknown) => {
    handlers.set(channel, run)
    return () => {}
  }
  const is = (kind: string) => (from: Sender) => String(from) === kind
  const say = (word: string) => async () => word
  let kind: 'cloud' | 'team' = 'cloud'
  let isUpdate = () => true
  const signIn = async () => ({ status: 'connecting', enrollment: { userCode: 'ABCDE-FGHJK', expiresAt: 1 } }) as const
  installHomeChannels({
    hub: { answer: claim, answerNow: claim },
    pages: {
      screenPage: is('screen'),
      homePage: is('place'),
      cloudPageAsking: (from) => (is('place')(from) && kind === 'cloud' ? 'cloud' : undefined),
      activePageOrigin: (from) => (is('place')(from) ? cloud : undefined),
    },
    home: {
      view: () => ({ screen: 'opening' }),
      retry: async ({ pressed = false } = {}) => ({ screen: pressed ? 'waking' : 'offline' }),
      shown: () => ({ kind, origin: cloud }),
      repair: say('place') as unknown as HomeWindow['repair'],
    },
    newer: { isUpdate: () => isUpdate() },
    buttons: { signIn, signOut: async () => {}, remove: async () => 'removed' },
    operation: async () => null,
    repairLocal: say('here') as unknown as () => Promise<void>,
  })
  const ask = async (page: string, channel: string, value?: unknown) =>
    handlers.get(`home:${channel}`)?.(page as unknown as Sender, value)
  const channels = ['state', 'retry', 'remove', 'sign-in', 'repair', 'sign-out', 'operation']
  const open = async (page: string) => {
    const answers = await Promise.allSettled(channels.map((channel) => ask(page, channel)))
    return channels.filter((_, at) => answers[at]?.status === 'fulfilled')
  }
  assert.deepEqual(await open('screen'), ['state', 'retry', 'remove', 'sign-in', 'repair'])
  assert.deepEqual(await open('place'), ['sign-in', 'repair', 'sign-out', 'operation'])
  assert.deepEqual(await open('stranger'), [])
  await assert.rejects(ask('stranger', 'repair'), { message: "home:repair is only available in this app's window" })
  assert.deepEqual([await ask('place', 'repair'), await ask('screen', 'repair')], ['place', 'here'])
  assert.equal(await ask('place', 'sign-in'), undefined, 'a Cloud’s page has the code of the sign-in')
  kind = 'team'
  assert.deepEqual(await open('place'), ['repair', 'operation'])

  const pressed = await Promise.all([true, 'true', 1, undefined].map((value) => ask('screen', 'retry', value)))
  assert.deepEqual(
    pressed.map((view) => Object(view).screen),
    ['waking', 'offline', 'offline', 'offline'],
  )
  assert.deepEqual([await ask('place', 'updating'), await ask('screen', 'updating')], [true, false])
  isUpdate = () => assert.fail('gone')
  assert.equal(await ask('place', 'updating'), false)
})

test('a page hears what has its place down, and a service that fails isn’t asked more for it', async () => {
  const clock = createMadeUpClock()
  await clock.pass(1_000_000)
  const machine = { status: 'ready', origin: cloud, operation: { kind: 'update', since: 1, until: 2 } } as const
  const now = {
    state: { status: 'connected', machine } as CloudAccountState,
    failingUntil: 0,
    lastAttemptAt: 0,
    reads: 0,
  }
  const operation = createPageOperation({
    account: () => ({
      state: () => now.state,
      failingUntil: () => now.failingUntil,
      lastAttemptAt: () => now.lastAttemptAt,
      async refresh() {
        now.reads += 1
        now.lastAttemptAt = clock.now()
        if (now.failingUntil) throw new Error('silent')
        now.state = { ...now.state, verifiedAt: clock.now() }
        return now.state
      },
    }),
    home: { pageOrigin: () => cloud, shown: () => ({ kind: 'own', origin: cloud, name: 'Lab' }) },
    clock,
  })
  const asks = async (times: number) => {
    for (let time = 0; time < times; time += 1) await operation()
    return now.reads
  }
  assert.deepEqual(await operation(), { ...machine.operation, name: 'Lab' })
  assert.equal(await asks(5), 1)
  await clock.pass(8_000)
  assert.equal(await asks(5), 2)
  now.failingUntil = Number.POSITIVE_INFINITY
  await clock.pass(59_999)
  assert.equal(await asks(5), 2)
  await clock.pass(1)
  assert.equal(await asks(5), 3)
  now.state = { status: 'signed-out' }
  assert.equal(await operation(), null)
})
