import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import type { SharedFolder } from '../job.ts'

export const uuid = v.pipe(v.string(), v.regex(/^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i))

/** Which server is meant, and by which sign-in of this app. */
export interface Identity {
  readonly sessionId: string
  readonly environmentId: string
}

/** Why lending to a place ended by itself. */
export type EndReason = 'signed-out' | 'account-changed' | 'machine-changed' | 'not-own'

/**
 * What one place may use here. One of the person's own Clouds has `cloud`, a server of their own `own`. Any other server is
 * lent only while this computer's own server allows that.
 */
export interface Grant {
  /** This computer's, at that server. Whatever changes what is lent draws a new one. */
  readonly id: string
  /** Goes along with every request of the grant. Nothing while the keyring keeps it. */
  readonly secret?: string | undefined
  readonly enabled: boolean
  readonly folders: readonly SharedFolder[]
  /** Commands may run here. */
  readonly terminal: boolean
  /** Apps and screen. */
  readonly computer: boolean
  /** Both null until a Cloud was first reached. */
  readonly sessionId: string | null
  readonly environmentId: string | null
  /** The account and the address that it was made for. */
  readonly cloud?: { readonly accountId: string; readonly origin: string } | undefined
  /** This computer's way to the internet. Lent to a Cloud unless it is false. */
  readonly internet?: boolean | undefined
  /** The person's own browser. */
  readonly chrome?: boolean | undefined
  readonly own?: true | undefined
  readonly stopped?: { readonly reason?: EndReason | 'you' | undefined; readonly at: number } | undefined
}

/** The person said no to a server, as it was paired then. */
export interface Declined extends Identity {
  readonly id?: undefined
  readonly enabled: false
  readonly folders: readonly []
  readonly terminal: false
  readonly computer: false
  readonly own?: true | undefined
}

export const isCloudGrant = (grant: Grant | Declined | undefined): grant is Grant & Required<Pick<Grant, 'cloud'>> =>
  grant?.id !== undefined && grant.cloud !== undefined
/** Neither a Cloud's nor an own server's. */
export const isByHand = (grant: Grant) => !grant.cloud && !grant.own

const folder = v.object({
  id: uuid,
  name: v.string(),
  path: v.string(),
  write: v.boolean(),
  home: v.optional(v.literal(true)),
  system: v.optional(v.literal(true)),
  drive: v.optional(v.literal(true)),
})
const own = v.optional(v.literal(true))
const REASONS = ['you', 'signed-out', 'account-changed', 'machine-changed', 'not-own'] as const
const grantForm = v.object({
  id: uuid,
  secret: v.string(),
  enabled: v.boolean(),
  folders: v.array(folder),
  terminal: v.boolean(),
  computer: v.boolean(),
  sessionId: v.nullable(uuid),
  environmentId: v.nullable(uuid),
  cloud: v.optional(v.object({ accountId: v.string(), origin: v.string() })),
  internet: v.optional(v.boolean()),
  chrome: v.optional(v.boolean()),
  own,
  stopped: v.optional(v.object({ reason: v.fallback(v.optional(v.picklist(REASONS)), undefined), at: v.number() })),
})
const declinedForm = v.object({
  id: v.optional(v.undefined()),
  enabled: v.literal(false),
  folders: v.pipe(
    v.array(v.unknown()),
    v.transform(() => [] as const),
  ),
  terminal: v.literal(false),
  computer: v.literal(false),
  sessionId: uuid,
  environmentId: uuid,
  own,
})

/** A record as the file has it. What has another form stays there and lends nothing. */
export const readRecord = cleaner(v.union([grantForm, declinedForm]))
