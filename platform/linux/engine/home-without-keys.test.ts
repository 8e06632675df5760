import assert from 'node:assert/strict'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from '../display/test-screen.ts'
import { createHomeWithoutKeys } from './home-without-keys.ts'

test('the engine has the person’s home, as it is at each start, but none of their keys', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  t.after(() => rmSync(home, { recursive: true }))
  const text = (...path: string[]) => readFileSync(join(...path), 'utf8')
  const without = createHomeWithoutKeys({ folder: join(home, '.config/engine'), home, log: assert.fail })
  symlinkSync(join(home, 'drive'), join(home, 'not there yet'))
  let own = ''
  for (const start of ['first', 'second']) {
    const found = ['.pki/nssdb/cert9.db', '.fonts/font', `Documents/${start}`, start]
    for (const file of [...found, '.pki/nssdb/key4.db']) {
      mkdirSync(join(home, file, '..'), { recursive: true })
      writeFileSync(join(home, file), start)
    }
    own = without.environment().HOME ?? ''
    for (const file of found) assert.equal(text(own, file), start)
    assert.equal(existsSync(join(own, '.pki/nssdb/key4.db')), false)
    assert(readdirSync(own).includes('not there yet'), start)
    rmSync(join(own, 'Documents'))
    symlinkSync('/home/before/Documents', join(own, 'Documents'))
  }

  writeFileSync(join(home, 'output.pdf'), 'another program’s')
  writeFileSync(join(own, 'output.pdf'), 'printed')
  await until(() => existsSync(join(home, '2 output.pdf')), Boolean)
  assert.deepEqual([text(home, '2 output.pdf'), text(home, 'output.pdf')], ['printed', 'another program’s'])
})
