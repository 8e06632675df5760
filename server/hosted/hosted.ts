import { join } from 'node:path'
import type { Clock } from '../clock.ts'
import type { Control } from '../control.ts'
import { type Answer, type Caller, createHandler, type Incoming, NOBODY, refused, rowsIn } from '../http.ts'
import type { Random } from '../random.ts'
import { openStore, type Store } from '../workspace/store.ts'
import { type Accounts, openAccounts } from './accounts.ts'
import { type Checkouts, openCheckouts } from './checkouts.ts'
import { type Clouds, type Machines, openClouds } from './clouds.ts'
import { type Installations, openInstallations } from './installations.ts'

export interface HostedNeeds {
  /** Keeps accounts, devices and all else that must outlive a restart. */
  readonly dataDir: string
  readonly control: Control
  readonly clock: Clock
  readonly random: Random
  /** The Clouds that it runs, teams' too. */
  readonly machines: Machines
  origin(): string
}

/** The hosted service: it knows the person's account and runs their Clouds. */
export interface Hosted extends HostedNeeds {
  readonly store: Store
  readonly accounts: Accounts
  readonly clouds: Clouds
  readonly checkouts: Checkouts
  readonly installations: Installations
}

export async function openHosted({ restart, ...needs }: HostedNeeds & { restart(): void }) {
  const { control, clock } = needs
  const store = openStore(join(needs.dataDir, 'accounts.db'), { diskFull: () => control.state().fullDisk })
  const accounts = openAccounts({ ...needs, store })
  const clouds = openClouds({ ...needs, store })
  const checkouts = openCheckouts({ ...needs, store, accounts, clouds })
  const installations = openInstallations({ ...needs, store })
  const hosted = { ...needs, store, accounts, clouds, checkouts, installations }
  const rows = await rowsIn<Hosted>(new URL('rows/', import.meta.url), hosted)
  return {
    handle: createHandler({ rows, identify, control, clock, restart }),
    accounts,
    clouds,
    checkouts,
    begin: clouds.begin,
    close: store.close,
  }

  /** Only programs use its interface: a request that a page sends there is refused whole. */
  function identify({ url, headers }: Incoming): Caller | Answer {
    if (headers.origin && url.startsWith('/api/')) return refused(403, 'invalid_origin')
    const [, token] = headers.authorization?.match(/^Bearer (.+)$/) ?? []
    if (!token) return NOBODY
    const device = accounts.deviceOf(token)
    if (device) return { role: 'device', id: device.id }
    const installation = installations.of(token)
    return installation ? { role: 'installation', id: installation.id } : refused(401, 'invalid_token')
  }
}
