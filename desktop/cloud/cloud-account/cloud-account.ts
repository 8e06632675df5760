import type { Sender } from '../../../platform/hub.ts'
import { type Clock, dayClock } from '../../ground/clock.ts'
import type { Fetch } from '../../ground/requests.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { createAccountCore } from './account-core.ts'
import { createCloudRoom } from './cloud-room.ts'
import { cloudOrigin } from './cloud-target.ts'
import { type CodeAllowance, createCodeAllowance } from './code-allowance.ts'
import { createUpdatesConsent } from './consent.ts'
import { createDeviceSignIn } from './device-sign-in.ts'
import { createEmailSignIn } from './email-sign-in.ts'
import { createEntitlementReader } from './entitlement.ts'
import { createFurtherClouds } from './further-clouds.ts'
import { createMoveReports } from './move-reports.ts'
import { createOpening } from './opening.ts'
import { createPlanCheckout } from './plan-checkout.ts'
import { createPlanRenewal } from './plan-renewal.ts'
import { createPlanUpgrades } from './plan-upgrades.ts'
import { createRestoring } from './restoring.ts'
import { savedRecord } from './saved-sign-in.ts'
import { createServiceAccess } from './service-access.ts'
import { createServiceRequests } from './service-requests.ts'
import { createSessionReads, type SavedSignInStore } from './session-reads.ts'
import { createSignOut } from './sign-out.ts'

export interface CloudAccountOptions {
  /** Of the saved sign-in. */
  readonly store: SavedSignInStore
  readonly openBrowser: (url: string) => Promise<unknown>
  readonly platform: string
  /** This computer's name, as the service shows it. */
  readonly deviceName: string
  readonly appVersion: string
  readonly origin: string
  readonly env?: NodeJS.ProcessEnv
  readonly fetch: Fetch
  readonly clock?: Clock
  readonly random?: () => number
  readonly onState?: (state: CloudAccountState) => void
  /** Whether somebody looks at the app. */
  readonly attended?: () => boolean
  /** Of whatever asks for sign-in codes. */
  readonly codes?: CodeAllowance
  /** Whether background work waits for a Cloud that sleeps. */
  readonly awaitingWake?: () => boolean
  readonly t: NativeText
  readonly log: (line: string) => void
}
export type CloudAccountClient = ReturnType<typeof createCloudAccountClient>
/** What the account answers on a channel of this computer's own page. What the page sends is never trusted. */
export type AccountChannel = (account: CloudAccountClient, from: Sender, ...values: unknown[]) => unknown

/** The person's account with the hosted service, as this computer knows it. Made, it reads and asks nothing. */
export function createCloudAccountClient({
  store,
  openBrowser,
  platform,
  deviceName,
  appVersion,
  env,
  fetch,
  clock = dayClock,
  random = Math.random,
  onState = () => {},
  attended = () => true,
  awaitingWake = () => false,
  t,
  codes = createCodeAllowance({ clock, t }),
  log,
  ...options
}: CloudAccountOptions) {
  const origin = cloudOrigin(options.origin, env)
  const service = createServiceRequests({ origin, appVersion, fetch, now: clock.now })
  const core = createAccountCore({ origin, clock, ...service, onState, t, log })
  const readEntitlement = createEntitlementReader({ now: () => clock.now() - core.ahead(), warn: log })
  const reads = createSessionReads(core, { store, readEntitlement, attended, awaitingWake, random })
  const { refresh } = reads
  const signOut = createSignOut(core, store)
  const restoring = createRestoring(core, { store, signOut, refresh })
  const device = { deviceName, platform, appVersion }
  const { goOn, ...planCheckout } = createPlanCheckout(core, {
    refresh,
    openBrowser,
    signIn: (wanted) => begin(wanted),
  })
  const { begin, adopt, reopen, cancel, signInAgain } = createDeviceSignIn(core, {
    store,
    signOut,
    signedIn: goOn,
    openBrowser,
    device,
    cleared: restoring.cleared,
  })

  return {
    state: core.state,
    /** How far this computer's clock is ahead of the service's. */
    ahead: core.ahead,
    /** Reads the saved sign-in, and with one the session. */
    start: restoring.start,
    begin: () => begin(),
    signInAgain,
    reopen,
    cancel,
    ...createEmailSignIn(core, {
      device,
      blocked: restoring.blocked,
      adopt,
      signOut: signOut.signOut,
      refresh,
    }),
    ...reads,
    signOut: () => signOut.signOut(),
    removal: signOut.removal,
    revocation: signOut.revocation,
    /** Ends a waiting account's sign-in at the service. Fails when the service couldn't be told. */
    revokeSaved: (record: { readonly token: string }) => signOut.revoke(record.token),
    resetSaved: restoring.resetSaved,
    /** The sign-in in use as it is saved, for whoever keeps those of several accounts. Never for a page. */
    signInNow() {
      const held = core.held()
      return held && { record: savedRecord(held.grant, held.savedPlan), unsaved: held.unsaved === true }
    },
    /** The service's page of the person's Clouds, in their browser. It may sell a plan; only a session makes it so. */
    async openDashboard(): Promise<CloudAccountState> {
      await openBrowser(`${origin}/cloud`)
      return core.state()
    },
    ...planCheckout,
    ...createPlanUpgrades(core, { refresh, openBrowser }),
    ...createPlanRenewal(core, { refresh, openBrowser }),
    ...createCloudRoom(core, refresh),
    ...createFurtherClouds(core, { refresh, openBrowser }),
    ...createOpening(core, { refresh, codes }),
    ...createServiceAccess(core),
    ...createMoveReports(core),
    ...createUpdatesConsent(core),
    quiesce: core.quieten,
    /** Accounts change places: the state is still the old one's, and the next may have its places back already. */
    isQuiet: core.isQuiet,
    /** Forgets the sign-in, and restores the one that is saved now. */
    reload(): Promise<CloudAccountState> {
      core.startAfresh()
      return restoring.start()
    },
    close: core.close,
  }
}
