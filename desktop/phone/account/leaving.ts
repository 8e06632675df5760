import { succeeds } from '../../ground/steps.ts'
import type { AccountCore } from './account-core.ts'
import { clientInstanceId, withFlags, withoutCompanionAccount } from './account-fields.ts'
import { ControlPlaneError } from './control-plane-error.ts'

/** Ends the account here and at the control plane. */
export function createLeaving(core: AccountCore) {
  const { client, readCredentials, updateCredentials, connector } = core

  /** Access from outside ends at once, whether or not the control plane can be told. It hears of it again later, if not. */
  async function leave() {
    try {
      await updateCredentials((document) => withFlags(document, { signingOut: true }))
    } finally {
      core.installationChanged()
      await connector.stop()
    }
    const { accountToken = '', installationId = '', installationCredential = '' } = core.account() ?? {}
    await succeeds(client.deleteEndpoint(installationCredential))
    await succeeds(client.revokeInstallation(accountToken, installationId))
    // An answer that was lost can have left one there that is stored nowhere here.
    const own = clientInstanceId(readCredentials())
    for (const { id, clientInstanceId } of await client.listInstallations(accountToken)) {
      if (id !== installationId && clientInstanceId !== own) continue
      await client.revokeInstallation(accountToken, id).catch((error) => {
        if (!(error instanceof ControlPlaneError) || error.status !== 404) throw error
      })
    }
    await succeeds(client.signOut(accountToken))
    await forget()
  }

  /** Nothing of the account stays here but this computer's own name for itself. */
  async function forget() {
    await updateCredentials(withoutCompanionAccount)
    await connector.stop()
    core.installationChanged()
    core.letIn()
    core.show(undefined)
  }

  return { leave, forget }
}
