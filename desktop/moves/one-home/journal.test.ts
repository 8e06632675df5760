import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createJournal, waitLeft } from './journal.ts'
import { createKeepChoice } from './keep-choice.ts'
import { moveFile } from './move-file.ts'
import { onlyWaits } from './phases.ts'

const cloud = { origin: 'https://ana.example', account: 'ana' }

function place(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'journal-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, 'one-home.json')
  let now = 1_000
  return {
    path,
    folder,
    at: (time: number) => {
      now = time
    },
    open: () => createJournal({ file: moveFile({ path, log() {}, now: () => now }), now: () => now }),
    stored: () => JSON.parse(readFileSync(path, 'utf8')),
  }
}

test('a journal keeps what other versions wrote, and forgets what makes no sense', (t) => {
  const { path, open, stored } = place(t)
  const strange = { startedAt: 'soon', tries: 0, error: 5, failure: { phase: 'dance', count: 2 } }
  const newer = { phoneStopped: true, cloud: { ...cloud, region: 'eu' } }
  writeFileSync(path, JSON.stringify({ v: 1, phase: 'copy', ...strange, ...newer }))
  open().change({ tries: 1 })
  assert.deepEqual(stored(), { v: 1, phase: 'copy', tries: 1, failure: { count: 2 }, ...newer })
  assert.equal(statSync(path).mode & 0o777, 0o600)

  for (const other of [
    { v: 2, phase: 'copy', cloud },
    { v: 1, phase: 'rest', cloud },
    { v: 1, phase: 'copy', cloud: {} },
  ]) {
    writeFileSync(path, JSON.stringify(other))
    assert.equal(open().read(), null)
  }
})

test('a stage is dated when it begins, and the freeze belongs to the wait', (t) => {
  const { open, at } = place(t)
  const journal = open()
  journal.begin({ phase: 'wait', cloud })
  at(2_000)
  assert.equal(journal.change({ phase: 'freeze' }).phaseAt, 1_000)
  assert.equal(journal.change({ phase: 'final' }).phaseAt, 2_000)
})

test('a file that can’t be read is no empty one, and one that makes no sense is kept', (t) => {
  const { path, folder, open } = place(t)
  writeFileSync(path, '{"v":1,')
  const journal = open()
  assert.equal(journal.read(), null)
  journal.begin({ phase: 'copy', cloud })
  const kept = readdirSync(folder).find((name) => name.includes('kept'))
  assert.equal(readFileSync(join(folder, kept ?? ''), 'utf8'), '{"v":1,')

  const file = moveFile({ path: folder, log() {} })
  assert.throws(() => createJournal({ file }).read(), { code: 'EISDIR' })
  assert.throws(() => createKeepChoice({ file }).on(), { code: 'EISDIR' })
})

test('single bots go elsewhere while a move waits, unless some may have a copy where it goes', () => {
  const waits = (about: object) => onlyWaits({ v: 1, phase: 'copy', cloud, ...about }, 1_000)
  assert.equal(waits({ nothingSent: true, retryAt: 2_000 }), true)
  assert.equal(waits({ nothingSent: true, paused: true }), true)
  assert.equal(waits({ nothingSent: true, retryAt: 500 }), false, 'it is at it')
  assert.equal(waits({ retryAt: 2_000 }), false, 'it was sent, or an earlier version began it')
})

test('a wait that is longer than any comes from a wrong clock, and is over', () => {
  const waiting = (phase: 'copy' | 'switch', retryAt: number, hourly?: true) =>
    waitLeft({ v: 1, phase, cloud, retryAt, hourly }, 0)
  const hour = 3_600_000
  assert.deepEqual(
    [waiting('copy', hour), waiting('copy', 2 * hour), waiting('copy', 12 * hour, true), waiting('switch', hour)],
    [hour, 0, 12 * hour, 0],
  )
})
