import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import type { Child } from '../../../platform/children.ts'
import { settle } from '../../../test/support/made-up-clock.ts'
import { createBoatSignInStore } from './boat-sign-in-store.ts'
import { createPhoneSecretReceiver, ensurePhoneSecretIdentity } from './phone-secrets.ts'
import { type CredentialDocument, createSecureCredentialState } from './secure-credential-state.ts'

const type = 'marlzelk:boat-sign-in-store'
let posts: unknown[]
let lines: string[]
let persist: () => Promise<void>
const log = (line: string) => void lines.push(line)
const keys = (initial: CredentialDocument) =>
  createSecureCredentialState(initial, async (_document, confirm) => {
    await persist()
    await confirm()
  })
const child = { post: (message: unknown) => void posts.push(message) } as unknown as Child
const closed = {
  post() {
    throw new Error('channel closed')
  },
} as unknown as Child

beforeEach(() => {
  posts = []
  lines = []
  persist = async () => {}
})

test('the server’s Boat sign-in is kept, read back and forgotten', async () => {
  const { read, update } = keys({ a: 1 })
  const { receive } = createBoatSignInStore({ packaged: true, read, update, log })
  const ask = async (request: object) => {
    assert.ok(receive(child, { type, requestId: 'r-1', ...request }))
    await settle()
    const { ok, value } = posts.pop() as { ok: boolean; value?: unknown }
    return value === undefined ? ok : value
  }
  assert.equal(await ask({ op: 'read' }), null)
  assert.equal(await ask({ data: { type, requestId: 'r-1', op: 'write', value: 'connection' } }), true)
  assert.equal(await ask({ op: 'read' }), 'connection')

  persist = () => Promise.reject(new Error('disk full'))
  assert.equal(await ask({ op: 'write', value: 'other' }), false)
  persist = async () => {}
  assert.equal(await ask({ op: 'read' }), 'connection')
  assert.equal(await ask({ op: 'write', value: null }), true)
  assert.deepEqual(read(), { a: 1 })

  receive(closed, { type, requestId: 'r-1', op: 'read' })
  await settle()
  assert.deepEqual(lines, ['boat sign-in write failed: disk full', 'boat sign-in result failed: channel closed'])
  const development = createBoatSignInStore({ packaged: false, read, update, log })
  development.receive(child, { type, requestId: 'r-2', op: 'read' })
  await settle()
  assert.deepEqual(posts, [{ type: `${type}-result`, requestId: 'r-2', ok: false }])
})

test('other messages are left to other receivers', async () => {
  const { read, update } = keys({})
  const { receive } = createBoatSignInStore({ packaged: true, read, update, log })
  const write = { type, requestId: 'r', op: 'write' }
  const others = [
    { ...write, type: 'other', value: 'v' },
    { ...write, requestId: 'a b', value: 'v' },
    { ...write, op: 'erase', value: 'v' },
    ...['', {}, undefined, 'é'.repeat(8_193)].map((value) => ({ ...write, value })),
    write,
    null,
    'text',
  ]
  for (const message of others) assert.equal(receive(child, message), false, JSON.stringify(message))
  assert.ok(receive(child, { ...write, value: 'é'.repeat(8_192) }))
  await settle()
  assert.equal(posts.length, 1)
})

test('a phone’s secret is saved for the server that asked', async () => {
  const receiver = createPhoneSecretReceiver({
    decodePhoneSecretSaveRequest: (message) => (message === 'other' ? null : { message }),
    savePhoneSecretOnce: async ({ message }) => ({ saved: message }),
    log,
  })
  assert.equal(receiver.receive(child, 'other'), false)
  assert.ok(receiver.receive(child, 'secret'))
  receiver.receive(closed, 'secret')
  await settle()
  assert.deepEqual([posts, lines], [[{ saved: 'secret' }], ['phone credential save result failed: channel closed']])
})

test('phones keep the key pair that they know; a launch that can’t save one has none', async () => {
  const { read, update } = keys({ a: 1 })
  let made = 0
  const ensure = () =>
    ensurePhoneSecretIdentity({
      read,
      update,
      readPhoneSecretIdentity: ({ pair }) => (pair ? String(pair) : null),
      createPhoneSecretIdentity: async () => `pair ${++made}`,
      withPhoneSecretIdentity: (credentials, pair) => ({ ...credentials, pair }),
      log,
    })
  persist = () => Promise.reject(new Error('disk full'))
  assert.equal(await ensure(), undefined)
  assert.deepEqual(lines, ['phone credential key unavailable: disk full'])
  persist = async () => {}
  assert.deepEqual([await ensure(), await ensure(), read()], ['pair 2', 'pair 2', { a: 1, pair: 'pair 2' }])
})
