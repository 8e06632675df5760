import { networkInterfaces } from 'node:os'
import { join } from 'node:path'
import { jsonFile } from '../ground/json-file.ts'
import { createStartCompanion, PORTS } from '../phone/companion/companion.ts'
import { createPairedDevices, pairedDevicesFile } from '../phone/companion/paired-devices.ts'
import { createSettingsFile } from '../phone/companion/settings-file.ts'
import { createPhoneLink } from '../phone/link.ts'
import type { LinkPart } from '../phone/link-parts.ts'
import { createPairing } from '../phone/pairing.ts'
import { NO_ORGANIZATION, remotePolicyAllows } from '../phone/remote-policy.ts'
import { createTailnetShare } from '../phone/tailnet/tailnet-share.ts'
import { checkTailscale } from '../phone/tailnet/tailscale-check.ts'
import { createWaysIn } from '../phone/ways-in.ts'
import { onTailnet } from '../places/servers/tailnet.ts'
import type { PhoneLink as PhoneLinkState } from '../presence/awake/reachable.ts'
import type { wireAwake } from './awake.ts'
import type { wireCredentials } from './credentials.ts'
import type { Everywhere } from './everywhere.ts'

export interface PhoneNeeds extends Everywhere {
  readonly credentials: ReturnType<typeof wireCredentials>
  readonly awake: Pick<ReturnType<typeof wireAwake>, 'phoneLinkChanged'>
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
  settingsPath,
  path,
  log,
}: PhoneNeeds) {
  const { life, startChild, keepPort } = shell
  const { version } = life.facts
  const devices = createPairedDevices(pairedDevicesFile(env, life.folder('home')))
  const settings = createSettingsFile({
    file: jsonFile(settingsPath),
    inUse: () => ({
      devices: devices.read() ?? [],
      onTailnet: onTailnet(networkInterfaces()),
      hasAddress: false,
    }),
    log,
  })
  const startCompanion = createStartCompanion({
    shell: { startChild, keepPort },
    entry: join(life.folder('resources'), 'companion/main.ts'),
    env,
    version,
    token: launch.companionToken,
    log,
  })
  const policy = async () => NO_ORGANIZATION
  const share = createTailnetShare({
    route: () => settings.read().routes.tailscale,
    server: () => (server.ready && server.proc ? { child: server.proc, port: server.port } : undefined),
    allowed: () => remotePolicyAllows(NO_ORGANIZATION),
    serve: { marker: path('tailnet-serve.marker') },
    changed: () => stayAwake(),
    log,
  })
  /** In the order in which they hear of the link. */
  const parts: readonly LinkPart[] = [
    { name: 'tailnet share', routesChanged: share.apply, shown: () => ({ tailnetShare: share.state() }) },
  ]
  const link = createPhoneLink({
    ...{ settings, devices, startCompanion, server, isRemoteClient, policy, parts, log },
    secretKey: () => undefined,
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
    changed() {},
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
  return { link, pairing, ways, share }
}
