import { join } from 'node:path'
import { ORGANIZATION_ENDED } from '../../desktop/ground/token-forms.ts'
import type { Clock } from '../clock.ts'
import type { Control } from '../control.ts'
import { type Answer, type Caller, createHandler, type Incoming, NOBODY, refused, rowsIn } from '../http.ts'
import type { Random } from '../random.ts'
import { openStore } from '../workspace/store.ts'
import { type Backups, openBackups } from './backups.ts'
import { type Devices, openDevices } from './devices.ts'
import { openPackages, type Packages } from './packages.ts'

interface OrganizationNeeds {
  /** Keeps the computers that are signed in. */
  readonly dataDir: string
  readonly control: Control
  readonly clock: Clock
  readonly random: Random
  readonly name: string
  origin(): string
}

/** The portal of an organization, where its people's computers get models and rules. */
export interface Organization extends OrganizationNeeds {
  readonly id: string
  readonly devices: Devices
  readonly packages: Packages
  readonly backups: Backups
}

export async function openOrganization({ restart, ...needs }: OrganizationNeeds & { restart(): void }) {
  const { control, clock, random } = needs
  const store = openStore(join(needs.dataDir, 'organization.db'), { diskFull: () => control.state().fullDisk })
  const devices = openDevices({ ...needs, store })
  const self = store.records<{ readonly id: string; readonly organization: string }>('self')
  const { organization: id } = self.get('self') ?? self.put({ id: 'self', organization: random.id() })
  const packages = openPackages({ ...needs, store, id })
  const backups = openBackups({ ...needs, store })
  const all = { ...needs, id, devices, packages, backups }
  const rows = await rowsIn<Organization>(new URL('rows/', import.meta.url), all)
  return {
    handle: createHandler({ rows, identify, control, clock, restart }),
    devices,
    backups,
    begin() {},
    close: store.close,
  }

  /** Only programs use its interface. A computer signs with its own token, and its bots' server with one for models alone. */
  function identify({ url, headers }: Incoming): Caller | Answer {
    const [, token] = headers.authorization?.match(/^Bearer (.+)$/) ?? []
    if (!token || !url.startsWith('/api/')) return NOBODY
    if (control.state().organization.ended) return refused(503, 'unavailable', { code: ORGANIZATION_ENDED })
    const by = devices.signedBy(token)
    return by ? { role: by.forModels ? 'member' : 'device', id: by.id } : refused(401, 'invalid_token')
  }
}
