import assert from 'node:assert/strict'
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { extensionFlags } from './extension.ts'

test('the engine finds the extension also where the app lies in a folder with a comma', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  const app = mkdtempSync(join(tmpdir(), 'mine, all mine-'))
  t.after(() => {
    for (const one of [folder, app]) rmSync(one, { recursive: true })
  })
  for (const start of ['first', 'next']) {
    for (const flag of extensionFlags(folder, app)) {
      const path = flag.replace(/.*=/, '')
      assert.doesNotMatch(path, /,/)
      assert.equal(realpathSync(path), realpathSync(app), start)
    }
  }
})
