import {
  chmodSync,
  closeSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'

export interface JsonFile {
  /** Fails when the file is missing, unreadable or no JSON: what that means is the reader's to say. */
  read(): unknown
  /** Replaces the file whole, or leaves the old one as it was and fails. */
  write(value: unknown): void
}

interface Files {
  readText(path: string): string
  writeText(path: string, text: string | Uint8Array, mode: number): void
  rename(from: string, to: string): void
  remove(path: string): void
}

const OWNERS = 0o600

const realFiles: Files = {
  readText: (path) => readFileSync(path, 'utf8'),
  writeText(path, text, mode) {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
    writeFileSync(path, text, { mode, flush: true })
    // A session can keep new files from others, whatever their mode.
    if (mode !== OWNERS) chmodSync(path, mode)
  },
  rename(from, to) {
    renameSync(from, to)
    keepNames(dirname(to))
  },
  remove: (path) => rmSync(path, { force: true }),
}

/** A small file of state that only its owner may read. */
export function jsonFile(path: string, files: Files = realFiles): JsonFile {
  return {
    read: () => JSON.parse(files.readText(path).replace(/^\uFEFF/, '')),
    write: (value) => replaceFile(path, JSON.stringify(value), { files }),
  }
}

/**
 * Puts a text or bytes in the place of a file at one stroke, or leaves the old one as it was and fails. Without a `mode`, it is
 * for its owner alone.
 */
export function replaceFile(
  path: string,
  text: string | Uint8Array,
  { mode = OWNERS, files = realFiles }: { mode?: number; files?: Files } = {},
) {
  const temporary = `${path}.${process.pid}.tmp`
  try {
    files.writeText(temporary, text, mode)
    files.rename(temporary, path)
  } catch (error) {
    removeQuietly(files, temporary)
    throw error
  }
}

/** Without this, a power cut can bring back what a folder held before: an old file, or one that was removed. */
export function keepNames(folder: string) {
  try {
    const opened = openSync(folder, 'r')
    try {
      fsyncSync(opened)
    } finally {
      closeSync(opened)
    }
  } catch {
    // Not every system can.
  }
}

/** Keeps what is there under a name of its own, before something else takes its place. Answers that name. */
export function keepOldFile(path: string, now: number): string {
  const kept = `${path}.kept-${now}`
  try {
    linkSync(path, kept)
  } catch {
    renameSync(path, kept) // Not every disk knows links.
  }
  return kept
}

/** Removes drafts of this file that killed processes left behind. They can hold secrets that the file has no more. */
export function removeDrafts(path: string) {
  const [folder, name] = [dirname(path), basename(path)]
  try {
    for (const other of readdirSync(folder)) {
      if (other.startsWith(name) && /^\.\d+\.tmp$/.test(other.slice(name.length))) rmSync(join(folder, other))
    }
  } catch {
    // No folder, or a disk that can't be written: the next launch looks again.
  }
}

function removeQuietly(files: Files, path: string) {
  try {
    files.remove(path)
  } catch {
    // The first error is the one to tell.
  }
}
