import * as v from 'valibot'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { isRemote, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'

/** A Cloud that the hosted service lists; its name and address are known while it is a saved place. */
type ListedCloud = { readonly name?: string; readonly origin?: string }
export type TeamOrOwnCloud = ({ readonly team: string } | { readonly cloud: string }) & ListedCloud
/** The place to open next time, when it isn't My Cloud or this computer as it was left. */
export type RememberedPlace = { readonly profile: string } | { readonly server: string } | TeamOrOwnCloud

const id = v.fallback(v.optional(v.pipe(v.string(), v.nonEmpty())), undefined)
const stored = v.fallback(v.object({ team: id, cloud: id, profile: id, server: id }), {})

/** Keeps the place that the next launch opens. */
export function createHomePlaces({
  file,
  places,
  log,
}: {
  file: JsonFile
  places: Pick<SavedPlaces, 'current'>
  log: Log
}) {
  let kept: { readonly place: RememberedPlace | undefined } | undefined

  return {
    remembered(): RememberedPlace | undefined {
      const place = last()
      if (!place || 'profile' in place || 'server' in place) return place
      const isIt = (entry: RemoteEntry) =>
        'team' in place ? entry.team?.id === place.team : entry.cloud?.id === place.cloud
      const entry = places.current().environments.filter(isRemote).find(isIt)
      return entry ? { ...place, name: entry.name, origin: entry.origin } : place
    },
    remember(next: RememberedPlace | undefined) {
      const place = onlyId(next)
      if (JSON.stringify(place) === JSON.stringify(last())) return
      kept = { place }
      try {
        file.write(place ?? { team: null })
      } catch (error) {
        log(`home places: could not save (${reasonOf(error)})`)
      }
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
