import assert from 'node:assert/strict'
import fs, { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { passBetween } from '../../../../test/support/pass-between.ts'
import { readFiles } from '../bot-file.ts'
import { arrivals, keptBoth } from '../kept-both.ts'
import { sendFiles } from './bot-files.ts'
import { fitOn } from './room.ts'

const GIB = 1024 ** 3

const write = (dataDir: string, files: Record<string, string | Uint8Array>) => {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(dataDir, path)), { recursive: true })
    writeFileSync(join(dataDir, path), text)
  }
}
const read = (dataDir: string, path: string) => readFileSync(join(dataDir, path), 'utf8')

/** Both places have the bot b1; only the first has b2. */
async function withBots(t: Parameters<typeof passBetween>[0]) {
  const two = await passBetween(t)
  await two.here.call('POST', '/api/bots', { id: 'b1', name: 'Scout' })
  await two.here.call('POST', '/api/bots', { id: 'b2', name: 'Other' })
  await two.there.call('POST', '/api/bots', { id: 'b1', name: 'Scout' })
  const go = async () => {
    const pass = await two.pass()
    await sendFiles(pass, { clock: two.clock })
    return pass.result
  }
  return { ...two, go }
}

test('a file never goes over the Cloud’s own; what the move put there follows each change', async (t) => {
  const { from, to, go } = await withBots(t)
  write(from.dataDir, {
    'workspaces/b1/notes.md': 'mine',
    'workspaces/b1/notes (PC).md': 'another of mine',
    'workspaces/b1/deep/new.bin': Buffer.alloc(9 * 1024 ** 2, 7),
    'workspaces/b1/empty': '',
    'task-workspaces/b1/t1/Makefile': 'all:',
    'workspaces/b2/stays.md': 'stays',
  })
  write(to.dataDir, { 'workspaces/b1/notes.md': 'theirs' })
  assert.deepEqual((await go()).files, { sent: 5, kept: 1 })
  const there = (path: string) => read(to.dataDir, `workspaces/b1/${path}`)
  assert.equal(there('notes.md'), 'theirs')
  assert.equal(there('notes (PC).md'), 'another of mine')
  assert.equal(there('notes (PC 2).md'), 'mine')
  assert.equal(there('deep/new.bin').length, 9 * 1024 ** 2)
  assert.deepEqual((await go()).files, { sent: 0, kept: 0 })

  write(from.dataDir, { 'workspaces/b1/notes.md': 'mine, later' })
  assert.deepEqual((await go()).files, { sent: 1, kept: 1 })
  assert.equal(there('notes (PC 2).md'), 'mine, later')
  write(to.dataDir, { 'workspaces/b1/notes (PC 2).md': 'changed there' })
  write(from.dataDir, { 'workspaces/b1/notes.md': 'mine, last' })
  await go()
  assert.equal(there('notes (PC 2).md'), 'changed there')
  assert.equal(there('notes (PC 3).md'), 'mine, last')
  assert.deepEqual(readdirSync(join(to.dataDir, 'workspaces')), ['b1'])
})

test('what a bot made elsewhere comes into its folder, and never where a link in that leads', async (t) => {
  const { from, to, go } = await withBots(t)
  // Behind a link of its own, as on another disk.
  write(from.dataDir, {
    'disk/site/run.sh': 'theirs',
    'disk/data/1.csv': '1',
    'disk/plan': '2',
    'disk/roots/new': '3',
    'workspaces/b2/a': '',
  })
  symlinkSync(join(from.dataDir, 'disk'), join(from.dataDir, 'workspaces/b1'))
  write(to.dataDir, {
    'project/index.html': 'mine',
    'workspaces/b1/data': 'old',
    'workspaces/b1/plan/old.md': 'old',
    'workspaces/b1/roots/old': 'old',
  })
  symlinkSync(join(to.dataDir, 'project'), join(to.dataDir, 'workspaces/b1/site'))
  // Root itself may write everywhere.
  const access = t.mock.method(fs, 'accessSync', (path: string) => assert.ok(!path.endsWith('/b1/roots')))
  syncBuiltinESMExports()
  t.after(() => {
    access.mock.restore()
    syncBuiltinESMExports()
  })
  assert.deepEqual((await go()).files, { sent: 4, kept: 1 })
  assert.deepEqual(readdirSync(join(to.dataDir, 'project')), ['index.html'])
  const there = {
    'site/run.sh': 'theirs',
    'site (this computer)/index.html': 'mine',
    'data/1.csv': '1',
    'data (this computer)': 'old',
    'plan (PC)': '2',
    'roots/new': '3',
    'roots (this computer)/old': 'old',
  }
  for (const [path, text] of Object.entries(there)) assert.equal(read(to.dataDir, `workspaces/b1/${path}`), text, path)
})

test('a file goes on where its copy ends; one that can’t grow there fails alone', async (t) => {
  const { from, to, there, go } = await withBots(t)
  const big = Buffer.alloc(20 * 1024 ** 2, 1)
  write(from.dataDir, { 'workspaces/b1/big.bin': big, 'workspaces/b1/small.md': 'small' })
  to.wish({ wishes: [{ at: 'POST /api/cloud-send/files', nth: 2, times: 1, fate: 'lost' }] })
  const cut = await go()
  assert.deepEqual(cut.files, { sent: 1, kept: 0 })
  assert.deepEqual(
    cut.failed.map(({ key, label, final }) => [key, label, final]),
    [['file:workspaces/b1/big.bin', 'big.bin', undefined]],
  )
  const before = to.asked().length
  assert.deepEqual((await go()).files, { sent: 1, kept: 0 })
  const uploads = to
    .asked()
    .slice(before)
    .filter(({ method }) => method === 'POST')
  const offsets = uploads.flatMap(({ url }) => new URL(url, there.origin).searchParams.get('offset') ?? [])
  assert.deepEqual(offsets, ['0', String(16 * 1024 ** 2)])

  write(from.dataDir, { 'workspaces/b1/stuck.md': 'stuck' })
  to.wish({ wishes: [{ at: 'POST /api/cloud-send/files', answer: { status: 200, body: { received: 0 } } }] })
  const asked = to.asked().length
  assert.equal((await go()).failed[0]?.error, 'My Cloud could not take this file.')
  assert.ok(
    to
      .asked()
      .slice(asked)
      .filter(({ url }) => url.includes('stuck')).length <= 4,
  )
})

test('files wait for room: the disk grows, or nothing goes and the person hears why', async (t) => {
  const { from, to, clock, pass } = await withBots(t)
  write(from.dataDir, { 'workspaces/b1/notes.md': 'mine' })
  to.wish({ disk: { freeBytes: 0, volumeBytes: 10 * GIB } })
  const disk = { volumeBytes: 10 * GIB, maxBytes: 50 * GIB }
  const go = async (grown: { supported: boolean; refused?: boolean }, maxBytes = disk.maxBytes) => {
    const asked: number[] = []
    const one = await pass()
    const sending = sendFiles(one, {
      clock,
      room: {
        disk: () => ({ ...disk, maxBytes }),
        async grow(sizeGb) {
          asked.push(sizeGb)
          return grown
        },
      },
    })
    for (let minute = 0; minute < 6; minute += 1) {
      await clock.pass(60_000)
      if (asked.length && grown.supported && !grown.refused && minute === 2) to.wish({ disk: { freeBytes: 10 * GIB } })
    }
    await sending
    return [asked, one.result.files?.sent, one.result.failed[0]?.error]
  }
  const none = "My Cloud does not have enough space for this computer's files."
  assert.deepEqual(await go({ supported: true }, 10 * GIB), [
    [],
    0,
    `${none} Delete some there, or choose a bigger plan.`,
  ])
  assert.deepEqual(await go({ supported: true, refused: true }), [[20], 0, none])
  assert.deepEqual(await go({ supported: false }), [
    [20],
    0,
    "My Cloud could not make room for this computer's files just now. It tries again next time.",
  ])
  assert.deepEqual(await go({ supported: true }), [[20], 1, undefined])
  assert.deepEqual(fitOn({ freeBytes: 2 * GIB }, 15 * GIB, disk), {
    fit: 'grow',
    neededBytes: 16_374_562_816,
    sizeGb: 30,
  })
  assert.deepEqual(fitOn({ freeBytes: 2 * GIB }, 60 * GIB, disk), { fit: 'never' })
})

test('an attachment that the Cloud never takes needs no room there', async (t) => {
  const { here, to, go, pass } = await withBots(t)
  const { body } = await here.upload('/api/attachments', Buffer.from('a film'), 'image/png')
  const name = Object(body).path.replace('attachments/', '')
  await here.call('POST', '/api/bots/b1/messages', { text: 'Look', attachments: [name] })
  to.wish({ disk: { freeBytes: 0, volumeBytes: 10 * GIB } })
  assert.equal((await go()).failed.length, 1)
  const { record } = await pass()
  record.put('missingAttachments', name, 'too big')
  assert.deepEqual((await go()).failed, [])
})

test('a copy beside another file counts as arrived under every name that it may have taken, and under no other', () => {
  const paths = ['b/report.md', 'b/Makefile', 'b/.env', 'b/.env.local']
  const wide = '\u{1F600}'
  for (const label of ['PC', 'Mac/../x', '', 'Ο υπολογιστής', `${'a'.repeat(59)} b`, `${'a'.repeat(59)}𐐀`]) {
    for (const path of paths) {
      for (const number of [1, 2, 11]) {
        const stored = keptBoth(path, label, number).toWellFormed()
        assert.ok(arrivals([{ path: stored, sha256: 's' }])({ path, sha256: 's' }), stored)
      }
    }
  }
  const a = (count: number) => 'a'.repeat(count)
  const foreign = [
    ...[`${a(58)} `, `${a(60)} `, `${a(58)}  `, `${a(58)}\uFFFD`, `${a(60)}\uFFFD`, `${a(29)}\uFFFD${a(30)}`, wide],
    ...['Mac/copy', ' Mac', 'a  b', ''],
  ]
  for (const label of foreign)
    assert.ok(!arrivals([{ path: `b/report (${label}).md`, sha256: 's' }])({ path: 'b/report.md', sha256: 's' }), label)
  assert.equal(keptBoth('workspaces/b1/archive.tar.gz', 'Mac'), 'workspaces/b1/archive.tar (Mac).gz')
  assert.equal(keptBoth('workspaces/b1/.env.local', ''), 'workspaces/b1/.env (this computer).local')
})

test('a listed file that would lie outside of its bot’s folder is left out', () => {
  const paths = [
    'workspaces/b1/../../x',
    'task-workspaces/b1/t1/a/../..',
    'workspaces/b1/a\\..\\..\\x',
    'workspaces/b1/..notes..',
    'workspaces/b1/a..b/c',
  ]
  const listed = readFiles({ files: paths.map((path) => ({ path, size: 1, sha256: 'a'.repeat(64) })) }).files
  assert.deepEqual(
    listed.map(({ path }) => path),
    paths.slice(3),
  )
})
