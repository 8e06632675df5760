import { closeSync, fdatasyncSync, ftruncateSync, openSync, statSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { backup, type DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite'
import { isNoRoom, noRoom } from '../no-room.ts'
import { LISTS_LOST } from './damaged-pages.ts'
import {
  copyReadable,
  damaged,
  isDamaged,
  isWhole,
  openTables,
  openWhole,
  ownFile,
  renewFirstPage,
} from './database.ts'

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
interface Line<Kept extends Named> {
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
  /** One field of each, by its id: whole entries of many years take seconds to be read. */
  each<Field extends string & keyof Kept>(field: Field): ReadonlyMap<string, Kept[Field]>
  /** The newest entry's place; 0 when there is none. */
  end(): number
  /** How many there are: a bad disk may have lost some in between. */
  count(): number
  clear(): void
}

/** A long text can lie on a damaged page, too: SQLite doesn't notice, and the entry is nothing then. */
const LINE = `from lines where ${isWhole('value')} and line = ?`
/** How long a full disk is left alone before the next try. */
export const FULL_DISK_MS = 5_000
/** After this, a write that nobody waits for outlasts a power cut, too. Left to itself, the system takes half a minute. */
const SETTLES_MS = 1_000
/** In bytes, as SQLite would have it. */
const LONGEST_LOG = 4 * 2 ** 20

/**
 * One file for all that a place keeps in records, with this process as its only writer. `wasThere`: something was kept in it
 * before, so that an empty one is damaged.
 */
export function openStore(file: string, { diskFull, wasThere = false }: { diskFull(): boolean; wasThere?: boolean }) {
  const isGone = wasThere && !statSync(file, { throwIfNoEntry: false })?.size
  // SQLite would delete the log of an empty file.
  if (isGone) renewFirstPage(file)
  /** Nothing while the disk is away. */
  let db: DatabaseSync | undefined = openWhole(file)
  /** The file once more, where it had to be cut. Closed after `db`, which would lose its lock with it. */
  let cut: number | undefined
  const statements = new Map<string, StatementSync>()
  const kinds = new Map<string, Map<string, Named>>()
  let together = false
  let damagedFile: string | undefined
  if (isGone || sql('pragma user_version').get()?.user_version === LISTS_LOST) ifRoom(mend)
  let position = Number(sql('select max(position) as position from records').get()?.position ?? 0)
  const log = `${file}-wal`
  /** Has the newest writes on the disk a moment later. */
  let soon: NodeJS.Timeout | undefined
  let settling: Promise<void> | undefined
  /** No write came after the last settling began. */
  let isSettled = true
  /** The disk couldn't take some of the log. */
  let hasGap = false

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
        each: (field) => {
          const all = sql(`select json_group_array(json_array(id, value -> ?)) as list ${LINE}`).get(field, line)
          return new Map(JSON.parse(String(all?.list)) as [string, Kept[typeof field]][])
        },
        end: () => Number(sql('select max(number) as place from lines where line = ?').get(line)?.place ?? 0),
        count: () => Number(sql(`select count(*) as count ${LINE}`).get(line)?.count ?? 0),
        clear: () => void write('delete from lines where line = ?', line),
      }
    },

    /** All of it is kept, or none. */
    atOnce<Result>(run: () => Result): Result {
      if (together) return run()
      return mending(() => {
        together = true
        try {
          opened().exec('begin immediate')
          const result = run()
          opened().exec('commit')
          return result
        } catch (error) {
          // A full disk ends it by itself.
          if (db?.isTransaction) db.exec('rollback')
          kinds.clear()
          throw error
        } finally {
          together = false
        }
      })
    },
    /** For what no request waits for: false when the disk is full. Nothing of it is kept then, and it can be tried again. */
    fits(run: () => void): boolean {
      return ifRoom(() => store.atOnce(run))
    },
    /** Where the file is kept of which some was lost on a damaged disk since it was opened. */
    damagedFile: () => damagedFile,
    /** Others are answered, and write, meanwhile. What was deleted can still be read in the copy. */
    async copyTo(path: string) {
      // Without locks, nobody may: opened anew before the copy is done, the file would lose its log at the copy's end.
      if (sql('pragma locking_mode').get()?.locking_mode === 'exclusive') store.copyReadable(path)
      else await backup(opened(), ownFile(path))
    },
    /** The same of a file that is damaged, which is mended by that. Everybody waits meanwhile. */
    copyReadable: (path: string) => void sql('vacuum into ?').run(path),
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
    /**
     * Once this settles, a power cut takes nothing of what was written before. Whoever waits meanwhile waits together. Fails
     * where the disk doesn't take it: it is tried again until it does.
     */
    async settled(): Promise<void> {
      // The one under way began before the newest write.
      if (!isSettled) await settling?.catch(() => {})
      await (settling ?? (isSettled ? undefined : settle()))
    },
    /** The same for a process that ends, and can wait for nothing else. */
    settleNow() {
      if (isSettled && !settling) return
      try {
        if (hasGap) leaveLog()
        const newest = openSync(log, 'r')
        fdatasyncSync(newest)
        closeSync(newest)
      } catch {
        // It ends all the same.
      }
    },
    close() {
      clearTimeout(soon)
      db?.close()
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
    // A network disk that was away for a moment has lost nothing: it is enough to open the file again.
    for (const cure of [shut, mend]) {
      try {
        return answer()
      } catch (error) {
        if (together || !isDamaged(error)) throw error
        cure()
      }
    }
    return answer()
  }

  function prepared(text: string): StatementSync {
    const known = statements.get(text)
    if (known) return known
    const made = opened().prepare(text)
    statements.set(text, made)
    return made
  }

  /** One page that a bad disk damaged would keep the person from all conversations, and everything from moving. */
  function mend() {
    shut()
    damagedFile = copyReadable(file)
  }

  function shut() {
    statements.clear()
    db?.close()
    db = undefined
    if (cut !== undefined) closeSync(cut)
    cut = undefined
  }

  function opened(): DatabaseSync {
    if (db) return db
    // While the disk is away, an empty file would come to lie in its place.
    statSync(file)
    db = openTables(file)
    return db
  }

  function write(text: string, ...values: SQLInputValue[]) {
    if (diskFull()) throw noRoom()
    // Each start tells again what is known here. Settling that would begin all the threads for files, in the midst of it.
    if (!sql(text).run(...values).changes) return
    isSettled = false
    settleAfter(SETTLES_MS)
  }

  function settleAfter(ms: number) {
    soon ??= setTimeout(() => {
      soon = undefined
      store.settled().catch(() => {})
    }, ms).unref()
  }

  /** In the background: a slow disk takes a good part of each second for it, in which nobody would be answered. */
  function settle(): Promise<void> {
    isSettled = true
    settling = flushLog()
      .catch((error) => {
        isSettled = false
        // Not every disk can be asked for this.
        if (!hasGap && !isNoRoom(error) && error.code !== 'EIO') return
        hasGap = true
        settleAfter(FULL_DISK_MS)
        throw error
      })
      .finally(() => {
        settling = undefined
      })
    return settling
  }

  async function flushLog() {
    if (hasGap) leaveLog()
    await using newest = await open(log)
    await newest.datasync()
    if (statSync(log).size < LONGEST_LOG) return
    try {
      leaveLog()
    } catch {
      // There is no room for it in the file itself yet. The log has it safe, or says so now.
      await newest.datasync()
    }
  }

  /**
   * What a disk couldn't take stays missing there, however often it is written again, and at the next start nothing would be
   * read that lies behind it in the log. The system still has all of it for now, so it goes into the file itself. Should
   * that fail as well, what the file grew by is cut off: the next try then puts it in a new place.
   */
  function leaveLog() {
    const own = opened()
    const { size } = statSync(file)
    try {
      own.exec('pragma wal_checkpoint')
    } catch (error) {
      cut ??= openSync(file, 'r+')
      ftruncateSync(cut, size)
      throw error
    }
    own.exec('pragma wal_checkpoint(truncate)')
    hasGap = false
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

function ifRoom(run: () => void): boolean {
  try {
    run()
    return true
  } catch (error) {
    if (isNoRoom(error)) return false
    throw error
  }
}

/** Of a long one, SQLite doesn't notice the damage. */
function recordOf({ value }: Record<string, unknown>): Named {
  try {
    return JSON.parse(String(value))
  } catch {
    throw damaged('a record')
  }
}
