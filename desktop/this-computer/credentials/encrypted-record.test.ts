import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createEncryptedRecord, unreadableRecord } from './encrypted-record.ts'

function made() {
  const folder = mkdtempSync(join(tmpdir(), 'record-'))
  const file = join(folder, 'own', 'account.bin')
  const keyring = { open: true, refused: false, backend: 'secret_service' as 'secret_service' | 'basic_text' }
  const asked = async () => {
    if (keyring.refused) throw Object.assign(new Error('locked'), { name: 'KeyringLocked' })
  }
  const reversed = (text: string) => [...text].reverse().join('')
  const record = createEncryptedRecord({
    file,
    what: 'sign-in',
    secrets: {
      available: async () => keyring.open,
      backend: async () => keyring.backend,
      encrypt: async (text) => asked().then(() => Buffer.from(reversed(text))),
      async decrypt(bytes) {
        await asked()
        const text = reversed(Buffer.from(bytes).toString())
        return text.startsWith('!') ? Promise.reject(Object.assign(new Error(), { name: 'OtherKey' })) : text
      },
      onChange: () => () => {},
    },
  })
  return { folder, file, keyring, record }
}

test('a record is kept encrypted for its owner alone, and a removal always lands after the save before it', async () => {
  const { file, record } = made()
  assert.equal(await record.read(), null)
  await record.write({ token: 'secret' })
  assert.deepEqual(await record.read(), { token: 'secret' })
  assert.doesNotMatch(readFileSync(file, 'utf8'), /secret/)
  assert.equal(statSync(file).mode & 0o777, 0o600)
  // Left behind by a process that was killed while it saved.
  writeFileSync(`${file}.51.tmp`, 'draft')
  await Promise.all([record.write({ token: 'new' }), record.write(null)])
  assert.deepEqual([await record.read(), readdirSync(join(file, '..'))], [null, []])
})

test('a locked keyring keeps the record and takes none, but lets one be removed', async () => {
  for (const locked of [{ open: false }, { refused: true }, { backend: 'basic_text' as const }]) {
    const { keyring, record } = made()
    await record.write(7)
    Object.assign(keyring, locked)
    await assert.rejects(record.read(), (error) => !unreadableRecord(error) && /Your sign-in could/.test(String(error)))
    await assert.rejects(record.write(8), /Unlock your system keychain/)
    await record.write(null)
    assert.equal(await record.read(), null)
  }
})

test('only a record that can never be read here may go', async () => {
  const cases: [(file: string) => void, boolean][] = [
    [(file) => writeFileSync(file, '!'), true],
    [(file) => writeFileSync(file, 'no json'), true],
    [(file) => writeFileSync(file, 'x'.repeat(65_537)), true],
    [(file) => mkdirSync(file), true],
    [(file) => symlinkSync('/etc/hostname', file), false],
  ]
  for (const [spoil, hopeless] of cases) {
    const { file, record } = made()
    mkdirSync(join(file, '..'))
    spoil(file)
    await assert.rejects(record.read(), (error) => unreadableRecord(error) === hopeless)
  }
})
