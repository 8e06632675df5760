import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { type EnvironmentsState, isRemote, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import { type MakeId, serverAt, withEntry } from '../environments/edits.ts'
import {
  type ListedCloud,
  type ListedLook,
  type ListedTeam,
  reconcileOwnClouds,
  reconcileTeams,
  withActiveKept,
  withListedColors,
  withoutServers,
} from '../environments/listed-places.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'

/** A Cloud that the hosted service lists; its name and address are known while it is a saved place. */
type Known = { readonly name?: string; readonly origin?: string }
export type TeamOrOwnCloud = ({ readonly team: string } | { readonly cloud: string }) & Known
/** The place to open next time, when it isn't My Cloud or this computer as it was left. */
export type RememberedPlace = { readonly profile: string } | { readonly server: string } | TeamOrOwnCloud

const id = v.fallback(v.optional(v.pipe(v.string(), v.nonEmpty())), undefined)
const stored = v.fallback(v.object({ team: id, cloud: id, profile: id, server: id }), {})

/** The Clouds that the hosted service lists for the account, by its verified word. */
export interface ListedClouds {
  readonly teams: readonly ListedTeam[]
  /** The person's other Clouds. Without a list, those that are saved stay. */
  readonly own: readonly ListedCloud[] | undefined
  readonly colors: readonly ListedLook[]
  /** My Cloud, under the name that it is listed by. */
  readonly home: { readonly origin: string; readonly name: string | undefined } | undefined
  /** Ids of those that are listed in a way that this app can't read: they stay as they are. */
  readonly unread: readonly string[]
}

/** Keeps the person's Clouds among the saved places, and which place the next launch opens. */
export function createHomePlaces({
  file,
  places,
  makeId = randomUUID,
  log,
}: {
  file: JsonFile
  places: Pick<SavedPlaces, 'current' | 'persistEnvironments'>
  makeId?: MakeId
  log: Log
}) {
  let kept: { readonly place: RememberedPlace | undefined } | undefined
  /** Teams that the person is no longer in, each told once. */
  const gone = new Set<string>()

  function remember(next: RememberedPlace | undefined) {
    const place = onlyId(next)
    if (JSON.stringify(place) === JSON.stringify(last())) return
    kept = { place }
    try {
      file.write(place ?? { team: null })
    } catch (error) {
      log(`home places: could not save (${reasonOf(error)})`)
    }
  }

  return {
    remembered(): RememberedPlace | undefined {
      const place = last()
      if (!place || 'profile' in place || 'server' in place) return place
      const isIt = (entry: RemoteEntry) =>
        'team' in place ? entry.team?.id === place.team : entry.cloud?.id === place.cloud
      const entry = places.current().environments.filter(isRemote).find(isIt)
      return entry ? { ...place, name: entry.name, origin: entry.origin } : place
    },
    remember,
    /** Follows the account: the same lists again write nothing. */
    follow({ teams, own, colors, home, unread }: ListedClouds) {
      const before = places.current()
      const joined = reconcileTeams(before, teams, makeId, home?.origin, unread)
      const listed = reconcileOwnClouds(joined.state, own, makeId, home?.origin, unread)
      const coloured = withListedColors(listed, colors, home?.origin)
      const next = home?.name === undefined ? coloured : withHomeName(coloured, home.origin, home.name)
      if (next !== before) places.persistEnvironments(next)
      for (const name of joined.left) gone.add(name)

      const place = last()
      const isListed = (id: string, list: readonly { readonly id: string }[]) =>
        unread.includes(id) || list.some((cloud) => cloud.id === id)
      if (place && 'team' in place && !isListed(place.team, teams)) remember(undefined)
      if (place && 'cloud' in place && own && !isListed(place.cloud, own)) remember(undefined)
    },
    /** The service says that a Cloud is no longer the person's, before any list does. */
    drop({ kind, id, name }: { kind: 'team' | 'own'; id: string; name: string }, homeOrigin: string | undefined) {
      const key = kind === 'own' ? 'cloud' : 'team'
      const state = places.current()
      const entry = state.environments.filter(isRemote).find((place) => place[key]?.id === id)
      if (entry)
        places.persistEnvironments(
          withActiveKept(
            withoutServers(state, (place) => place === entry),
            homeOrigin,
          ),
        )
      if (kind === 'team') gone.add(entry?.name ?? name)
      const place = last()
      if (place && key in place && (place as Record<string, unknown>)[key] === id) remember(undefined)
    },
    left: (name: string) => void (name && gone.add(name)),
    /** What the next page says about a team that the person is no longer in. */
    line(): { readonly kind: 'left'; readonly name: string } | undefined {
      const [name] = gone
      if (name === undefined) return undefined
      gone.delete(name)
      return { kind: 'left', name }
    },
  }

  function last() {
    kept ??= { place: read() }
    return kept.place
  }
  function read() {
    try {
      return onlyId(file.read())
    } catch {
      return undefined
    }
  }
}
export type HomePlaces = ReturnType<typeof createHomePlaces>

/** One place, whatever else was written beside it. */
function onlyId(value: unknown): RememberedPlace | undefined {
  const { team, cloud, profile, server } = v.parse(stored, value)
  if (team) return { team }
  if (cloud) return { cloud }
  if (profile) return { profile }
  return server ? { server } : undefined
}

/** My Cloud's place has the name that the Cloud is listed by. One that was saved by hand keeps its own. */
function withHomeName(state: EnvironmentsState, origin: string, name: string): EnvironmentsState {
  const entry = serverAt(state, origin)
  return entry?.home && entry.name !== name ? withEntry(state, { ...entry, name }) : state
}
