import { networkInterfaces } from 'node:os'
import { join } from 'node:path'
import { jsonFile } from '../ground/json-file.ts'
import { createStartCompanion, PORTS } from '../phone/companion/companion.ts'
import { createPairedDevices, pairedDevicesFile } from '../phone/companion/paired-devices.ts'
import { createSettingsFile } from '../phone/companion/settings-file.ts'
import { createPhoneLink } from '../phone/link.ts'
import type { LinkPart } from '../phone/link-parts.ts'
import { createPairing } from '../phone/pairing.ts'
import { NO_ORGANIZATION } from '../phone/remote-policy.ts'
import { onTailnet } from '../places/servers/tailnet.ts'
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
  /** In the order in which they hear of the link. */
  const parts: readonly LinkPart[] = []
  const link = createPhoneLink({
    ...{ settings, devices, startCompanion, server, isRemoteClient, policy, parts, log },
    secretKey: () => undefined,
    savePhoneKey: credentials.savePhoneKey,
    changed: (state) => awake.phoneLinkChanged(state),
  })
  const pairing = createPairing({
    ...{ link, devices, policy },
    isPortTaken() {
      const port = keepPort(PORTS.control)
      port?.release()
      return port === undefined
    },
  })
  return { link, pairing }
}
