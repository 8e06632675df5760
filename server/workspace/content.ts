import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { FOLDERS, OWN_KINDS, STORE_FILE } from './workspace.ts'

/** Everything that a data folder holds for the person, so that two can be compared. One that runs in this process may go on. */
export function contentOf(dataDir: string) {
  const db = new DatabaseSync(join(dataDir, STORE_FILE), { readOnly: true })
  const records = db.prepare('select kind, id, value from records order by kind, id').all()
  const lines = db.prepare('select line, value from lines order by line, number').all()
  db.close()
  return {
    records: Object.fromEntries(
      records
        .filter(({ kind }) => !OWN_KINDS.includes(String(kind)))
        .map(({ kind, id, value }) => [`${kind} ${id}`, JSON.parse(String(value))]),
    ),
    lines: Object.fromEntries(
      Map.groupBy(lines, ({ line }) => String(line))
        .entries()
        .map(([line, entries]) => [line, entries.map(({ value }) => JSON.parse(String(value)))]),
    ),
    files: Object.fromEntries(FOLDERS.flatMap((name) => filesIn(dataDir, name))),
  }
}

function filesIn(dataDir: string, folder: string): [path: string, sha256: string][] {
  try {
    return readdirSync(join(dataDir, folder), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name))
      .sort()
      .map((path) => [relative(dataDir, path), createHash('sha256').update(readFileSync(path)).digest('hex')])
  } catch {
    return []
  }
}
