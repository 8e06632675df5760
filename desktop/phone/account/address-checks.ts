import { jittered, stepAfter } from '../../ground/backoff.ts'
import type { AccountCore } from './account-core.ts'
import { companionAccountCleanupPending } from './account-fields.ts'
import type { ConnectorStatus } from './account-state.ts'
import { isRefused } from './control-plane-error.ts'
import type { Retries } from './retries.ts'

/** "ready" too: it looked only once, and an address can have been taken back while the computer slept. */
const CHECKED_WHILE: readonly ConnectorStatus[] = ['starting', 'ready', 'retrying']
const GONE = ['deleting', 'deleted']
/** Between two checks of an address that doesn't answer. */
const OUTAGE_STEPS_MS = [600_000, 1_800_000, 7_200_000]
/** One failure may be the network's. */
const OUTAGE_AFTER = 2

/** What to do about an address that isn't as it should be. */
type Mend = (what: { readonly isGone: boolean }) => Promise<unknown>

/**
 * Whether the control plane still has the address that is stored here. Only its own word ever forgets one: that phones
 * can't reach it may have any reason.
 */
export function createAddressChecks(
  core: AccountCore,
  { retries, renew }: { readonly retries: Retries; readonly renew: Mend },
) {
  const { client, clock, random, health, connector, companionIsOn, log } = core
  let failures = 0
  let outageChecks = 0
  let nextOutageCheck = 0

  const checks = {
    /** Whether it was not as it should be. */
    async look(mend: Mend = renew): Promise<boolean> {
      const access = core.access()
      if (!access || !isHeld()) return false
      core.checked()
      const credential = core.account()?.installationCredential
      // Only setting this computer up can bring one.
      if (!credential) {
        await mend({ isGone: false })
        return true
      }
      const found = await client.getEndpoint(credential).catch((error) => (isRefused(error) ? null : undefined))
      if (found === undefined) return false
      const isThere = found?.url === access.endpoint && !GONE.includes(found.status)
      if (isThere && found.status !== 'error') return false
      await mend({ isGone: !isThere })
      return true
    },
    /** The same in the background, if it is time. */
    async lookIfDue({ atLaunch = false } = {}): Promise<boolean> {
      const isDue = !retries.isWaiting() && CHECKED_WHILE.includes(connector.status()) && core.isCheckDue()
      return companionIsOn() && (atLaunch || isDue) && checks.look()
    },

    /** How the connector is now; told of each change. Answers whether it has failed often enough to look at the address. */
    connectorIs(status: ConnectorStatus): boolean {
      if (status === 'ready') outageChecks = nextOutageCheck = 0
      if (status === 'ready' || status === 'stopped' || status === 'unconfigured') failures = 0
      if (status !== 'retrying') return false
      failures += 1
      return failures >= OUTAGE_AFTER
    },
    async lookInOutage() {
      const isFailing = connector.status() === 'retrying' && failures >= OUTAGE_AFTER
      if (!isFailing || !companionIsOn() || !core.access() || !isHeld() || retries.isWaiting()) return
      if (clock.now() < nextOutageCheck) return
      outageChecks += 1
      nextOutageCheck = clock.now() + jittered(stepAfter(outageChecks, OUTAGE_STEPS_MS), random)
      failures = 0
      if (!(await health.recent())) return
      log('companion account: the secure address did not answer; checking it with the control plane')
      await checks.look()
    },
  }
  return checks

  function isHeld() {
    return core.account() !== undefined && !companionAccountCleanupPending(core.readCredentials())
  }
}
export type AddressChecks = ReturnType<typeof createAddressChecks>
