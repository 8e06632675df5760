import { hostname } from 'node:os'
import { createPackageLibrary } from '../organization/packages/library.ts'
import { createPortalClient } from '../organization/portal/portal-client.ts'
import { createEncryptedRecord } from '../this-computer/credentials/encrypted-record.ts'
import type { Ground } from './ground.ts'
import type { wireLocalServer } from './local-server.ts'

type OrganizationNeeds = Ground & {
  readonly localServer: ReturnType<typeof wireLocalServer>
  /** Of the saved sign-in. */
  readonly file: string
}

/** The client of the organization's portal and what it publishes, which begin with what is saved. */
export function openOrganization({ shell, localServer, file, path, packagesDir, tell, t, log }: OrganizationNeeds) {
  const { life, profiles, secrets, desk } = shell
  const { tellOfOrganization: send } = localServer
  const { version: appVersion } = life.facts
  const packages = createPackageLibrary({
    folder: packagesDir,
    store: createEncryptedRecord({ file: path('company-library.bin'), secrets, what: 'organization library' }),
    fetchBytes: (...asked) => client.fetchPackageBytes(...asked),
    relay: (library) => send('library', library),
    appVersion,
    log,
  })
  const client = createPortalClient({
    store: createEncryptedRecord({ file, secrets, what: 'company connection' }),
    packages,
    runtime: {
      connection: (connection) => send('connection', connection),
      policy: (policy) => send('policy', policy),
      identity: (identity) => send('identity', identity),
    },
    openBrowser: desk.openLink,
    platform: process.platform,
    deviceName: hostname().slice(0, 100) || t('native.accounts.myComputer'),
    appVersion,
    fetch: profiles.get().fetch,
    onState: tell.organizationChanged,
  })
  void client.start()
  secrets.onChange(() => void client.readAgain())
  return { client, packages }
}
