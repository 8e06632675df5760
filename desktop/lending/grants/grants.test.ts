import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createSecrets } from '../../../platform/memory/secrets.ts'
import { settle } from '../../../test/support/made-up-clock.ts'
import type { Grant } from './grant.ts'
import { createGrants } from './grants.ts'

const ID = '6f0c8b1e-7a55-4c6e-9d0e-0d5f3f6a1b2c'
const SECRET = 'ab'.repeat(32)
const old = {
  ...{ id: ID, secret: SECRET, enabled: true, folders: [], terminal: false, computer: false },
  ...{ sessionId: null, environmentId: null, cloud: { accountId: 'ada', origin: 'https://cloud.example' } },
}

function open(t: TestContext, saved?: unknown) {
  const folder = mkdtempSync(join(tmpdir(), 'grants-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, 'data', 'computer-sharing.json')
  mkdirSync(join(folder, 'data'))
  if (saved !== undefined) writeFileSync(path, typeof saved === 'string' ? saved : JSON.stringify(saved))
  const keyring = createSecrets({ folder: () => folder })
  let opened = 0
  return {
    path,
    keyring,
    opened: () => opened,
    start: () =>
      createGrants({
        path,
        secrets: keyring.secrets,
        log() {},
        opened() {
          opened += 1
        },
      }),
    text: () => readFileSync(path, 'utf8'),
  }
}

test('what the person chose before is what counts, whatever became of the file', async (t) => {
  const off = { ...old, enabled: false }
  const stopped = (reason: string) => ({ version: 1, records: { a: { ...off, stopped: { reason, at: 1 } } } })
  const cases: [expected: string, saved: unknown, isKept?: boolean][] = [
    ['lends', undefined],
    ['paused, no commands', '{"version":1,"rec', true],
    ['paused, no commands', '[]', true],
    ['paused, commands', { version: 2, records: { a: old }, automatic: { paused: true, terminal: true } }, true],
    ['lends, commands', { version: 1, automatic: { paused: false, terminalAccount: 'ada' } }],
    // From before Clouds were lent this computer by themselves.
    ['lends', { version: 1, records: { a: old } }],
    ['paused', { version: 1, records: { a: { ...old, internet: false } } }],
    ['paused', { version: 1, records: { a: off } }],
    ['paused', stopped('you')],
    ['lends', stopped('signed-out')],
    ['lends', { version: 1, records: { a: { ...off, cloud: undefined } } }],
  ]
  for (const [expected, saved, isKept = false] of cases) {
    const file = open(t, saved)
    const grants = file.start()
    const commands = { true: ', commands', false: ', no commands' }[String(grants.terminal())] ?? ''
    assert.equal((grants.paused() ? 'paused' : 'lends') + commands, expected, JSON.stringify(saved))
    grants.put('b', old)
    const kept = readdirSync(join(file.path, '..')).filter((name) => name.includes('.kept-'))
    assert.equal(kept.length > 0, isKept, 'another app may still read it')
  }
})

test('a secret is sealed in the file, outlasts a locked keyring, and gives way to a new one when its key is lost', async (t) => {
  const file = open(t, { version: 1, records: { a: old, b: { shape: 'unknown' } } })
  const first = file.start()
  await first.ready
  const { id, secret = '' } = await first.newKey()
  first.put('c', { ...old, id, secret })
  assert.equal(statSync(file.path).mode & 0o777, 0o600)
  assert.deepEqual([file.text().includes(SECRET), file.text().includes(secret)], [false, false])
  assert.deepEqual(JSON.parse(file.text()).records.b, { shape: 'unknown' })
  first.close()

  file.keyring.system.setKeyring('locked')
  const second = file.start()
  await second.ready
  const secrets = () => ['a', 'c'].map((place) => second.grant(place)?.secret)
  assert.deepEqual(secrets(), [undefined, undefined])
  second.chooseTerminal(true)
  file.keyring.system.setKeyring('open')
  await settle()
  assert.deepEqual([...secrets(), file.opened()], [SECRET, secret, 1])
  second.close()

  file.keyring.system.loseKey()
  const third = file.start()
  await third.ready
  const renewed = third.grant('c') as Grant
  assert.match(renewed.secret ?? '', /^[\da-f]{64}$/)
  assert.notEqual(renewed.secret, secret)
  assert.notEqual(renewed.id, id)
  assert.deepEqual(renewed.cloud, old.cloud)
  third.close()
})

test('what can’t be saved changes nothing, but an end and a pause count at once', async (t) => {
  const file = open(t, { version: 1, records: { a: old, b: old }, automatic: { paused: false } })
  const grants = file.start()
  await grants.ready
  const blocked = `${file.path}.${process.pid}.tmp`
  mkdirSync(blocked)
  assert.throws(() => grants.put('a', { ...old, terminal: true }))
  assert.throws(() => grants.chooseTerminal(false))
  assert.deepEqual([grants.grant('a')?.terminal, grants.terminal()], [false, undefined])
  assert.throws(() => grants.end('a', 'signed-out'))
  grants.pause()
  assert.deepEqual([grants.grant('a')?.enabled, grants.paused(), grants.isPauseUnsaved()], [false, true, true])
  assert.equal(existsSync(blocked), true)
  rmSync(blocked, { recursive: true })
  grants.drop('b')
  const { records, automatic } = JSON.parse(file.text())
  assert.deepEqual([Object.keys(records), records.a.enabled, automatic.paused], [['a'], false, true])
  assert.equal(grants.isPauseUnsaved(), false)

  mkdirSync(blocked)
  assert.deepEqual([grants.resume(), grants.paused(), grants.isPauseUnsaved()], [false, true, true])
  rmSync(blocked, { recursive: true })
  assert.deepEqual([grants.resume(), grants.paused(), grants.isPauseUnsaved()], [true, false, false])

  // Whoever hears that a stop wasn't saved tries again.
  grants.put('a', { ...old, id: crypto.randomUUID() })
  mkdirSync(blocked)
  for (const _ of [1, 2]) assert.throws(() => grants.end('a', 'you'))
  rmSync(blocked, { recursive: true })
  grants.end('a', 'you')
  assert.equal(JSON.parse(file.text()).records.a.enabled, false)
})
