import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { openSyncState } from './sync-state.ts'

const row = { sha256: 'a'.repeat(64), size: 3, mtimeMs: 1.5 }
function freshFile() {
  const folder = mkdtempSync(join(tmpdir(), 'sync-state-'))
  return { folder, file: join(folder, 'files', 'state.db') }
}

test('all that was noted is there again after a restart, to the fraction of a millisecond', (t) => {
  const { folder, file } = freshFile()
  t.after(() => rmSync(folder, { recursive: true }))
  const first = openSyncState(file, { log: assert.fail })
  first.atOnce(() => first.setBase('one', 'a.txt', row))
  first.setPlace('bot', '/home/ana/Documents/Zelk')
  first.setMeta('botdir:zelk', '/home/ana')
  const counts = ['busy', 'busy', 'locked'].map((error) => first.failed('one', 'a.txt', error))
  assert.deepEqual(counts, [1, 2, 3])
  first.failed('one', 'b.txt', 'busy')
  assert.throws(() =>
    first.atOnce(() => {
      first.dropFolder('one')
      throw new Error('the disk is full')
    }),
  )
  first.close()

  const again = openSyncState(file, { log: assert.fail })
  assert.deepEqual([...again.base('one')], [['a.txt', row]])
  assert.deepEqual(again.places(), [{ folder: 'bot', local: '/home/ana/Documents/Zelk' }])
  assert.deepEqual(again.failures(), [{ folderId: 'one', path: 'a.txt', error: 'locked' }])
  again.cleared('one', 'a.txt')
  assert.deepEqual(again.failures(), [])
  again.reset()
  assert.deepEqual([again.base('one').size, again.place('bot'), again.meta('botdir:zelk')], [0, null, null])
  again.close()
})

test('a record that can’t be understood is kept beside the new one; one that is in use is waited for', (t) => {
  const damages = {
    'no database': (file: string) => writeFileSync(file, 'x'.repeat(5_000)),
    'a later form'(file: string) {
      const later = new DatabaseSync(file)
      later.exec('create table base (folder text, name text)')
      later.close()
    },
  }
  for (const [name, damage] of Object.entries(damages)) {
    const { folder, file } = freshFile()
    t.after(() => rmSync(folder, { recursive: true }))
    openSyncState(file, { log: assert.fail }).close()
    rmSync(file)
    damage(file)
    const said: string[] = []
    const state = openSyncState(file, { log: (line) => said.push(line), now: () => 7 })
    assert.equal(state.base('one').size, 0)
    state.close()
    assert.deepEqual(readdirSync(join(folder, 'files')), ['state.db', 'state.db.kept-7'], name)
    assert.equal(said.length, 1)
  }

  const { folder, file } = freshFile()
  t.after(() => rmSync(folder, { recursive: true }))
  openSyncState(file, { log: assert.fail }).close()
  const other = new DatabaseSync(file)
  other.exec('begin exclusive')
  assert.throws(() => openSyncState(file, { log: assert.fail, lockedMs: 10 }), /locked/)
  other.close()
  assert.deepEqual(readdirSync(join(folder, 'files')), ['state.db'])
})
