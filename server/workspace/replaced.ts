import { existsSync, readdirSync, renameSync, rmdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as turn } from 'node:timers/promises'
import { below, filesIn, ifReadable, partsOf } from './bot-files.ts'
import { openTables } from './database.ts'
import { KEPT_KINDS, STORE_FILE } from './workspace.ts'

export const replacedIn = (dataDir: string) => join(dataDir, 'replaced')

/**
 * Each backup that was put in place leaves a copy of what was there before. The newest copy stays whole, and each earlier
 * one keeps only what the next one lacks: nothing is lost, and years of returns need little more room than one. Keys have
 * gone on to the workspace, and stay in no earlier copy.
 */
export async function thinReplaced(dataDir: string) {
  const replaced = replacedIn(dataDir)
  const names = existsSync(replaced) ? readdirSync(replaced) : []
  const copies = names.map((name) => join(replaced, name)).sort((one, other) => madeAt(one) - madeAt(other))
  for (const [at, newer] of copies.entries()) {
    const older = copies[at - 1]
    if (!older) continue
    // Where the disk is full or damaged, these stay as they are, and hold up nothing else.
    await keepOtherRows(join(older, STORE_FILE), join(newer, STORE_FILE)).catch(() => {})
    await keepOtherFiles(older, newer)
    removeEmpty(older)
  }
}

const madeAt = (folder: string) => statSync(folder).birthtimeMs

async function keepOtherFiles(older: string, newer: string) {
  const there = new Set(filesIn(newer).map((file) => below(newer, file).toString('latin1')))
  for (const file of filesIn(older)) {
    const path = below(older, file)
    if (path.toString().startsWith(STORE_FILE) || !there.has(path.toString('latin1'))) continue
    const other = Buffer.concat([Buffer.from(join(newer, '/')), path])
    if (await areSame(file, other)) ifReadable(() => rmSync(file))
  }
}

async function areSame(one: Buffer, other: Buffer): Promise<boolean> {
  if (ifReadable(() => statSync(one).size) !== ifReadable(() => statSync(other).size)) return false
  const [parts, others] = [partsOf(one), partsOf(other)]
  try {
    for (;;) {
      const [part, same] = [ifReadable(() => parts.next()), ifReadable(() => others.next())]
      if (!part || !same) return false
      if (part.done || same.done) return part.done === same.done
      if (!part.value.equals(same.value)) return false
      await turn()
    }
  } finally {
    parts.return()
    others.return()
  }
}

/** Writes no more than what is left: the disk may be nearly full. */
async function keepOtherRows(older: string, newer: string) {
  if (!existsSync(older) || !existsSync(newer)) return
  const rest = `${older}.rest`
  rmSync(rest, { force: true })
  try {
    const isEmpty = await writeOtherRows(rest, older, newer)
    // It goes with the last one who closes its file, unless the disk is full.
    if (existsSync(`${older}-wal`)) return
    renameSync(rest, older)
    if (isEmpty) rmSync(older)
  } finally {
    rmSync(rest, { force: true })
  }
}

/** Answers whether there are none. */
async function writeOtherRows(rest: string, older: string, newer: string): Promise<boolean> {
  const db = openTables(rest)
  try {
    // What is in a log alone stays there on a full disk, and nobody would hear of it.
    db.exec('pragma journal_mode = delete')
    db.prepare('attach ? as older').run(older)
    db.prepare('attach ? as newer').run(newer)
    db.exec(`
      insert into records select * from older.records as old
        where kind not in (select value from json_each('${JSON.stringify(KEPT_KINDS)}')) and not exists (
          select 1 from newer.records where kind = old.kind and id = old.id and value = old.value
        )
    `)
    const addLine = db.prepare(`
      insert into lines select * from older.lines as old where line = ? and not exists (
        select 1 from newer.lines where line = old.line and id = old.id and value = old.value
      )
    `)
    for (const { line } of db.prepare('select distinct line from older.lines').all()) {
      addLine.run(line as string)
      await turn()
    }
    return !db.prepare('select 1 from records union all select 1 from lines').get()
  } finally {
    db.close()
  }
}

function removeEmpty(folder: string) {
  const entries = ifReadable(() => readdirSync(folder, { withFileTypes: true })) ?? []
  for (const entry of entries) if (entry.isDirectory()) removeEmpty(join(folder, entry.name))
  if (ifReadable(() => readdirSync(folder).length) === 0) ifReadable(() => rmdirSync(folder))
}
