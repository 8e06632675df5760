import { readdirSync, realpathSync, statSync } from 'node:fs'
import { basename, dirname, join, parse, relative } from 'node:path'
import { isInside } from '../../moves/one-home/what-it-lends.ts'
import { byAllNames } from '../../this-computer/workspaces/own-folders.ts'
import { skipped } from '../rules.ts'

const CHECK_FILES_MAX = 100_000
const CHECK_MS = 3_000

/** Keys, sign-ins and settings, those of AI tools among them. */
const PRIVATE = [
  ...['.ssh', '.aws', '.gnupg', '.kube', '.docker', '.config', '.local', '.npm', 'Library', 'AppData'],
  ...['.marlzelk', '.claude', '.codex', '.gemini', '.grok'],
]

export type FolderRefusal = 'not-a-folder' | 'too-broad' | 'app-data' | 'private' | 'already-shared'

/** What the person reads before they share a folder. */
export interface FolderCheck {
  readonly name: string
  readonly pcPath: string
  readonly files: number
  readonly bytes: number
  /** There are more. */
  readonly partial: boolean
  readonly refusal: FolderRefusal | null
}

export interface CheckNeeds {
  readonly pcPath: string
  readonly home: string
  /** The app's own, and where the bots' work lies. */
  readonly own: readonly string[]
  /** Folders that are shared already. */
  readonly shared: readonly string[]
}

/** Whether a folder may be shared, and how much is in it. By synchronous calls, for at most three seconds. */
export function checkFolder(
  { pcPath, home, own, shared }: CheckNeeds,
  {
    platform = process.platform,
    now = () => performance.now(),
  }: { platform?: NodeJS.Platform; now?: () => number } = {},
): FolderCheck {
  const name = basename(pcPath) || pcPath
  const refused = (refusal: FolderRefusal): FolderCheck => ({
    name,
    pcPath,
    files: 0,
    bytes: 0,
    partial: false,
    refusal,
  })
  const folder = realFolder(pcPath)
  if (!folder) return refused('not-a-folder')
  const realHome = realFolder(home) ?? home
  const holds = (outer: string, inner: string) => isInside(inner, outer, platform)
  const overlaps = (other: string) => holds(folder, other) || holds(other, folder)
  if (parse(folder).root === folder || holds(folder, realHome) || isDrive(folder)) return refused('too-broad')
  if (byAllNames(own).some(overlaps)) return refused('app-data')
  const spelled = (part: string) => (platform === 'win32' || platform === 'darwin' ? part.toLowerCase() : part)
  const hidden = new Set(PRIVATE.map(spelled))
  if (
    relative(realHome, folder)
      .split(/[/\\]/)
      .some((part) => hidden.has(spelled(part)))
  )
    return refused('private')
  if (shared.some(overlaps)) return refused('already-shared')
  return { name, pcPath: folder, refusal: null, ...countFiles(folder, now) }
}

function realFolder(path: string): string | undefined {
  try {
    const real = realpathSync(path)
    return statSync(real).isDirectory() ? real : undefined
  } catch {
    return undefined
  }
}

function isDrive(folder: string): boolean {
  try {
    return statSync(folder).dev !== statSync(dirname(folder)).dev
  } catch {
    return false
  }
}

function countFiles(root: string, now: () => number) {
  const end = now() + CHECK_MS
  const count = { files: 0, bytes: 0, partial: false }
  enter(root)
  return count

  function enter(folder: string) {
    for (const entry of entriesOf(folder)) {
      if (count.files >= CHECK_FILES_MAX || now() >= end) {
        count.partial = true
        return
      }
      if (skipped(entry.name, entry.isDirectory())) continue
      const path = join(folder, entry.name)
      if (entry.isDirectory()) enter(path)
      const file = entry.isFile() ? statSync(path, { throwIfNoEntry: false }) : undefined
      if (!file) continue
      count.files += 1
      count.bytes += file.size
    }
  }
}

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}
