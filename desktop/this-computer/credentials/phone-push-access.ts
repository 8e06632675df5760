import { INSTALLATION_CREDENTIAL } from '../../ground/token-forms.ts'
import type { CredentialDocument } from './secure-credential-state.ts'

/**
 * With what this computer's server has phones woken whose app is closed: where it asks, and this computer's own sign-in there.
 * Nothing once the person is signing out.
 */
export function phonePushAccessMessage(credentials: CredentialDocument, controlPlane: string) {
  const { companionInstallationCredential: credential, companionAccountCleanupPending: isLeaving } = credentials
  const isSignedIn = typeof credential === 'string' && INSTALLATION_CREDENTIAL.test(credential) && isLeaving !== true
  return {
    type: 'marlzelk:phone-push-access',
    access: controlPlane && isSignedIn ? { controlPlane, credential } : null,
  }
}
