import { cleanEmail } from '../../ground/clean-email.ts'
import { INSTALLATION_CREDENTIAL } from '../../ground/token-forms.ts'
import type { CredentialDocument } from '../../this-computer/credentials/secure-credential-state.ts'
import {
  managedCompanionTunnelAccess,
  withManagedCompanionTunnelAccess,
  withoutManagedCompanionTunnelAccess,
} from './address-fields.ts'
import type { EndpointGrant, InstallationGrant } from './control-plane-client.ts'
import { type ControlPlaneUser, isUuid } from './forms.ts'

/** What is going on with the account and its address. Each is there as true, or not at all. */
const FLAGS = {
  /** A sign-out has begun, and the control plane doesn't know of it yet. */
  signingOut: 'companionAccountCleanupPending',
  /** The address was given back, but its removal is half done there. */
  releasePending: 'companionEndpointReleasePending',
  /** The address was given back because no phone was seen for long. */
  paused: 'companionEndpointPaused',
  /** Phones with old apps get no address any more. */
  retired: 'companionTunnelRetired',
  /** A phone with an old app could use an address, and there is none to be had now. */
  waiting: 'companionTunnelWaiting',
} as const
type Flag = keyof typeof FLAGS

export const isFlagged = (document: CredentialDocument, flag: Flag): boolean => document[FLAGS[flag]] === true

export function withFlags(
  document: CredentialDocument,
  flags: { readonly [flag in Flag]?: boolean },
): CredentialDocument {
  const names = Object.keys(flags) as Flag[]
  const rest = without(
    document,
    names.map((flag) => FLAGS[flag]),
  )
  return { ...rest, ...Object.fromEntries(names.flatMap((flag) => (flags[flag] ? [[FLAGS[flag], true]] : []))) }
}
const NO_FLAGS = { signingOut: false, releasePending: false, paused: false, retired: false, waiting: false }

const ACCOUNT = [
  'companionAccountToken',
  'companionAccountUserId',
  'companionAccountEmail',
  'companionInstallationId',
  'companionInstallationCredential',
  'companionInstallationCredentialExpiresAt',
]

/** The person's account at the control plane, and this computer as it is known there. */
interface StoredAccount {
  readonly email: string
  readonly userId: string
  /** An empty text where it is missing, as below. */
  readonly accountToken: string
  readonly installationId: string
  readonly installationCredential: string
}

export function storedAccount(document: CredentialDocument): StoredAccount | undefined {
  const email = cleanEmail(document.companionAccountEmail)
  const userId = ownString(document, 'companionAccountUserId')
  if (!email || !userId || userId.length > 256) return undefined
  const id = ownString(document, 'companionInstallationId')
  const credential = ownString(document, 'companionInstallationCredential')
  return {
    email,
    userId,
    accountToken: ownString(document, 'companionAccountToken'),
    installationId: isUuid(id) ? id : '',
    installationCredential: INSTALLATION_CREDENTIAL.test(credential) ? credential : '',
  }
}

/** Access from outside is over from the moment that a sign-out begins. */
export const companionAccountCleanupPending = (document: CredentialDocument) => isFlagged(document, 'signingOut')

/** Whether phones with old apps can't reach this computer from outside any more. */
export const companionTunnelRetired = (document: CredentialDocument): boolean =>
  storedAccount(document) !== undefined && !managedCompanionTunnelAccess(document) && isFlagged(document, 'retired')

/** By which this computer is known again, whoever signs in: it outlives every sign-out. */
export function clientInstanceId(document: CredentialDocument): string | undefined {
  const id = document.companionClientInstanceId
  return isUuid(id) ? id : undefined
}

export const withClientInstanceId = (document: CredentialDocument, id: string): CredentialDocument =>
  clientInstanceId(document) ? document : { ...document, companionClientInstanceId: id }

export const withoutCompanionAccount = (document: CredentialDocument): CredentialDocument =>
  withFlags(without(withoutManagedCompanionTunnelAccess(document), ACCOUNT), NO_FLAGS)

export function withInstallationCredentials(
  document: CredentialDocument,
  { installation, credential, credentialExpiresAt }: InstallationGrant,
): CredentialDocument {
  return {
    ...without(document, ['companionInstallationCredentialExpiresAt']),
    companionInstallationId: installation.id,
    companionInstallationCredential: credential,
    ...(credentialExpiresAt !== null && { companionInstallationCredentialExpiresAt: credentialExpiresAt }),
  }
}

interface SignedIn {
  readonly accountToken: string
  readonly user: ControlPlaneUser
}

/** All at once: an address that nothing here knows of would stand open. */
export function withProvisionedAccount(
  document: CredentialDocument,
  {
    installation,
    provision,
    ...signedIn
  }: SignedIn & { readonly installation: InstallationGrant; readonly provision: EndpointGrant },
): CredentialDocument {
  const addressed = withManagedCompanionTunnelAccess(document, provision)
  return withFlags(withSignIn(withInstallationCredentials(addressed, installation), signedIn), NO_FLAGS)
}

export function withAuthenticatedAccount(
  document: CredentialDocument,
  { preserveCleanupPending = false, ...signedIn }: SignedIn & { readonly preserveCleanupPending?: boolean },
): CredentialDocument {
  return withFlags(withSignIn(document, signedIn), { signingOut: preserveCleanupPending })
}

const withSignIn = (document: CredentialDocument, { accountToken, user }: SignedIn): CredentialDocument => ({
  ...document,
  companionAccountToken: accountToken,
  companionAccountUserId: user.id,
  companionAccountEmail: user.email,
})

function ownString(document: CredentialDocument, field: string): string {
  const value = document[field]
  return typeof value === 'string' ? value : ''
}

const without = (document: CredentialDocument, fields: readonly string[]): CredentialDocument =>
  Object.fromEntries(Object.entries(document).filter(([name]) => !fields.includes(name)))
