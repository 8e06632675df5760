import { hash } from 'node:crypto'
import {
  appendFileSync,
  createReadStream,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { sha256File } from '../../desktop/files-sync/disk/scan.ts'
import { skipped, TRASH_DAYS, validWirePath } from '../../desktop/files-sync/rules.ts'
import { replaceFile } from '../../desktop/ground/json-file.ts'
import type { Clock } from '../clock.ts'
import { createLentCopies } from './lent-copies.ts'

const DAY_MS = 86_400_000

export interface SharedFolder {
  readonly id: string
  readonly computerId: string
  readonly computerName: string
  /** Where it lies on that computer. */
  readonly pcPath: string
  readonly name: string
}
interface CloudFile {
  readonly path: string
  readonly size: number
  readonly mtimeMs: number
  readonly sha256: string
}
interface Upload {
  readonly folder: string
  readonly path: string
  readonly size: number
  readonly sha256: string
  readonly baseSha256: string | null
}
/** What a bot writes while it works on one conversation. */
interface Work {
  readonly botId: string
  readonly threadId: string
  readonly path: string
  readonly text: string
}
type Conflict = { readonly conflict: true; readonly current: CloudFile | null }

/**
 * Folders that computers share with this Cloud, and its bots' work as those computers read it. Each shared one has a copy in
 * `shared-folders/`, where bots find it.
 */
export function createSharedFolders({ dataDir, newId, clock }: { dataDir: string; newId: () => string; clock: Clock }) {
  const home = join(dataDir, 'shared-folders')
  const list = join(home, 'folders.json')
  const trash = join(home, 'trash')
  const folders = new Map<string, SharedFolder>(
    existsSync(list) ? JSON.parse(readFileSync(list, 'utf8')).map((one: SharedFolder) => [one.id, one]) : [],
  )
  const save = () => replaceFile(list, JSON.stringify([...folders.values()]))
  const uploads = new Map<string, Upload>()
  const known = new Map<string, { readonly stamp: string; readonly sha256: string }>()
  /** The newest change of each folder. It grows across restarts. */
  const changes = new Map<string, number>()
  let cursor = clock.now()
  let heard = Promise.withResolvers<void>()

  function changed(id: string) {
    cursor = Math.max(cursor + 1, clock.now())
    changes.set(id, cursor)
    heard.resolve()
    heard = Promise.withResolvers()
  }
  const copyOf = (id: string) => join(home, 'copies', id)
  /** Where a folder's files lie: a computer's, or what a bot works on in one conversation. */
  const placeOf = (id: string) =>
    folders.has(id) ? copyOf(id) : botFolders().find((folder) => folder.id === id)?.folder
  const lent = createLentCopies({ home, dataDir, copyOf, newId, changed, clock })
  const arriving = (id: string) => join(home, 'arriving', id)

  function botFolders() {
    const work = join(dataDir, 'task-workspaces')
    const inside = (folder: string) =>
      existsSync(folder) ? readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isDirectory()) : []
    return inside(work).flatMap(({ name: botId }) =>
      inside(join(work, botId)).map(({ name: threadId }) => {
        const folder = join(work, botId, threadId)
        const times = paths(folder).map((path) => statSync(join(folder, path)).mtimeMs)
        return { id: idOf(botId, threadId), botId, threadId, folder, newestMs: Math.max(0, ...times) }
      }),
    )
  }

  async function look(folder: string, path: string): Promise<CloudFile | null> {
    const file = join(folder, path)
    const found = lstatSync(file, { throwIfNoEntry: false })
    if (!found?.isFile()) return null
    const { size, mtimeMs, ino } = found
    const stamp = `${size} ${mtimeMs} ${ino}`
    const before = known.get(file)
    const sha256 = before?.stamp === stamp ? before.sha256 : await sha256File(file)
    known.set(file, { stamp, sha256 })
    return { path, size, mtimeMs, sha256 }
  }

  /** Only what is still as somebody saw it gives way. */
  async function unlessOther(folder: string, path: string, seen: string | null): Promise<Conflict | undefined> {
    const current = await look(folder, path)
    return (current?.sha256 ?? null) === seen ? undefined : { conflict: true, current }
  }

  function throwAway(path: string, name: string) {
    mkdirSync(trash, { recursive: true })
    for (const old of readdirSync(trash))
      if (Number(old.split(' ')[0]) < clock.now() - TRASH_DAYS * DAY_MS) rmSync(join(trash, old), { recursive: true })
    let free = 0
    const to = () => join(trash, `${clock.now()} ${free} ${name}`)
    while (existsSync(to())) free += 1
    renameSync(path, to())
  }

  return {
    cursor: () => cursor,
    lent,
    botFolders,
    /** A bot has made something, or something new of it. */
    write({ botId, threadId, path, text }: Work) {
      const file = join(dataDir, 'task-workspaces', botId, threadId, path)
      mkdirSync(dirname(file), { recursive: true })
      replaceFile(file, text)
      const now = clock.now() / 1_000
      utimesSync(file, now, now)
      changed(idOf(botId, threadId))
    },
    all: () => [...folders.values()],
    has: (id: string) => placeOf(id) !== undefined,
    /** The same folder of the same computer is still the same one. */
    register({ repo, ...asked }: Omit<SharedFolder, 'id'> & { readonly repo?: string | undefined }): SharedFolder {
      const id = hash('sha256', `${asked.computerId}\n${asked.pcPath}\n`).slice(0, 24)
      const folder = { ...asked, id }
      if (repo !== undefined && !existsSync(copyOf(id))) lent.clone(id, repo)
      mkdirSync(copyOf(id), { recursive: true })
      folders.set(id, folder)
      save()
      return folder
    },
    remove(id: string, keepCopy: boolean): boolean {
      const folder = folders.get(id)
      if (!folder) return false
      if (!keepCopy) throwAway(copyOf(id), folder.name)
      folders.delete(id)
      save()
      lent.drop(id)
      return true
    },
    async files(id: string): Promise<readonly CloudFile[] | undefined> {
      const folder = placeOf(id)
      if (!folder) return undefined
      const files = await Array.fromAsync(paths(folder), (path) => look(folder, path))
      return files.filter((file) => file !== null)
    },
    read(id: string, path: string, from: number) {
      const folder = placeOf(id)
      const file = folder && validWirePath(path) ? join(folder, path) : undefined
      return file && existsSync(file) ? createReadStream(file, { start: from }) : undefined
    },
    look: (id: string, path: string) => look(placeOf(id) ?? copyOf(id), path),
    /** What came of an earlier try counts. */
    begin(upload: Upload): { readonly uploadId: string; readonly received: number } {
      const uploadId = hash('sha256', [upload.folder, upload.path, upload.size, upload.sha256].join('\n')).slice(0, 24)
      uploads.set(uploadId, upload)
      return { uploadId, received: received(uploadId) }
    },
    take(
      id: string,
      offset: number,
      part: Uint8Array,
    ): { readonly taken: boolean; readonly received: number } | undefined {
      if (!uploads.has(id)) return undefined
      if (offset !== received(id)) return { taken: false, received: received(id) }
      mkdirSync(dirname(arriving(id)), { recursive: true })
      appendFileSync(arriving(id), part)
      return { taken: true, received: received(id) }
    },
    async commit(id: string): Promise<'stored' | 'incomplete' | Conflict | undefined> {
      const upload = uploads.get(id)
      if (!upload || !folders.has(upload.folder)) return undefined
      const { folder, path, sha256, size, baseSha256 } = upload
      if (size === 0) appendFileSync(ready(id), '')
      if (received(id) !== size || (await sha256File(arriving(id))) !== sha256) {
        rmSync(arriving(id), { force: true })
        return 'incomplete'
      }
      const copy = copyOf(folder)
      const other = await unlessOther(copy, path, baseSha256)
      if (other) return other
      const target = join(copy, path)
      mkdirSync(dirname(target), { recursive: true })
      renameSync(arriving(id), target)
      uploads.delete(id)
      changed(folder)
      return 'stored'
    },
    async delete(id: string, { path, baseSha256 }: { path: string; baseSha256: string }) {
      const other = await unlessOther(copyOf(id), path, baseSha256)
      if (other) return other
      throwAway(join(copyOf(id), path), path.replaceAll('/', ' '))
      changed(id)
      return { ok: true }
    },
    /** Settles at the next change, or once nobody waits for it any more. */
    async waitFor(since: number, ms: number, gone: AbortSignal) {
      const over = Promise.withResolvers<void>()
      const callOff = clock.after(ms, over.resolve)
      gone.addEventListener('abort', () => over.resolve())
      if (since >= cursor) await Promise.race([heard.promise, over.promise])
      callOff()
      return [...changes].flatMap(([id, at]) => (at > since ? id : []))
    },
  }

  function received(id: string): number {
    return statSync(arriving(id), { throwIfNoEntry: false })?.size ?? 0
  }
  function ready(id: string): string {
    mkdirSync(dirname(arriving(id)), { recursive: true })
    return arriving(id)
  }
}
export type SharedFolders = ReturnType<typeof createSharedFolders>

const idOf = (botId: string, threadId: string) => hash('sha256', `${botId}\n${threadId}`).slice(0, 32)

/** Of all files in a folder that may travel. */
function paths(folder: string, above = ''): readonly string[] {
  return readdirSync(join(folder, above), { withFileTypes: true }).flatMap((entry) => {
    const path = above + entry.name
    if (skipped(entry.name, entry.isDirectory()) || !validWirePath(path)) return []
    return entry.isDirectory() ? paths(folder, `${path}/`) : entry.isFile() ? [path] : []
  })
}
