/** The most that comes in with one skill, its instructions included. */
export const SKILL_FOLDER_LIMITS = {
  files: 200,
  bytes: 16 * 1024 * 1024,
  fileBytes: 2 * 1024 * 1024,
  /** Path segments of a file, its own name included. */
  depth: 8,
} as const

/** The file that makes a folder a skill. */
export const SKILL_FILE = 'SKILL.md'

export interface FolderEntry {
  /** Relative to the skill folder, with "/" between its segments. */
  readonly path: string
  readonly kind: 'file' | 'folder' | 'link' | 'submodule'
  readonly size: number
  readonly executable?: boolean
}

type PathProblem = 'name' | 'hidden' | 'generated' | 'deep'
type SkippedSkillFileReason = PathProblem | 'link' | 'submodule' | 'large' | 'duplicate' | 'full'

export interface SkippedSkillFile {
  /** A folder's ends with "/". */
  readonly path: string
  readonly reason: SkippedSkillFileReason
}

const GENERATED_FOLDERS = new Set(['__pycache__', 'node_modules', 'venv'])
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what it looks for
const FORBIDDEN_CHARACTERS = /[\u0000-\u001f\u007f<>:"|?*\\]/
const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|(?:com|lpt)[0-9¹²³])(?:\.|$)/i
const NAME_BYTES = 255

/** Tells whether one path segment can't name a file on every system. */
function unsafeFileNameProblem(part: string): 'name' | null {
  const unsafe =
    part === '' ||
    /[. ]$/.test(part) ||
    FORBIDDEN_CHARACTERS.test(part) ||
    WINDOWS_DEVICE.test(part) ||
    Buffer.byteLength(part) > NAME_BYTES
  return unsafe ? 'name' : null
}

/** Why a relative path may not be written inside a skill folder, if so. */
export function skillFilePathProblem(path: string, folder = false): PathProblem | null {
  const parts = path.split('/')
  for (const part of parts) {
    if (unsafeFileNameProblem(part)) return 'name'
    if (part.startsWith('.')) return 'hidden'
    if (GENERATED_FOLDERS.has(part.toLowerCase())) return 'generated'
  }
  // A folder leaves room for the name of a file inside it.
  const deepest = folder ? SKILL_FOLDER_LIMITS.depth - 1 : SKILL_FOLDER_LIMITS.depth
  return parts.length > deepest ? 'deep' : null
}

/** Decides from a listing alone which files come in, the skill's instructions first, and why others don't. */
export function planSkillFolder<Entry extends FolderEntry>(entries: readonly Entry[]) {
  const ordered = entries.toSorted(byDepthThenPath)
  const take: Entry[] = []
  const skipped: SkippedSkillFile[] = []
  const closed = new Set<string>()
  const names = takenNames()
  let bytes = 0

  const accept = (entry: Entry) => {
    take.push(entry)
    names.hold(entry.path)
    bytes += entry.size
  }

  const reasonToSkip = ({ path, kind, size }: Entry): SkippedSkillFileReason | null => {
    if (kind === 'link' || kind === 'submodule') return kind
    const problem = skillFilePathProblem(path, kind === 'folder')
    if (problem || kind === 'folder') return problem
    if (size > SKILL_FOLDER_LIMITS.fileBytes) return 'large'
    if (names.clash(path)) return 'duplicate'
    const full = take.length >= SKILL_FOLDER_LIMITS.files || bytes + size > SKILL_FOLDER_LIMITS.bytes
    return full ? 'full' : null
  }

  const instructions = ordered.find(({ path, kind }) => path === SKILL_FILE && kind === 'file')
  if (instructions) accept(instructions)
  for (const entry of ordered) {
    if (entry === instructions || prefixes(entry.path).some((prefix) => closed.has(prefix))) continue
    const isFolder = entry.kind === 'folder'
    const reason = reasonToSkip(entry)
    if (reason) skipped.push({ path: isFolder ? `${entry.path}/` : entry.path, reason })
    if (reason && isFolder) closed.add(entry.path)
    if (!reason && !isFolder) accept(entry)
  }
  return { take, skipped }
}

/** The paths taken so far, as a file system sees them that ignores case and Unicode normalization. */
function takenNames() {
  const held = new Map<string, { written: string; isFile: boolean }>()
  const comparable = (path: string) => path.normalize('NFC').toLowerCase()
  return {
    hold(path: string) {
      for (const written of prefixes(path)) held.set(comparable(written), { written, isFile: written === path })
    },
    clash: (path: string) =>
      prefixes(path).some((prefix) => {
        const other = held.get(comparable(prefix))
        return other !== undefined && (prefix === path || other.isFile || other.written !== prefix)
      }),
  }
}

/** Each folder on the way to a path, then the path itself. */
function prefixes(path: string): string[] {
  const parts = path.split('/')
  return parts.map((_, index) => parts.slice(0, index + 1).join('/'))
}

function byDepthThenPath(a: FolderEntry, b: FolderEntry): number {
  const deeper = a.path.split('/').length - b.path.split('/').length
  return deeper || Number(a.path > b.path) - Number(a.path < b.path)
}
