import assert from 'node:assert/strict'
import { test } from 'node:test'
import { accountFullName } from './account-name.ts'

test('only what is plausibly a person’s name greets them', async () => {
  const asked: string[] = []
  const name = (comment: string, { platform = 'linux', uid = 1000 } = {}) =>
    accountFullName({
      platform: platform as NodeJS.Platform,
      user: { username: 'ana', uid },
      run: async (program, values) => {
        asked.push([program, ...values].join(' '))
        return platform === 'darwin' ? `${comment}\n` : `ana:x:1000:1000:${comment}:/home/ana:/bin/sh\n`
      },
    })
  assert.equal(await name('Ana Sousa,Room 5,,'), 'Ana Sousa')
  assert.equal(await name('Ana Sousa', { platform: 'darwin' }), 'Ana Sousa')
  assert.equal((await name('A'.repeat(120)))?.length, 100)
  assert.deepEqual(asked.slice(0, 2), ['getent passwd 1000', '/usr/bin/id -F'])
  for (const nobody of ['', ',,,', 'Administrator', 'ROOT', 'Ana', 'ana@example.org', 'ubuntu24'])
    assert.equal(await name(nobody), null, nobody)
  asked.length = 0
  assert.deepEqual([await name('Ana Sousa', { uid: -1 }), await name('Ana Sousa', { platform: 'win32' })], [null, null])
  assert.deepEqual(asked, [])
})
