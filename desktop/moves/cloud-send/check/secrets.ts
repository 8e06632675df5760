import { randomBytes } from 'node:crypto'
import * as v from 'valibot'
import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import { cleaner, lenient } from '../../../ground/forms.ts'
import type { SendSource } from '../pass.ts'
import { answered } from '../patience.ts'

const NONCE_BYTES = 32
const NOT_CHECKED = 'The credentials could not be checked.'
const fingerprints = cleaner(v.object({ secrets: v.record(v.string(), v.unknown()), vault: lenient(v.literal(1)) }))

/** Ids of credentials, by what a Cloud holds of them. */
export interface SecretsThere {
  readonly equal: readonly string[]
  readonly differs: readonly string[]
  readonly missing: readonly string[]
}

/** Compares credentials by fingerprints that both sides make of one number, used once. No secret is read or sent. */
export async function checkSecrets({
  source,
  session,
  skip,
}: {
  source: Pick<SendSource, 'secret'>
  session: OwnerSession
  skip: ReadonlySet<string>
}): Promise<SecretsThere> {
  const nonce = randomBytes(NONCE_BYTES).toString('base64url')
  const here = fingerprints(await source.secret({ kind: 'verify-secrets', nonce }))
  const answer = await session.call('POST', '/api/cloud-send/verify-secrets', { nonce })
  const there = fingerprints(answered(answer, NOT_CHECKED).body)
  if (!here || !there) throw new Error(NOT_CHECKED)

  const kept = new Map(Object.entries(there.secrets))
  const {
    equal = [],
    differs = [],
    missing = [],
  } = Object.groupBy(
    Object.keys(here.secrets).filter((id) => !skip.has(id) && (there.vault !== undefined || !id.startsWith('secret:'))),
    (id) => {
      const theirs = kept.get(id)
      if (typeof theirs !== 'string') return 'missing'
      return theirs === here.secrets[id] ? 'equal' : 'differs'
    },
  )
  return { equal, differs, missing }
}
