import * as v from 'valibot'
import { cleaner, lenient, text, whole, withoutMissing } from '../../ground/forms.ts'
import { ORGANIZATION_TOKEN } from '../../ground/token-forms.ts'
import { type SavedPolicy, savedPolicyForm } from './policy.ts'
import { portalOrigin } from './portal-address.ts'

const id = v.pipe(v.string(), v.regex(/^[0-9a-f-]{36}$/))
const grantForm = v.pipe(
  v.object({
    portalOrigin: v.pipe(
      v.string(),
      v.check((value) => isPortalOrigin(value)),
    ),
    token: v.pipe(v.string(), v.regex(ORGANIZATION_TOKEN)),
    deviceId: id,
    organizationId: id,
    email: text(320),
    expiresAt: whole(Number.MIN_SAFE_INTEGER, Number.MAX_SAFE_INTEGER),
    policy: lenient(savedPolicyForm),
  }),
  v.transform((grant): Grant => withoutMissing(grant)),
)

/** This computer's sign-in with an organization, as it is saved. The token goes to the portal alone. */
export interface Grant {
  readonly portalOrigin: string
  readonly token: string
  readonly deviceId: string
  readonly organizationId: string
  readonly email: string
  /** Milliseconds since 1970. */
  readonly expiresAt: number
  readonly policy?: SavedPolicy
}
export const readGrant = cleaner(grantForm)

function isPortalOrigin(value: string): boolean {
  try {
    return portalOrigin(value) === value
  } catch {
    return false
  }
}

/** Whose it is, without the token. */
export const identityOf = ({ portalOrigin, organizationId, email, deviceId }: Grant) => ({
  portalOrigin,
  organizationId,
  email,
  deviceId,
})
export type Identity = ReturnType<typeof identityOf>
