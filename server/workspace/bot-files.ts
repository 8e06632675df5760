import { createHash } from 'node:crypto'
import {
  appendFileSync,
  closeSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import { dirname, join, relative } from 'node:path'
import type { FileNeeds } from './attachments.ts'

const BOT_FILE = /^(workspaces\/[\w-]{1,128}|task-workspaces\/[\w-]{1,128}\/[\w-]{1,200})\/.+$/s

interface Arriving {
  readonly path: string
  readonly size: number
  readonly sha256: string
  readonly offset: number
  /** The file that it takes the place of; without one, nothing may be there. */
  readonly expect?: string | undefined
}
export type Arrived = 'stored' | 'conflict' | { readonly received: number; readonly taken: boolean }

/** What bots work on: a folder for each, and one for each of their tasks. */
export function createBotFiles({ dataDir, diskFull }: Omit<FileNeeds, 'newId'>) {
  const known = new Map<string, { stamp: string; sha256: string }>()
  const pathOf = (path: string) => {
    const plain = BOT_FILE.test(path) && path.split('/').every((part) => part !== '' && part !== '.' && part !== '..')
    if (!plain) throw new Error(`no place for a bot's file: ${path}`)
    return join(dataDir, path)
  }

  return {
    /** Of some bots, or of all. */
    list(bots: Iterable<string> = ['']) {
      const folders = [...bots].flatMap((bot) =>
        ['workspaces', 'task-workspaces'].map((folder) => join(dataDir, folder, bot)),
      )
      return folders.flatMap(filesIn).flatMap((file) => {
        const path = relative(dataDir, file)
        const size = statSync(file).size
        return BOT_FILE.test(path) ? [{ path, size, sha256: hashOf(file) }] : []
      })
    },
    read(path: string, offset: number, length: number): Buffer | undefined {
      try {
        const file = openSync(pathOf(path), 'r')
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
    take({ path, size, sha256, offset, expect }: Arriving, bytes: Uint8Array): Arrived {
      const to = pathOf(path)
      const draft = join(dataDir, 'arriving', `${sha256}-${size}`)
      if (diskFull()) throw Object.assign(new Error('the disk is full'), { code: 'ENOSPC' })
      mkdirSync(dirname(draft), { recursive: true })
      const before = statSync(draft, { throwIfNoEntry: false })?.size ?? 0
      if (offset !== before || before + bytes.length > size) return { received: before, taken: false }
      appendFileSync(draft, bytes)
      if (before + bytes.length < size) return { received: before + bytes.length, taken: true }

      if (createHash('sha256').update(readFileSync(draft)).digest('hex') !== sha256) {
        rmSync(draft)
        return { received: 0, taken: false }
      }
      const there = statSync(to, { throwIfNoEntry: false }) && hashOf(to)
      if (there !== undefined && there !== sha256 && there !== expect) return 'conflict'
      mkdirSync(dirname(to), { recursive: true })
      renameSync(draft, to)
      return 'stored'
    },
  }

  function hashOf(file: string): string {
    const { size, mtimeMs } = statSync(file)
    const stamp = `${size} ${mtimeMs}`
    const held = known.get(file)
    if (held?.stamp === stamp) return held.sha256
    const sha256 = createHash('sha256').update(readFileSync(file)).digest('hex')
    known.set(file, { stamp, sha256 })
    return sha256
  }
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name))
      .sort()
  } catch {
    return []
  }
}
