import { createCipheriv, createDecipheriv, randomBytes, scryptSync } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import { BOTS_FILE } from './bots.ts'
import { FOLDERS, KEPT_KINDS, STORE_FILE } from './workspace.ts'

/** All that a restore replaces. */
const PARTS = [STORE_FILE, `${STORE_FILE}-wal`, `${STORE_FILE}-shm`, BOTS_FILE, ...FOLDERS]
const KEPT = `kind in (select value from json_each('${JSON.stringify(KEPT_KINDS)}'))`
const [SALT, NONCE, TAG] = [16, 12, 16]

/** Backups of a workspace, and those that are to take its place. A backup is one file, which only its password opens. */
export function createBackups({ dataDir, newId }: { readonly dataDir: string; newId(): string }) {
  const folder = join(dataDir, 'backups')
  const pathOf = (id: string) => join(folder, `${id}.kivbackup`)
  const openedAt = (id: string) => join(folder, `${id}.db`)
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
        writeFileSync(openedAt(id), unseal(readFileSync(pathOf(id)), password), { mode: 0o600 })
        rmSync(pathOf(id))
        return id
      } catch {
        return undefined
      }
    },
    /** The next start of the server puts it in place. */
    restore(id: string): boolean {
      if (!existsSync(openedAt(id))) return false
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
    const draft = `${aside}.draft`
    rmSync(draft, { recursive: true, force: true })
    mkdirSync(draft, { recursive: true, mode: 0o700 })
    for (const name of PARTS)
      if (existsSync(join(dataDir, name))) cpSync(join(dataDir, name), join(draft, name), { recursive: true })
    renameSync(draft, aside)
  }

  const made = join(dataDir, 'backups', 'next')
  rmSync(made, { recursive: true, force: true })
  mkdirSync(made, { recursive: true, mode: 0o700 })
  cpSync(join(dataDir, 'backups', `${id}.db`), join(made, STORE_FILE))
  unpack(made, { keysFrom: join(aside, STORE_FILE) })
  for (const name of PARTS) {
    rmSync(join(dataDir, name), { recursive: true, force: true })
    if (existsSync(join(made, name))) renameSync(join(made, name), join(dataDir, name))
  }
  rmSync(join(dataDir, 'backups'), { recursive: true })
}

/** The workspace as one database, without anybody's keys and sign-ins. */
function pack(dataDir: string): Buffer {
  const file = join(dataDir, `backup-${randomBytes(8).toString('hex')}.db`)
  try {
    const store = new DatabaseSync(join(dataDir, STORE_FILE))
    store.prepare('vacuum into ?').run(file)
    store.close()
    const db = new DatabaseSync(file)
    db.exec(`delete from records where ${KEPT}; create table files (path text, bytes blob)`)
    const add = db.prepare('insert into files values (?, ?)')
    for (const path of [BOTS_FILE, ...FOLDERS].flatMap((name) => filesAt(join(dataDir, name))))
      add.run(relative(dataDir, path), readFileSync(path))
    db.exec('vacuum')
    db.close()
    return readFileSync(file)
  } finally {
    rmSync(file, { force: true })
  }
}

/** Its automations are off: whoever brings the bots home knows which of them ran. */
function unpack(folder: string, { keysFrom }: { readonly keysFrom: string }) {
  const db = new DatabaseSync(join(folder, STORE_FILE))
  for (const { path, bytes } of db.prepare('select path, bytes from files').all()) {
    const to = join(folder, String(path))
    mkdirSync(dirname(to), { recursive: true, mode: 0o700 })
    writeFileSync(to, bytes as Uint8Array, { mode: 0o600 })
  }
  db.prepare('attach ? as own').run(keysFrom)
  db.exec(`
    drop table files;
    delete from records where ${KEPT};
    insert into records select * from own.records where ${KEPT};
    update records set value = json_remove(json_set(value, '$.enabled', json('false')), '$.nextRunAt')
      where kind = 'automation';
    detach own;
  `)
  db.close()
}

function filesAt(path: string): string[] {
  if (!existsSync(path)) return []
  if (path.endsWith(BOTS_FILE)) return [path]
  return readdirSync(path, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
}

function seal(bytes: Uint8Array, password: string): Buffer {
  const [salt, nonce] = [randomBytes(SALT), randomBytes(NONCE)]
  const cipher = createCipheriv('aes-256-gcm', scryptSync(password, salt, 32), nonce)
  const sealed = [cipher.update(bytes), cipher.final()]
  return Buffer.concat([salt, nonce, cipher.getAuthTag(), ...sealed])
}

function unseal(bytes: Buffer, password: string): Buffer {
  const [nonceAt, tagAt, dataAt] = [SALT, SALT + NONCE, SALT + NONCE + TAG]
  const key = scryptSync(password, bytes.subarray(0, nonceAt), 32)
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(nonceAt, tagAt))
  decipher.setAuthTag(bytes.subarray(tagAt, dataAt))
  return Buffer.concat([decipher.update(bytes.subarray(dataAt)), decipher.final()])
}
