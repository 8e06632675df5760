import {
  cleanCloud,
  cleanColor,
  cleanName,
  cleanTeam,
  type ListedRecord,
  LOCAL_ID,
  normalizeOrigin,
} from '../../ground/saved-places/cleaning.ts'
import { type EnvironmentsState, isRemote, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { coloured, type MakeId, marked, serverAt, withEntry, withNewEntry, withPlaceColor } from './edits.ts'

/** A team as the hosted service lists it; without a machine it has no Cloud yet. */
export interface ListedTeam {
  readonly id: string
  readonly role: string
  readonly name: string
  readonly machine?: { readonly origin: string } | null | undefined
}
/** Another Cloud of the person's own. No colour keeps the one it has here, null takes it away. */
export interface ListedCloud {
  readonly id: string
  readonly role: string
  readonly name: string
  readonly color?: string | null | undefined
  readonly origin: string
}
/** A colour that was chosen at the hosted service, for My Cloud or for a team's. */
export interface ListedLook {
  readonly home?: boolean
  readonly teamId?: string
  readonly color?: string | null
}

/** A team's Cloud, which takes over the entry of a server saved by hand at its address. */
export function withTeam(
  state: EnvironmentsState,
  input: Pick<ListedTeam, 'id' | 'role' | 'name'> & { readonly origin: string },
  makeId: MakeId,
): EnvironmentsState {
  const origin = normalizeOrigin(input.origin)
  const team = cleanTeam(input)
  const name = cleanName(input.name, '')
  if (!origin || !team || !name) return state
  const entry = serverAt(state, origin)
  if (!entry) return withNewEntry(state, { id: makeId(), kind: 'remote', name, origin, team })
  if (entry.home || (entry.name === name && same(entry.team, team))) return state
  return withEntry(state, { ...marked(entry, { team }), name })
}

/** Another Cloud of the person's own; My Cloud and teams' Clouds stay what they are. */
export function withOwnCloud(state: EnvironmentsState, input: ListedCloud, makeId: MakeId): EnvironmentsState {
  const origin = normalizeOrigin(input.origin)
  const cloud = cleanCloud(input)
  const name = cleanName(input.name, '')
  if (!origin || !cloud || !name) return state
  const entry = serverAt(state, origin)
  const color = input.color === undefined ? entry?.color : cleanColor(input.color)
  if (!entry) return withNewEntry(state, coloured({ id: makeId(), kind: 'remote', name, origin, cloud }, color))
  if (entry.home || entry.team) return state
  if (entry.name === name && entry.color === color && same(entry.cloud, cloud)) return state
  return withEntry(state, coloured({ ...marked(entry, { cloud }), name }, color))
}

/**
 * Brings the teams' Clouds in line with what the hosted service lists. Without a list nothing changes: only its verified
 * word takes a place away, and what is listed but can't be read (`unread`) stays. Also answers the names of the teams
 * that the person is no longer in.
 */
export function reconcileTeams(
  state: EnvironmentsState,
  teams: readonly ListedTeam[] | null | undefined,
  makeId: MakeId,
  homeOrigin: string | undefined,
  unread: readonly string[] = [],
): { readonly state: EnvironmentsState; readonly left: readonly string[] } {
  if (!teams) return { state, left: [] }
  const listed = teams.filter(cleanTeam)
  const at = byOrigin(listed, ({ machine }) => machine?.origin)
  const gone = ({ team, origin }: RemoteEntry) =>
    team !== undefined && at.get(origin)?.id !== team.id && !unread.includes(team.id)
  const left = state.environments
    .filter(isRemote)
    .filter((entry) => gone(entry) && listed.every(({ id }) => id !== entry.team?.id))
    .map(({ name }) => name)

  let next = withoutServers(state, gone)
  for (const [origin, { id, role, name }] of at) next = withTeam(next, { id, role, name, origin }, makeId)
  return { state: withActiveKept(next, homeOrigin), left }
}

/** As `reconcileTeams`, for the other Clouds of the person's own. */
export function reconcileOwnClouds(
  state: EnvironmentsState,
  clouds: readonly ListedCloud[] | null | undefined,
  makeId: MakeId,
  homeOrigin: string | undefined,
  unread: readonly string[] = [],
): EnvironmentsState {
  if (!clouds) return state
  const at = byOrigin(clouds.filter(cleanCloud), ({ origin }) => origin)
  const gone = ({ cloud, origin }: RemoteEntry) =>
    cloud !== undefined && at.get(origin)?.id !== cloud.id && !unread.includes(cloud.id)
  let next = withoutServers(state, gone)
  for (const [origin, cloud] of at) next = withOwnCloud(next, { ...cloud, origin }, makeId)
  return withActiveKept(next, homeOrigin)
}

/** The colours chosen at the hosted service, for My Cloud and the teams' Clouds. */
export function withListedColors(
  state: EnvironmentsState,
  looks: readonly ListedLook[] | null | undefined,
  homeOrigin: string | undefined,
): EnvironmentsState {
  return (looks ?? []).reduce((next, look) => {
    const entry = next.environments
      .filter(isRemote)
      .find(({ home, origin, team }) =>
        look.home ? home || origin === homeOrigin : team !== undefined && team.id === look.teamId,
      )
    return entry ? withPlaceColor(next, entry.id, cleanColor(look.color) ?? null) : next
  }, state)
}

/** The first that is listed at an address has it. */
function byOrigin<Item>(items: readonly Item[], address: (item: Item) => string | undefined): Map<string, Item> {
  const found = new Map<string, Item>()
  for (const item of items) {
    const origin = normalizeOrigin(address(item))
    if (origin && !found.has(origin)) found.set(origin, item)
  }
  return found
}

export function withoutServers(state: EnvironmentsState, gone: (entry: RemoteEntry) => boolean): EnvironmentsState {
  const environments = state.environments.filter((entry) => !isRemote(entry) || !gone(entry))
  return environments.length === state.environments.length ? state : { ...state, environments }
}

/** A place that went while it was on screen hands the screen to My Cloud, or else to this computer. */
export function withActiveKept(state: EnvironmentsState, homeOrigin: string | undefined): EnvironmentsState {
  const { environments, activeId } = state
  if (activeId === LOCAL_ID || environments.some(({ id }) => id === activeId)) return state
  return { ...state, activeId: (homeOrigin && serverAt(state, homeOrigin)?.id) || LOCAL_ID }
}

const same = (a: ListedRecord | undefined, b: ListedRecord) => a?.id === b.id && a.role === b.role
