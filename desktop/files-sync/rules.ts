/**
 * What travels between this computer and My Cloud, and under which names. My Cloud's server goes by this very file: both
 * ends have to decide alike. So it keeps no state, and knows nothing but what it is given and the computer's time zone.
 */

const GIBIBYTE = 2 ** 30

/** This computer keeps so much room for itself while the bots' work comes down. */
export const RESERVE_BYTES = GIBIBYTE
/** Of the parts of an upload, to begin with and at least. */
export const CHUNK_BYTES = 16 * 2 ** 20
export const MIN_CHUNK_BYTES = 512 * 2 ** 10
/** A file that was changed less long ago may still be written. */
export const QUIET_MS = 2_000
/** My Cloud keeps the copy of a folder so long that is no longer shared. */
export const TRASH_DAYS = 30

const SKIPPED_FOLDERS = new Set([
  ...['node_modules', '.venv', 'venv', '__pycache__', '.mypy_cache', '.pytest_cache', '.next', '.turbo', '.cache'],
  '.git',
  // Secrets that a bot was given never leave the computer on which it got them.
  '.marlzelk-secrets',
])
const LITTER = new Set(['.ds_store', 'thumbs.db', 'desktop.ini'])
/** A file on its way down has a name that ends like this. */
export const HALF_DOWNLOAD = /\.kiv-sync-[0-9a-f]+$/
const TEMPORARY_FILE = /^~\$|\.(tmp|crdownload|part)$/i
const LOCK_FILE = /^\.~lock\..*#$/s

/** Bots and tools do what these say. */
const AGENT_FILES = new Set(['.mcp.json', 'claude.md', 'agents.md', 'gemini.md', '.envrc'])
const AGENT_FOLDERS = new Set([
  ...['.claude', '.codex', '.cursor', '.vscode', '.idea', '.github', '.gemini', '.devcontainer'],
])
/** Whatever reads the state of such a folder runs the commands that are set up in it. A file of this name leads to one. */
const VERSION_CONTROL = new Set(['.git', '.hg', '.svn', '.jj', '.bzr'])
/** With it, git takes any folder for such a one. */
const GIT_HEAD = 'head'
/** Windows asks whoever these name for a picture as soon as it shows their folder, and signs in there as the person. */
const ASKS_FOR_PICTURE = /\.(lnk|url|scf|library-ms|searchconnector-ms)$/

// biome-ignore lint/suspicious/noControlCharactersInRegex: Windows refuses them
const WINDOWS_FORBIDS = /[<>:"\\|?*\0-\x1f]/
const WINDOWS_DEVICE = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[0-9¹²³])(\..*)?$/is
/** They have a name read differently from what it is: a program looks like a letter. */
const DIRECTION = /[\u202a-\u202e\u2066-\u2069]/

const MOST_OF_PATH = 4_096
const MOST_OF_FOLDER_NAME = 80
/** The longest name that disks take, in bytes. */
const MOST_OF_NAME = 255
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']

/** Whether something never travels, by its name as it is written in its folder. */
export function skipped(name: string, folder: boolean): boolean {
  if (folder) return SKIPPED_FOLDERS.has(name)
  const isLitter = LITTER.has(name.toLowerCase())
  return isLitter || TEMPORARY_FILE.test(name) || LOCK_FILE.test(name) || HALF_DOWNLOAD.test(name)
}

/** Whether this is a file's place in a folder as it travels: relative, with "/", and spelled in one way only. */
export function validWirePath(value: unknown): value is string {
  if (typeof value !== 'string' || value === '' || value.length > MOST_OF_PATH) return false
  if (/[\0\\]/.test(value) || DIRECTION.test(value)) return false
  if (!value.isWellFormed() || value !== value.normalize('NFC')) return false
  return value.split('/').every((part) => part !== '' && part !== '.' && part !== '..')
}

/** Whether this computer never takes a file from My Cloud: one that tools obey, or that never travels. */
export function neverFromCloud(path: string): boolean {
  const parts = path.toLowerCase().split('/')
  const name = parts.pop() ?? ''
  if (AGENT_FILES.has(name) || name === GIT_HEAD || name.endsWith('.code-workspace')) return true
  if (ASKS_FOR_PICTURE.test(name)) return true
  if ([...parts, name].some((part) => VERSION_CONTROL.has(part))) return true
  // Most disks of macOS and Windows ignore the case of letters.
  return parts.some((part) => AGENT_FOLDERS.has(part) || skipped(part, true)) || skipped(lastOf(path), false)
}

/** Why Windows can't have a file of this name; null where it can. */
export function windowsProblem(path: string): 'characters' | 'trailing' | 'reserved' | null {
  for (const part of path.split('/')) {
    if (WINDOWS_FORBIDS.test(part)) return 'characters'
    if (/[. ]$/.test(part)) return 'trailing'
    if (WINDOWS_DEVICE.test(part)) return 'reserved'
  }
  return null
}

/** The same for two names that are one on a disk which ignores the case of letters. */
export const foldKey = (path: string): string => path.normalize('NFC').toLowerCase()

/** The name for a second version of a file, beside it: "report (PC copy, 15 Oct 2026).docx". */
export function clashPath(path: string, at: number, taken: (path: string) => boolean, label = 'PC copy'): string {
  const name = lastOf(path)
  const folder = path.slice(0, path.length - name.length)
  const dot = name.lastIndexOf('.')
  const [stem, ending] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, '']
  const date = new Date(at)
  const day = `${date.getDate()} ${MONTHS[date.getMonth()]} ${date.getFullYear()}`
  for (let count = 1; ; count += 1) {
    const added = ` (${label}, ${day}${count > 1 ? ` ${count}` : ''})${ending}`
    const candidate = `${folder}${firstBytes(stem, MOST_OF_NAME - Buffer.byteLength(added))}${added}`
    if (!taken(candidate)) return candidate
  }
}

/**
 * A name for a new folder that every system takes, and in which no tool looks for what it should do. `taken` holds the fold
 * keys of those that are there.
 */
export function safeFolderName(name: string, taken: ReadonlySet<string>): string {
  const plain = String(name)
    .normalize('NFC')
    .replace(new RegExp(`${WINDOWS_FORBIDS.source}|/|${DIRECTION.source}`, 'g'), '-')
    .trim()
    .replace(/^[. ]+/, '')
    .slice(0, MOST_OF_FOLDER_NAME)
    // The cut can leave half of a character.
    .replace(/[\ud800-\udbff]$/, '')
    .toWellFormed()
    .replace(/[. ]+$/, '')
  const isReserved = WINDOWS_DEVICE.test(plain) || skipped(plain.toLowerCase(), true)
  const safe = isReserved ? `_${plain}` : plain || 'Untitled'
  let free = safe
  for (let count = 2; taken.has(foldKey(free)); count += 1) free = `${safe} (${count})`
  return free
}

/** What My Cloud keeps free for itself and its bots. */
export const cloudReserveBytes = (total: number): number => Math.max(2 * GIBIBYTE, Math.ceil((total * 15) / 100))

/** The beginning of a text that takes no more bytes than this, without half of a character at its end. */
export function firstBytes(text: string, most: number): string {
  const bytes = Buffer.from(text)
  let end = Math.min(bytes.length, Math.max(0, most))
  while (end < bytes.length && ((bytes[end] ?? 0) & 0xc0) === 0x80) end -= 1
  return bytes.toString('utf8', 0, end)
}

const lastOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)
