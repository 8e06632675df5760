import { rmSync } from 'node:fs'
import { networkInterfaces } from 'node:os'
import { join } from 'node:path'
import { realClock, wait } from '../ground/clock.ts'
import { jsonFile } from '../ground/json-file.ts'
import { companionTunnelRetired } from '../phone/account/account-fields.ts'
import { createControlPlaneClient } from '../phone/account/control-plane-client.ts'
import { resolveCompanionControlPlaneURL } from '../phone/account/control-plane-origin.ts'
import { createStartCompanion } from '../phone/companion/companion.ts'
import { createPairedDevices, pairedDevicesFile } from '../phone/companion/paired-devices.ts'
import { PORTS } from '../phone/companion/ports.ts'
import { createSettingsFile } from '../phone/companion/settings-file.ts'
import { createIdleSleep } from '../phone/idle-sleep.ts'
import { createPhoneLink } from '../phone/link.ts'
import type { LinkPart } from '../phone/link-parts.ts'
import { createPhoneLinkFact } from '../phone/older-phones-fact.ts'
import { createPairing } from '../phone/pairing.ts'
import { createRelay } from '../phone/relay/relay.ts'
import { type RemotePolicy, remotePolicyAllows, remoteRefusal } from '../phone/remote-policy.ts'
import { GATEWAY_PORT } from '../phone/secure-address/secure-address.ts'
import { createTailnetShare } from '../phone/tailnet/tailnet-share.ts'
import { checkTailscale } from '../phone/tailnet/tailscale-check.ts'
import { createWaysIn } from '../phone/ways-in.ts'
import { onTailnet } from '../places/servers/tailnet.ts'
import type { PhoneLink as PhoneLinkState } from '../presence/awake/reachable.ts'
import { addOwnListeners } from '../this-computer/server-child/own-listeners.ts'
import type { wireAwake } from './awake.ts'
import type { wireCredentials } from './credentials.ts'
import type { Everywhere } from './everywhere.ts'
import { openSecureAddress } from './open-secure-address.ts'

const KEYRING_MS = 3_000

export interface PhoneNeeds extends Everywhere {
  readonly credentials: ReturnType<typeof wireCredentials>
  readonly awake: Pick<ReturnType<typeof wireAwake>, 'phoneLinkChanged'>
  readonly organization: {
    /** Its word on this computer being reached by others. */
    remotePolicy(): RemotePolicy
    /** Settles once that was read, or can't be. */
    whenRestored(): Promise<unknown>
  }
  readonly settingsPath: string
}

/** Makes the phone link, and joins to it whatever else brings phones here. */
export function openPhone({
  shell,
  env,
  launch,
  server,
  isRemoteClient,
  credentials,
  awake,
  organization,
  settingsPath,
  path,
  log,
}: PhoneNeeds) {
  const { life, profiles, power, startChild, keepPort } = shell
  const { version, packaged } = life.facts
  const devices = createPairedDevices(pairedDevicesFile(env, life.folder('home')))
  const settings = createSettingsFile({
    file: jsonFile(settingsPath),
    remove: () => rmSync(settingsPath, { force: true }),
    inUse: () => ({
      devices: devices.read() ?? [],
      onTailnet: onTailnet(networkInterfaces()),
      hasAddress: secureAddress.isHeld(),
    }),
    log,
  })
  const startCompanion = createStartCompanion({
    shell: { startChild, keepPort },
    entry: join(life.folder('resources'), 'companion/main.ts'),
    left: jsonFile(path('companion-process.json')),
    env,
    version,
    token: launch.companionToken,
    log,
  })
  addOwnListeners([...Object.values(PORTS), GATEWAY_PORT])
  async function policy() {
    await organization.whenRestored()
    return organization.remotePolicy()
  }
  const mayBeReached = () => remotePolicyAllows(organization.remotePolicy())
  let couldBeReached = mayBeReached()
  const readyServer = () => (server.ready && server.proc ? { child: server.proc, port: server.port } : undefined)
  const share = createTailnetShare({
    route: () => settings.read().routes.tailscale,
    server: readyServer,
    allowed: mayBeReached,
    serve: { marker: path('tailnet-serve.marker') },
    changed: () => stayAwake(),
    log,
  })
  const baseURL = resolveCompanionControlPlaneURL({ packaged, env })
  const controlPlane = baseURL ? createControlPlaneClient({ baseURL, fetch: profiles.get().fetch }) : undefined
  const olderPhones = createPhoneLinkFact({
    retired: () => companionTunnelRetired(credentials.read()),
    server: () => readyServer()?.child,
    log,
  })
  const relay = createRelay({
    ...{ read: credentials.read, update: credentials.update, client: controlPlane, appVersion: version },
    linkState: () => link.state(),
    onState: olderPhones.observe,
    log,
  })
  power.on('resume', relay.resumed)
  const secureAddress = openSecureAddress({
    ...{ shell, env, path, credentials, policy, relay, client: controlPlane, link: () => link, log },
  })
  /** In the order in which they hear of the link. */
  const parts: readonly LinkPart[] = [
    relay,
    createIdleSleep({ link: () => link, log }),
    { name: 'tailnet share', routesChanged: share.apply, shown: () => ({ tailnetShare: share.state() }) },
    secureAddress.part,
    { name: 'organization', shown: () => ({ refusal: remoteRefusal(organization.remotePolicy()) }) },
  ]
  const link = createPhoneLink({
    ...{ settings, devices, startCompanion, server, isRemoteClient, policy, parts, log },
    // A keyring that waits for the person's password keeps no phone out.
    secretKey: () => Promise.race([credentials.phoneSecretKey(), wait(realClock, KEYRING_MS).then(() => undefined)]),
    savePhoneKey: credentials.savePhoneKey,
    changed: (state) => stayAwake(state),
  })
  function stayAwake(state: PhoneLinkState = { enabled: link.run() !== undefined, ...settings.read() }) {
    awake.phoneLinkChanged(state, share.state())
  }
  const ways = createWaysIn({
    saved: settings,
    state: link.state,
    turn: (way, on, more) => link.turn([way], on, more),
    wake: link.wake,
    changed: (way, on) => (way === 'https' ? secureAddress.turned(on) : relay.changed()),
    check: checkTailscale,
    applyShare: share.apply,
  })
  const pairing = createPairing({
    ...{ link, devices, policy },
    isPortTaken() {
      const port = keepPort(PORTS.control)
      port?.release()
      return port === undefined
    },
  })

  return {
    link,
    pairing,
    ways,
    share,
    account: secureAddress.account,
    serverReady() {
      olderPhones.serverStarted()
      return Promise.all([share.apply(), link.serverReady()])
    },
    /** What phones from elsewhere come by is in the keys, which the launch couldn't read. */
    keysCameLate: () => Promise.all([relay.prime(), secureAddress.keysCameLate()]),
    close() {
      secureAddress.account.dispose()
      return link.close()
    },
    /** The organization said something else. The ways in stay as they are, for when it allows them again. */
    async policyChanged() {
      if (mayBeReached() === couldBeReached) return
      couldBeReached = !couldBeReached
      await Promise.all([share.recheck(), couldBeReached ? link.wake() : link.sleep()])
    },
  }
}
