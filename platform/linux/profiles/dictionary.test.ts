import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from '../display/test-screen.ts'
import { spellingLanguages } from './dictionary.ts'

test('the system’s dictionary of the person’s language is one of the engine’s from the next start on', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'words-'))
  t.after(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'de_DE.aff'), 'SET UTF-8\n')
  writeFileSync(join(folder, 'de_DE.dic'), '2\nHaus\nWort\n')
  const languages = (locale: string) =>
    spellingLanguages({ folder, locale, source: folder, after: 0, log: assert.fail })
  assert.deepEqual(languages('de-AT'), [])
  await until(() => existsSync(join(folder, 'Dictionaries/de-DE-3-0.bdic')), Boolean)
  assert.deepEqual(languages('de-AT'), ['de'])
  assert.deepEqual(['en-NZ', 'ja', 'C'].flatMap(languages), [], 'nothing that would have to be fetched')
})
