import { lstatSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'

/**
 * Has the engine keep a partition's cookies in memory alone: its file is an empty one of a later version, which it can
 * neither use nor replace, since the journal that a change begins with leads nowhere.
 *
 * A partition from before keeps its file for one more run, unless its cookies are `known`: the engine hands them over.
 */
export async function closeEngineCookies(folder: string, { known }: { known: boolean }) {
  const file = join(folder, 'Cookies')
  const journal = `${file}-journal`
  if (lstatSync(journal, { throwIfNoEntry: false })?.isSymbolicLink()) return
  if (!known && lstatSync(file, { throwIfNoEntry: false })) return

  const { DatabaseSync } = await import('node:sqlite')
  const draft = `${file}.new`
  for (const old of [file, journal, draft]) rmSync(old, { force: true })
  // Nobody else knows it, and a network disk may know no locks.
  const database = new DatabaseSync(`${pathToFileURL(draft)}?vfs=unix-none`)
  // The disk is waited for once: on a busy one, a first start would stand still for each statement.
  database.exec(`
    PRAGMA journal_mode = MEMORY;
    BEGIN;
    CREATE TABLE meta (key LONGVARCHAR NOT NULL UNIQUE PRIMARY KEY, value LONGVARCHAR);
    INSERT INTO meta VALUES ('version', '1000000'), ('last_compatible_version', '1000000');
    CREATE TABLE cookies (name TEXT, value TEXT, encrypted_value BLOB);
    COMMIT;`)
  database.close()
  renameSync(draft, file)
  symlinkSync('/dev/null/none', journal)
}
