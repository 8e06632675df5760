import { realpathSync, statSync } from 'node:fs'
import { basename, dirname, isAbsolute } from 'node:path'
import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import type { SharedFolder } from '../job.ts'
import { identityOf, ifThere, isAbsent } from '../jobs/boundary/identity.ts'
import { isSystemDrive, shareableDrive } from '../jobs/boundary/shared-drives.ts'
import { uuid } from './grant.ts'

/** A folder that the person picked, or that was lent before. `home` and `system`: all of it is meant, not by accident. */
const picked = v.object({
  id: uuid,
  path: v.pipe(v.string(), v.check(isAbsolute)),
  write: v.boolean(),
  home: v.optional(v.unknown()),
  system: v.optional(v.unknown()),
})
export type PickedFolder = v.InferOutput<typeof picked>
export const readPicked = cleaner(picked)

export type FolderLook =
  | { readonly folder: SharedFolder }
  | { readonly refused: 'GONE' | 'NOT_FOLDER' | 'HOME_OR_ROOT' | 'UNREADABLE'; readonly why: string }

interface AskedFolder {
  readonly picked: PickedFolder
  /** The person's. */
  readonly home: string
  /** That folder, and the drive that Windows runs from, may be lent with editing. */
  readonly homeEdits: boolean
  readonly platform?: NodeJS.Platform
}

/** Whether a folder may be lent. Each look at a disk can take for ever, so nobody does this in the app itself. */
export function checkFolder({ picked, home, homeEdits, platform = process.platform }: AskedFolder): FolderLook {
  try {
    const above = homeAndAbove(home, platform)
    const path = realpathSync.native(picked.path)
    const found = statSync(path, { bigint: true })
    if (!found.isDirectory()) return { refused: 'NOT_FOLDER', why: 'Choose a folder, not a file' }
    const isHome = picked.home === true && identityOf(found) === above[0]
    const isSystem = !isHome && picked.system === true && isSystemDrive(path, platform)
    const isWhole = isHome || isSystem
    const isTooMuch = above.includes(identityOf(found)) || (isRoot(path, found.dev) && !shareableDrive(path, platform))
    if (!isWhole && isTooMuch) {
      const why = 'Choose specific folders or a separate drive, not the entire computer or home folder'
      return { refused: 'HOME_OR_ROOT', why }
    }
    const folder = {
      id: picked.id,
      name: basename(path).slice(0, 120),
      path,
      write: picked.write && (homeEdits || !isWhole),
      ...(isHome && { home: true as const }),
      ...(isSystem && { system: true as const }),
      ...(isRoot(path, found.dev) && { drive: true as const }),
    }
    return { folder }
  } catch (error) {
    return { refused: isAbsent(error) ? 'GONE' : 'UNREADABLE', why: (error as Error).message }
  }
}

const DATA_VOLUME = '/System/Volumes/Data'

/** The home folder first, then every folder above it: whoever has one of these has it all. */
function homeAndAbove(home: string, platform: NodeJS.Platform): readonly string[] {
  const path = realpathSync.native(home)
  const above = upwards(path)
  if (platform !== 'darwin' || path.startsWith(DATA_VOLUME)) return above
  // There, a second way leads to the same folders.
  const other = ifThere(() => upwards(DATA_VOLUME + path)) ?? []
  return other[0] === above[0] ? [...above, ...other] : above
}

function upwards(path: string): readonly string[] {
  const parent = dirname(path)
  const here = identityOf(statSync(path, { bigint: true }))
  return parent === path ? [here] : [here, ...upwards(parent)]
}

/** Whether a disk begins here. What can't be told counts as that. */
function isRoot(path: string, dev: bigint): boolean {
  const parent = dirname(path)
  if (parent === path) return true
  try {
    return statSync(parent, { bigint: true }).dev !== dev
  } catch {
    return true
  }
}
