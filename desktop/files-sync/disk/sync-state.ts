import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { keepOldFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'

/** A file as both sides held it last. */
export interface BaseRow {
  readonly sha256: string
  readonly size: number
  readonly mtimeMs: number
}

/**
 * In the place of a file's own size and time: what stands at this path is the person's, whatever My Cloud has there. No file
 * is like that, so none ever counts as untouched by it.
 */
export const THE_PERSONS = { size: -1, mtimeMs: -1 } as const

const TABLES = `
  create table if not exists base (folder text not null, path text not null, sha256 text not null,
    size integer not null, mtime real not null, primary key (folder, path));
  create table if not exists places (folder text primary key, local text not null);
  create table if not exists failures (folder text not null, path text not null, count integer not null,
    error text not null, primary key (folder, path));
  create table if not exists meta (key text primary key, value text not null);
`
/** Another process of the app, which is about to end, can still have it. */
const LOCKED_MS = 5_000
/** By SQLite's numbers: another form, damaged, no database at all. Only these stay so. */
const STRANGE = [1, 11, 26]
const FAILS_FOR_GOOD = 3

export type SyncState = ReturnType<typeof openSyncState>

/**
 * What was done in earlier passes. It is never the only copy of anything: without it, nothing is removed from My Cloud and
 * no file here is replaced.
 */
export function openSyncState(
  file: string,
  { log, now = Date.now, lockedMs = LOCKED_MS }: { log: Log; now?: () => number; lockedMs?: number },
) {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  const database = open()
  const statement = (text: string) => database.prepare(text)
  const base = statement('select path, sha256, size, mtime as mtimeMs from base where folder = ?')
  const setBase = statement('replace into base values (?, ?, ?, ?, ?)')
  const dropBase = statement('delete from base where folder = ? and path = ?')
  const dropFolder = statement('delete from base where folder = ?')
  const place = statement('select local from places where folder = ?')
  const setPlace = statement('replace into places values (?, ?)')
  const places = statement('select folder, local from places')
  const failed = statement(`insert into failures values (?, ?, 1, ?)
    on conflict do update set count = count + 1, error = excluded.error returning count`)
  const cleared = statement('delete from failures where folder = ? and path = ?')
  const failures = statement(`select folder as folderId, path, error from failures
    where count >= ${FAILS_FOR_GOOD} order by folder, path`)
  const meta = statement('select value from meta where key = ?')
  const setMeta = statement('replace into meta values (?, ?)')

  return {
    base(folder: string): Map<string, BaseRow> {
      const rows = base.all(folder) as unknown as (BaseRow & { path: string })[]
      return new Map(rows.map(({ path, ...row }) => [path, row]))
    },
    setBase(folder: string, path: string, { sha256, size, mtimeMs }: BaseRow) {
      setBase.run(folder, path, sha256, size, mtimeMs)
    },
    dropBase: (folder: string, path: string) => void dropBase.run(folder, path),
    dropFolder: (folder: string) => void dropFolder.run(folder),
    /** Where a bot's folder lies on this computer. */
    place: (folder: string) => (place.get(folder)?.local as string | undefined) ?? null,
    setPlace: (folder: string, local: string) => void setPlace.run(folder, local),
    places: () => places.all().map((row) => ({ ...row }) as { folder: string; local: string }),
    /** Answers how often a file has failed in a row. */
    failed: (folder: string, path: string, error: string) => Number(failed.get(folder, path, error)?.count),
    cleared: (folder: string, path: string) => void cleared.run(folder, path),
    /** Those that fail again and again. */
    failures: () => failures.all().map((row) => ({ ...row }) as { folderId: string; path: string; error: string }),
    meta: (key: string) => (meta.get(key)?.value as string | undefined) ?? null,
    setMeta: (key: string, value: string) => void setMeta.run(key, value),
    reset: () => database.exec('delete from base; delete from places; delete from failures; delete from meta'),
    /** One by one, 50,000 changes would wait for the disk for a minute. */
    atOnce(change: () => void) {
      database.exec('begin immediate')
      try {
        change()
        database.exec('commit')
      } catch (error) {
        if (database.isTransaction) database.exec('rollback')
        throw error
      }
    },
    close: () => database.close(),
  }

  function open(): DatabaseSync {
    try {
      return openWhole(file, lockedMs)
    } catch (error) {
      if (!STRANGE.includes(Object(error).errcode & 0xff)) throw error
      const kept = keepOldFile(file, now())
      log(`files: the record of what was done could not be understood; it is kept as ${kept}`)
      rmSync(file, { force: true })
      // It belongs to the old one, and would be worked into the new one.
      if (existsSync(`${file}-journal`)) renameSync(`${file}-journal`, `${kept}-journal`)
      return openWhole(file, lockedMs)
    }
  }
}

function openWhole(file: string, timeout: number): DatabaseSync {
  const database = new DatabaseSync(file, { timeout })
  try {
    database.exec(TABLES)
    // One of a later version can have other columns.
    database.prepare('select folder, path, sha256, size, mtime from base').columns()
    const [damage] = database.prepare('pragma quick_check(1)').all()
    if (damage?.quick_check !== 'ok') throw Object.assign(new Error('damaged'), { errcode: 11 })
    return database
  } catch (error) {
    database.close()
    throw error
  }
}
