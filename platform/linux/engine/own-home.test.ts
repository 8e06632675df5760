import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { homeWithoutKeys } from './own-home.ts'

test('the engine finds what is in the person’s home, also what is new there, but none of their keys', (t) => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  t.after(() => rmSync(home, { recursive: true }))
  const folder = join(home, '.config/engine')
  for (const start of ['first', 'second']) {
    const found = ['.pki/nssdb/cert9.db', '.fonts/font', `.${start}`]
    for (const file of [...found, '.pki/nssdb/key4.db']) {
      mkdirSync(join(home, file, '..'), { recursive: true })
      writeFileSync(join(home, file), start)
    }
    const own = homeWithoutKeys({ folder, home, log: assert.fail }).HOME ?? ''
    for (const file of found) assert.equal(readFileSync(join(own, file), 'utf8'), start)
    assert.equal(existsSync(join(own, '.pki/nssdb/key4.db')), false)
  }
})
