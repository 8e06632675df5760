import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import { RELAY_ZONE } from '../../ground/hosted-service.ts'

const time = v.pipe(v.number(), v.safeInteger())
const node = new RegExp(`^relay[1-9]\\d?\\.${RegExp.escape(RELAY_ZONE)}$`)

/** What lets this computer wait for phones at the relay. */
export type RelayGrant = NonNullable<ReturnType<typeof validRelayGrant>>

/** As the control plane gives it, or nothing when a single field isn't as it should be. */
export const validRelayGrant = cleaner(
  v.pipe(
    v.object({
      token: v.pipe(v.string(), v.maxLength(2_048), v.regex(/^[\w-]+\.[\w-]+$/)),
      /** This computer's name there. */
      hostId: v.pipe(v.string(), v.regex(/^[\w-]{22}$/)),
      nodes: v.pipe(v.array(v.pipe(v.string(), v.regex(node))), v.minLength(1), v.maxLength(4)),
      /** By the day's clock. */
      expiresAt: time,
      refreshAfter: time,
    }),
    v.check(({ refreshAfter, expiresAt }) => refreshAfter <= expiresAt),
  ),
)
