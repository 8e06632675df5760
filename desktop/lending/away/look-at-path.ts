import { realpathSync } from 'node:fs'
import { isAbsolute, relative, sep } from 'node:path'
import type { LentFolder } from '../../files-sync/lent-copies/lending.ts'
import { isNetworkPath } from '../../pages/files/local-path.ts'
import { isProtected, protectedPlaces } from '../jobs/boundary/protected-places.ts'
import { walk } from '../jobs/boundary/walk.ts'
import { PROTECTED, Refusal } from '../jobs/refusal.ts'

export interface LentPath {
  readonly folder: LentFolder
  /** Its place in that folder, with "/" between its parts; empty for the folder itself. */
  readonly place: string
  /** Where it really lies. */
  readonly path: string
}

export interface AskedPath {
  readonly path: string
  readonly folders: readonly LentFolder[]
  readonly protectedPaths: readonly string[]
}

/** Finds the lent folder that a path really lies in. Nothing outside of all; fails where no bot may come. */
export function lookAtPath({ path, folders, protectedPaths }: AskedPath): LentPath | undefined {
  const real = realpathSync.native(path)
  if (isNetworkPath(real)) return undefined
  const folder = folders.find((one) => placeIn(one.path, real) !== undefined)
  const place = folder && (placeIn(folder.path, real) as string)
  using way = walk(folder ?? { path: real }, place)
  if (isProtected(way, protectedPlaces(protectedPaths))) throw new Refusal(PROTECTED)
  return folder && { folder, place: place as string, path: real }
}

/** By their texts alone. Nothing where a path isn't in the folder. */
export function placeIn(folder: string, path: string): string | undefined {
  const place = relative(folder, path)
  return place === '..' || place.startsWith(`..${sep}`) || isAbsolute(place) ? undefined : place.split(sep).join('/')
}
