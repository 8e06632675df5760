import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import {
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createEngineFolder } from './engine-folder.ts'

test('a session gets its new settings also on a full disk', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const { settle, settleAll } = createEngineFolder({ folder, log: () => {} })
  settle(undefined, { kept: true, proxy: { server: 'the first one' } })
  const file = join(folder, 'Default', 'Preferences')
  symlinkSync('/dev/full', `${file}.new`)
  settle(undefined, { proxy: { server: 'another' } })
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), { kept: true, proxy: { server: 'another' } })
  symlinkSync('/dev/full', join(folder, 'Local State.new'))
  assert.throws(() => settleAll({}), { code: 'ENOSPC' }, 'a first start says why it ends')
})

test('on a disk without locks the engine can lock what pages store all the same, and again on the disk once that has them', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  t.after(() => rmSync(folder, { recursive: true }))
  for (const hasLocks of [true, false, true]) {
    const { path, lockStored } = createEngineFolder({ folder, hasLocks: () => hasLocks, log: assert.fail })
    lockStored(undefined)
    const lock = join(path(undefined), 'Local Storage/leveldb/LOCK')
    mkdirSync(join(lock, '..'), { recursive: true })
    writeFileSync(lock, '')
    assert.equal(realpathSync(lock).startsWith(folder), hasLocks)
  }
})

test('what nobody needs any more goes: of a partition what its sites had answered, and what the engine of a killed app noted', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'engine-'))
  const before = { ...process.env }
  t.after(() => {
    process.env = before
    rmSync(home, { recursive: true })
  })
  process.env.XDG_CONFIG_HOME = join(home, 'settings')
  process.env.XDG_CACHE_HOME = join(home, 'caches')
  const create = () => createEngineFolder({ folder: join(home, 'settings/engine'), log: () => {} })
  const { settle, path, keep, drop } = create()
  const [one, other, again] = ['persist:one', 'persist:other', 'persist:again'].map((partition) => {
    settle(partition, {})
    const cache = path(partition).replace('settings', 'caches')
    mkdirSync(cache, { recursive: true })
    return cache
  })
  drop('persist:other', { used: true })
  drop('persist:again', { used: true })
  keep('persist:again')
  // No process has that number.
  const notes = '/dev/shm/engine-notes-999999999-x'
  mkdirSync(notes, { recursive: true })
  const anothers = '/dev/shm/engine-notes-999999999-y'
  const isRoot = process.getuid?.() === 0
  if (isRoot) {
    mkdirSync(anothers, { recursive: true })
    chownSync(anothers, 65_534, 65_534)
    t.after(() => rmSync(anothers, { recursive: true }))
  }
  await create().sweep()
  assert.equal(existsSync(notes), false)
  // Who owns a folder could have it lead elsewhere while it is removed.
  assert.equal(existsSync(anothers), isRoot)
  assert.deepEqual(
    [one, other, again].map((cache) => existsSync(`${cache}`)),
    [true, false, true],
  )
})

test('what pages store gets past the system at once while the app runs, where the disk can do that', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const { path, writeThrough } = createEngineFolder({ folder, log: () => {} })
  const storage = join(path('persist:one'), 'Local Storage')
  mkdirSync(storage, { recursive: true })
  const flags = (path: string) => spawnSync('lsattr', ['-d', path], { encoding: 'utf8' }).stdout?.split(' ')[0]
  for (const [on, sign] of [
    [true, '+S'],
    [false, '-S'],
  ] as const) {
    await writeThrough(on)
    spawnSync('chattr', [sign, folder])
    assert.equal(flags(storage), flags(folder))
  }
})
