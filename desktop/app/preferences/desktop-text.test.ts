import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { createDesktopPrefs } from './desktop-prefs.ts'
import { createDesktopText } from './desktop-text.ts'

test('a launch speaks the stored language, else the system’s once it is known', async () => {
  const { shell } = createMemoryShell({ locale: 'pt-BR' })
  const preferences = createDesktopPrefs(jsonFile(join(mkdtempSync(join(tmpdir(), 'words-')), 'prefs.json')))
  const own = createDesktopText(shell.life, preferences)
  assert.equal(own.language(), 'en')
  await shell.life.ready()
  assert.equal(own.language(), 'pt-br')
  preferences.setLanguage('en')
  assert.equal(createDesktopText(shell.life, preferences).language(), 'en')
})
