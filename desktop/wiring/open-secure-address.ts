import { hostname } from 'node:os'
import { dayClock, realClock, wait } from '../ground/clock.ts'
import { succeeds } from '../ground/steps.ts'
import { companionAccountCleanupPending } from '../phone/account/account-fields.ts'
import { managedCompanionTunnelAccess } from '../phone/account/address-fields.ts'
import { managedEndpointNeed } from '../phone/account/address-need.ts'
import { createCompanionAccountService } from '../phone/account/companion-account.ts'
import type { ControlPlaneClient } from '../phone/account/control-plane-client.ts'
import { displayName } from '../phone/display-name.ts'
import type { PhoneLink } from '../phone/link.ts'
import type { LinkPart, Run } from '../phone/link-parts.ts'
import type { Relay } from '../phone/relay/relay.ts'
import { deviceCounts } from '../phone/relay/relay-need.ts'
import { type RemotePolicy, remoteRefusal } from '../phone/remote-policy.ts'
import { findConnector } from '../phone/secure-address/find-connector.ts'
import { createSecureAddress } from '../phone/secure-address/secure-address.ts'
import { startGuardian } from '../phone/secure-address/start-guardian.ts'
import { removeLeftTokens } from '../phone/secure-address/token-files.ts'
import type { wireCredentials } from './credentials.ts'
import type { Everywhere } from './everywhere.ts'

/** Phones wait for the address meanwhile. A slower answer counts afterwards. */
const STORED_ADDRESS_CHECK_WAIT_MS = 3_000
const PLATFORMS: { readonly [platform: string]: string } = { win32: 'windows', darwin: 'darwin' }

/**
 * The account that gives this computer its secure address, and what serves it: neither knows the other. It joins the phone
 * link as one of its parts.
 */
export function openSecureAddress({
  shell,
  env,
  path,
  credentials,
  client,
  policy,
  relay,
  link,
  log,
}: Pick<Everywhere, 'shell' | 'env' | 'path' | 'log'> & {
  readonly credentials: Pick<ReturnType<typeof wireCredentials>, 'read' | 'update'>
  readonly client: ControlPlaneClient | undefined
  readonly policy: () => Promise<RemotePolicy>
  /** Phones that can come by it need no address. */
  readonly relay: Pick<Relay, 'isCapable' | 'prime'>
  /** Made after its parts. */
  readonly link: () => PhoneLink
}) {
  const { life, power, profiles } = shell
  const { packaged, version } = life.facts
  const { fetch } = profiles.get()
  const folder = path('managed-companion-tunnel')
  void removeLeftTokens(folder)
  let run: Run | undefined

  const address = createSecureAddress({
    connector: findConnector({ packaged, resources: life.folder('resources'), app: life.folder('app'), env }),
    folder,
    startGuardian,
    fetch,
    changed({ status, endpoint }) {
      log(`managed companion connection ${status}`)
      account.connectorChanged(status)
      if (run) void succeeds(run.advertise(status === 'ready' ? endpoint : undefined))
    },
    log,
  })

  const account = createCompanionAccountService({
    client,
    readCredentials: credentials.read,
    updateCredentials: credentials.update,
    identity: {
      name: displayName(hostname()),
      platform: PLATFORMS[process.platform] ?? 'linux',
      appVersion: version.slice(0, 64),
    },
    connector: {
      start: serve,
      stop: address.stop,
      status: () => address.state().status,
    },
    companionIsOn: () => run !== undefined,
    onDemand: true,
    managedEndpointNeeded: async () => (run ? managedEndpointNeed(await link().state(), dayClock.now()) : null),
    relay: {
      capable: relay.isCapable,
      legacyDevices: async () => (run ? deviceCounts(await link().state()).legacy : null),
    },
    installationChanged: () => void succeeds(relay.prime()),
    log,
  })

  /** What may be served now. */
  function access() {
    const document = credentials.read()
    const isWanted = link().settings.read().routes.https.on && !companionAccountCleanupPending(document)
    return isWanted ? managedCompanionTunnelAccess(document) : undefined
  }

  /** Settles once the address leads here, or has failed to. */
  async function serve() {
    const served = access()
    if (run && served) await address.start({ ...served, target: { pid: run.pid, socketPath: run.socketPath } })
    return address.state().status
  }

  /** A computer that is in no network now will be told of the next one. */
  const lookAgain = () => void (power.online() && address.lookAgain())

  const part: LinkPart = {
    name: 'secure address',
    async started(begun) {
      run = begun
      const offs = [power.on('resume', lookAgain), power.onMove(lookAgain)]
      begun.gone.addEventListener('abort', () => {
        for (const off of offs) off()
      })
      if (!access()) return
      // It may be gone since the last time, and would be dialled in vain.
      await Promise.race([succeeds(account.checkStoredAddress()), wait(realClock, STORED_ADDRESS_CHECK_WAIT_MS)])
      if (run === begun) await serve()
    },
    stopped() {
      run = undefined
      return address.stop()
    },
    shown: () => ({ managedConnection: connection() }),
  }

  /** As pages see it. */
  function connection() {
    const url = managedCompanionTunnelAccess(credentials.read())?.endpoint
    if (!url) return { status: 'unconfigured', configured: false, ready: false }
    const { endpoint: _, ...state } = address.state()
    return { ...state, configured: true, ready: state.status === 'ready', url }
  }

  return {
    part,
    /** Whether this computer has an address that phones may know. */
    isHeld: () => managedCompanionTunnelAccess(credentials.read()) !== undefined,
    /** The keyring opened only now, and with it this computer's sign-in. */
    async keysCameLate() {
      await account.restore()
      await serve()
    },
    /** The person turned this way in on or off. */
    turned: (on: boolean) => void succeeds(on ? serve() : address.stop()),
    account: {
      ...account,
      /** The person pairs a phone, which may come from anywhere. */
      async prepare() {
        const refused = remoteRefusal(await policy())
        if (refused) throw new Error(refused)
        void succeeds(relay.prime())
        await link().turn(['https'], true)
        return account.prepare()
      },
    },
  }
}
