import type { Clock } from '../clock.ts'
import type { Control } from '../control.ts'
import { type Answer, type Caller, createHandler, type Incoming, NOBODY, refused, rowsIn } from '../http.ts'
import type { Machine } from '../machine.ts'
import type { Random } from '../random.ts'

/** The hosted service: it knows the person's account and runs their Clouds. */
export interface Hosted {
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

export async function openHosted(hosted: Hosted & { restart(): void }) {
  const { control, clock, restart } = hosted
  const rows = await rowsIn(new URL('rows/', import.meta.url), hosted)
  return createHandler({ rows, identify, control, clock, restart })

  /** Only programs use its interface: a request that a page sends there is refused whole. */
  function identify({ url, headers }: Incoming): Caller | Answer {
    return headers.origin && url.startsWith('/api/') ? refused(403, 'invalid_origin') : NOBODY
  }
}
