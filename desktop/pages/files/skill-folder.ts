import { type BigIntStats, constants } from 'node:fs'
import { type FileHandle, lstat, open, opendir, readlink, realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import {
  type FolderEntry,
  planSkillFolder,
  SKILL_FILE,
  SKILL_FOLDER_LIMITS,
  type SkippedSkillFile,
  skillFilePathProblem,
} from './skill-files.ts'

const SKILL_IMPORT_SKIP_REPORT_MAX = 20
const MAX_ENTRIES = 4096

// macOS refuses a link anywhere in the path by a flag that Node.js doesn't name, and never together with O_NOFOLLOW.
// A flag that a system lacks is undefined, which counts as 0 here.
const NO_LINKS = process.platform === 'darwin' ? 0x20000000 : constants.O_NOFOLLOW
const READ_SAFELY = constants.O_RDONLY | constants.O_NONBLOCK | NO_LINKS

interface ImportedSkillFile {
  readonly path: string
  readonly base64: string
  readonly executable: boolean
}

type ChosenSkillFolder =
  | { files: ImportedSkillFile[]; skipped: SkippedSkillFile[]; skippedCount: number }
  | { error: 'missing' | 'too-large' | 'too-many' }

interface ListedEntry extends FolderEntry {
  readonly listed: BigIntStats
}

/** Reads a folder that the person chose as a skill; throws when it changes meanwhile, so that no other file slips in. */
export async function readChosenSkillFolder(chosen: string): Promise<ChosenSkillFolder> {
  // Without a slash at its end, which would follow a link.
  const folder = resolve(chosen)
  const identity = await examine(folder)
  if (!identity.isDirectory()) return { error: 'missing' }
  const root = await realpath(folder)
  await requireSameFolder(root, identity)

  const instructions = await examine(join(root, SKILL_FILE)).catch(nothingIfAbsent)
  if (!instructions?.isFile() || instructions.nlink !== 1n) return { error: 'missing' }
  if (instructions.size > SKILL_FOLDER_LIMITS.fileBytes) return { error: 'too-large' }

  const entries = await listEntries(root)
  if (!entries) return { error: 'too-many' }
  const { take, skipped } = planSkillFolder(entries)
  const first = take[0]
  if (first?.path !== SKILL_FILE) return { error: 'missing' }
  if (first.size > SKILL_FOLDER_LIMITS.fileBytes) return { error: 'too-large' }

  const files: ImportedSkillFile[] = []
  for (const { path, executable = false, listed } of take) {
    const contents = await readListedFile(join(root, path), listed)
    files.push({ path, base64: contents.toString('base64'), executable })
  }
  await requireSameFolder(root, identity)
  return { files, skipped: skipped.slice(0, SKILL_IMPORT_SKIP_REPORT_MAX), skippedCount: skipped.length }
}

/** Reads a file only if it is still the very one that was listed. */
export async function readListedFile(path: string, listed: BigIntStats): Promise<Buffer> {
  await using file = await open(path, READ_SAFELY)
  if (!(await isListedFile(file, path, listed))) throw new Error('Skill file changed')

  // One byte more than listed shows a file that grew.
  const size = Number(listed.size)
  const contents = Buffer.alloc(size + 1)
  let length = 0
  while (length < contents.length) {
    const { bytesRead } = await file.read(contents, length, contents.length - length, length)
    if (bytesRead === 0) break
    length += bytesRead
  }
  if (length !== size) throw new Error('Skill file changed')
  return contents.subarray(0, size)
}

async function isListedFile(file: FileHandle, path: string, listed: BigIntStats): Promise<boolean> {
  if (process.platform === 'linux' && (await readlink(`/proc/self/fd/${file.fd}`)) !== path) return false
  const opened = await file.stat({ bigint: true })
  return (
    opened.isFile() &&
    opened.nlink === 1n &&
    isSame(opened, listed) &&
    opened.size === listed.size &&
    (await realpath(path)) === path
  )
}

/** Everything in the folder and in those below it that may come in, or nothing when there is too much. */
async function listEntries(root: string): Promise<ListedEntry[] | undefined> {
  const entries: ListedEntry[] = []
  // Grows while it is walked.
  const folders = ['']
  let seen = 0
  for (const folder of folders) {
    const place = join(root, folder)
    if ((await realpath(place)) !== place) throw new Error('Skill folder changed')
    for await (const { name } of await opendir(place)) {
      seen += 1
      if (seen > MAX_ENTRIES) return undefined
      const path = folder ? `${folder}/${name}` : name
      const entry = describe(path, await examine(join(place, name)))
      if (entry) entries.push(entry)
      if (entry?.kind === 'folder' && !skillFilePathProblem(path, true)) folders.push(path)
    }
  }
  return entries
}

function describe(path: string, listed: BigIntStats): ListedEntry | undefined {
  if (listed.isDirectory()) return { path, kind: 'folder', size: 0, listed }
  // A second hard link may belong to a file outside the folder.
  if (listed.isSymbolicLink() || (listed.isFile() && listed.nlink > 1n)) return { path, kind: 'link', size: 0, listed }
  if (!listed.isFile()) return undefined
  return { path, kind: 'file', size: Number(listed.size), executable: (listed.mode & 0o111n) !== 0n, listed }
}

async function requireSameFolder(path: string, identity: BigIntStats) {
  const now = await examine(path)
  if (!now.isDirectory() || !isSame(now, identity)) throw new Error('Skill folder changed')
}

const examine = (path: string) => lstat(path, { bigint: true })

const isSame = (a: BigIntStats, b: BigIntStats) => a.dev === b.dev && a.ino === b.ino

function nothingIfAbsent(error: NodeJS.ErrnoException): undefined {
  if (error.code !== 'ENOENT') throw error
}
