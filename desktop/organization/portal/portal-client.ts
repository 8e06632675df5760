import { type Clock, dayClock } from '../../ground/clock.ts'
import type { Fetch } from '../../ground/requests.ts'
import { createEnrolment } from './enrolment.ts'
import { createLooks } from './looks.ts'
import { createPackagesLook } from './packages-look.ts'
import { createPortalConfig } from './portal-config.ts'
import { createPortalCore, type GrantStore, type Packages, type Runtime } from './portal-core.ts'
import { createPortalRequests } from './portal-requests.ts'
import type { PortalState } from './portal-state.ts'
import { createRenewal } from './renewal.ts'
import { createRequestsInItsName } from './requests-in-its-name.ts'
import { createRestoring } from './restoring.ts'
import { createSigningOut } from './signing-out.ts'

interface Options {
  readonly store: GrantStore
  readonly runtime: Runtime
  readonly openBrowser: (url: string) => Promise<unknown>
  readonly platform: string
  /** This computer's name, as the portal shows it. */
  readonly deviceName: string
  readonly appVersion?: string
  readonly fetch: Fetch
  readonly clock?: Clock
  readonly onState?: (state: PortalState) => void
  readonly packages: Packages
}

/** This computer's sign-in with the person's organization. Made, it reads and asks nothing. */
export function createPortalClient({
  store,
  runtime,
  openBrowser,
  platform,
  deviceName,
  appVersion,
  fetch,
  clock = dayClock,
  onState = () => {},
  packages,
}: Options) {
  const core = createPortalCore({ clock, packages, requests: createPortalRequests(fetch), runtime, onState })
  const config = createPortalConfig(core)
  const { refresh } = createLooks(core, {
    ...createRenewal(core, { config, store, platform, appVersion }),
    followPackages: createPackagesLook(core, config),
  })
  const signingOut = createSigningOut(core, store)
  const { start, whenRestored, readAgain } = createRestoring(core, { store, refresh })
  const device = { deviceName, platform }

  return {
    state: core.state,
    /** Reads the saved sign-in, and with one looks at the portal. */
    start,
    /** Settles once the saved sign-in was read, or couldn't be. */
    whenRestored,
    readAgain,
    ...createEnrolment(core, { store, signingOut, restore: start, signedIn: refresh, openBrowser, device }),
    refresh,
    ...createRequestsInItsName(core),
    disconnect: signingOut.disconnect,
    removal: signingOut.removal,
    revocation: signingOut.revocation,
    /** What the bots' server has of the organization. Never for a page. */
    connection: () => structuredClone(core.company()?.connection),
    policyKnown: core.policyKnown,
    /** What the organization allows here. Nothing where it has no rules, or its access has ended. */
    policy() {
      const grant = core.grant()
      return grant && core.isLive(grant) && !core.isLifted() ? structuredClone(grant.policy) : undefined
    },
    close: core.close,
  }
}
export type PortalClient = ReturnType<typeof createPortalClient>
