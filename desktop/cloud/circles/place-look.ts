import { cleanColor, type EntryColor } from '../../ground/saved-places/cleaning.ts'
import type { RemoteEntry, savedPlace } from '../../ground/saved-places/environments.ts'
import { type CloudSwatch, swatchColor, swatchOf } from '../../ground/saved-places/swatches.ts'
import type { RailPlace } from '../../places/rail/circle.ts'
import type { CloudListEntry } from '../clouds/cloud-list.ts'

/** A saved place, this computer among them. */
type Place = NonNullable<ReturnType<typeof savedPlace>>

/** What the hosted service says of the person's Clouds. */
export interface Session {
  readonly clouds?: readonly CloudListEntry[] | undefined
  /** My Cloud's address. */
  readonly homeOrigin?: string | undefined
}

/** A place's colour, and who keeps it. */
export type PlaceLook = {
  readonly name: string
  readonly color: EntryColor | null
  readonly swatch: CloudSwatch | null
} & (
  | { readonly change: 'local' }
  /** The hosted service keeps it, under this id. No page learns the id. */
  | { readonly change: 'admin'; readonly cloudId: string }
  /** Others keep it, or the person's sign-in is away. */
  | { readonly change: null; readonly reason: 'member' | 'signed-out' }
)

export const isMyCloud = ({ home, origin }: RemoteEntry, homeOrigin: string | undefined): boolean =>
  home === true || origin === homeOrigin

/** The Cloud that a saved place is, in the service's list. */
function listedCloudOf(place: RemoteEntry, session: Session): CloudListEntry | undefined {
  const clouds = (session.clouds ?? []).filter(({ managed }) => managed)
  const { cloud, team } = place
  if (cloud) return clouds.find(({ id }) => id === cloud.id)
  if (team) return clouds.find(({ teamId }) => teamId === team.id)
  return isMyCloud(place, session.homeOrigin) ? clouds.find(({ primary }) => primary) : undefined
}

export function placeLook(place: Place, session: Session = {}): PlaceLook {
  const color = cleanColor(place.color) ?? null
  const look = { name: place.name, color, swatch: swatchOf(color) }
  if (!('origin' in place)) return { ...look, change: 'local' }
  const { team, cloud } = place
  if (!team && !cloud && !isMyCloud(place, session.homeOrigin)) return { ...look, change: 'local' }

  const listed = listedCloudOf(place, session)
  const { role } = listed ?? team ?? cloud ?? { role: 'owner' }
  if (role === 'member') return { ...look, change: null, reason: 'member' }
  if (listed) return { ...look, change: 'admin', cloudId: listed.id }
  // Saved here, the colour of another Cloud would be undone as soon as the sign-in is back.
  return cloud ? { ...look, change: null, reason: 'signed-out' } : { ...look, change: 'local' }
}

/** For a server that has signed in with the person's account and isn't saved here. */
export function listedLook({ id, name, color: swatch, role }: CloudListEntry): PlaceLook {
  const look = { name, color: swatchColor(swatch), swatch }
  return role === 'member' ? { ...look, change: null, reason: 'member' } : { ...look, change: 'admin', cloudId: id }
}

/** What a circle in this colour offers. */
export const railPaint = (look: PlaceLook, color: EntryColor | null): NonNullable<RailPlace['paint']> => ({
  swatch: swatchOf(color),
  ...(look.change === null && { locked: look.reason }),
})
