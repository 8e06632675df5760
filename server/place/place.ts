import type { Clock } from '../clock.ts'
import type { Control } from '../control.ts'
import { type Caller, createHandler, type Incoming, NOBODY, rowsIn } from '../http.ts'
import type { createOwner } from './owner.ts'

/** Where bots live: this computer, a Cloud of the person's or of a team, or a server of their own. All answer alike. */
export type PlaceKind = 'computer' | 'cloud' | 'team' | 'server'

export interface Place {
  readonly kind: PlaceKind
  readonly dataDir: string
  /** What people call it; the machine's own name when nobody gave it one. */
  readonly name?: string | undefined
  readonly version?: string | undefined
  readonly control: Control
  readonly clock: Clock
  /** This computer's own owner, by the desktop's header. */
  readonly owner?: ReturnType<typeof createOwner> | undefined
  /** The launch of the desktop that started this server. */
  readonly launchId?: string | undefined
}

export async function openPlace(place: Place & { origin(): string; restart(): void }) {
  const { owner, origin, control, clock, restart } = place
  const rows = await rowsIn(new URL('rows/', import.meta.url), place)
  return createHandler({ rows, identify, control, clock, restart })

  function identify({ headers }: Incoming): Caller {
    // Another site's page asks for nobody, whatever its browser sends along.
    if (headers.origin && headers.origin !== origin()) return NOBODY
    return owner?.asks(headers) ? { role: 'owner' } : NOBODY
  }
}
