import { fitsEnvironment, PROVIDER_KEYS } from '../../ground/provider-keys.ts'
import type { EnvironmentShare } from '../server-child/environment.ts'
import { BOAT_SIGN_IN_CREDENTIAL } from './boat-sign-in-store.ts'
import type { CredentialDocument } from './secure-credential-state.ts'

/** The saved keys as a server gets them at its start. Later ones reach it through its configuration. */
export const credentialEnvironment = ({
  read,
  unreadable,
  packaged,
}: {
  read: () => CredentialDocument
  unreadable: () => boolean
  packaged: boolean
}): EnvironmentShare => ({
  name: 'saved keys',
  give() {
    const credentials = read()
    return {
      KIV_CREDENTIAL_STORE: unreadable() ? 'unavailable' : 'ok',
      ...workspaceCredentialEnv(credentials),
      ...boatSignInEnv(credentials, packaged),
    }
  },
})

/** Keys that aren't stored leave out their variables, so that inherited ones pass. */
const workspaceCredentialEnv = (credentials: CredentialDocument): Record<string, string> =>
  Object.fromEntries(
    PROVIDER_KEYS.map(({ name, variable }) => [variable, credentials[name]] as const).filter(
      (entry): entry is [string, string] => isSecret(entry[1]),
    ),
  )

/** Set even when empty: it tells the server that this app keeps its connection. */
function boatSignInEnv(credentials: CredentialDocument, packaged: boolean): Record<string, string> {
  const connection = credentials[BOAT_SIGN_IN_CREDENTIAL]
  return packaged ? { KIV_BOAT_SIGN_IN: isSecret(connection) ? connection : '' } : {}
}

const isSecret = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && fitsEnvironment(value)
