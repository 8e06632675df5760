import type { savedRecord } from '../cloud-account/saved-sign-in.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'

/** A sign-in as it is saved, whether its account is in use or waits. */
export type SavedSignIn = ReturnType<typeof savedRecord>

/** An account, as pages may know it. */
export interface AccountRow {
  readonly id: string
  readonly email: string
  /** Its sign-in has ended: the person has to sign in anew. */
  readonly signIn?: true
}

/** Who is in use, and nothing else that the state knows. */
export function accountInUse(state: CloudAccountState | undefined): AccountRow | undefined {
  if (!state?.account || state.status === 'signed-out' || state.status === 'connecting') return undefined
  const { id, email } = state.account
  return { id, email, ...(state.status === 'reauth-required' && { signIn: true as const }) }
}

export const accountOf = ({ account }: SavedSignIn): string => account.id
