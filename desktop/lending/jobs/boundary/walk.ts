import { closeSync, constants, fstatSync, lstatSync, openSync, realpathSync } from 'node:fs'
import { isAbsolute, join, parse, sep } from 'node:path'
import type { SharedFolder } from '../../job.ts'
import { Refusal } from '../refusal.ts'
import { identityOf, ifThere } from './identity.ts'

const LINK = 'Symbolic links cannot be followed in shared folders'
const MOVED = 'Shared folder moved. Choose it again in Settings.'
const SWAPPED = 'The folder changed meanwhile; retry after inspecting it'
const LONGEST = 2_048

/** Node.js has no name for it: the folder is only pointed at, and needn't be readable. */
const O_PATH = 0o10000000
const POINT_AT_FOLDER = O_PATH | constants.O_DIRECTORY | constants.O_NOFOLLOW

interface Level {
  readonly name: string
  readonly id: string
}

/** The way from the root of the disk to what a job names, as it was found. It holds the last folder open until it is disposed. */
export interface Way extends Disposable {
  /** All that is there, the root first, and the target last if it exists. */
  readonly levels: readonly Level[]
  /** Which of them is the lent folder. */
  readonly lentAt: number
  /** The rest of the names. */
  readonly missing: readonly string[]
  /** By which the target is opened. It starts at the open folder, so whatever is swapped before that leads nowhere else. */
  readonly target: string
  /** By which the first missing one is made. */
  readonly next: string
}

export const namesOn = ({ levels, missing }: Way) => [...levels.map(({ name }) => name), ...missing]

/** As the person would write it, for looks beside the way. */
export const pathTo = ({ levels }: Way, at: number) => join(...levels.slice(0, at + 1).map(({ name }) => name))

/** Goes one name at a time and follows no link, wherever that leads. */
export function walk({ path, drive }: Pick<SharedFolder, 'path' | 'drive'>, relative = ''): Way {
  const asked = partsOf(relative)
  if (realpathSync.native(path) !== path) throw new Refusal(MOVED)
  const { root } = parse(path)
  const lent = path.slice(root.length).split(sep).filter(Boolean)
  const names = [...lent, ...asked]
  const first = openFolder(root)
  if (!first) throw new Refusal(MOVED)
  const levels: Level[] = [{ name: root, id: first.id }]
  let here = first
  let file: readonly string[] = []
  try {
    for (const [at, name] of names.entries()) {
      const entry = join(here.path, name)
      const isAsked = at >= lent.length
      const next = ifThere(() => openFolder(entry))
      if (next) {
        here.close()
        here = next
        levels.push({ name, id: next.id })
        continue
      }
      const found = ifThere(() => lstatSync(entry, { bigint: true }))
      if (!isAsked) throw new Refusal(MOVED)
      if (!found) break
      if (found.isSymbolicLink()) throw new Refusal(LINK)
      if (found.isDirectory()) throw new Refusal(SWAPPED)
      if (at < names.length - 1) {
        throw new Refusal(`${names.slice(lent.length, at + 1).join('/')} is a file, not a folder`)
      }
      levels.push({ name, id: identityOf(found) })
      file = [name]
    }
  } catch (error) {
    here.close()
    throw error
  }
  const diskOf = (at: number) => levels[at]?.id.split(':')[0]
  if (drive && lent.length > 0 && diskOf(lent.length) === diskOf(lent.length - 1)) {
    here.close()
    throw new Refusal('The drive of this folder is not there')
  }
  const missing = names.slice(levels.length - 1)
  const beyond = [...file, ...missing]
  return {
    levels,
    lentAt: lent.length,
    missing,
    // The path of the open folder itself counts as a link.
    target: [here.path, ...(beyond.length > 0 ? beyond : ['.'])].join(sep),
    next: join(here.path, ...missing.slice(0, 1)),
    [Symbol.dispose]: here.close,
  }
}

/** The way, unless `refuse` fails for it. */
export function allowedWay(
  folder: Pick<SharedFolder, 'path' | 'drive'>,
  relative: string | undefined,
  refuse: (way: Way) => void,
) {
  const way = walk(folder, relative)
  try {
    refuse(way)
    return way
  } catch (error) {
    way[Symbol.dispose]()
    throw error
  }
}

function partsOf(relative: unknown): string[] {
  const parts = typeof relative === 'string' ? relative.split('/') : ['..']
  const isPlain = (path: string) => path.length <= LONGEST && !/[\\:\0]/.test(path) && !isAbsolute(path)
  if (parts.includes('..') || !isPlain(relative as string)) {
    throw new Refusal('Use a relative path inside the shared folder')
  }
  return parts.filter((part) => part !== '' && part !== '.')
}

interface OpenFolder {
  readonly id: string
  /** By which what lies in it is reached. */
  readonly path: string
  close(): void
}

/** Nothing where there is no folder, also where a link leads to one. */
function openFolder(path: string): OpenFolder | undefined {
  if (process.platform !== 'linux') {
    const found = lstatSync(path, { bigint: true })
    return found.isDirectory() ? { id: identityOf(found), path, close() {} } : undefined
  }
  const fd = openSync(path, POINT_AT_FOLDER)
  return {
    id: identityOf(fstatSync(fd, { bigint: true })),
    path: `/proc/self/fd/${fd}`,
    close: () => closeSync(fd),
  }
}
