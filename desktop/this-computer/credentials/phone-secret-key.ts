import { createECDH, createHash } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { CredentialDocument, UpdateCredentials } from './secure-credential-state.ts'

const FIELD = 'phoneSecretHpke'
const CURVE = 'prime256v1'
const BYTES = 32
const KEY_ID_BYTES = 16

const form = v.object({
  version: v.literal(1),
  keyId: v.string(),
  publicKey: v.string(),
  privateKey: v.object({ kty: v.string(), crv: v.string(), x: v.string(), y: v.string(), d: v.string() }),
})
/** Phones seal secrets, such as a provider's key, to the public half. This computer's server alone has the other one. */
type PhoneSecretKey = v.InferOutput<typeof form>
const clean = cleaner(form)

/** Everything else about a key follows from its secret number. */
function keyOf(secret: Buffer): PhoneSecretKey {
  const pair = createECDH(CURVE)
  pair.setPrivateKey(secret)
  const point = pair.getPublicKey()
  const text = (from: number, to?: number) => point.subarray(from, to).toString('base64url')
  return {
    version: 1,
    keyId: createHash('sha256').update(point).digest().subarray(0, KEY_ID_BYTES).toString('base64url'),
    publicKey: text(0),
    privateKey: {
      ...{ kty: 'EC', crv: 'P-256' },
      ...{ x: text(1, 1 + BYTES), y: text(1 + BYTES), d: secret.toString('base64url') },
    },
  }
}

/** Nothing for a key that a broken write has damaged: nobody could open what is sealed to it. */
export function readPhoneSecretKey(credentials: CredentialDocument): PhoneSecretKey | undefined {
  const saved = clean(credentials[FIELD])
  const secret = Buffer.from(saved?.privateKey.d ?? '', 'base64url')
  if (!saved || secret.length !== BYTES) return undefined
  try {
    return isDeepStrictEqual(keyOf(secret), saved) ? saved : undefined
  } catch {
    return undefined // No number of that curve.
  }
}

export function createPhoneSecretKey(): PhoneSecretKey {
  const pair = createECDH(CURVE)
  pair.generateKeys()
  const drawn = pair.getPrivateKey()
  // One in 256 is shorter.
  return keyOf(Buffer.concat([Buffer.alloc(BYTES - drawn.length), drawn]))
}

/** The saved key, else a new one. Nothing when none could be saved. */
export async function ensurePhoneSecretKey({
  read,
  update,
  log,
}: {
  readonly read: () => CredentialDocument
  readonly update: UpdateCredentials
  readonly log: Log
}): Promise<PhoneSecretKey | undefined> {
  try {
    // Whoever else makes one at the same time gets the same.
    if (!readPhoneSecretKey(read()))
      await update((credentials) =>
        readPhoneSecretKey(credentials) ? credentials : { ...credentials, [FIELD]: createPhoneSecretKey() },
      )
    return readPhoneSecretKey(read())
  } catch (error) {
    log(`phone credential key unavailable: ${reasonOf(error)}`)
    return undefined
  }
}

/** For this computer's server alone. */
export const phoneSecretKeyMessage = ({ version, keyId, privateKey }: PhoneSecretKey) => ({
  type: 'marlzelk:phone-secret-key',
  ...{ version, keyId, privateKey },
})
