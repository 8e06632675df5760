import { createECDH } from 'node:crypto'
import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import type { CredentialDocument } from '../../this-computer/credentials/secure-credential-state.ts'
import type { RelayGrant } from './relay-grant.ts'

const FIELD = 'e2eTransportKey'
const CURVE = 'prime256v1'
const KEY_BYTES = 32

/**
 * By this key, phones know that they talk with this computer and nobody in between. They remember it: it outlives every
 * sign-out, and nothing ever takes another one's place.
 */
export interface TransportKey {
  readonly version: 1
  readonly privateKey: string
  readonly publicKey: string
}

const form = cleaner(v.object({ version: v.literal(1), privateKey: v.string(), publicKey: v.string() }))

/** Nothing for a key that a broken write or a hand has damaged, since no phone could be reached with it. */
function validKey(given: unknown): TransportKey | undefined {
  const key = form(given)
  const secret = Buffer.from(key?.privateKey ?? '', 'base64url')
  if (!key || secret.length !== KEY_BYTES || secret.toString('base64url') !== key.privateKey) return undefined
  try {
    const pair = createECDH(CURVE)
    pair.setPrivateKey(secret)
    return pair.getPublicKey('base64url') === key.publicKey ? key : undefined
  } catch {
    return undefined
  }
}

export const readE2EIdentity = (credentials: CredentialDocument) => validKey(credentials[FIELD])

export function createE2EIdentity(): TransportKey {
  const pair = createECDH(CURVE)
  pair.generateKeys()
  const secret = Buffer.alloc(KEY_BYTES)
  // One in 256 is shorter.
  pair.getPrivateKey().copy(secret, KEY_BYTES - pair.getPrivateKey().length)
  return { version: 1, privateKey: secret.toString('base64url'), publicKey: pair.getPublicKey('base64url') }
}

export function withE2EIdentity(credentials: CredentialDocument, key: TransportKey): CredentialDocument {
  if (!validKey(key)) throw new Error('The connection key is invalid')
  return { ...credentials, [FIELD]: key }
}

/** What the companion is told. Without a key there is no relay either: phones could trust nobody there. */
export function companionE2EMessage(key: TransportKey | undefined, grant: RelayGrant | undefined) {
  const valid = validKey(key)
  const relay = valid && grant && { hostId: grant.hostId, nodes: [...grant.nodes], relayToken: grant.token }
  return { type: 'marlzelk:companion-e2e', transportKey: valid?.privateKey ?? null, relay: relay ?? null }
}
