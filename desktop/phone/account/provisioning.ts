import { succeeds } from '../../ground/steps.ts'
import type { AccountCore } from './account-core.ts'
import {
  isFlagged,
  withAuthenticatedAccount,
  withFlags,
  withInstallationCredentials,
  withProvisionedAccount,
} from './account-fields.ts'
import { withoutManagedCompanionTunnelAccess } from './address-fields.ts'
import type { EndpointGrant } from './control-plane-client.ts'
import { ControlPlaneError } from './control-plane-error.ts'
import type { ControlPlaneUser } from './forms.ts'
import type { Retries } from './retries.ts'

interface SignIn {
  readonly accountToken: string
  readonly user: ControlPlaneUser
}

/**
 * Makes this computer one of the account's, and gets its address if one is needed. Each step is stored before the next
 * begins, so that a new try goes on where the last one ended. Fails with what went wrong.
 */
export function createProvisioning(
  core: AccountCore,
  { retries, isUnneeded }: { readonly retries: Retries; readonly isUnneeded: () => Promise<boolean> },
) {
  const { client, readCredentials, updateCredentials, connector, identity, relay, onDemand, log } = core

  /** `isGone`: the control plane no longer has the address that is stored. */
  return async ({ accountToken, user }: SignIn, { isGone = false } = {}) => {
    const instance = await core.clientInstanceId()
    await finishRelease()
    const before = core.account()
    const installation = await client.ensureInstallation({
      ...identity,
      accountToken,
      clientInstanceId: instance,
      currentCredential: (before?.userId === user.id && before.installationCredential) || '',
    })
    const { id } = installation.installation
    const { credential } = installation
    const isNew = id !== before?.installationId
    /** What nothing here knows of would stand open. One that phones know keeps its address for life, and so stays. */
    const takeBack = async () => isNew && (await succeeds(client.revokeInstallation(accountToken, id)))
    await updateCredentials((document) => withInstallationCredentials(document, installation)).catch(async (error) => {
      await takeBack()
      throw error
    })
    if (credential !== before?.installationCredential) core.installationChanged()

    core.checked()
    if (onDemand && (await isUnneeded())) return goWithout()
    const provision = await askForAddress(credential)
    if (!provision) return goWithout()
    await updateCredentials((document) =>
      withProvisionedAccount(document, { accountToken, user, installation, provision }),
    ).catch(async (error) => {
      await succeeds(client.deleteEndpoint(credential))
      await takeBack()
      throw error
    })
    retries.reset()
    const status = await connector.start()
    const message =
      'The address is ready, but this app could not start its secure connection. Local pairing still works.'
    const { email } = user
    const isStuck = core.companionIsOn() && status === 'unavailable'
    core.show(
      isStuck ? { status: 'error', email, endpoint: provision.endpoint.url, message, problem: 'address' } : undefined,
    )

    async function goWithout() {
      if (isGone && core.access()) {
        await forgetAddress()
        log('companion account: forgot a secure address that is gone; phones connect through the relay')
      }
      await updateCredentials((document) => withAuthenticatedAccount(document, { accountToken, user }))
      retries.reset()
      core.show(undefined)
    }
  }

  /** Until that is done, the control plane makes no new address. If it fails, the request for one says why. */
  async function finishRelease() {
    const credential = core.account()?.installationCredential
    if (!credential || !isFlagged(readCredentials(), 'releasePending')) return
    if (await succeeds(client.deleteEndpoint(credential)))
      await updateCredentials((document) => withFlags(document, { releasePending: false }))
  }

  /** Nothing where phones are to come by the relay alone. */
  async function askForAddress(credential: string): Promise<EndpointGrant | undefined> {
    const { appVersion, kind } = identity
    const legacyDevices = (await relay.legacyDevices()) ?? undefined
    try {
      return await client.ensureEndpoint(credential, { appVersion, kind, legacyDevices })
    } catch (error) {
      if (!(error instanceof ControlPlaneError) || error.code !== 'relay_capable') throw error
      const { tunnel } = error
      if (core.access()) {
        await forgetAddress()
        const reason = tunnel ?? 'none'
        log(`companion account: the secure address ended (${reason}); phones connect through the relay`)
      }
      const flags = { retired: tunnel === 'retired', waiting: tunnel !== undefined }
      await updateCredentials((document) => withFlags(document, flags))
      return undefined
    }
  }

  async function forgetAddress() {
    await connector.stop()
    await updateCredentials(withoutManagedCompanionTunnelAccess)
  }
}
