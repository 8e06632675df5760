import * as v from 'valibot'
import { cleaner, lenient, withoutMissing } from '../../ground/forms.ts'
import { DEVICE_TOKEN } from '../../ground/token-forms.ts'
import type { CloudEntitlement, PlanHint } from '../clouds/account-state.ts'
import { moment, text, tier } from '../clouds/forms.ts'

/** Who and what signed in, and until when. The service sends it with each sign-in and each session. */
const identityForm = v.object({
  expiresAt: moment,
  device: v.object({ id: text(128) }),
  account: v.object({ id: text(128), email: text(254) }),
})
type Identity = v.InferOutput<typeof identityForm>
const sentIdentity = v.object({ cloudContractVersion: v.literal(1), ...identityForm.entries })

/** This computer's sign-in to the hosted service. */
export interface CloudAccountGrant extends Identity {
  readonly origin: string
  readonly token: string
}

const hintForm = v.pipe(v.object({ tier: lenient(tier), active: v.boolean() }), v.transform(withoutMissing))
const savedForm = v.object({
  origin: v.string(),
  token: v.pipe(v.string(), v.regex(DEVICE_TOKEN)),
  ...identityForm.entries,
  planHint: lenient(hintForm),
})

/** What an answer says of the sign-in. Fails when it doesn't say all of it. */
export function identity(answer: unknown): Identity {
  const read = v.safeParse(sentIdentity, answer)
  if (!read.success) throw new Error('Invalid Cloud identity.')
  const { cloudContractVersion, ...sent } = read.output
  return sent
}

/** The sign-in that an answer brings. Fails for anything but a whole one. */
export function issuedGrant(origin: string, answer: unknown): CloudAccountGrant {
  const who = identity(answer)
  const token = Object(answer).accessToken
  if (typeof token !== 'string' || !DEVICE_TOKEN.test(token)) throw new Error('Invalid Cloud credential.')
  return { origin, token, ...who }
}

/** A record as it was saved; nothing for one that this service's client can never use. */
export function readSavedSignIn(origin: string, record: unknown) {
  const saved = cleaner(savedForm)(record)
  if (saved?.origin !== origin) return undefined
  const { planHint, ...grant } = saved
  return { grant: grant satisfies CloudAccountGrant, planHint }
}

/** What is saved: the sign-in, and the plan's name to show while the service can't be asked. Never an entitlement. */
export const savedRecord = (grant: CloudAccountGrant, planHint: PlanHint | undefined) =>
  withoutMissing({ ...grant, planHint })

/** Only a paid plan has one. */
export const hintOf = ({ plan, tier: name, status }: CloudEntitlement): PlanHint | undefined =>
  plan === 'pro' ? withoutMissing({ tier: name, active: status === 'active' }) : undefined

export const sameHint = (one: PlanHint | undefined, other: PlanHint | undefined): boolean =>
  one?.tier === other?.tier && one?.active === other?.active
