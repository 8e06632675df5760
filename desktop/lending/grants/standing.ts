import type { CloudAccountState } from '../../cloud/clouds/account-state.ts'
import type { EndReason, Grant } from './grant.ts'

/** The person's sign-in to the hosted service, as it counts for one place. */
export interface SignIn {
  readonly status: CloudAccountState['status'] | 'restoring'
  readonly accountId: string | null
  /** Where that place is, by this sign-in. */
  readonly origin: string | null
}

/** Whether a grant that is on may be used now. What waits goes on by itself; what ends takes a new grant. */
export type Standing =
  | { readonly now: 'run' }
  | { readonly now: 'wait'; readonly for: 'person' | 'keyring' | 'sign-in' | 'wake' }
  | { readonly now: 'end'; readonly why: EndReason }

/** The only place where this is decided: at a start, at each change, and before each step of the work. */
export function standingOf({
  grant: { cloud, own, secret },
  origin,
  signIn,
  paused,
  asleep,
}: {
  readonly grant: Pick<Grant, 'cloud' | 'own' | 'secret'>
  /** The place's. */
  readonly origin: string
  readonly signIn: SignIn | undefined
  /** By the person, for all that is theirs. */
  readonly paused: boolean
  /** Whatever reached the place now would wake it. */
  readonly asleep: boolean
}): Standing {
  const waits = cloud && whatSignInSays(cloud, origin, signIn)
  if (waits && waits.now === 'end') return waits
  if (paused && (cloud || own)) return { now: 'wait', for: 'person' }
  if (waits) return waits
  if (secret === undefined) return { now: 'wait', for: 'keyring' }
  return asleep ? { now: 'wait', for: 'wake' } : { now: 'run' }
}

/** Nothing while it lets a Cloud go on. */
function whatSignInSays(
  bound: NonNullable<Grant['cloud']>,
  origin: string,
  signIn: SignIn | undefined,
): Standing | undefined {
  const end = (why: EndReason) => ({ now: 'end', why }) as const
  const waits = { now: 'wait', for: 'sign-in' } as const
  if (signIn?.status === 'signed-out') return end('signed-out')
  // Nobody knows yet who is signed in.
  if (signIn?.status === 'restoring') return waits
  if (signIn?.accountId && signIn.accountId !== bound.accountId) return end('account-changed')
  if (origin !== bound.origin || (signIn?.origin && signIn.origin !== bound.origin)) return end('machine-changed')
  if (!signIn?.accountId) return waits
  // Whoever was verified stays so while the service doesn't answer.
  return ['connected', 'unavailable'].includes(signIn.status) ? undefined : waits
}
