import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  copyFileSync,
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
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { until } from '../display/test-screen.ts'
import { createHomeWithoutKeys } from './home-without-keys.ts'

test('the engine has the person’s home, as it is at each start, but none of their keys', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  t.after(() => rmSync(home, { recursive: true }))
  const text = (...path: string[]) => readFileSync(join(...path), 'utf8')
  const system = { added: join(home, 'none'), trusted: '' }
  const without = createHomeWithoutKeys({ folder: join(home, '.config/engine'), home, system, log: assert.fail })
  symlinkSync(join(home, 'drive'), join(home, 'not there yet'))
  let own = ''
  for (const start of ['first', 'second']) {
    const found = ['.pki/nssdb/cert9.db', '.fonts/font', `Documents/${start}`, start]
    for (const file of [...found, '.pki/nssdb/key4.db']) {
      mkdirSync(join(home, file, '..'), { recursive: true })
      writeFileSync(join(home, file), start)
    }
    own = (await without.environment()).HOME ?? ''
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

test('the engine trusts the authorities that were added to this computer’s, as long as they are, beside the person’s own', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  t.after(() => rmSync(home, { recursive: true }))
  const run = (command: string) => execFileSync('sh', ['-ec', command], { cwd: home, encoding: 'utf8', stdio: 'pipe' })
  const make = (file: string, ca: boolean) =>
    `openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout key -out ${file} -subj /CN=own \
      -addext basicConstraints=critical,CA:${ca}`
  run(`mkdir -p added/office store
    ${make('authority', true)}; ${make('server', false)}; ${make('added/forgotten.crt', true)}
    cat authority server > added/office/both.crt; openssl x509 -in server -outform der -out added/unreadable.crt
    cat added/unreadable.crt added/office/both.crt > trusted; certutil -d sql:store -N --empty-password`)
  // As the engine's, to which nobody gives a password.
  new DatabaseSync(join(home, 'store/key4.db')).exec('DELETE FROM metaData')
  const system = { added: join(home, 'added'), trusted: join(home, 'trusted') }
  const lines: string[] = []
  const log = (line: string) => void lines.push(line)
  const without = createHomeWithoutKeys({ folder: join(home, 'engine'), home, system, log })
  /** What the engine's library finds there. */
  const trusted = async () => {
    const store = join((await without.environment()).HOME ?? '', '.pki/nssdb')
    copyFileSync(join(home, 'store/key4.db'), join(store, 'key4.db'))
    return run(`certutil -d sql:${store} -L`).match(/[CP],,/g)
  }
  for (const start of ['first', 'second', 'after a power cut']) {
    assert.deepEqual((await trusted())?.sort(), ['C,,', 'P,,'], start)
    if (start === 'second') run(': > engine/Home/.pki/nssdb/cert9.db')
  }

  run(`mkdir -p .pki/nssdb; cp store/* .pki/nssdb; certutil -d sql:.pki/nssdb -A -t C,, -n mine -i added/forgotten.crt`)
  assert.deepEqual([(await trusted())?.length, lines], [3, []])
  run('echo damaged > .pki/nssdb/cert9.db')
  assert.equal((await trusted())?.length, 2)
  run(`rm -r .pki; : > trusted`)
  assert.equal(existsSync(join((await without.environment()).HOME ?? '', '.pki/nssdb/cert9.db')), false)
})
