import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fileName } from './downloads.ts'

test('what a server proposes becomes a name that every disk takes', () => {
  const cases = [
    ['../../notes.txt', 'notes.txt'],
    ['C:\\tasks\\notes.txt', 'notes.txt'],
    ['  ..', 'download'],
    ['a\u202etxt.exe', 'a_txt.exe'],
  ] as const
  for (const [proposed, name] of cases) assert.equal(fileName(proposed), name)

  const long = fileName(`${'あ'.repeat(150)}.txt`)
  assert.match(long, /^あ+\.txt$/)
  assert.ok(Buffer.byteLength(long) <= 200)
})
