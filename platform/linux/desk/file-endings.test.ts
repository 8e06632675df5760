import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { endingsOf } from './file-endings.ts'

test('kinds of files become endings, and what nobody knows hides no file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kinds-'))
  const list = join(folder, 'globs')
  writeFileSync(
    list,
    '# comment\n50:image/png:*.png\n50:image/jpeg:*.JPG\n50:text/x-make:makefile\n50:text/csv:*.csv\n',
  )
  for (const [accept, endings] of [
    ['', []],
    ['.Txt, .md', ['.txt', '.md']],
    ['image/*,.csv', ['.csv', '.png', '.jpg']],
    ['text/csv', ['.csv']],
    ['image/*, application/x-own', []],
    ['*/*', []],
    ['image/*,'.repeat(2000), []],
  ] as const)
    assert.deepEqual(await endingsOf(accept, list), endings, accept)
  assert.deepEqual(await endingsOf('image/png', join(folder, 'none')), [])
  rmSync(folder, { recursive: true })
})
