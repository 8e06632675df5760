import type { AccountCore } from './account-core.ts'
import { companionAccountCleanupPending, isFlagged, withFlags } from './account-fields.ts'
import type { AddressChecks } from './address-checks.ts'
import {
  hasAddressField,
  managedCompanionTunnelAccess,
  releaseTime,
  withoutManagedCompanionTunnelAccess,
  withReleaseTime,
} from './address-fields.ts'
import type { AddressNeed } from './address-need.ts'
import { ControlPlaneError, failureInLog, isRefused } from './control-plane-error.ts'
import type { Retries } from './retries.ts'

/** Time to install the phone's app after its code was shown. */
const GRACE_MS = 3_600_000
/** So that many computers don't give theirs back at the same moment. */
const SPREAD_MS = 3 * 3_600_000

/** Whether the address is needed. A person who asked for it needs it for an hour, unless phones come by the relay. */
export async function currentNeed({ managedEndpointNeeded, relay, wasAsked }: AccountCore): Promise<AddressNeed> {
  const need = await managedEndpointNeeded().catch(() => null)
  if (isUnneeded(need) && relay.capable()) return need
  return wasAsked() || need
}
export const isUnneeded = (need: AddressNeed) => need === false || need === 'unused'

/** Holds the address only as long as something needs it. */
export function createAddressHold(
  core: AccountCore,
  {
    retries,
    checks,
    setUp,
  }: { readonly retries: Retries; readonly checks: AddressChecks; readonly setUp: () => Promise<unknown> },
) {
  const { client, clock, random, connector, companionIsOn, readCredentials, updateCredentials, log } = core
  const isLeaving = () => companionAccountCleanupPending(readCredentials())
  const plan = (at: number | undefined) =>
    updateCredentials((document) => (managedCompanionTunnelAccess(document) ? withReleaseTime(document, at) : document))
  const keep = async () => releaseTime(readCredentials()) !== undefined && (await plan(undefined))

  /** Answers whether anything was done that a page would see. */
  async function review({ atLaunch }: { readonly atLaunch: boolean }): Promise<boolean> {
    const account = core.account()
    if (!account || isLeaving()) return false
    if (!core.access()) return !retries.isWaiting() && askForOne(account.installationCredential)
    const need = await currentNeed(core)
    if (!isUnneeded(need)) {
      if (need) await keep()
      return (need === true || !atLaunch) && checks.lookIfDue({ atLaunch })
    }

    const planned = releaseTime(readCredentials())
    if (planned !== undefined && planned <= clock.now()) {
      await giveBack()
      return true
    }
    const isFailing = companionIsOn() && connector.status() === 'retrying'
    if (isFailing && (atLaunch || core.isCheckDue()) && (await checks.look(giveBack))) return true
    if (planned !== undefined && planned <= clock.now() + GRACE_MS + SPREAD_MS) return false
    const ms = GRACE_MS + Math.round(SPREAD_MS * random())
    await plan(clock.now() + ms)
    const minutes = Math.round(ms / 60_000)
    log(`companion account: no device needs the secure address; giving it back in ${minutes} min`)
    return false
  }

  async function askForOne(credential: string): Promise<boolean> {
    const document = readCredentials()
    const isWanted = isFlagged(document, 'waiting') || hasAddressField(document)
    // Without a credential, a sign-in was cut off before this computer was known there.
    if (isWanted ? (await currentNeed(core)) !== true : credential) return false
    await setUp()
    return true
  }

  async function giveBack() {
    const need = await currentNeed(core)
    if (!isUnneeded(need)) {
      if (need) await keep()
      return
    }
    const credential = core.account()?.installationCredential
    if (!credential || !core.access() || isLeaving()) return
    // First, so that no phone is paired by an address that is on its way out.
    await connector.stop()
    const failure = await client.deleteEndpoint(credential).catch((error) => error)
    const isHalfDone = failure instanceof ControlPlaneError && failure.code === 'endpoint_cleanup_pending'
    if (failure && !isHalfDone && !isRefused(failure)) {
      log(`companion account: could not give the secure address back ${failureInLog(failure)}`)
      await connector.start()
      return
    }
    const isPaused = need === 'unused'
    await updateCredentials((document) =>
      withFlags(withoutManagedCompanionTunnelAccess(document), {
        ...(isHalfDone && { releasePending: true }),
        ...(isPaused && { paused: true }),
      }),
    )
    retries.reset()
    core.show(undefined)
    const why = isPaused ? 'no paired phone was used in 30 days' : 'no device needs it'
    log(`companion account: gave the secure address back; ${why}`)
  }

  return {
    review,

    /** A person is about to pair a phone. */
    async prepare() {
      if (!companionIsOn() || !core.account() || isLeaving()) return
      core.asked()
      if (!core.access()) return setUp()
      await keep()
      const status = connector.status()
      // One that was taken back meanwhile would be dialled in vain.
      if (status !== 'ready' && (status === 'retrying' || core.isCheckDue()) && (await checks.look())) return
      if (['stopped', 'unconfigured'].includes(connector.status())) await connector.start()
    },

    /** What failed earlier is tried again only if it still matters. */
    async retry() {
      const isHeld = hasAddressField(readCredentials())
      if (core.wasAsked() || (isHeld && !isUnneeded(await currentNeed(core)))) return setUp()
      retries.reset()
      if (core.showsError()) core.show(undefined)
      log('companion account: stopped retrying; no device needs a secure address')
    },
  }
}
