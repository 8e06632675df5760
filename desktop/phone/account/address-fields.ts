import { isConnectorToken } from '../../ground/token-forms.ts'
import type { CredentialDocument } from '../../this-computer/credentials/secure-credential-state.ts'
import type { EndpointGrant } from './control-plane-client.ts'
import { httpsOrigin } from './forms.ts'

/** Where the address leads on this computer. What an older version held leads elsewhere, and never serves again. */
const ORIGIN_VERSION = 2

/** This computer's secure address, and the token of the connector that serves it. */
interface ManagedTunnelAccess {
  readonly endpoint: string
  readonly token: string
}

/** The address as it is kept among the person's keys, if it can be served. */
export function managedCompanionTunnelAccess(document: CredentialDocument): ManagedTunnelAccess | undefined {
  const { managedCompanionEndpointUrl, managedCompanionConnectorToken: token } = document
  const endpoint = httpsOrigin(managedCompanionEndpointUrl)
  const isCurrent = document.managedCompanionOriginVersion === ORIGIN_VERSION
  return isCurrent && endpoint && isConnectorToken(token) ? { endpoint, token } : undefined
}

/** Whether one is named there at all, also one that can't be served. */
export const hasAddressField = (document: CredentialDocument): boolean =>
  typeof document.managedCompanionEndpointUrl === 'string'

/** When it is to be given back. */
export function releaseTime({ managedCompanionReleaseAt: at }: CredentialDocument): number | undefined {
  return Number.isSafeInteger(at) && Number(at) > 0 ? Number(at) : undefined
}

export function withReleaseTime(document: CredentialDocument, at: number | undefined): CredentialDocument {
  const { managedCompanionReleaseAt: _, ...rest } = document
  return at === undefined ? rest : { ...rest, managedCompanionReleaseAt: at }
}

export function withManagedCompanionTunnelAccess(
  document: CredentialDocument,
  { endpoint, connectorToken }: EndpointGrant,
): CredentialDocument {
  const next = {
    ...withReleaseTime(document, undefined),
    managedCompanionEndpointUrl: httpsOrigin(endpoint.url),
    managedCompanionConnectorToken: connectorToken,
    managedCompanionOriginVersion: ORIGIN_VERSION,
  }
  if (!managedCompanionTunnelAccess(next)) throw new Error('The companion service returned an invalid managed endpoint')
  return next
}

export function withoutManagedCompanionTunnelAccess(document: CredentialDocument): CredentialDocument {
  const {
    managedCompanionEndpointUrl: _url,
    managedCompanionConnectorToken: _token,
    managedCompanionOriginVersion: _version,
    managedCompanionReleaseAt: _at,
    ...rest
  } = document
  return rest
}
