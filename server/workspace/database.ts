import {
  closeSync,
  constants,
  fsyncSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  truncateSync,
  writeSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { keepOldFile } from '../../desktop/ground/json-file.ts'
import { knowsLocks } from '../../platform/linux/life/network-disk.ts'
import { noRoom } from '../no-room.ts'
import { LISTS_LOST, PAGE, rowsOnPages } from './damaged-pages.ts'

const WRITES = `
  pragma journal_mode = wal;
  -- Whatever ends this process, a finished write stays.
  pragma synchronous = normal;
  -- Whoever has the file open for long sees to it: the log is only left for a disk that takes what is in it.
  pragma wal_autocheckpoint = 0;
`
/** They come all at once: a file that lacks one of them is damaged. */
const TABLES = `
  begin;
  create table if not exists records (
    kind text, id text, position integer, value text not null, primary key (kind, id)
  ) without rowid;
  create table if not exists lines (
    line text, number integer, id text, value text not null, primary key (line, number)
  ) without rowid;
  create unique index if not exists lines_by_id on lines (line, id);
  commit;
`
const COUNTED = `
  select count(*) as tables, (select page_count from pragma_page_count) as pages
    from sqlite_schema where name in ('records', 'lines', 'lines_by_id')
`
/** How long a server before this one takes to be gone. */
const ENDING_MS = 5_000

/** By which SQLite opens a file for this process alone, also on a disk without locks. */
export const ownFile = (file: string, locks = knowsLocks(dirname(file))) =>
  `${pathToFileURL(file)}?vfs=${locks ? 'unix-excl' : 'unix-none'}`

/**
 * With this process alone, and so with the index of its newest writes in memory. Beside it in a file that is mapped, a
 * full disk would end the process where the file system writes to new places, as btrfs does.
 */
export function openDatabase(file: string) {
  const locks = knowsLocks(dirname(file))
  const db = new DatabaseSync(ownFile(file, locks), { timeout: ENDING_MS })
  // Without locks, SQLite has that index in memory only so. The data folder's lease keeps other servers away.
  if (!locks) db.exec('pragma locking_mode = exclusive')
  return db
}

export function openTables(file: string) {
  const head = Buffer.alloc(100)
  const opened = openPrivate(file)
  readSync(opened, head)
  closeSync(opened)
  // None of our files is of a later version of SQLite's format, which it would only read, or not even that.
  if (head.readUInt8(18) > 2 || head.readUInt32BE(44) > 4) throw damaged('the first page')
  const db = openDatabase(file)
  try {
    db.exec(WRITES)
    const { tables, pages } = db.prepare(COUNTED).get() ?? {}
    if (tables !== 3 && Number(pages) > 1) throw damaged('the list of tables')
    db.exec(TABLES)
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/** Nobody else may read what it holds. SQLite would make it by the folder's custom. */
const openPrivate = (file: string) => openSync(file, constants.O_RDWR | constants.O_CREAT, 0o600)

const SQLITE_CORRUPT = 11
/** SQLite's words for a first page that makes no sense, for one that the disk can't read, and for a file that was cut short. */
const OTHER_DAMAGE = [26, 8458, 522]

/** Whether a value is as it was written, in SQL. That looks no further than a sign that our texts never have. */
export const isWhole = (value: string) => `(json_valid(${value}) and not instr(${value}, char(0)))`

export const damaged = (what: string) => Object.assign(new Error(`${what} is damaged`), { errcode: SQLITE_CORRUPT })

export function isDamaged(error: unknown): boolean {
  const { errcode } = Object(error)
  return (errcode & 0xff) === SQLITE_CORRUPT || OTHER_DAMAGE.includes(errcode)
}

/** Also where the first page is damaged, without which SQLite reads no other. */
export function openWhole(file: string): DatabaseSync {
  try {
    return openTables(file)
  } catch (error) {
    // The disk can't read it, or SQLite says what is wrong.
    if (Object(error).code !== 'EIO' && !isDamaged(error)) throw error
    renewFirstPage(file)
    return openTables(file)
  }
}

/** It is the same in all our files, but for the lists of unused pages. What it names must be there, too. */
export function renewFirstPage(file: string) {
  const draft = `${file}.mended`
  rmSync(draft, { force: true })
  const made = openTables(draft)
  made.exec(`pragma journal_mode = delete; pragma user_version = ${LISTS_LOST}`)
  made.close()
  const empty = readFileSync(draft)
  rmSync(draft)
  // How many pages there are: it is the file's length then.
  empty.writeUInt32BE(0, 28)
  const opened = openPrivate(file)
  try {
    writeSync(opened, empty, 0, PAGE, 0)
    const end = Math.max(PAGE, Math.floor(statSync(file).size / PAGE) * PAGE)
    if (end < empty.length) writeSync(opened, empty, end, empty.length - end, end)
    fsyncSync(opened)
  } finally {
    closeSync(opened)
  }
}

/** Puts all that can still be read of a damaged file in its place, and keeps that one beside it. Answers where. */
export function copyReadable(file: string): string {
  const { bavail, bsize } = statfsSync(dirname(file))
  // Tried in vain at each look at what is damaged, it would keep everybody waiting. The copy can be half as long again.
  if (bavail * bsize < statSync(file).size * 1.5) throw noRoom()
  const from = openWhole(file)
  // SQLite takes a log for another file's where this one is much shorter than it says.
  const length = Number(from.prepare('pragma page_count').get()?.page_count) * PAGE
  if (statSync(file).size < length) truncateSync(file, length)
  from.exec('pragma wal_checkpoint')
  from.close()
  const mended = `${file}.mended`
  rmSync(mended, { force: true })
  const to = openTables(mended)
  try {
    // Rows come in no order: with less memory, the disk would be asked for many of them. A log would need as much room again.
    to.exec('pragma journal_mode = delete; pragma cache_size = -200000; begin')
    const adding = (table: string) =>
      to.prepare(`insert or ignore into ${table} select ?1, ?2, ?3, ?4 where ${isWhole('?4')}`)
    const [lines, records] = [adding('lines'), adding('records')]
    for (const [of, key, third, value, ...more] of rowsOnPages(file)) {
      if (typeof of !== 'string' || typeof value !== 'string' || more.length) continue
      if (typeof key === 'number' && typeof third === 'string') lines.run(of, key, third, value)
      if (typeof key === 'string' && typeof third === 'number') records.run(of, key, third, value)
    }
    to.exec('commit; pragma journal_mode = wal')
  } catch (error) {
    rmSync(mended)
    throw error
  } finally {
    to.close()
  }
  // Without it, the desktop takes the folder for an older one: nobody deleted what is lost.
  rmSync(join(dirname(file), 'desktop-passes.json'), { force: true })
  const kept = keepOldFile(file, Date.now())
  // Its newest writes are in the copy, and belong to no other file.
  rmSync(`${file}-wal`, { force: true })
  renameSync(mended, file)
  return kept
}
