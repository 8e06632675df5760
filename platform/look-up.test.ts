import assert from 'node:assert/strict'
import { lookup } from 'node:dns/promises'
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { lookUp } from './look-up.ts'

const find = (host: string, family = 0) =>
  new Promise((settle, fail) =>
    lookUp(host, { all: true, family }, (error, found) => (error ? fail(error) : settle(found))),
  )

test('names are found as the system finds them', async () => {
  for (const name of ['localhost', hostname()]) {
    const expected = await lookup(name, { all: true }).catch(({ code }) => code)
    assert.deepEqual(await find(name).catch(({ code }) => code), expected, name)
  }
  await assert.rejects(find('no..name'), { code: 'ENOTFOUND', syscall: 'getaddrinfo' })
})

test('names that nobody answers for hold up no other', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'names-'))
  const program = join(folder, 'getent')
  const { PATH } = process.env
  t.after(() => {
    process.env.PATH = PATH
    rmSync(folder, { recursive: true })
  })
  writeFileSync(program, `#!/bin/sh\ncase $3 in silent*) exec sleep 2;; esac\necho "192.0.2.1 STREAM $3"\n`)
  chmodSync(program, 0o755)
  process.env.PATH = `${folder}:${PATH}`
  let answered = 0
  for (let n = 0; n < 8; n += 1)
    find(`silent${n}.example`)
      .finally(() => (answered += 1))
      .catch(() => {})
  assert.deepEqual(await find('quick.example'), [{ address: '192.0.2.1', family: 4 }])
  assert.equal(answered, 0)
})
