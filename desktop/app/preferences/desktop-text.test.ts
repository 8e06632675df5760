import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { createDesktopPrefs } from './desktop-prefs.ts'
import { createDesktopText, drawCalmly } from './desktop-text.ts'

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

test('a page that changes the language without end has the menus made anew a few times', async () => {
  const clock = createMadeUpClock()
  let language = 0
  const drawn: number[] = []
  const draw = drawCalmly(() => void drawn.push(language), clock)
  for (language = 1; language < 1000; language += 1) draw()
  await clock.pass(1000)
  assert.deepEqual(drawn, [1, 1000])
})
