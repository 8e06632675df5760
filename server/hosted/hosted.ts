import type { Clock } from '../clock.ts'
import type { Control } from '../control.ts'
import { type Answer, type Caller, createHandler, type Incoming, NOBODY, refused, rowsIn } from '../http.ts'
import type { Machine } from '../machine.ts'
import type { Random } from '../random.ts'
import { type Accounts, openAccounts } from './accounts.ts'

export interface HostedNeeds {
  /** Keeps accounts, devices and all else that must outlive a restart. */
  readonly dataDir: string
  readonly control: Control
  readonly clock: Clock
  readonly random: Random
  /** The Clouds that it runs, teams' too. */
  readonly machines: {
    all(): readonly Machine[]
    add(name: string, kind: Machine['kind']): Promise<Machine>
  }
  origin(): string
}

/** The hosted service: it knows the person's account and runs their Clouds. */
export interface Hosted extends HostedNeeds {
  readonly accounts: Accounts
}

export async function openHosted({ restart, ...needs }: HostedNeeds & { restart(): void }) {
  const { control, clock } = needs
  const accounts = openAccounts({ ...needs, diskFull: () => control.state().fullDisk })
  const rows = await rowsIn<Hosted>(new URL('rows/', import.meta.url), { ...needs, accounts })
  return { handle: createHandler({ rows, identify, control, clock, restart }), accounts, close: accounts.close }

  /** Only programs use its interface: a request that a page sends there is refused whole. */
  function identify({ url, headers }: Incoming): Caller | Answer {
    if (headers.origin && url.startsWith('/api/')) return refused(403, 'invalid_origin')
    const [, token] = headers.authorization?.match(/^Bearer (.+)$/) ?? []
    if (!token) return NOBODY
    const device = accounts.deviceOf(token)
    return device ? { role: 'device', id: device.id } : refused(401, 'invalid_token')
  }
}
