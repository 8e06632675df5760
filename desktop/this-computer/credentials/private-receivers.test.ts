import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import type { Child } from '../../../platform/children.ts'
import { settle } from '../../../test/support/made-up-clock.ts'
import { createBoatSignInStore } from './boat-sign-in-store.ts'
import { phonePushAccessMessage } from './phone-push-access.ts'
import { createPhoneSecretKey, ensurePhoneSecretKey, phoneSecretKeyMessage } from './phone-secret-key.ts'
import { createPhoneSecretReceiver } from './phone-secret-saves.ts'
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

test('a phone’s secret is saved once, however often the server asks, and anew after a failure', async () => {
  const saves: unknown[] = []
  let saving = Promise.withResolvers<void>()
  const { receive } = createPhoneSecretReceiver({
    async save(...save) {
      saves.push(save)
      await saving.promise
    },
    log,
  })
  const type = 'marlzelk:phone-secret-save'
  const request = { type, requestId: 'r-1', target: 'openaiApiKey', value: ' k1\n' }
  const ask = (more: object = {}, to = child) => receive(to, { ...request, ...more })
  const result = { type: `${type}-result`, requestId: 'r-1', ok: true }
  const other = { ...result, ok: false, error: 'The credential save retry did not match' }
  for (const wrong of [
    { value: ' ' },
    { value: 'é'.repeat(2_049) },
    { requestId: 1 },
    { target: 'a.b' },
    { type: 'x' },
  ])
    assert.equal(ask(wrong), false, JSON.stringify(wrong))

  ask()
  ask()
  ask({ value: 'k2' })
  await settle()
  assert.deepEqual(posts.splice(0), [other])
  saving.reject(new Error(` ${'why '.repeat(100)}`))
  await settle()
  const failed = { ...result, ok: false, error: 'why '.repeat(45) }
  assert.deepEqual(posts.splice(0), [failed, failed])

  saving = Promise.withResolvers()
  saving.resolve()
  ask()
  await settle()
  ask({ value: 'k2' })
  ask({ target: 'xaiApiKey' })
  ask({}, closed)
  await settle()
  assert.deepEqual(posts, [result, result, other])
  assert.deepEqual(saves, [
    ['openaiApiKey', 'k1'],
    ['openaiApiKey', 'k1'],
  ])
  assert.deepEqual(lines, ['phone credential save result failed: channel closed'])
})

test('the server may have phones woken while this computer is signed in where that is asked', () => {
  const credential = `kiv_installation_${'i'.repeat(22)}.${'s'.repeat(43)}`
  const signedIn = { companionInstallationCredential: credential, openaiApiKey: 'k' }
  const access = (credentials: CredentialDocument, controlPlane = 'https://control.example') =>
    phonePushAccessMessage(credentials, controlPlane).access
  assert.deepEqual(access(signedIn), { controlPlane: 'https://control.example', credential })
  const none = [{}, { companionInstallationCredential: 'x' }, { ...signedIn, companionAccountCleanupPending: true }]
  for (const credentials of none) assert.equal(access(credentials), null)
  assert.equal(access(signedIn, ''), null)
})

test('phones keep the key that they know; one that is damaged gives way, and one that can’t be saved is none', async () => {
  const { read, update } = keys({ a: 1 })
  const ensure = (from = { read, update }) => ensurePhoneSecretKey({ ...from, log })
  persist = () => Promise.reject(new Error('disk full'))
  assert.equal(await ensure(), undefined)
  assert.deepEqual(lines, ['phone credential key unavailable: disk full'])
  persist = async () => {}
  const [key, same] = await Promise.all([ensure(), ensure()])
  assert.ok(key)
  assert.deepEqual([same, await ensure(), read().a], [key, key, 1])
  const { publicKey, ...secret } = key
  assert.deepEqual(phoneSecretKeyMessage(key), { type: 'marlzelk:phone-secret-key', ...secret })

  // Whoever seals to the one half must find the other.
  const { subtle } = globalThis.crypto
  const curve = { name: 'ECDH', namedCurve: 'P-256' }
  const opens = await subtle.importKey('jwk', key.privateKey, curve, true, ['deriveBits'])
  const { x, y } = await subtle.exportKey('jwk', opens)
  const point = Buffer.concat([Buffer.of(4), Buffer.from(x ?? '', 'base64url'), Buffer.from(y ?? '', 'base64url')])
  assert.equal(point.toString('base64url'), publicKey)

  const other = createPhoneSecretKey()
  const { privateKey } = other
  for (const damage of [{ keyId: other.keyId }, { privateKey }, { publicKey: '' }, { version: 2 }]) {
    const damaged = keys({ phoneSecretHpke: { ...key, ...damage } })
    const next = await ensure(damaged)
    assert.ok(next && next.publicKey !== publicKey, JSON.stringify(damage))
  }
})
