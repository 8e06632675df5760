import { cleanColor, type EntryColor } from '../../ground/saved-places/cleaning.ts'
import {
  CLOUD_HOME_NAME,
  type EnvironmentsState,
  isRemote,
  type RemoteEntry,
} from '../../ground/saved-places/environments.ts'
import { swatchColor } from '../../ground/saved-places/swatches.ts'
import {
  coloured,
  type MakeId,
  serverAt,
  withEntry,
  withEnvironment,
  withoutEnvironment,
} from '../../places/environments/edits.ts'
import type { ListedCloud, ListedLook } from '../../places/environments/listed-places.ts'
import type { ListedClouds } from '../../places/start/home-places.ts'
import type { CloudAccountState } from './account-state.ts'
import type { CloudListEntry } from './cloud-list.ts'
import { type CloudMachine, MACHINE_STATUSES } from './machine.ts'
import { otherOwnClouds, ownCloud } from './own-clouds.ts'

/** What the saved places take from the Clouds that the hosted service lists. */

type Clouds = readonly CloudListEntry[] | undefined

/** The person's own servers and computers that have merely signed in with their account. */
export const signedInServers = (clouds: Clouds): CloudListEntry[] => (clouds ?? []).filter(({ managed }) => !managed)

/** The person's other Clouds, as soon as they have an address. */
const ownCloudPlaces = (clouds: Clouds): ListedCloud[] =>
  otherOwnClouds(clouds).flatMap(({ id, role, name, color, origin }) =>
    origin === null ? [] : [{ id, role, name, color: swatchColor(color), origin }],
  )

/** The colours that were picked for My Cloud and for teams' Clouds. "slate" takes a colour away; none leaves it. */
const listedColors = (clouds: Clouds): ListedLook[] =>
  (clouds ?? []).flatMap(({ color, managed, primary, teamId }): ListedLook[] => {
    if (color === null || !managed || !(primary || teamId)) return []
    return [{ ...(primary ? { home: true } : { teamId: teamId ?? '' }), color: swatchColor(color) }]
  })

/** My Cloud's name and colour at the hosted service. */
export function homeLook(state: CloudAccountState): { name: string; color: EntryColor | null } | undefined {
  const listed = listedMyCloud(state)
  return listed && { name: listed.name, color: swatchColor(listed.color) }
}

/** Where My Cloud answers, under which id it is listed, and where it answered before. */
export function myCloudOf(state: CloudAccountState) {
  const { status, machine } = state
  if (status !== 'connected' || !machine) return undefined
  const listed = listedMyCloud(state)
  const former = [...(machine.formerOrigins ?? []), ...(listed?.formerOrigins ?? [])]
  return { origin: machine.origin, id: listed?.id, formerOrigins: [...new Set(former)] }
}

function listedMyCloud({ status, machine, clouds = [] }: CloudAccountState) {
  const origin = status === 'connected' ? machine?.origin : undefined
  return origin === undefined ? undefined : clouds.find((cloud) => ownCloud(cloud) && cloud.origin === origin)
}

/** A listed Cloud as the machine that it is. One that is offline opens like any other, and its screen says so. */
export function cloudMachine(entry: CloudListEntry | undefined): CloudMachine | undefined {
  const statuses = { ...MACHINE_STATUSES, ended: 'stopped', offline: 'ready' } as const
  if (!entry || entry.status === 'checkout') return undefined
  const { origin, setup, operation } = entry
  const status = statuses[entry.status]
  return {
    status,
    ...(origin !== null && { origin }),
    ...(status === 'provisioning' && setup?.step && { setup: { step: setup.step } }),
    ...(operation && { operation }),
  }
}

/** Lists My Cloud among the saved places once it has an address. A place that is there already stays as it is. */
export function withCloudHome(
  saved: EnvironmentsState,
  machine: Pick<CloudMachine, 'status' | 'origin'> | undefined,
  makeId: MakeId,
  look: { readonly name?: unknown; readonly color?: unknown } | undefined,
): EnvironmentsState {
  const origin = machine?.status === 'provisioning' ? undefined : machine?.origin
  if (!origin || serverAt(saved, origin)) return saved
  const name = typeof look?.name === 'string' && look.name ? look.name : CLOUD_HOME_NAME
  const next = withEnvironment(saved, { origin, name }, makeId)
  const entry = serverAt(next, origin)
  return entry ? withEntry(next, coloured({ ...entry, home: true }, cleanColor(look?.color))) : saved
}

/**
 * Puts My Cloud's earlier places right. One that My Cloud moved away from follows it; one whose Cloud has ended goes;
 * all others stay as ordinary servers, since nothing is dropped on a guess.
 */
export function withoutOldCloudHome(saved: EnvironmentsState, state: CloudAccountState): EnvironmentsState {
  const { machine, clouds } = state
  const origin = state.status === 'connected' && machine?.status !== 'provisioning' ? machine?.origin : undefined
  if (!origin) return saved
  const former = myCloudOf(state)?.formerOrigins ?? []
  const old = saved.environments.filter(isRemote).filter((place) => place.home && place.origin !== origin)

  return old.reduce((next, place): EnvironmentsState => {
    if (former.includes(place.origin) && !serverAt(next, origin)) return withEntry(next, { ...place, origin })
    const listed = clouds?.find((cloud) => cloud.origin === place.origin)
    const ended = clouds && (!listed || ['ended', 'stopped'].includes(listed.status))
    if (ended) return withoutEnvironment(next, place.id)
    const { home: _, ...ordinary }: RemoteEntry = place
    return withEntry(next, ordinary)
  }, saved)
}

/**
 * The address that opens a Cloud: with a fresh code it signs the window in, and then goes on to `route`. The code stands
 * where no request carries it.
 */
export function cloudHomeConnectUrl(
  { origin, grant }: { origin: string; grant?: { origin: string; code: string; expiresAt: number } | undefined },
  now: number,
  { open, route }: { open?: 'phone' | undefined; route?: string | undefined } = {},
): string {
  const settings: Record<string, string> = open === 'phone' ? { 'desktop-settings': 'phone', pair: 'open' } : {}
  const next = ownRoute(origin, route)
  if (grant?.origin === origin && grant.expiresAt > now) {
    const query = new URLSearchParams({ ...settings, ...(next && { next }) }).toString()
    return `${origin}/pair${query && `?${query}`}#code=${grant.code}`
  }
  if (next) return origin + next
  return open === 'phone' ? `${origin}/?${new URLSearchParams(settings)}` : origin
}

/** Browsers read another host in some paths, such as "/\host": only what stays at the Cloud counts. */
function ownRoute(origin: string, route: string | undefined): string | undefined {
  const resolved = route?.startsWith('/') ? URL.parse(route, origin) : null
  return resolved?.origin === origin ? resolved.pathname + resolved.search + resolved.hash : undefined
}

/** What the saved places follow; nothing while the service hasn't said it lately. */
export function listedClouds(
  state: CloudAccountState,
  /** What My Cloud is called here while it is listed under a name. */
  nameFor = (listed: string) => listed,
): ListedClouds | undefined {
  if (state.status !== 'connected') return undefined
  const { teams = [], clouds, machine, unread = [] } = state
  const listed = homeLook(state)?.name
  return {
    teams: teams.map(({ id, role, name, machine: cloud }) => ({
      id,
      role,
      name,
      machine: cloud?.origin === undefined ? null : { origin: cloud.origin },
    })),
    own: clouds && ownCloudPlaces(clouds),
    colors: listedColors(clouds),
    home: machine?.origin === undefined ? undefined : { origin: machine.origin, name: listed && nameFor(listed) },
    unread,
  }
}
