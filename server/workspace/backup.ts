import { isUtf8 } from 'node:buffer'
import { execFile, spawnSync } from 'node:child_process'
import {
  appendFileSync,
  closeSync,
  createWriteStream,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join, relative, resolve, sep } from 'node:path'
import type { DatabaseSync, SQLOutputValue } from 'node:sqlite'
import { pipeline } from 'node:stream/promises'
import * as v from 'valibot'
import { isWithin, realClock } from '../../desktop/ground/clock.ts'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import { createPauses } from '../../desktop/ground/pauses.ts'
import { withoutRights } from '../../desktop/moves/cloud-send/rights.ts'
import { COMPANY_BACKUP_CLIENT_KEYS } from '../../desktop/pages/page-bridge/shared-lists.ts'
import { isNoRoom } from '../no-room.ts'
import { below, filesInEach, ifReadable } from './bot-files.ts'
import { BOTS_FILE } from './bots.ts'
import { isDamaged, isWhole, openDatabase, openTables } from './database.ts'
import { createLongNames, LONG_NAMES } from './long-names.ts'
import { replacedIn } from './replaced.ts'
import { keepRights, RIGHTS } from './rights.ts'
import { seal, unseal } from './sealed.ts'
import { openStore, type Store } from './store.ts'
import { isUsable } from './usable.ts'
import { FOLDERS, KEPT_KINDS, STORE_FILE, UNMOVED_KINDS } from './workspace.ts'

/** All that a restore replaces. */
const PARTS = [STORE_FILE, `${STORE_FILE}-wal`, `${STORE_FILE}-shm`, BOTS_FILE, ...FOLDERS]
const PACKED = 'packed.db'
/** A longer file comes in several parts. Apps that know of none take no backup of that size. */
const PART = 64 * 2 ** 20
/** All that a list of bots has, in letters. Honest ones have half of it at most, and with four times as much there is none. */
const LISTED = 2 ** 27
const KEPT = `kind in (select value from json_each('${JSON.stringify(KEPT_KINDS)}'))`

/** Until then, whoever had one made or brought it here may still come for it. */
const KEPT_MS = 3_600_000
const SEALED = /\.kivbackup$/
const OPENED_FILE = 'opened.json'

/** What a backup says of itself. */
const aboutForm = v.object({
  id: v.string(),
  madeAt: v.number(),
  appVersion: v.nullish(v.string()),
  /** What the page that it was made from keeps by itself. */
  pages: v.record(v.string(), v.string()),
})
type About = v.InferOutput<typeof aboutForm>
interface Opened extends Pick<About, 'pages'> {
  readonly isHomecoming: boolean
}

/** What is in a backup, for the person. */
const COUNTED = `
  select (select count(*) from records where kind = 'bot') as bots,
    (select count(*) from records where kind = 'conversation') as conversations,
    (select count(*) from lines where line like 'chat:%') as messages
`
const summarize = (db: DatabaseSync, { pages: _, ...about }: About, bytes: number) => ({
  ...{ format: 'marlzelk.workspace-backup', version: 1 },
  ...about,
  ...db.prepare(COUNTED).get(),
  bytes,
})
type Summary = ReturnType<typeof summarize>

/** How much a backup says that it holds, in bytes. */
const HELD = `
  select (select total(octet_length(value)) from packed.records) + (select total(octet_length(value)) from packed.lines)
    + (select total(octet_length(bytes)) from packed.files) as bytes
`

/** Backups of a workspace, and those that are to take its place. A backup is one file, which only its password opens. */
export function createBackups({
  dataDir,
  newId,
  partBytes = PART,
  mostListed = LISTED,
}: {
  readonly dataDir: string
  newId(): string
  readonly partBytes?: number
  readonly mostListed?: number
}) {
  const folder = join(dataDir, 'backups')
  const pathOf = (id: string) => join(folder, `${id}.kivbackup`)
  const openedAt = (id: string) => join(folder, `${id}.opened`)
  // Left by a server that was killed as it packed or unpacked: all that is here, keys as well. They can fill the disk.
  for (const name of ifReadable(() => readdirSync(folder)) ?? [])
    if (/\.kivbackup\.(copy|db)/.test(name) || existsSync(join(folder, name, PACKED)))
      ifReadable(() => rmSync(join(folder, name), { recursive: true }))
  removeOld(SEALED)

  async function keep(write: (path: string) => Promise<unknown>) {
    if (!isReplacedNext(dataDir)) removeOld()
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const id = newId()
    try {
      await write(pathOf(id))
      realClock.after(KEPT_MS, () => removeOld(SEALED))
      return id
    } catch (error) {
      rmSync(pathOf(id), { force: true })
      throw error
    }
  }

  /** Those that nobody came for would fill the disk. One that was opened stays until there is another: somebody may wait with it. */
  function removeOld(which = /./) {
    for (const name of (ifReadable(() => readdirSync(folder)) ?? []).filter((one) => which.test(one))) {
      const path = join(folder, name)
      const changedAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
      if (!isWithin(KEPT_MS, changedAt, Date.now())) ifReadable(() => rmSync(path, { recursive: true, force: true }))
    }
  }

  return {
    async make(
      password: string,
      store: Pick<Store, 'copyTo' | 'copyReadable'>,
      { pages = {}, appVersion }: Partial<About> = {},
    ) {
      const about = { id: newId(), madeAt: Date.now(), appVersion, pages }
      let summary: Summary | undefined
      const id = await keep(async (path) => {
        const [copy, packed] = [`${path}.copy`, `${path}.db`]
        const clear = () => [copy, packed].forEach((draft) => void rmSync(draft, { force: true }))
        const packCopy = () => pack(dataDir, { copy, packed, partBytes, about })
        try {
          summary = await store
            .copyTo(copy)
            .then(packCopy)
            .catch((error) => {
              if (!isDamaged(error)) throw error
              clear()
              store.copyReadable(copy)
              return packCopy()
            })
          rmSync(copy)
          await seal(packed, path, password)
        } finally {
          clear()
        }
      })
      return { id, bytes: statSync(pathOf(id)).size, summary }
    },
    take: (bytes: AsyncIterable<Uint8Array>) =>
      keep((path) => pipeline(bytes, createWriteStream(path, { mode: 0o600 }))),
    /** Where it lies, and how long it is. */
    find(id: string) {
      const size = statSync(pathOf(id), { throwIfNoEntry: false })?.size
      return size === undefined ? undefined : { path: pathOf(id), size }
    },
    /**
     * Answers what is in it; nothing when the password doesn't open it. Of a homecoming, the desktop knows what it holds and
     * which of its automations ran; any other puts this workspace back to an earlier day, with all as it was then.
     */
    async open(id: string, password: string, { isHomecoming = false } = {}): Promise<Summary | undefined> {
      const opened = openedAt(id)
      rmSync(opened, { recursive: true, force: true })
      try {
        mkdirSync(opened, { mode: 0o700 })
        await unseal(pathOf(id), join(opened, PACKED), password)
        // It can be as large as all that is free.
        rmSync(pathOf(id))
        const summary = await unpack(opened, mostListed, isHomecoming)
        // Minutes on a slow disk, in which others are answered.
        await new Promise<void>((done) => execFile(...settling(opened), () => done()))
        return summary
      } catch (error) {
        rmSync(opened, { recursive: true, force: true })
        if (isNoRoom(error)) throw error
        return undefined
      }
    },
    /** The next start of the server puts it in place. Answers what pages keep by themselves; nothing where there is none. */
    restore(id: string): About['pages'] | undefined {
      if (!existsSync(openedAt(id))) return undefined
      const { pages, isHomecoming } = jsonFile(join(openedAt(id), OPENED_FILE)).read() as Opened
      nextIn(dataDir).write({ id, isHomecoming })
      return pages
    },
  }
}

const nextFile = (dataDir: string) => join(dataDir, 'backups', 'restore.json')
const nextIn = (dataDir: string) => jsonFile(nextFile(dataDir))
/** Whatever changes in this workspace from now on is gone with it at the next start. */
export const isReplacedNext = (dataDir: string) => existsSync(nextFile(dataDir))

/**
 * Puts a backup in place before anything opens the workspace, and answers whether there was one. Broken off at any point,
 * it is done again as a whole.
 */
export function finishRestore(dataDir: string): boolean {
  if (!isReplacedNext(dataDir)) return false
  const { id, isHomecoming } = nextIn(dataDir).read() as { id: string; isHomecoming: boolean }
  const aside = join(replacedIn(dataDir), id)
  if (!existsSync(aside)) {
    // Moved, not copied: programs that bots ran can have left what nobody here may read.
    const draft = `${aside}.draft`
    mkdirSync(draft, { recursive: true, mode: 0o700 })
    for (const name of PARTS) if (existsSync(join(dataDir, name))) renameSync(join(dataDir, name), join(draft, name))
    renameSync(draft, aside)
  }

  // Each moves once: what is there no more is in place already.
  const opened = join(dataDir, 'backups', `${id}.opened`)
  const store = join(opened, STORE_FILE)
  const kept = isHomecoming ? [...KEPT_KINDS, ...UNMOVED_KINDS] : KEPT_KINDS
  if (existsSync(store)) takeAlong(kept, { from: join(aside, STORE_FILE), to: store })
  for (const name of PARTS) {
    if (!existsSync(join(opened, name))) continue
    rmSync(join(dataDir, name), { recursive: true, force: true })
    renameSync(join(opened, name), join(dataDir, name))
  }
  // The desktop counts there, and without that takes the folder for an older one: nobody deleted what came since.
  if (!isHomecoming) rmSync(join(dataDir, 'desktop-passes.json'), { force: true })
  spawnSync(...settling(dataDir))
  // First: done again with what is left of the backup by then, it would lose the rest.
  rmSync(nextFile(dataDir))
  rmSync(join(dataDir, 'backups'), { recursive: true })
  return true
}

/** Has all that was written there on the disk, before what it came from goes: a power cut would leave neither. */
const settling = (folder: string) => ['sync', ['-f', folder]] as const

/** Packs the whole workspace, without anybody's keys and sign-ins, with a copy of its store. Others are answered meanwhile. */
async function pack(
  dataDir: string,
  {
    copy,
    packed,
    partBytes,
    about,
  }: { readonly copy: string; readonly packed: string; readonly partBytes: number; readonly about: About },
): Promise<Summary> {
  const pause = createPauses()
  const db = openTables(packed)
  try {
    db.prepare('attach ? as copy').run(copy)
    db.exec(`
      pragma main.journal_mode = delete;
      pragma synchronous = off;
      create table files (path, bytes blob);
      create table about (value);
      insert into records select * from copy.records where not ${KEPT} and ${isWhole('value')};
    `)
    // One by one, each of tens of thousands would take a journal of its own.
    db.exec('begin')
    const lines = `select line, id, value from copy.lines where ${isWhole('value')} order by line, number`
    await addLines(db, db.prepare(lines).iterate(), pause)
    const add = db.prepare('insert into files values (?, ?)')
    const bytes = Buffer.alloc(partBytes)
    const files = await Promise.all(FOLDERS.map((name) => filesInEach(join(dataDir, name))))
    for (const path of [Buffer.from(join(dataDir, BOTS_FILE)), ...files.flat()]) {
      const name = below(dataDir, path)
      const from = ifReadable(() => openSync(path, 'r'))
      if (from === undefined) continue
      try {
        for (let read = partBytes; read === partBytes; await pause()) {
          read = ifReadable(() => readSync(from, bytes)) ?? -1
          if (read >= 0) add.run(isUtf8(name) ? name.toString() : name, bytes.subarray(0, read))
        }
      } finally {
        closeSync(from)
      }
    }
    db.prepare('insert into about values (?)').run(JSON.stringify(about))
    db.exec('commit')
    return summarize(db, about, statSync(packed).size)
  } finally {
    db.close()
  }
}

/**
 * Takes the person's things out of a backup, which somebody else may have changed: they come as mere data, and what
 * can't be read fails now, not at the start that puts it in place.
 */
async function unpack(folder: string, mostListed: number, isHomecoming: boolean): Promise<Summary> {
  const packed = join(folder, PACKED)
  const longNames = createLongNames(folder)
  const pause = createPauses()
  openStore(join(folder, STORE_FILE), { diskFull: () => false }).close()
  const db = openDatabase(join(folder, STORE_FILE))
  try {
    db.prepare('attach ? as packed').run(packed)
    if (db.prepare(`select 1 from packed.sqlite_schema where type = 'view'`).get()) throw new Error('no backup')
    // It may say that it holds far more than it is long, and fill the disk.
    if (Number(db.prepare(HELD).get()?.bytes) > statSync(packed).size) throw new Error('no backup')
    // Whatever breaks this off, all of it is done again. In a log, the end would take seconds in which nobody is answered.
    db.exec('pragma main.journal_mode = delete; pragma synchronous = off; begin')
    const lines = db.prepare('select line, id, json(value) as value from packed.lines order by line, number')
    await addLines(db, usableLines(lines.iterate()), pause)
    const records = db.prepare(`
      select kind, json(value) as value from packed.records where not ${KEPT} order by position
    `)
    let position = 0
    // Anew, as it was read: a value can say the same thing twice, and be known by another id than its own.
    const add = db.prepare('insert or replace into records values (?, ?, ?, ?)')
    for (const { kind, value } of records.iterate()) {
      const read = withoutRights(JSON.parse(String(value)), RIGHTS)
      if (!isUsable(String(kind), read)) throw new Error('no backup')
      const off = isHomecoming && kind === 'automation' && { enabled: false, nextRunAt: undefined }
      position += 1
      add.run(String(kind), read.id, position, JSON.stringify({ ...read, ...off }))
    }
    db.exec('commit')
    const length = `select sum(length(value)) as letters from records where kind in ('bot', 'room', 'conversation')`
    if (Number(db.prepare(length).get()?.letters) > mostListed) throw new Error('no backup')
    for (const { path, bytes } of db.prepare('select path, bytes from packed.files order by rowid').iterate()) {
      // By its bytes, since not every name is text.
      const name = relative('/', resolve('/', Buffer.from(path as string | Uint8Array).toString('latin1')))
      // A file by the name of one of the folders would keep out all that is to come into that folder later. So would a
      // folder by the name of one of the lists keep that list from being written.
      const isOurs = name === BOTS_FILE || FOLDERS.some((one) => name.startsWith(one + sep))
      if (!isOurs || name.startsWith(LONG_NAMES + sep)) throw new Error('no backup')
      // It says the same as the bots themselves, which are read already.
      if (name === BOTS_FILE) continue
      const fitting = longNames.fitting(Buffer.from(name, 'latin1'), { isNew: true }).toString('latin1')
      const inFolder = (name: string) => Buffer.concat([Buffer.from(folder + sep), Buffer.from(name, 'latin1')])
      mkdirSync(inFolder(dirname(fitting)), { recursive: true, mode: 0o700 })
      appendFileSync(inFolder(fitting), bytes as Uint8Array, { mode: 0o600 })
      await pause()
    }
    const bots = `select json_group_array(json(value) order by position) as list from records where kind = 'bot'`
    writeFileSync(join(folder, BOTS_FILE), String(db.prepare(bots).get()?.list), { mode: 0o600 })
    const about = v.parse(aboutForm, JSON.parse(String(db.prepare('select value from packed.about').get()?.value)))
    const ofPages = COMPANY_BACKUP_CLIENT_KEYS.flatMap((key) => (about.pages[key] ? [[key, about.pages[key]]] : []))
    jsonFile(join(folder, OPENED_FILE)).write({ pages: Object.fromEntries(ofPages), isHomecoming })
    // Last: the backup can have brought a list of its own, to which these are added.
    longNames.keep()
    return summarize(db, about, statSync(packed).size)
  } finally {
    db.close()
    rmSync(packed)
  }
}

/**
 * Adds all that only grows, such as conversations. Each entry gets a new place in its line: after the last one that there
 * can be, nothing would ever be kept.
 */
async function addLines(db: DatabaseSync, lines: Iterable<Entry>, pause: () => Promise<void>) {
  const add = db.prepare('insert into lines values (?, ?, ?, ?)')
  let [last, place] = ['', 0]
  for (const { line, id, value } of lines) {
    place = line === last ? place + 1 : 1
    last = String(line)
    add.run(last, place, id as string, value as string)
    await pause()
  }
}
type Entry = Readonly<Record<string, SQLOutputValue>>

function* usableLines(lines: Iterable<Entry>) {
  for (const entry of lines) {
    if (!isUsable(String(entry.line), JSON.parse(String(entry.value)))) throw new Error('no backup')
    yield entry
  }
}

function takeAlong(kinds: readonly string[], { from, to }: { readonly from: string; readonly to: string }) {
  // A damaged disk keeps no server from starting: opened so, both are mended.
  const open = (file: string) => openStore(file, { diskFull: () => false, wasThere: true })
  const [next, own] = [open(to), open(from)]
  try {
    next.atOnce(() => {
      for (const kind of kinds) for (const kept of own.records(kind).all()) next.records(kind).put(kept)
      keepRights(own, next)
    })
  } finally {
    next.close()
    own.close()
  }
}
