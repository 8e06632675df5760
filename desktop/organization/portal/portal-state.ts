import type { ORGANIZATION_ENDED } from '../../ground/token-forms.ts'
import type { Branding } from './branding.ts'
import type { Provider } from './session-answers.ts'

/** What the person may have to know, by the code with which pages say it in their language. */
export const TEXTS = {
  clearFailed:
    'The saved company sign-in could not be cleared. Unlock your system keychain and Disconnect again before reconnecting.',
  disconnected: 'Disconnected on this computer.',
  runtimeRunning:
    'The local runtime did not confirm stopping Company tasks. Quit and reopen Marlzelk before using Company models again.',
  portalUnreachable: 'The portal was unreachable; ask your administrator to revoke this device there too.',
  confirmStopped: 'Quit and reopen Marlzelk to confirm Company tasks have stopped.',
  expired: 'Your company sign-in expired. Reconnect to continue using company models and backups.',
  accessEnded: 'Company access ended or needs a new sign-in. Your personal and local providers are unchanged.',
  retrying:
    "Can't reach the Admin portal or apply company models. Personal and local providers are still available. We'll retry shortly.",
  codeExpired: 'The sign-in code expired. Start again.',
  denied: 'Sign-in was denied, expired or already used. Start again on this computer.',
  completeFailed: 'Could not complete sign-in. Check your Admin address and start again.',
  removed: "This computer's company sign-in couldn't be read, so it was removed. Sign in again.",
  restoreFailed: "The saved company sign-in can't be read right now. Marlzelk tries again every minute.",
  startFailed: 'Could not start company sign-in. Check the Admin portal address and your connection.',
} as const
export type TextCode = keyof typeof TEXTS

type Ended = typeof ORGANIZATION_ENDED

/** How this computer stands with an organization, as its own pages see it. No token is ever in it. */
export interface PortalState {
  readonly status: 'signed-out' | 'connecting' | 'connected' | 'reauth-required' | 'unavailable' | Ended
  readonly message?: string
  readonly messageCodes?: readonly TextCode[]
  /** Why nobody can sign in there now. */
  readonly notice?: Ended
  readonly enrollment?: { readonly userCode: string; readonly verificationUri: string; readonly expiresAt: number }
  readonly organization?: { readonly id: string; readonly name: string }
  readonly email?: string
  readonly deviceId?: string
  readonly expiresAt?: number
  readonly providers?: readonly Provider[]
  /** Whether the organization keeps backups of this computer. */
  readonly cloudBackups?: boolean
  readonly branding?: Branding
}
