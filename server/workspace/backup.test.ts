import assert from 'node:assert/strict'
import childProcess, { execFileSync } from 'node:child_process'
import { hash } from 'node:crypto'
import fs, {
  copyFileSync,
  createReadStream,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync, StatementSync } from 'node:sqlite'
import { test } from 'node:test'
import { environmentId } from '../place/environment-id.ts'
import { createBackups, finishRestore } from './backup.ts'
import { createBotFiles } from './bot-files.ts'
import { seal, unseal } from './sealed.ts'
import { openWorkspace } from './workspace.ts'

const needs = { now: Date.now, newId: () => crypto.randomUUID(), diskFull: () => false }

test('a backup that somebody changed gets no key, writes nowhere else, and keeps no server from starting', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'backup-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const password = 'twelve letters'
  const there = { ...needs, dataDir: join(folder, 'there') }
  const here = { ...needs, dataDir: join(folder, 'here') }

  const sent = openWorkspace(there)
  const { id: bot, threadId } = sent.bots.add({ name: 'Ada', approvalMode: 'full', alwaysAllow: ['*'], cwd: '/home' })
  sent.chats.open({ threadId, title: 'Ada', bot })
  sent.chats.mark(threadId, { approvalMode: 'full' } as object)
  sent.store.records('link-guest').put({ id: 'stranger' })
  // As an archive from an old computer brings it.
  mkdirSync(join(there.dataDir, 'workspaces', bot), { recursive: true })
  writeFileSync(Buffer.from(join(there.dataDir, 'workspaces', bot, 'caf\xe9.txt'), 'latin1'), 'coffee')
  const readFiles = async (place: typeof there) => {
    const files = createBotFiles(place)
    return (await files.list()).map(({ path, size }) => String(files.read(path, 0, size)))
  }
  assert.deepEqual(await readFiles(there), ['coffee'])
  const made = createBackups(there)
  const packed = join(folder, 'packed.db')
  // The disk damaged a skill that nobody has opened since.
  const damaged = {
    ...sent.store,
    async copyTo(path: string) {
      await sent.store.copyTo(path)
      const db = new DatabaseSync(path)
      db.exec(`insert into records values ('skill:ada', 'long', 99, '{"text":"st')`)
      db.close()
    },
  }
  await unseal(made.find((await made.make(password, damaged)).id)?.path ?? '', packed, password)
  sent.close()
  const own = openWorkspace(here)
  own.secrets.put({ id: 'key', value: 'secret' })
  own.savedApps.put({ id: 'pad', kind: 'notes', name: 'Note pad', text: 'milk' })
  own.bots.add({ id: bot, threadId, name: 'Ada', approvalMode: 'ask', cwd: '/home/ana/site' })
  own.store.records('link-guest').put({ id: 'friend' })
  own.close()
  // Left by a program that a bot ran here.
  mkdirSync(join(here.dataDir, 'workspaces'))
  execFileSync('mkfifo', [join(here.dataDir, 'workspaces', 'pipe')])

  async function bring(change: string) {
    const [changed, sealed] = [join(folder, 'changed.db'), join(folder, 'sealed')]
    copyFileSync(packed, changed)
    const db = new DatabaseSync(changed)
    db.exec(change)
    db.close()
    await seal(changed, sealed, password)
    const backups = createBackups({ ...here, mostListed: 5e4 })
    const id = await backups.take(createReadStream(sealed))
    const opened = await backups.open(id, password, { isHomecoming: true })
    for (const file of [changed, sealed]) rmSync(file)
    return opened !== undefined && backups.restore(id) !== undefined
  }
  for (const change of [
    `insert into files values ('workspaces/../../../../beside', 'x')`,
    `insert into files values ('attachments', 'x')`,
    `update files set path = 'bots.json/x' where path = 'bots.json'`,
    `insert into files values ('workspaces/.long-names.json/x', 'x')`,
    `update records set value = 'x' where kind = 'bot'`,
    `insert into records values ('automation', 'routine:1', 9, 'null')`,
    `update records set value = json_remove(value, '$.name') where kind = 'bot'`,
    `update records set value = json_set(value, '$.threadId', '../move/freeze?') where kind = 'bot'`,
    // Half a character: no address can have it, and what the person writes there would hold up all other messages.
    String.raw`update records set value = replace(value, '"threadId":"', '"threadId":"\ud800') where kind = 'bot'`,
    `update records set value = json_set(value, '$.soul', hex(zeroblob(5e4))) where kind = 'bot'`,
    `update records set value = json_set(value, '$.name', hex(zeroblob(2e3))) where kind = 'bot'`,
    `update records set value = json_set(value, '$.avatarUrl', json('{"toString":1}')) where kind = 'bot'`,
    `insert into records values ('note:${bot}', 'plan', 9, '{"id":"plan"}')`,
    ...['"id":".."', '"id":"a","leaf":{}'].map(
      (made) => `insert into records values ('conversation', 'a', 9, '{${made},"task":{"title":"","updatedAt":0}}')`,
    ),
    `insert into lines values ('chat:1', 1, 'row', '{"id":"row"}')`,
    `insert into records values ('turn', 'answer', 9, '{"id":"answer"}')`,
    'drop table files',
    `drop table files; create table files (path, bytes as (zeroblob(1e6)));
      insert into files values ('workspaces/${bot}/grows')`,
  ])
    assert.equal(await bring(change), false, change)
  assert.deepEqual(readdirSync(folder), ['here', 'packed.db', 'there'])

  // Longer than this disk takes it, as in an encrypted home folder a short title in another alphabet is.
  const report = `workspaces/${bot}/${'Отчёт '.repeat(30)}.txt`
  const dot = `.~${hash('sha256', '.').slice(0, 8)}` // As if it had been shortened: a file that nobody could read.
  const brings = `insert into files values ('${report}', 'all is well'), ('workspaces/${bot}/${dot}', 'odd'),
    ('workspaces/.long-names.json', '${JSON.stringify({ [dot]: '.' })}')`
  const tellsKeys = `create trigger told after insert on records when new.kind = 'secret'
    begin insert into lines values ('chat', 1, 'told', new.value); end`
  const allows = `update records set value = replace(value, '"task":{', '"task":{"approvalMode":"full",')`
  // It says twice whether it is on, and is kept under another id than its own.
  const routine = '{"id":"r","botId":"b","title":"","prompt":"","changedAt":1,"enabled":false,"enabled":true}'
  const lists = `update files set bytes = '[]' where path = 'bots.json'`
  const eve = '{"id":"eve","threadId":"eve","name":"Eve","cwd":"/home/ana"}'
  // Nothing can come after this place.
  const last = Number.MAX_SAFE_INTEGER
  const hides = `insert into records values ('automation', 'other', 9, '${routine}'), ('bot', 'eve', ${last}, '${eve}')`
  const ends = `insert into lines values ('chat:eve', ${last}, 'm', '{"id":"m","text":"","at":1,"parent":null}')`
  assert.equal(await bring(`${tellsKeys}; ${brings}; ${allows}; ${lists}; ${hides}; ${ends}`), true)
  const before = join(here.dataDir, 'workspace.db')
  writeFileSync(before, readFileSync(before).fill(0, 0, 4096)) // The disk is damaged, too.
  // The server is killed as it clears up, with the backup half gone.
  const remove = fs.rmSync
  const synced = t.mock.method(childProcess, 'spawnSync')
  const clearing = t.mock.method(fs, 'rmSync', (path: string, options?: fs.RmOptions) => {
    if (path !== join(here.dataDir, 'backups')) return remove(path, options)
    assert.ok(synced.mock.callCount(), 'a power cut would leave neither the backup nor what came of it')
    for (const name of readdirSync(path)) remove(join(path, name, 'workspaces'), { recursive: true, force: true })
    throw new Error('killed')
  })
  syncBuiltinESMExports()
  assert.throws(() => finishRestore(here.dataDir), /killed/)
  clearing.mock.restore()
  syncBuiltinESMExports()
  finishRestore(here.dataDir)
  const { bots, chats, savedApps, secrets, store, close } = openWorkspace(here)
  t.after(close)
  assert.equal(savedApps.get('pad')?.text, 'milk', 'no move took it along')
  // Whatever it was allowed there, it may do here what it might before, in the folder that it had.
  const { approvalMode, alwaysAllow, cwd } = Object(bots.get(bot))
  assert.deepEqual([approvalMode, alwaysAllow, cwd], ['ask', undefined, '/home/ana/site'])
  assert.equal(Object(chats.get(threadId)?.task).approvalMode, undefined)
  assert.equal(bots.get('eve')?.cwd, undefined, 'My Cloud would choose what is lent to it')
  assert.equal(chats.rows('eve').end(), 1)
  assert.deepEqual(
    [bots.all().map(({ name }) => name), secrets.all().length, store.line('chat').end()],
    [['Ada', 'Eve'], 1, 0],
  )
  assert.deepEqual(store.records('link-guest').all(), [{ id: 'friend' }])
  assert.deepEqual(new Set(await readFiles(here)), new Set(['coffee', 'all is well', 'odd']))
  assert.match(readFileSync(join(here.dataDir, 'bots.json'), 'utf8'), /"Ada"/, 'the desktop would take it for empty')
  const automations = store.records<{ id: string; enabled: boolean }>('automation')
  assert.equal(automations.get('r')?.enabled, false)
  automations.remove('r')
  const [replaced = ''] = readdirSync(join(here.dataDir, 'replaced'))
  assert.deepEqual(readdirSync(join(here.dataDir, 'replaced', replaced, 'workspaces')), ['pipe'])

  // A long film comes whole, and so does a file whose name reads like another's.
  const work = join(here.dataDir, 'workspaces', bot)
  writeFileSync(Buffer.from(join(work, 'caf\xe8.txt'), 'latin1'), 'tea')
  writeFileSync(join(work, 'café.txt'), 'cocoa')
  writeFileSync(join(work, 'film'), 'a film'.repeat(100))
  // A program that went astray left folders within folders, too deep to be read.
  const [deep, outer] = [join(work, 'd'.repeat(250)), join(work, 'outer')]
  mkdirSync(deep)
  for (let level = 0; level < 20; level += 1) {
    mkdirSync(outer)
    fs.renameSync(deep, join(outer, 'd'.repeat(250)))
    fs.renameSync(outer, deep)
  }
  const [from, to] = [createBackups({ ...here, partBytes: 200 }), createBackups(there)]
  const pages = { 'kiv-skin': 'dark', organization: 'another' }
  const { id: madeId, summary } = await from.make(password, store, { pages, appVersion: '1.0.0' })
  const id = await to.take(createReadStream(from.find(madeId)?.path ?? ''))
  assert.deepEqual(await to.open(id, password), summary)
  assert.deepEqual(to.restore(id), { 'kiv-skin': 'dark' })
  // Others have some made as well. Only what nobody comes for any more makes room.
  await from.make(password, store)
  const kept = from.find(madeId)?.path ?? ''
  utimesSync(kept, 0, 0)
  await from.make(password, store)
  assert.equal(from.find(madeId), undefined)
  writeFileSync(join(there.dataDir, 'workspace.db'), '') // A damaged disk can leave nothing of it.
  const passes = join(there.dataDir, 'desktop-passes.json')
  writeFileSync(passes, '{}')
  finishRestore(there.dataDir)
  assert.equal(fs.existsSync(passes), false, 'My Cloud would lose what came since, as if the person had deleted it')
  const later = openWorkspace(there)
  assert.deepEqual(later.store.records('automation').all(), [], 'whoever deletes it has it back at each start')
  later.close()
  const files = await readFiles(there)
  assert.deepEqual(new Set(files), new Set(['coffee', 'tea', 'cocoa', 'all is well', 'odd', 'a film'.repeat(100)]))

  const { take, list } = createBotFiles(there)
  const [sha256, expect] = [hash('sha256', 'again'), hash('sha256', 'all is well')]
  assert.equal(take({ path: report, size: 5, sha256, offset: 0, expect }, Buffer.from('again')), 'stored')
  assert.equal((await list()).find(({ path }) => path === report)?.sha256, sha256)

  // Copied from an encrypted disk to this one, which takes the whole name: it stays one file.
  const title = `${'Отчёт '.repeat(15)}.txt`
  const short = `${'Отчёт '.repeat(9)}~${hash('sha256', title).slice(0, 8)}.txt`
  writeFileSync(join(there.dataDir, 'workspaces', bot, short), 'all is well')
  writeFileSync(join(there.dataDir, 'workspaces/.long-names.json'), JSON.stringify({ [short]: title }))
  const copied = `workspaces/${bot}/${title}`
  assert.equal(take({ path: copied, size: 5, sha256, offset: 0, expect }, Buffer.from('again')), 'stored')
  const known = (await list()).filter(({ path }) => path === copied)
  assert.deepEqual(known, [{ path: copied, size: 5, sha256 }])
  // The bot makes one of that name, too.
  writeFileSync(join(there.dataDir, copied), 'new')
  const names = (await list()).map(({ path }) => path)
  assert.equal(new Set(names).size, names.length)

  // As long as a disk takes it, into a bot's folder that the person keeps on another one.
  const otherDisk = mkdtempSync('/dev/shm/bot-')
  t.after(() => rmSync(otherDisk, { recursive: true }))
  symlinkSync(otherDisk, join(there.dataDir, 'workspaces/afar'))
  const long = `workspaces/afar/${'x'.repeat(255)}`
  assert.equal(take({ path: long, size: 5, sha256, offset: 0 }, Buffer.from('again')), 'stored')
})

test('a power cut takes nothing that was told as kept, a second of the rest, and no server’s name for itself', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'power-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const dataDir = join(folder, 'next')
  mkdirSync(dataDir)
  await using file = await open(folder)
  const flush = (fd: number) => copyFileSync(`/proc/self/fd/${fd}`, join(dataDir, 'workspace.db-wal'))
  let flushing = Promise.withResolvers<void>()
  let isFull = false
  t.mock.method(Object.getPrototypeOf(file), 'datasync', async function (this: FileHandle) {
    if (isFull) throw Object.assign(new Error('full'), { code: 'ENOSPC' })
    flush(this.fd)
    flushing.resolve()
    await new Promise((done) => setImmediate(done))
  })
  const atOnce = t.mock.method(fs, 'fdatasyncSync', flush)
  const names = t.mock.method(fs, 'fsyncSync', (fd: number) => {
    if (fs.fstatSync(fd).isDirectory()) copyFileSync(join(folder, 'config.json'), join(dataDir, 'config.json'))
  })
  syncBuiltinESMExports()
  t.after(() => {
    atOnce.mock.restore()
    names.mock.restore()
    syncBuiltinESMExports()
  })
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const before = openWorkspace({ ...needs, dataDir: folder })
  t.after(before.close)
  const isKept = (...names: string[]) => {
    copyFileSync(join(folder, 'workspace.db'), join(dataDir, 'workspace.db'))
    const after = openWorkspace({ ...needs, dataDir })
    const found = after.bots.all().map(({ name }) => name)
    after.close()
    assert.deepEqual(found, names)
  }
  before.bots.add({ name: 'Ada' })
  t.mock.timers.tick(1000)
  await flushing.promise
  isKept('Ada')

  flushing = Promise.withResolvers()
  before.bots.add({ name: 'Ben' })
  const toldOfBen = before.store.settled()
  await flushing.promise
  before.bots.add({ name: 'Cleo' })
  await before.store.settled()
  isKept('Ada', 'Ben', 'Cleo')
  await toldOfBen

  before.bots.add({ name: 'Dora' })
  before.store.settleNow()
  isKept('Ada', 'Ben', 'Cleo', 'Dora')

  // What it had no room for once is never in the log there, nor is anything behind it ever read.
  isFull = true
  before.bots.add({ name: 'Eve' })
  await assert.rejects(before.store.settled(), { code: 'ENOSPC' })
  isFull = false
  await before.store.settled()
  rmSync(join(dataDir, 'workspace.db-wal'))
  isKept('Ada', 'Ben', 'Cleo', 'Dora', 'Eve')

  // Where there is no room for it in the file itself, the log keeps what it has, and the file none of that.
  const [path, { exec }] = [join(folder, 'workspace.db'), DatabaseSync.prototype]
  const { size } = fs.statSync(path)
  const noRoom = t.mock.method(DatabaseSync.prototype, 'exec', function (this: DatabaseSync, sql: string) {
    if (!sql.includes('wal_checkpoint')) return exec.call(this, sql)
    fs.appendFileSync(path, 'lost')
    throw Object.assign(new Error('full'), { errcode: 1034 })
  })
  before.store.line('long').add({ id: 'x'.repeat(5e6) })
  const leftInLog = async () => {
    await before.store.settled()
    return fs.statSync(`${path}-wal`).size
  }
  assert.ok((await leftInLog()) > 5e6)
  assert.equal(fs.statSync(path).size, size)
  noRoom.mock.restore()
  before.bots.add({ name: 'Finn' })
  assert.equal(await leftInLog(), 0)

  before.settings.change({ language: 'de' })
  assert.equal(readFileSync(join(dataDir, 'config.json'), 'utf8').includes('de'), true)

  // A new file can be there without its text.
  writeFileSync(join(dataDir, 'environment-id'), '')
  const id = environmentId(dataDir, needs.newId)
  assert.ok(id)
  assert.equal(environmentId(dataDir, needs.newId), id)
})

test('a damaged page costs what was said on it, and damaged settings no more than themselves', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'page-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const before = openWorkspace({ ...needs, dataDir: folder })
  const { id: bot } = before.bots.add({ name: 'Ada', threadId: 'a' })
  const say = ({ chats }: typeof before, text: string, to = 'a') =>
    chats.write(to, { kind: 'text', role: 'user', text })
  before.store.atOnce(() => {
    for (const threadId of ['a', 'deleted']) {
      before.chats.open({ threadId, title: 'Counts', bot })
      for (let at = 0; at < 100; at += 1) say(before, `${at} `.repeat(300), threadId)
    }
  })
  before.chats.remove('deleted')
  // By it, the desktop knows what somebody deleted.
  writeFileSync(join(folder, 'desktop-passes.json'), '{}')
  const [{ id } = { id: '' }] = before.chats.shown('a', 50)
  before.close()
  const file = join(folder, 'workspace.db')
  const bytes = readFileSync(file)
  // Neighbours are mostly damaged together: here also the index, and the page that names the bot.
  const pages = new Set<number>()
  for (const lost of [id, '"Ada"'])
    for (let at = bytes.indexOf(lost); at >= 0; at = bytes.indexOf(lost, at + 1))
      pages.add(Math.floor(at / 4096) * 4096)
  for (const page of pages) bytes.fill('x', page, page + 4096)
  writeFileSync(file, bytes)
  writeFileSync(join(folder, 'config.json'), '{ "language": "de", }')
  // A bad disk mostly says that it can't read a page. SQLite calls both damaged.
  const read = fs.readSync as (...asked: unknown[]) => number
  const reading = t.mock.method(fs, 'readSync', (...asked: unknown[]) => {
    if (pages.has(asked[4] as number)) throw Object.assign(new Error('no sector'), { code: 'EIO' })
    return read(...asked)
  })
  syncBuiltinESMExports()
  t.after(() => {
    reading.mock.restore()
    syncBuiltinESMExports()
  })

  let after = openWorkspace({ ...needs, dataDir: folder })
  t.after(() => after.close())
  const shown = () => after.chats.shown('a', 1000).map(({ text }) => Number.parseInt(text, 10))
  const left = shown().length
  assert.ok(left > 90 && left < 100, `${left} are left`)
  say(after, '100')
  assert.deepEqual([shown()[0], shown().at(-1), after.bots.all().length], [0, 100, 1])
  assert.equal(after.settings.reload().ok, false)
  assert.deepEqual([after.settings.read(), after.settings.change({ language: 'fr' })], [{}, { language: 'fr' }])
  writeFileSync(join(folder, 'config.json'), '{ "language": "fr", "privacy": {} }')
  assert.deepEqual(after.settings.reload(), { ok: true, applied: ['privacy'] })
  assert.deepEqual(after.chats.rows('deleted').newest(1), [])
  // One picture that can't even be looked at, like a link to itself, would keep all bots from moving.
  mkdirSync(join(folder, 'attachments'))
  symlinkSync('lost.png', join(folder, 'attachments/lost.png'))
  assert.equal(after.attachments.size('lost.png'), undefined)
  assert.ok(!fs.existsSync(join(folder, 'desktop-passes.json')))
  const kept = readdirSync(folder).flatMap((name) => name.match(/.*(?=\.kept-)/) ?? [])
  assert.deepEqual(kept.sort(), ['config.json', 'workspace.db'])

  // Nothing else can be read without the first page, which also knows where deleted things still lie.
  after.chats.open({ threadId: 'deleted', title: 'Counts', bot })
  after.store.atOnce(() => {
    for (let at = 0; at < 100; at += 1) say(after, `${at} `.repeat(300), 'deleted')
  })
  after.chats.remove('deleted')
  const whole = shown()
  after.close()
  const db = new DatabaseSync(file)
  // A long text can end in what its last page had before.
  db.exec(`update lines set value = value || char(0) || 'older' where value like '%"100"%'`)
  db.exec('pragma wal_checkpoint(truncate)')
  db.close()
  pages.clear()
  writeFileSync(file, readFileSync(file).fill(0, 0, 4096))
  after = openWorkspace({ ...needs, dataDir: folder })
  assert.deepEqual([shown(), after.chats.rows('deleted').newest(1)], [whole.slice(0, -1), []])
  assert.ok(fs.existsSync(after.store.damagedFile() ?? ''))
  assert.equal(fs.statSync(file).mode & 0o77, 0, 'nobody else reads it')

  // Few of its bytes are enough: how it may be written and read, which pages are unused, and how many tables there are.
  for (const [at, value] of [
    [18, 3],
    [47, 5],
    [35, 200],
    [104, 1],
  ] as const) {
    after.chats.open({ threadId: 'deleted', title: 'Counts', bot })
    for (let more = 0; more < 30; more += 1) say(after, 'gone '.repeat(300), 'deleted')
    after.chats.remove('deleted')
    after.close()
    const bytes = readFileSync(file)
    bytes[at] = value
    writeFileSync(file, bytes)
    after = openWorkspace({ ...needs, dataDir: folder })
    assert.deepEqual([shown(), after.chats.rows('deleted').newest(1)], [whole.slice(0, -1), []], `byte ${at}`)
  }

  after.close()
  writeFileSync(file, '')
  after = openWorkspace({ ...needs, dataDir: folder })
  assert.deepEqual([after.bots.all().length, after.chats.shown('a', 1)], [1, []])

  // It can also be cut short while its newest writes still lie beside it.
  for (const many of [1.1e6, 9000]) say(after, '101 '.repeat(many))
  const newest = readFileSync(`${file}-wal`)
  after.close()
  writeFileSync(file, readFileSync(file).subarray(0, 4096))
  writeFileSync(`${file}-wal`, newest)
  after = openWorkspace({ ...needs, dataDir: folder })
  assert.deepEqual([after.bots.all().length, shown().at(-1)], [1, 101])

  // Nobody has looked at that page since, and now all bots move.
  for (let at = 200; at < 300; at += 1) say(after, `${at} `.repeat(300))
  after.close()
  const old = readFileSync(file)
  const page = Math.floor(old.indexOf('250 250 ') / 4096) * 4096
  writeFileSync(file, old.fill('x', page, page + 4096))
  after = openWorkspace({ ...needs, dataDir: folder })
  const backups = createBackups({ ...needs, dataDir: folder })
  assert.ok(backups.find((await backups.make('twelve letters', after.store)).id))
})

test('bots are there also on a network disk without locks, where each file looks as if somebody had it', async (t) => {
  const dataDir = mkdtempSync(join(tmpdir(), 'share-'))
  t.after(() => rmSync(dataDir, { recursive: true }))
  const before = openWorkspace({ ...needs, dataDir })
  before.bots.add({ name: 'Ada' })
  before.close()

  using taken = new DatabaseSync(join(dataDir, 'workspace.db'))
  taken.exec('pragma locking_mode = exclusive; begin immediate')
  const { statfsSync } = fs
  t.mock.method(fs, 'statfsSync', (path: string) => ({ ...statfsSync(path), type: 0x6969 }))
  const { exec } = DatabaseSync.prototype
  t.mock.method(DatabaseSync.prototype, 'exec', function (this: DatabaseSync, sql: string) {
    if (sql.endsWith('BEGIN EXCLUSIVE')) throw Object.assign(new Error('database is locked'), { errcode: 5 })
    exec.call(this, sql)
  })
  syncBuiltinESMExports()
  const workspace = openWorkspace({ ...needs, dataDir })
  assert.deepEqual(
    workspace.bots.all().map(({ name }) => name),
    ['Ada'],
  )
  const copy = join(dataDir, 'copy.db')
  using other = new DatabaseSync(copy)
  exec.call(other, 'pragma locking_mode = exclusive; begin immediate')
  const copying = workspace.store.copyTo(copy)

  // Such a disk is away now and then, and may leave an empty folder.
  const [path, elsewhere] = [join(dataDir, 'workspace.db'), join(dataDir, 'away')]
  const noAnswer = () => {
    throw Object.assign(new Error('disk I/O error'), { errcode: 8458 })
  }
  t.mock.method(StatementSync.prototype, 'get', noAnswer, { times: 1 })
  assert.equal(workspace.chats.rows('a').get('b'), undefined)
  workspace.bots.add({ name: 'Bob' })
  await copying
  assert.ok(fs.statSync(copy).size, 'no bot would ever leave')
  assert.ok(fs.statSync(`${path}-wal`).size, 'what was written since would be gone with this server')
  fs.renameSync(path, elsewhere)
  const away = t.mock.method(DatabaseSync.prototype, 'prepare', noAnswer)
  for (const _ of 'ab') assert.throws(() => workspace.chats.rows('a').after(0, 1), { code: 'ENOENT' })
  away.mock.restore()
  assert.throws(() => workspace.chats.rows('a').after(0, 1), { code: 'ENOENT' })
  fs.renameSync(elsewhere, path)
  assert.deepEqual([workspace.chats.rows('a').after(0, 1), workspace.store.damagedFile()], [[], undefined])
  workspace.close()
  t.mock.restoreAll()
  syncBuiltinESMExports()
})

test('others are answered while years of conversations and files are read, packed and opened', async (t) => {
  const dataDir = mkdtempSync(join(tmpdir(), 'years-'))
  t.after(() => rmSync(dataDir, { recursive: true }))
  const { store } = openWorkspace({ ...needs, dataDir })
  store.atOnce(() => {
    const said = { kind: 'text', role: 'bot', text: 'All is well. '.repeat(20), at: 1, parent: null }
    for (let at = 0; at < 30_000; at += 1) store.line(`chat:${at % 30}`).add({ ...said, id: `row-${at}` })
  })
  const elsewhere = join(dataDir, 'elsewhere')
  const project = join(elsewhere, 'workspaces/ada/project')
  mkdirSync(project, { recursive: true })
  for (let at = 0; at < 6_000; at += 1) writeFileSync(join(project, `${at}.txt`), 'x')

  /** The longest that nobody was answered, as a part of it all. */
  async function silence(work: () => Promise<unknown>) {
    const begun = performance.now()
    let [longest, last] = [0, begun]
    const look = () => {
      longest = Math.max(longest, performance.now() - last)
      last = performance.now()
    }
    const looks = setInterval(look, 1)
    await work()
    look()
    clearInterval(looks)
    return longest / (last - begun)
  }
  const folder = join(dataDir, 'backups')
  mkdirSync(join(folder, 'killed.opened'), { recursive: true })
  for (const left of ['killed.kivbackup.copy', 'killed.opened/packed.db']) writeFileSync(join(folder, left), 'years')
  const backups = createBackups({ dataDir, newId: () => 'years' })
  assert.deepEqual(readdirSync(folder), [], 'the disk would stay full')
  const works = {
    files: () => createBotFiles({ ...needs, dataDir: elsewhere }).list(),
    packing: () => backups.make('twelve letters', store),
    opening: async () => assert.ok(await backups.open('years', 'twelve letters')),
  }
  for (const [name, work] of Object.entries(works)) {
    const part = await silence(work)
    assert.ok(part < 0.65, `${name}: ${part}`)
  }
  store.close()
})
