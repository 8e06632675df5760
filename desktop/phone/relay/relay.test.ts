import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { RELAY_ZONE } from '../../ground/hosted-service.ts'
import { TOKEN_PREFIXES } from '../../ground/token-forms.ts'
import type { CredentialDocument } from '../../this-computer/credentials/secure-credential-state.ts'
import type { Run } from '../link-parts.ts'
import { createRelay } from './relay.ts'
import { deviceCounts, relayNeed } from './relay-need.ts'
import { createE2EIdentity, readE2EIdentity, withE2EIdentity } from './transport-key.ts'

const on = { enabled: true, routes: { relay: { on: true } } }
const grant = {
  ...{ token: 'a.b', hostId: 'h'.repeat(22), nodes: [`relay1.${RELAY_ZONE}`] },
  ...{ expiresAt: 7_200_000, refreshAfter: 3_600_000 },
}

test('the relay is needed only while a phone may come by it', () => {
  const cases: readonly (readonly [Parameters<typeof relayNeed>[0], boolean | undefined])[] = [
    [undefined, undefined],
    [{ enabled: false, error: 'it has ended' }, false],
    [{ ...on, routes: {}, devices: [{}] }, false],
    [{ ...on, error: 'busy', devices: [{}] }, undefined],
    [{ ...on, devicesUnreadable: true, devices: [] }, undefined],
    [on, undefined],
    [{ ...on, devices: [] }, false],
    [{ ...on, devices: [], pairing: { code: '1' } }, true],
    [{ ...on, devices: [{ routes: 'local' }] }, false],
    [{ ...on, devices: [{ routes: 'local' }, { routes: 'any' }] }, true],
  ]
  for (const [state, need] of cases) assert.equal(relayNeed(state), need, JSON.stringify(state))
  const devices = [...Array(150).fill({ e2eAt: 1 }), { e2eAt: 'then' }, {}, {}]
  assert.deepEqual(deviceCounts({ devices }), { e2e: 100, legacy: 3 })
})

test('a damaged key is none', () => {
  const key = createE2EIdentity()
  assert.deepEqual([key.privateKey.length, key.publicKey.length], [43, 87])
  assert.deepEqual(readE2EIdentity(withE2EIdentity({}, key)), key)
  const other = createE2EIdentity()
  for (const damage of [
    { version: 2 },
    { publicKey: other.publicKey },
    { privateKey: key.privateKey.slice(2) },
    { privateKey: `${key.privateKey}=` },
    { privateKey: Buffer.alloc(32).toString('base64url') },
  ])
    assert.equal(readE2EIdentity({ e2eTransportKey: { ...key, ...damage } }), undefined, JSON.stringify(damage))
})

const signedIn = {
  companionAccountEmail: 'me@example.com',
  companionAccountUserId: 'u1',
  companionInstallationCredential: `${TOKEN_PREFIXES.installation}${'a'.repeat(22)}.${'b'.repeat(43)}`,
}

/** A companion with one phone, on a computer that is signed in. Writing its credentials takes a moment. */
function begin() {
  const clock = createMadeUpClock()
  const now = { document: signedIn as CredentialDocument, state: { ...on, devices: [{}] } as object }
  const posted: { type: string; transportKey?: string | null; relay?: { relayToken: string } | null }[] = []
  const asked: object[] = []
  let writing: Promise<unknown> = Promise.resolve()
  const relay = createRelay({
    read: () => structuredClone(now.document),
    update: async (derive) => {
      writing = writing.then(settle).then(async () => {
        now.document = await derive(structuredClone(now.document))
      })
      await writing
      return now.document as never
    },
    client: {
      async relayToken(_, { devices }) {
        asked.push(devices)
        return grant
      },
    },
    appVersion: '1.0.0',
    linkState: async () => now.state,
    clock,
    log() {},
  })
  const run = { post: (message) => posted.push(message as (typeof posted)[0]) > 0 } as Run
  return { relay, run, now, posted, asked, clock }
}

test('the first token brings the key, which outlives every sign-out', async () => {
  const { relay, run, now, posted, asked, clock } = begin()
  assert.equal(relay.greeting?.(), undefined)
  void relay.started?.(run)
  await clock.pass(1)
  // Another one comes while the first key is still being written.
  void relay.prime()
  await clock.pass(1)
  const key = readE2EIdentity(now.document)
  assert.ok(key)
  assert.ok(posted.length > 0)
  for (const { transportKey, relay: way } of posted)
    assert.deepEqual([transportKey, way?.relayToken], [key.privateKey, grant.token])

  // The sign-out has only begun, and the control plane may not hear of it for long.
  now.document = { ...now.document, companionAccountCleanupPending: true }
  asked.length = 0
  void relay.prime()
  await clock.pass(1)
  const without = { type: 'marlzelk:companion-e2e', transportKey: key.privateKey, relay: null }
  assert.deepEqual([posted.at(-1), relay.greeting?.()], [without, without])
  assert.deepEqual([asked, relay.shown?.().relayToken], [[], { state: 'waiting', code: 'sign_in' }])
})

test('nothing is asked for without a companion, nor for phones of this network alone', async () => {
  const { relay, run, now, asked, clock } = begin()
  await relay.prime()
  await relay.changed?.()
  now.state = { ...on, devices: [{ routes: 'local' }] }
  void relay.started?.(run)
  await clock.pass(60_000)
  assert.equal(asked.length, 0)
  now.state = { ...on, devices: [{ routes: 'any', e2eAt: 5 }] }
  await clock.pass(30_000)
  assert.deepEqual(asked, [{ e2e: 1, legacy: 0 }])
  relay.stopped?.()
  assert.deepEqual([clock.waits(), relay.shown?.().relayToken], [[], { state: 'off' }])
})
