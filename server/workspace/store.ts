import {
  closeSync,
  fsyncSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  writeSync,
} from 'node:fs'
import { open } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { keepOldFile } from '../../desktop/ground/json-file.ts'
import { isNoRoom } from '../no-room.ts'
import { LISTS_LOST, PAGE, rowsOnPages } from './damaged-pages.ts'

export interface Named {
  readonly id: string
}

/** A few hundred things of one kind, in the order in which they came. All are held in memory. */
export interface Records<Kept extends Named> {
  get(id: string): Kept | undefined
  all(): readonly Kept[]
  /** Adds it, or takes the place of what has this id. */
  put(value: Kept): Kept
  /** Changes some fields; undefined takes one away. Nothing when there is no such thing. */
  change(id: string, fields: Partial<Kept>): Kept | undefined
  remove(id: string): boolean
}

/** What only grows, such as a conversation. A new entry costs the same however long it is. */
export interface Line<Kept extends Named> {
  /** An entry that is there stays as it is. */
  add(value: Kept): void
  get(id: string): Kept | undefined
  /** For an entry that is still being written. */
  replace(value: Kept): void
  /** The entry that came before this one; the newest for one that isn't there. */
  before(id: string): Kept | undefined
  /** The oldest of them first. */
  newest(count: number): readonly Kept[]
  /** What came after a place in the line, each with its own place there. */
  after(place: number, count: number): readonly (readonly [place: number, entry: Kept])[]
  /** Those alone that have this field, the oldest first. */
  having(field: string & keyof Kept): readonly Kept[]
  /** The newest entry's place; 0 when there is none. */
  end(): number
  clear(): void
}

const TABLES = `
  pragma journal_mode = wal;
  -- Whatever ends this process, a finished write stays.
  pragma synchronous = normal;
  create table if not exists records (
    kind text, id text, position integer, value text not null, primary key (kind, id)
  ) without rowid;
  create table if not exists lines (
    line text, number integer, id text, value text not null, primary key (line, number)
  ) without rowid;
  create unique index if not exists lines_by_id on lines (line, id);
`
/** A long text can lie on a damaged page, too: SQLite doesn't notice, and the entry is nothing then. */
const LINE = 'from lines where json_valid(value) and line = ?'
/** How long a server before this one takes to be gone. */
const ENDING_MS = 5_000
/** How long a full disk is left alone before the next try. */
export const FULL_DISK_MS = 5_000
/** After this, a write outlasts a power cut, too. Left to itself, the system takes half a minute. */
const SETTLES_MS = 1_000

/**
 * With this process alone, and so with the index of its newest writes in memory. Beside it in a file that is mapped, a
 * full disk would end the process where the file system writes to new places, as btrfs does.
 */
export const openDatabase = (file: string) =>
  new DatabaseSync(`${pathToFileURL(file)}?vfs=unix-excl`, { timeout: ENDING_MS })

function openTables(file: string) {
  const db = openDatabase(file)
  try {
    db.exec(TABLES)
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/** One file for all that a place keeps in records, with this process as its only writer. */
export function openStore(file: string, { diskFull }: { diskFull(): boolean }) {
  closeSync(openSync(file, 'a', 0o600))
  let db = openWhole(file)
  const statements = new Map<string, StatementSync>()
  const kinds = new Map<string, Map<string, Named>>()
  let together = false
  let damagedFile: string | undefined
  if (sql('pragma user_version').get()?.user_version === LISTS_LOST) ifRoom(mend)
  let position = Number(sql('select max(position) as position from records').get()?.position ?? 0)
  let settling: NodeJS.Timeout | undefined
  let isSettled = true

  const store = {
    records<Kept extends Named>(kind: string): Records<Kept> {
      const held = () => hold(kind) as Map<string, Kept>
      const put = (value: Kept) => {
        position += 1
        write(
          `insert into records values (?, ?, ?, ?)
            on conflict do update set value = excluded.value where value <> excluded.value`,
          kind,
          value.id,
          position,
          JSON.stringify(value),
        )
        held().set(value.id, value)
        return value
      }
      return {
        get: (id) => held().get(id),
        all: () => [...held().values()],
        put,
        change(id, fields) {
          const value = held().get(id)
          if (!value) return undefined
          const next = Object.entries({ ...value, ...fields }).filter(([, field]) => field !== undefined)
          return put(Object.fromEntries(next) as unknown as Kept)
        },
        remove(id) {
          if (!held().has(id)) return false
          write('delete from records where kind = ? and id = ?', kind, id)
          return held().delete(id)
        },
      }
    },

    line<Kept extends Named>(line: string): Line<Kept> {
      const value = (row: Record<string, unknown> | undefined) => row && (JSON.parse(String(row.value)) as Kept)
      return {
        add: (entry) =>
          void write(
            `insert or ignore into lines
             select ?1, coalesce(max(number), 0) + 1, ?2, ?3 from lines where line = ?1`,
            line,
            entry.id,
            JSON.stringify(entry),
          ),
        get: (id) => value(sql(`select value ${LINE} and id = ?`).get(line, id)),
        replace: (entry) =>
          void write('update lines set value = ? where line = ? and id = ?', JSON.stringify(entry), line, entry.id),
        before: (id) =>
          value(
            sql(`
              select value ${LINE}
                and number < ifnull((select number from lines where line = ? and id = ?), 9e15)
                order by number desc limit 1
            `).get(line, line, id),
          ),
        newest: (count) =>
          sql(`select value ${LINE} order by number desc limit ?`)
            .all(line, count)
            .reverse()
            .map((row) => value(row) as Kept),
        after: (place, count) =>
          sql(`select number, value ${LINE} and number > ? order by number limit ?`)
            .all(line, place, count)
            .map((row) => [Number(row.number), value(row) as Kept]),
        having: (field) =>
          sql(`select value ${LINE} and instr(value, ?) order by number`)
            .all(line, `"${field}":`)
            .map((row) => value(row) as Kept)
            .filter((entry) => Object.hasOwn(entry, field)),
        end: () => Number(sql('select max(number) as place from lines where line = ?').get(line)?.place ?? 0),
        clear: () => void write('delete from lines where line = ?', line),
      }
    },

    /** All of it is kept, or none. */
    atOnce<Result>(run: () => Result): Result {
      if (together) return run()
      together = true
      db.exec('begin immediate')
      try {
        const result = run()
        db.exec('commit')
        return result
      } catch (error) {
        // A full disk ends it by itself.
        if (db.isTransaction) db.exec('rollback')
        kinds.clear()
        if (!isDamaged(error)) throw error
      } finally {
        together = false
      }
      mend()
      return store.atOnce(run)
    },
    /** For what no request waits for: false when the disk is full. Nothing of it is kept then, and it can be tried again. */
    fits(run: () => void): boolean {
      return ifRoom(() => store.atOnce(run))
    },
    /** Where the file is kept of which some was lost on a damaged disk since it was opened. */
    damagedFile: () => damagedFile,
    copyTo(path: string): void {
      sql('vacuum into ?').run(path)
    },
    /** How much has changed since it was opened. */
    changes: () => Number(sql('select total_changes() as count').get()?.count),
    /** Everything else is deleted. */
    keepOnly(kept: readonly string[]) {
      store.atOnce(() => {
        sql(`delete from records where kind not in (select value from json_each(?))`).run(JSON.stringify(kept))
        sql('delete from lines').run()
      })
      kinds.clear()
    },
    close() {
      clearTimeout(settling)
      db.close()
    },
  }
  return store

  function sql(text: string) {
    const ask =
      <How extends 'all' | 'get' | 'run'>(how: How) =>
      (...values: SQLInputValue[]) =>
        mending(() => prepared(text)[how](...values) as ReturnType<StatementSync[How]>)
    return { all: ask('all'), get: ask('get'), run: ask('run') }
  }

  function mending<Answer>(answer: () => Answer): Answer {
    try {
      return answer()
    } catch (error) {
      if (together || !isDamaged(error)) throw error
      mend()
      return answer()
    }
  }

  function prepared(text: string): StatementSync {
    const known = statements.get(text)
    if (known) return known
    const made = db.prepare(text)
    statements.set(text, made)
    return made
  }

  /** One page that a bad disk damaged would keep the person from all conversations, and everything from moving. */
  function mend() {
    statements.clear()
    db.close()
    try {
      damagedFile = copyReadable(file)
    } finally {
      db = openTables(file)
    }
  }

  function write(text: string, ...values: SQLInputValue[]) {
    if (diskFull()) throw noSpace()
    // Each start tells again what is known here. Settling that would begin all the threads for files, in the midst of it.
    if (!sql(text).run(...values).changes) return
    isSettled = false
    settling ??= setTimeout(settle, SETTLES_MS).unref()
  }

  /** In the background: a slow disk takes a good part of each second for it, in which nobody would be answered. */
  async function settle() {
    isSettled = true
    try {
      await using newest = await open(`${file}-wal`)
      await newest.datasync()
    } catch {
      // On a full disk, the next write tries again.
    }
    settling = isSettled ? undefined : setTimeout(settle, SETTLES_MS).unref()
  }

  function hold(kind: string): Map<string, Named> {
    const known = kinds.get(kind)
    if (known) return known
    const all = mending(() => sql('select value from records where kind = ? order by position').all(kind).map(recordOf))
    const held = new Map(all.map((one) => [one.id, one]))
    kinds.set(kind, held)
    return held
  }
}
export type Store = ReturnType<typeof openStore>

const noSpace = () => Object.assign(new Error('the disk is full'), { code: 'ENOSPC' })
function ifRoom(run: () => void): boolean {
  try {
    run()
    return true
  } catch (error) {
    if (isNoRoom(error)) return false
    throw error
  }
}

const SQLITE_CORRUPT = 11
const isDamaged = (error: unknown) => (Object(error).errcode & 0xff) === SQLITE_CORRUPT
/** SQLite's words for a first page that makes no sense, and for one that the disk can't read. */
const NO_FIRST_PAGE = [SQLITE_CORRUPT, 26, 8458]

/** Also where the first page is damaged, without which SQLite reads no other. It is the same in all our files, but for lists. */
function openWhole(file: string): DatabaseSync {
  try {
    return openTables(file)
  } catch (error) {
    if (!NO_FIRST_PAGE.includes(Object(error).errcode)) throw error
  }
  const empty = `${file}.mended`
  rmSync(empty, { force: true })
  const made = openTables(empty)
  made.exec(`pragma journal_mode = delete; pragma user_version = ${LISTS_LOST}`)
  made.close()
  const page = readFileSync(empty).subarray(0, PAGE)
  rmSync(empty)
  // How many pages there are: it is the file's length then.
  page.writeUInt32BE(0, 28)
  const opened = openSync(file, 'r+')
  try {
    writeSync(opened, page, 0, PAGE, 0)
    fsyncSync(opened)
  } finally {
    closeSync(opened)
  }
  return openTables(file)
}

/** Of a long one, SQLite doesn't notice the damage. */
function recordOf({ value }: Record<string, unknown>): Named {
  try {
    return JSON.parse(String(value))
  } catch {
    throw Object.assign(new Error('a record is damaged'), { errcode: SQLITE_CORRUPT })
  }
}

/** Puts all that can still be read of a damaged file in its place, and keeps that one beside it. Answers where. */
function copyReadable(file: string): string {
  const { bavail, bsize } = statfsSync(dirname(file))
  // Tried in vain at each look at what is damaged, it would keep everybody waiting. The copy can be half as long again.
  if (bavail * bsize < statSync(file).size * 1.5) throw noSpace()
  const from = openDatabase(file)
  from.exec('pragma wal_checkpoint')
  from.close()
  const mended = `${file}.mended`
  rmSync(mended, { force: true })
  const to = openTables(mended)
  try {
    // Rows come in no order: with less memory, the disk would be asked for many of them. A log would need as much room again.
    to.exec('pragma journal_mode = delete; pragma cache_size = -200000; begin')
    const adding = (table: string) =>
      to.prepare(`insert or ignore into ${table} select ?1, ?2, ?3, ?4 where json_valid(?4)`)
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
