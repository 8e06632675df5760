import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { beginLinuxShell } from './begin.ts'

test('pages are told the person’s language, as the desktop has it', () => {
  const home = mkdtempSync(join(tmpdir(), 'begin-'))
  const options = {
    facts: { packaged: true, name: 'App', version: '1' },
    entry: 'app',
    icon: '',
    windowIcon: '',
    command: [],
    args: [],
  }
  const cases: [env: Record<string, string>, language: string][] = [
    [{}, 'en-US'],
    [{ LANG: 'de_AT.UTF-8' }, 'de-AT'],
    [{ LANG: 'de_DE@euro' }, 'de-DE'],
    [{ LANG: 'en_US.UTF-8', LC_MESSAGES: 'fr_FR.UTF-8' }, 'fr-FR'],
    [{ LANG: 'en_US.UTF-8', LANGUAGE: 'pt_BR:pt:en' }, 'pt-BR'],
    [{ LANG: 'C', LANGUAGE: 'pt_BR' }, 'en-US'],
    [{ LANG: 'C.UTF-8' }, 'en-US'],
  ]
  for (const [env, language] of cases) {
    const { life } = beginLinuxShell({ ...options, folder: () => home, env, log() {} })
    assert.equal(life.switches.read('accept-lang'), language)
  }
})
