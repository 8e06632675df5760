import { link, lstat, mkdir, realpath, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join, parse, relative, resolve } from 'node:path'
import type { FileState } from '../../desk.ts'
import { isOwn } from '../children/socket-table.js'

interface TrashFolder {
  readonly folder: string
  /** Where the paths it notes start from; none notes whole paths. */
  readonly top?: string
}

const tryNext = new Set(['EXDEV', 'EACCES', 'EPERM', 'EROFS'])

/**
 * Moves a file or folder into the person's trash, from where file managers can bring it back. It is renamed, never
 * copied: either it is in the trash, or it stays where it was and this fails.
 */
export async function trash(
  path: string,
  { home, uid, now, as }: { home: string; uid: number; now: () => Date; as?: FileState | undefined },
) {
  const named = resolve(path)
  const item = join(await realpath(dirname(named)), basename(named))
  const { dev } = await lstat(item)
  let refusal: unknown
  for (const place of await places(item, dev, home, uid)) {
    try {
      return await moveInto(place, item, { now: now(), as })
    } catch (error) {
      refusal = error
      if (!tryNext.has((error as NodeJS.ErrnoException).code ?? '')) throw error
    }
  }
  throw refusal
}

/** The person's own trash first; what lies on another disk can only go into that disk's. */
async function places(item: string, dev: number, home: string, uid: number): Promise<TrashFolder[]> {
  let top = dirname(item)
  while (top !== parse(top).root && (await lstat(dirname(top))).dev === dev) top = dirname(top)
  const own: TrashFolder = { folder: home }
  const disk: TrashFolder = { folder: join(top, `.Trash-${uid}`), top }
  const shared = await lstat(join(top, '.Trash')).catch(() => undefined)
  // Only with the sticky bit is a folder for everybody safe from everybody.
  const safe = shared?.isDirectory() && (shared.mode & 0o1000) !== 0
  return safe ? [own, { folder: join(top, '.Trash', String(uid)), top }, disk] : [own, disk]
}

async function moveInto(
  { folder, top }: TrashFolder,
  item: string,
  { now, as }: { now: Date; as?: FileState | undefined },
) {
  const files = join(folder, 'files')
  const notes = join(folder, 'info')
  if (top) await claim(folder)
  await mkdir(files, { recursive: true, mode: 0o700 })
  await mkdir(notes, { recursive: true, mode: 0o700 })
  const path = (top ? relative(top, item) : item).split('/').map(encodeURIComponent).join('/')
  const date = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19)
  const text = `[Trash Info]\nPath=${path}\nDeletionDate=${date}\n`

  const { name: stem, ext } = parse(item)
  for (let count = 1; ; count += 1) {
    const name = count === 1 ? basename(item) : `${stem}.${count}${ext}`
    const note = join(notes, `${name}.trashinfo`)
    // Making the note claims the name: whoever comes second gets another one.
    const claimed = await writeFile(note, text, { flag: 'wx', mode: 0o600 }).then(() => true, ifTaken)
    if (!claimed) continue
    try {
      // A name without its note may still be taken, and renaming would replace what is there.
      const place = join(files, name)
      if (!(await exists(place))) {
        if (as && !(await isStill(item, as))) throw new Error(`${item} has changed`)
        await rename(item, place)
        // Somebody saved it in that very moment.
        if (as && !(await isStill(place, as)) && (await isBack(place, item))) throw new Error(`${item} has changed`)
        return
      }
    } catch (error) {
      await rm(note, { force: true })
      throw error
    }
    await rm(note, { force: true })
  }
}

/**
 * On a disk for everybody, another user can have made it first, and would get what the person throws away. Where a disk keeps
 * no owners, all is root's.
 */
async function claim(folder: string) {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const { uid } = await lstat(folder)
  if (!isOwn(uid)) throw Object.assign(new Error(`${folder} is somebody else's`), { code: 'EPERM' })
}

async function isStill(item: string, { size, mtimeMs }: FileState): Promise<boolean> {
  const now = await lstat(item)
  return now.size === size && now.mtimeMs === mtimeMs
}

/** Gives a file its place back, unless something else is there by now. */
async function isBack(from: string, to: string): Promise<boolean> {
  const isFree = await link(from, to).then(() => true, ifTaken)
  if (isFree) await rm(from)
  return isFree
}

function ifTaken(error: NodeJS.ErrnoException) {
  if (error.code === 'EEXIST') return false
  throw error
}

const exists = (path: string) =>
  lstat(path).then(
    () => true,
    (error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return false
      throw error
    },
  )
