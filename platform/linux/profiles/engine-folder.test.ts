import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createEngineFolder } from './engine-folder.ts'

test('a session gets its new settings also on a full disk', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const { settle } = createEngineFolder({ folder, log: () => {} })
  settle(undefined, { kept: true, proxy: { server: 'the first one' } })
  const file = join(folder, 'Default', 'Preferences')
  symlinkSync('/dev/full', `${file}.new`)
  settle(undefined, { proxy: { server: 'another' } })
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), { kept: true, proxy: { server: 'another' } })
})
