import assert from 'node:assert/strict'
import { test } from 'node:test'
import { accountName } from './account-name.ts'
import { commandOutput } from './command-output.ts'

const named = (comment: string, { platform = 'linux' as NodeJS.Platform, uid = 1000 } = {}) =>
  accountName({
    platform,
    user: () => ({ username: 'ana7', uid }),
    run: async (program) =>
      program === 'getent' ? `ana7:x:1000:1000:${comment}:/home/ana7:/bin/sh\n` : `${comment}\n`,
  })

test('only what looks like a person’s name is offered', async () => {
  assert.equal(await named('Ana Souza,Room 4,555'), 'Ana Souza')
  assert.equal(await named('Ana Souza', { platform: 'darwin' }), 'Ana Souza')
  assert.equal(await named('ã'.repeat(120)), 'ã'.repeat(100))
  for (const none of ['', ',Room 4', 'Administrator', 'ROOT', 'Ana 2', 'ana@example.com', 'ANA7'])
    assert.equal(await named(none), null, none)
  assert.equal(await named('Ana Souza', { uid: -1 }), null)
  assert.equal(await named('Ana Souza', { platform: 'win32' }), null)
  const unlisted = () => {
    throw new Error('no such user')
  }
  assert.equal(await accountName({ user: unlisted, run: assert.fail }), null)
})

test('a program that fails or is missing prints nothing', async () => {
  assert.equal(await commandOutput('/bin/echo', ['hello']), 'hello\n')
  assert.equal(await commandOutput('/bin/sh', ['-c', 'echo half; exit 1']), '')
  assert.equal(await commandOutput('/no/such/program', []), '')
})
