import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { chownSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'

test('started as root in somebody’s home, the app is theirs', { skip: process.getuid?.() !== 0 }, (t) => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  t.after(() => rmSync(home, { recursive: true }))
  chownSync(home, 12345, 12346)
  const module = new URL('./home-owner.js', import.meta.url).href
  const script = `import { becomeHomeOwner } from '${module}'
    becomeHomeOwner({ HOME: '${home}' })
    console.log(process.getuid(), process.getgid(), ...process.getgroups())`
  const said = execFileSync(process.execPath, ['--input-type=module', '-e', script], { encoding: 'utf8' })
  assert.equal(said, '12345 12346 12346\n')
})
