import { createHash } from 'node:crypto'
import {
  accessSync,
  appendFileSync,
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { folderThere } from '../../desktop/ground/folder-there.ts'
import { keepNames } from '../../desktop/ground/json-file.ts'
import { createPauses } from '../../desktop/ground/pauses.ts'
import { keptBoth } from '../../desktop/moves/cloud-send/kept-both.ts'
import { noRoom } from '../no-room.ts'
import type { FileNeeds } from './attachments.ts'
import { createLongNames, textOf } from './long-names.ts'

const BOT_FILE = /^(workspaces\/[\w-]{1,128}|task-workspaces\/[\w-]{1,128}\/[\w-]{1,200})\/.+$/s
const PART = 2 ** 20

interface Arriving {
  readonly path: string
  readonly size: number
  readonly sha256: string
  readonly offset: number
  /** The file that it takes the place of; without one, nothing may be there. */
  readonly expect?: string | undefined
}
type Arrived = 'stored' | 'conflict' | { readonly received: number; readonly taken: boolean }

/** What bots work on: a folder for each, and one for each of their tasks. */
export function createBotFiles({ dataDir, diskFull }: Omit<FileNeeds, 'newId'>) {
  const known = new Map<string, { stamp: string; sha256: string }>()
  const longNames = createLongNames(dataDir)
  const pathOf = (path: string) => {
    const plain = BOT_FILE.test(path) && path.split('/').every((part) => part !== '' && part !== '.' && part !== '..')
    if (!plain) throw new Error(`no place for a bot's file: ${path}`)
    return join(dataDir, path)
  }

  return {
    /** Of some bots, or of all. Others are answered while a long film is read, or tens of thousands of short files. */
    async list(bots?: Iterable<string>) {
      const folders = ['workspaces', 'task-workspaces'].map((name) => join(dataDir, name))
      const files = bots
        ? folders.flatMap((folder) => [...bots].map((bot) => filesBehind(join(folder, bot))))
        : folders.map(filesInEach)
      const listed = []
      const whole = longNames.whole()
      const pause = createPauses()
      for (const file of (await Promise.all(files)).flat()) {
        const path = nameOf(file, whole)
        const found = BOT_FILE.test(path) && (await lookAt(file, pause).catch(unlessUnreadable))
        if (found) listed.push({ path, ...found })
        await pause()
      }
      return listed
    },
    read(path: string, offset: number, length: number): Buffer | undefined {
      try {
        const file = openSync(bytesOf(pathOf(path)), 'r')
        try {
          const bytes = Buffer.alloc(length)
          return bytes.subarray(0, readSync(file, bytes, 0, length, offset))
        } finally {
          closeSync(file)
        }
      } catch {
        return undefined
      }
    },
    /** Takes one part of a file. It stands at its path once it is whole, and never over somebody else's. */
    take({ path: asked, size, sha256, offset, expect }: Arriving, bytes: Uint8Array): Arrived {
      pathOf(asked)
      const path = longNames.fitting(Buffer.from(asked)).toString()
      const to = pathOf(path)
      const draft = join(dataDir, 'arriving', `${sha256}-${size}`)
      if (diskFull()) throw noRoom()
      mkdirSync(dirname(draft), { recursive: true })
      const before = statSync(draft, { throwIfNoEntry: false })?.size ?? 0
      if (offset !== before || before + bytes.length > size) return { received: before, taken: false }
      const received = before + bytes.length
      // The place that it comes from lets go of it then, and a power cut must not leave an empty one here. Part by part,
      // since a slow disk takes half a minute for a long film, in which nobody would be answered.
      appendFileSync(draft, bytes, { flush: true })
      if (received < size) return { received, taken: true }

      if (sha256Of(draft) !== sha256) {
        rmSync(draft)
        return { received: 0, taken: false }
      }
      longNames.keep()
      makeFolders(path)
      const found = lstatSync(to, { throwIfNoEntry: false })
      const there = found && ((found.isFile() && ifReadable(() => sha256Of(to))) || 'not to be read')
      if (there !== undefined && there !== sha256 && there !== expect) return 'conflict'
      moveFile(draft, to)
      keepNames(dirname(to))
      return 'stored'
    },
  }

  /**
   * Makes the folders that a bot's file comes into. What has the name of one gives way, and stays beside it: a link can
   * lead to the person's own things, where no other place may write, and a program of the bot's can have left a folder
   * of root's.
   */
  function makeFolders(path: string) {
    const [, own = ''] = BOT_FILE.exec(path) ?? []
    const names = path.slice(own.length + 1).split('/')
    let folder = join(dataDir, own)
    mkdirSync(folder, { recursive: true })
    for (const name of names.slice(0, -1)) {
      folder = join(folder, name)
      const found = lstatSync(folder, { throwIfNoEntry: false })
      if (found?.isDirectory() && isWritable(folder)) continue
      if (found) renameSync(folder, freeNameBeside(folder))
      mkdirSync(folder)
    }
  }

  /** A name that is no text, or too long for this disk, is known by what was made of it. */
  function bytesOf(file: string): string | Buffer {
    if (existsSync(file)) return file
    const path = relative(dataDir, file)
    const [kind = '', bot = ''] = path.split(sep)
    const whole = longNames.whole()
    return filesIn(join(dataDir, kind, bot)).find((one) => nameOf(one, whole) === path) ?? file
  }

  /** By which other places know it. What was made of a name can be another file's own. */
  function nameOf(file: Buffer, whole: (path: string) => string): string {
    const own = below(dataDir, file)
    const path = whole(textOf(own))
    return own.equals(Buffer.from(path)) || !existsSync(join(dataDir, path)) ? path : keptBoth(path, 'older')
  }

  async function lookAt(file: Buffer, pause: () => Promise<void>) {
    const { size, mtimeMs } = statSync(file)
    const stamp = `${size} ${mtimeMs}`
    const key = file.toString('latin1')
    const held = known.get(key)
    if (held?.stamp === stamp) return { size, sha256: held.sha256 }
    const hash = createHash('sha256')
    for (const part of partsOf(file)) {
      hash.update(part)
      await pause()
    }
    const sha256 = hash.digest('hex')
    known.set(key, { stamp, sha256 })
    return { size, sha256 }
  }
}

/** At one stroke, also onto another disk. */
function moveFile(from: string, to: string) {
  try {
    renameSync(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    // Not with the file's own name in it, which can be as long as the disk takes.
    const copy = join(dirname(to), `.${process.pid}.tmp`)
    copyFileSync(from, copy)
    appendFileSync(copy, '', { flush: true })
    renameSync(copy, to)
    rmSync(from)
  }
}

function isWritable(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}

function freeNameBeside(path: string): string {
  for (let number = 1; ; number += 1) {
    const name = keptBoth(path, null, number)
    if (!lstatSync(name, { throwIfNoEntry: false })) return name
  }
}

function sha256Of(path: string): string {
  const hash = createHash('sha256')
  for (const part of partsOf(path)) hash.update(part)
  return hash.digest('hex')
}

/** Files of more than 2 GB can't be read at once. */
export function* partsOf(path: string | Buffer) {
  const file = openSync(path, 'r')
  try {
    // Most are short, and room for a whole part takes longer to make than they take to read.
    const bytes = Buffer.allocUnsafeSlow(Math.min(PART, fstatSync(file).size + 1))
    for (let read = readSync(file, bytes); read > 0; read = readSync(file, bytes)) yield bytes.subarray(0, read)
  } finally {
    closeSync(file)
  }
}

/** A path within a folder. */
export const below = (folder: string, path: Buffer) => path.subarray(Buffer.byteLength(join(folder, sep)))

/**
 * All files below a folder, by the bytes of their names: an archive can bring names that are no text. A folder of another
 * user's keeps no other file back.
 */
export function filesIn(folder: string | Buffer): readonly Buffer[] {
  const entries = ifReadable(() => readdirSync(folder, { withFileTypes: true, encoding: 'buffer' })) ?? []
  return entries.flatMap((entry) => {
    const path = Buffer.concat([Buffer.from(folder), Buffer.from(sep), entry.name])
    return entry.isDirectory() ? filesIn(path) : entry.isFile() ? [path] : []
  })
}

/** As `filesIn`, also where the person keeps folders right in this one, such as a bot's, on another disk behind a link. */
export async function filesInEach(folder: string): Promise<readonly Buffer[]> {
  const entries = ifReadable(() => readdirSync(folder, { withFileTypes: true })) ?? []
  const links = entries.filter((entry) => entry.isSymbolicLink()).map(({ name }) => join(folder, name))
  return [filesIn(folder), ...(await Promise.all(links.map(filesBehind)))].flat()
}

/** A disk that is away, such as another computer's, can keep whoever looks there waiting for good. */
async function filesBehind(folder: string): Promise<readonly Buffer[]> {
  const isLink = lstatSync(folder, { throwIfNoEntry: false })?.isSymbolicLink()
  return isLink && !(await folderThere(folder)) ? [] : filesIn(folder)
}

/**
 * Nothing where something was deleted just now, is another user's, lies too deep or on a damaged disk, or belongs to a
 * computer that is away: it keeps nothing else back.
 */
export function ifReadable<Found>(read: () => Found): Found | undefined {
  try {
    return read()
  } catch (error) {
    return unlessUnreadable(error)
  }
}

/** These say that this process can't go on, whatever it reads. */
const OWN_LIMITS = ['EMFILE', 'ENFILE', 'ENOMEM']
function unlessUnreadable(error: unknown): undefined {
  const { code, syscall } = error as NodeJS.ErrnoException
  if (!syscall || OWN_LIMITS.includes(code ?? '')) throw error
}
