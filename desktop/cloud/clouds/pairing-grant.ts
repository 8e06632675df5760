import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import { PAIRING_CODE } from '../../ground/token-forms.ts'
import { moment } from './forms.ts'

const GRANT_LASTS_MS = 10 * 60_000
/** The time that the service names in an answer is old where it is busy, and no two of its machines have quite the same. */
const CLOCKS_DIFFER_MS = 60_000
const SIGN_IN_MS = 15_000

const grantForm = v.object({ origin: v.string(), code: v.pipe(v.string(), v.regex(PAIRING_CODE)), expiresAt: moment })
const answerForm = v.object({ cloudContractVersion: v.literal(1), ...grantForm.entries })

/** Lets somebody into one Cloud once. Kept in memory for that one time, and shown to no page. */
export type CloudHomeGrant = v.InferOutput<typeof grantForm>

/** Reads the service's answer to whoever asked for a code. One for another Cloud is none, nor is one that is too old. */
export function parsePairingGrant(answer: unknown, origin: string, now: number): CloudHomeGrant | undefined {
  const sent = cleaner(answerForm)(answer)
  if (sent?.origin !== origin || sent.expiresAt <= now || sent.expiresAt > now + GRANT_LASTS_MS + CLOCKS_DIFFER_MS)
    return undefined
  const { code, expiresAt } = sent
  return { origin, code, expiresAt }
}

/** Signs the window in at a Cloud of the person's own, without showing it. Answers whether it did. */
export async function signInCloudSession({
  origin,
  mine,
  pair,
  fetch,
}: {
  readonly origin: string | undefined
  /** The address of the Cloud that is known to be the person's own. */
  readonly mine: string | undefined
  readonly pair: () => Promise<Pick<CloudHomeGrant, 'origin' | 'code'>>
  /** With the window's cookies. */
  readonly fetch: Fetch
}): Promise<boolean> {
  if (!origin || origin !== mine) return false
  const grant = await pair().catch(() => undefined)
  if (grant?.origin !== origin) return false
  return redeemCode({ ...grant, label: 'Marlzelk app (lending)', fetch })
}

/** Gives a code to its Cloud for the cookie that the window's pages there use from then on. Answers whether it took it. */
export async function redeemCode({
  origin,
  code,
  label,
  fetch,
}: Pick<CloudHomeGrant, 'origin' | 'code'> & {
  readonly label: string
  /** With the window's cookies. */
  readonly fetch: Fetch
}): Promise<boolean> {
  const answer = await ask(`${origin}/api/auth/pair`, {
    fetch,
    credentials: 'include',
    method: 'POST',
    headers: { origin },
    json: { code, cookie: true, label },
    wholeMs: SIGN_IN_MS,
  })
  return answer.outcome !== 'nothing' && answer.ok
}
