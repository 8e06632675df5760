import { join } from 'node:path'
import { identityAt, plainName } from './identity.ts'
import { namesOn, pathTo, type Way } from './walk.ts'

/** Folders from which a program runs what is written there, as soon as anybody uses it nearby. */
export const RUN_FROM: Readonly<Record<string, string>> = {
  '.git': 'git',
  '.hg': 'hg',
  '.svn': 'svn',
  '.jj': 'jj',
  '.bzr': 'bzr',
}

/** By that name or, where the disk has another one for the same folder, by that. */
export const isInside = (way: Way, folder: string): boolean =>
  namesOn(way).some((name) => plainName(name) === folder) ||
  way.levels.some(({ id }, at) => at > 0 && identityAt(join(pathTo(way, at - 1), folder)) === id)

/**
 * Whether a folder on the way counts as git's own, or would with what is about to be written: to git it is what it holds
 * that counts, not its name.
 */
export function entersGitFolder(way: Way): boolean {
  const names = namesOn(way)
  return way.levels.some((_, at) => {
    const next = names[at + 1]
    if (next === undefined) return false
    const holds = (name: string) =>
      plainName(next) === plainName(name) || identityAt(join(pathTo(way, at), name)) !== undefined
    return holds('HEAD') && (holds('commondir') || (holds('objects') && holds('refs')))
  })
}
