import { readlinkSync, realpathSync, statSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { identityOf, ifThere, plainName } from './identity.ts'
import { namesOn, type Way } from './walk.ts'

/** Where no bot comes, as the disk is now: a folder counts from the moment on in which it is there. */
export interface ProtectedPlaces {
  readonly ids: ReadonlySet<string>
  /** Those that aren't there yet: nobody may make them either, since whoever does decides what is in them. */
  readonly toCome: readonly { readonly within: string; readonly names: readonly string[] }[]
}

export function protectedPlaces(paths: readonly string[]): ProtectedPlaces {
  const ids = new Set<string>()
  const toCome: ProtectedPlaces['toCome'][number][] = []
  for (const path of paths) {
    const { there, missing = [] } = nearestTo(path) ?? {}
    if (there === undefined) continue
    const id = identityOf(statSync(there, { bigint: true }))
    if (missing.length > 0) toCome.push({ within: id, names: missing.map(plainName) })
    else ids.add(id)
  }
  return { ids, toCome }
}

/** How much of a path exists, with all links followed, and the names that don't. Nothing on a drive that isn't there. */
function nearestTo(path: string): { readonly there: string; readonly missing: readonly string[] } | undefined {
  const there = ifThere(() => realpathSync.native(path))
  if (there) return { there, missing: [] }
  const above = dirname(path) === path ? undefined : nearestTo(dirname(path))
  if (!above) return undefined
  const link = above.missing.length === 0 && linkAt(join(above.there, basename(path)))
  if (link) return nearestTo(resolve(above.there, link))
  return { there: above.there, missing: [...above.missing, basename(path)] }
}

function linkAt(path: string): string | undefined {
  try {
    return readlinkSync(path)
  } catch {
    return undefined // No link.
  }
}

export const isProtected = ({ levels }: Way, { ids }: ProtectedPlaces) => levels.some(({ id }) => ids.has(id))

/** Whether what is written there would make such a place, or be in it. */
export function makesProtected(way: Way, { toCome }: ProtectedPlaces): boolean {
  const names = namesOn(way).map(plainName)
  return toCome.some((place) =>
    way.levels.some(({ id }, at) => {
      const below = names.slice(at + 1, at + 1 + place.names.length)
      return id === place.within && below.join('/') === place.names.join('/')
    }),
  )
}
