import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import {
  chmodSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { scanPc } from './scan.ts'
import type { BaseRow } from './sync-state.ts'

const LONG_AGO = new Date(2020, 0, 1)
const none = new Map<string, BaseRow>()

function freshFolder(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'scan-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const put = (path: string, text = path, at = LONG_AGO) => {
    const file = join(folder, path)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
    utimesSync(file, at, at)
    return file
  }
  return { folder, put }
}

test('a folder is listed with links as links, and without what never travels', async (t) => {
  const { folder, put } = freshFolder(t)
  const elsewhere = freshFolder(t)
  put('sub/a.txt')
  put('Thumbs.db')
  put('node_modules/x.js')
  const half = put('.a.txt.kiv-sync-1a2b3c4d')
  linkSync(half, join(folder, 'a.txt'))
  linkSync(put('hard.txt'), join(folder, 'sub/hard-too.txt'))
  symlinkSync('sub/a.txt', join(folder, 'link.txt'))
  symlinkSync('nowhere', join(folder, 'broken'))
  symlinkSync(elsewhere.folder, join(folder, 'linked-dir'))
  put('cafe\u0301.txt')

  let folders: readonly string[] = []
  const { entries, temps, keptDirs } = await scanPc(folder, none, {
    listed(all) {
      folders = all
    },
  })
  const kinds = [...entries].map(([path, entry]) => [path, 'sha256' in entry ? entry.sha256 : Object.keys(entry)[0]])
  assert.deepEqual(kinds, [
    ['a.txt', 'kept'],
    ['broken', 'kept'],
    ['caf\u00e9.txt', hash('sha256', 'cafe\u0301.txt')],
    ['hard.txt', 'kept'],
    ['link.txt', 'kept'],
    ['sub/a.txt', hash('sha256', 'sub/a.txt')],
    ['sub/hard-too.txt', 'kept'],
  ])
  assert.deepEqual(
    temps.map(({ file, landed }) => [file, landed]),
    [[half, true]],
  )
  assert.deepEqual(keptDirs, ['linked-dir'])
  assert.deepEqual(folders, [folder, join(folder, 'sub')])
})

test('only what changed is read, once nobody writes to it any more', async (t) => {
  const { folder, put } = freshFolder(t)
  // From a camera whose clock is ahead: what counts is when it came here.
  put('photo.jpg', 'x', new Date(Date.now() + 86_400_000))
  const now = Date.now() + 5
  const known = lstatSync(put('known.txt'))
  const touched = lstatSync(put('touched.txt'))
  put('young.txt', 'x', new Date(now - 500))
  put('Report.docx')
  put('~$port.docx')
  put('being-written.log')
  put('closed.db')
  const base = new Map([
    ['known.txt', { sha256: 'known', size: known.size, mtimeMs: known.mtimeMs }],
    ['touched.txt', { sha256: 'old', size: touched.size, mtimeMs: touched.mtimeMs - 1 }],
  ])
  const read: string[] = []
  const look = (at: number) =>
    scanPc(folder, base, {
      now: () => at,
      async hash(file) {
        read.push(file.slice(folder.length + 1))
        if (file.endsWith('.log')) writeFileSync(file, 'more')
        if (file.endsWith('.db')) throw new Error('another program has it')
        return 'new'
      },
    })
  const scan = await look(now)
  assert.deepEqual(read, ['being-written.log', 'closed.db', 'touched.txt'])
  const settled = [...scan.entries].flatMap(([path, entry]) => ('sha256' in entry ? [[path, entry.sha256]] : []))
  assert.deepEqual(settled, [
    ['known.txt', 'known'],
    ['touched.txt', 'new'],
  ])
  assert.deepEqual([scan.waiting, [...scan.unreadable]], [5, ['closed.db']])
  assert.ok(Number(scan.againInMs) > 0 && Number(scan.againInMs) <= 1_500, `${scan.againInMs}`)

  read.length = 0
  await look(now + 10_000)
  assert.deepEqual(read, ['being-written.log', 'closed.db', 'photo.jpg', 'touched.txt', 'young.txt'])
  // Somebody set the clock back, and everything seems to come from the future.
  read.length = 0
  await look(now - 86_400_000)
  assert.ok(read.includes('photo.jpg'))
})

test('a folder that can’t be read, or with two names that are one, is not listed at all', async (t) => {
  const { folder, put } = freshFolder(t)
  assert.equal((await scanPc(join(folder, 'nowhere'), none)).entries.size, 0)
  put('a/cafe\u0301.txt')
  put('a/caf\u00e9.txt')
  await assert.rejects(scanPc(folder, none), /"cafe\u0301.txt" and "caf\u00e9.txt" have the same sync name/)

  if (process.getuid?.() === 0) return
  const closed = freshFolder(t)
  closed.put('closed/a.txt')
  chmodSync(join(closed.folder, 'closed'), 0)
  await assert.rejects(scanPc(closed.folder, none), { code: 'EACCES' })
  chmodSync(join(closed.folder, 'closed'), 0o700)
})
