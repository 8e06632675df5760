import type { CloudSwatch } from '../../ground/saved-places/swatches.ts'
import type { CloudCredit, CloudPurchase, CloudRoom, CloudTrial, CloudUsage } from './billing.ts'
import type { CloudListEntry, CloudOrganizations, CloudRenewal } from './cloud-list.ts'
import type { CloudMachine, CloudTeam } from './machine.ts'
import type { CloudOffer } from './offer.ts'

/** What the account may use, by the hosted service's verified word. Nothing else ever makes a plan paid. */
export interface CloudEntitlement {
  /** "pro" stands for every paid plan; `tier` names it. */
  readonly plan: 'free' | 'pro'
  readonly tier?: string | undefined
  readonly status: 'active' | 'inactive'
  readonly expiresAt: number | null
  readonly version: number
}

/** The paid plan that was verified last: a name to show while the service can't be asked. */
export interface PlanHint {
  readonly tier?: string | undefined
  readonly active: boolean
}

/** Another Cloud that the person is buying. */
export interface AddedCloud {
  /** Null while its checkout is open and the session doesn't name it yet. */
  readonly cloudId: string | null
  readonly name: string
  readonly color: CloudSwatch | null
  readonly tier: string | null
}

/** Why no further Cloud can be bought now. */
export const ADD_BLOCKS = ['cap', 'checkout_open', 'rate', 'signups_closed'] as const
export type CloudAddBlock = (typeof ADD_BLOCKS)[number]

/** Beside the entitlement, what the service's last answer said. Each part may be missing; only a connected state has any. */
export interface SessionParts {
  /** My Cloud. */
  readonly machine?: CloudMachine | undefined
  readonly teams?: readonly CloudTeam[] | undefined
  readonly landing?: { readonly teamId: string } | undefined
  readonly purchase?: CloudPurchase | undefined
  readonly trial?: CloudTrial | undefined
  readonly credit?: CloudCredit | undefined
  readonly offer?: CloudOffer | undefined
  readonly usage?: CloudUsage | undefined
  readonly room?: CloudRoom | undefined
  readonly renewal?: CloudRenewal | undefined
  /** All Clouds of the person's own and of their teams. */
  readonly clouds?: readonly CloudListEntry[] | undefined
  readonly addCloud?: { readonly canAdd: boolean; readonly blocked?: CloudAddBlock | undefined } | undefined
  readonly organizations?: CloudOrganizations | undefined
  /** The newest release of the app. */
  readonly latestVersion?: string | undefined
  /** Ids of Clouds and teams that are listed in a way that this app can't read. They are still the person's. */
  readonly unread?: readonly string[] | undefined
}

export type CloudMessage =
  | 'restoring'
  | 'signout-local-only'
  | 'reset-kept'
  | 'restore-removed'
  | 'enrollment-expired'
  | 'enrollment-ended'
  | 'signin-failed'
  | 'restore-failed'
  | 'signout-storage-failed'
  | 'unreachable'
  | 'verification-expired'
  | 'expired'
  | 'access-ended'

/** What the person's sign-in to the hosted service is now. Holds no token, code or address of a checkout. */
export interface CloudAccountState extends SessionParts {
  readonly status: 'signed-out' | 'connecting' | 'connected' | 'reauth-required' | 'unavailable'
  readonly message?: CloudMessage
  /** A sign-in that waits for the person's approval in the browser. */
  readonly enrollment?: { readonly userCode: string; readonly expiresAt: number }
  readonly account?: { readonly id: string; readonly email: string }
  readonly deviceId?: string
  readonly expiresAt?: number
  readonly entitlement?: CloudEntitlement
  readonly verifiedAt?: number
  readonly verifiedUntil?: number
  /** The service hasn't answered lately; what is shown is its last word. */
  readonly checking?: true
  readonly lastPlan?: PlanHint
  /** A saved sign-in that can't be read or removed may be cleared. */
  readonly reset?: true
  /** The sign-in lives in memory alone. */
  readonly unsaved?: true
  /** The plan that the person is buying, which brings their first Cloud. */
  readonly checkout?: {
    readonly plan: string
    readonly startedAt: number
    /** They sign in on the way to it. */
    readonly signIn?: true
    /** Its page can be opened again. */
    readonly link?: true
    /** Its Cloud has been opened, or announced. */
    readonly done?: true
  }
  readonly adding?: AddedCloud & {
    readonly startedAt: number
    /** Its page can be opened again. */
    readonly link?: true
    /** It has been opened, or announced. */
    readonly done?: true
  }
  /** A sleeping Cloud is being woken to be opened. */
  readonly waking?: true
  readonly staging?: true
}
