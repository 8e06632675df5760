import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import { filesIn, ifReadable } from './bot-files.ts'
import { BOTS_FILE } from './bots.ts'
import { seal, unseal } from './sealed.ts'
import { openDatabase, openStore } from './store.ts'
import { isUsable } from './usable.ts'
import { FOLDERS, KEPT_KINDS, STORE_FILE } from './workspace.ts'

/** All that a restore replaces. */
const PARTS = [STORE_FILE, `${STORE_FILE}-wal`, `${STORE_FILE}-shm`, BOTS_FILE, ...FOLDERS]
const KEPT = `kind in (select value from json_each('${JSON.stringify(KEPT_KINDS)}'))`

/** Backups of a workspace, and those that are to take its place. A backup is one file, which only its password opens. */
export function createBackups({ dataDir, newId }: { readonly dataDir: string; newId(): string }) {
  const folder = join(dataDir, 'backups')
  const pathOf = (id: string) => join(folder, `${id}.kivbackup`)
  const openedAt = (id: string) => join(folder, `${id}.opened`)
  const keep = (bytes: Uint8Array) => {
    const id = newId()
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    writeFileSync(pathOf(id), bytes, { mode: 0o600 })
    return id
  }

  return {
    make: (password: string) => keep(seal(pack(dataDir), password)),
    take: keep,
    read: (id: string) => (existsSync(pathOf(id)) ? readFileSync(pathOf(id)) : undefined),
    /** Answers by which name it can be restored; nothing when the password doesn't open it. */
    open(id: string, password: string): string | undefined {
      try {
        unpack(unseal(readFileSync(pathOf(id)), password), openedAt(id))
        rmSync(pathOf(id))
        return id
      } catch {
        rmSync(openedAt(id), { recursive: true, force: true })
        return undefined
      }
    },
    /** The next start of the server puts it in place. */
    restore(id: string): boolean {
      if (!existsSync(openedAt(id))) return false
      settle(dataDir)
      nextIn(dataDir).write({ id })
      return true
    },
  }
}

const nextFile = (dataDir: string) => join(dataDir, 'backups', 'restore.json')
const nextIn = (dataDir: string) => jsonFile(nextFile(dataDir))
/** Whatever changes in this workspace from now on is gone with it at the next start. */
export const isReplacedNext = (dataDir: string) => existsSync(nextFile(dataDir))

/** Puts a backup in place before anything opens the workspace. Broken off at any point, it is done again as a whole. */
export function finishRestore(dataDir: string) {
  if (!isReplacedNext(dataDir)) return
  const { id } = nextIn(dataDir).read() as { id: string }
  const aside = join(dataDir, 'replaced', id)
  if (!existsSync(aside)) {
    // Moved, not copied: programs that bots ran can have left what nobody here may read.
    const draft = `${aside}.draft`
    mkdirSync(draft, { recursive: true, mode: 0o700 })
    for (const name of PARTS) if (existsSync(join(dataDir, name))) renameSync(join(dataDir, name), join(draft, name))
    renameSync(draft, aside)
  }

  const made = join(dataDir, 'backups', 'next')
  rmSync(made, { recursive: true, force: true })
  cpSync(join(dataDir, 'backups', `${id}.opened`), made, { recursive: true })
  takeKeys(join(made, STORE_FILE), { from: join(aside, STORE_FILE) })
  for (const name of PARTS) {
    rmSync(join(dataDir, name), { recursive: true, force: true })
    if (existsSync(join(made, name))) renameSync(join(made, name), join(dataDir, name))
  }
  settle(dataDir)
  // First: done again with what is left of the backup by then, it would lose the rest.
  rmSync(nextFile(dataDir))
  rmSync(join(dataDir, 'backups'), { recursive: true })
}

/** Has all that was written there on the disk, before what it came from goes: a power cut would leave neither. */
const settle = (folder: string) => void spawnSync('sync', ['-f', folder])

/** The workspace as one database, without anybody's keys and sign-ins. */
function pack(dataDir: string): Buffer {
  const file = join(dataDir, `backup-${randomBytes(8).toString('hex')}.db`)
  try {
    const store = openDatabase(join(dataDir, STORE_FILE))
    store.prepare('vacuum into ?').run(file)
    store.close()
    const db = openDatabase(file)
    db.exec(`delete from records where ${KEPT}; create table files (path text, bytes blob)`)
    const add = db.prepare('insert into files values (?, ?)')
    for (const path of [join(dataDir, BOTS_FILE), ...FOLDERS.flatMap((name) => filesIn(join(dataDir, name)))]) {
      const bytes = ifReadable(() => readFileSync(path))
      if (bytes) add.run(relative(dataDir, path.toString()), bytes)
    }
    db.exec('vacuum')
    db.close()
    return readFileSync(file)
  } finally {
    rmSync(file, { force: true })
  }
}

/**
 * Takes the person's things out of a backup, which somebody else may have changed: they come as mere data, and what
 * can't be read fails now, not at the start that puts it in place. Its automations are off: whoever brings the bots home
 * knows which of them ran.
 */
function unpack(backup: Uint8Array, folder: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const packed = join(folder, 'packed.db')
  writeFileSync(packed, backup, { mode: 0o600 })
  openStore(join(folder, STORE_FILE), { diskFull: () => false }).close()
  const db = openDatabase(join(folder, STORE_FILE))
  try {
    db.prepare('attach ? as packed').run(packed)
    if (db.prepare(`select 1 from packed.sqlite_schema where type = 'view'`).get()) throw new Error('no backup')
    db.exec(`
      insert into records select kind, id, position, json(value) from packed.records where not ${KEPT};
      insert into lines select line, number, id, json(value) from packed.lines;
      update records set value = json_remove(json_set(value, '$.enabled', json('false')), '$.nextRunAt')
        where kind = 'automation';
    `)
    const all = 'select kind, value from records union all select line, value from lines'
    for (const { kind, value } of db.prepare(all).iterate())
      if (!isUsable(String(kind), JSON.parse(String(value)))) throw new Error('no backup')
    for (const { path, bytes } of db.prepare('select path, bytes from packed.files').iterate()) {
      const to = resolve(folder, String(path))
      if (![BOTS_FILE, ...FOLDERS].includes(relative(folder, to).split(sep)[0] ?? '')) throw new Error('no backup')
      mkdirSync(dirname(to), { recursive: true, mode: 0o700 })
      writeFileSync(to, bytes as Uint8Array, { mode: 0o600 })
    }
  } finally {
    db.close()
  }
  rmSync(packed)
}

function takeKeys(store: string, { from }: { readonly from: string }) {
  const db = openDatabase(store)
  db.prepare('attach ? as own').run(from)
  db.exec(`insert into records select * from own.records where ${KEPT}`)
  db.close()
}
