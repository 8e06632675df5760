import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { CredentialDocument } from './secure-credential-state.ts'
import { createSecureCredentialStore } from './secure-credential-store.ts'

let folder: string
let file: string
let desktop: ReturnType<typeof createMemoryShell>
let lines: string[]

/** The store of a new launch. */
const launch = (more: Partial<Parameters<typeof createSecureCredentialStore>[0]> = {}) =>
  createSecureCredentialStore({ folder, secrets: desktop.shell.secrets, log: (line) => lines.push(line), ...more })

/** Reads as a new launch does. Answers the document, the store, and how long it waited between its tries. */
async function read(more: Parameters<typeof launch>[0] = {}) {
  const clock = createMadeUpClock()
  const store = launch({ clock, ...more })
  const waits: number[] = []
  let document: CredentialDocument | undefined
  void store.loadSecureCredentials().then((found) => {
    document = found
  })
  while (!document) {
    // The launch's own limit is no pause between tries.
    const next = clock.waits().find((ms) => ms < 1_000)
    if (next) waits.push(next)
    await clock.pass(next ?? 0)
  }
  return { document, store, waits }
}

beforeEach(() => {
  folder = join(mkdtempSync(join(tmpdir(), 'credentials-')), 'data')
  file = join(folder, 'credentials.bin')
  desktop = createMemoryShell({ folder })
  lines = []
})

test('keys survive a restart, encrypted, in a file of their owner alone', async () => {
  const first = launch()
  desktop.system.setKeyring('locked')
  assert.deepEqual(await first.loadSecureCredentials(), {}, 'a first launch needs no keyring')
  assert.equal(first.unreadable(), false)
  await assert.rejects(first.saveSecureCredentials({}), {
    message: 'The operating-system credential store is unavailable',
  })
  desktop.system.setKeyring('open')
  await first.saveSecureCredentials({ openaiApiKey: 'k1' })
  assert.deepEqual(await launch().loadSecureCredentials(), { openaiApiKey: 'k1' })
  assert.ok(!readFileSync(file).includes('k1'))
  assert.equal(statSync(file).mode & 0o777, 0o600)
})

test('a keyring that comes a little late is waited for', async () => {
  await launch().saveSecureCredentials({ a: 1 })
  let asked = 0
  const secrets = { ...desktop.shell.secrets, available: async () => ++asked > 3 }
  const { document, waits } = await read({ secrets })
  assert.deepEqual([document, waits], [{ a: 1 }, [100, 200, 400]])
})

test('a keyring that waits for its person holds up the launch for seconds; when it opens, the keys are there and can be saved', async () => {
  await launch().saveSecureCredentials({ a: 1 })
  const clock = createMadeUpClock()
  const { promise: limit, resolve: endWait } = Promise.withResolvers<void>()
  const { secrets } = desktop.shell
  desktop.system.setKeyring('refused')
  let tries = 0
  async function decrypt(bytes: Uint8Array) {
    tries += 1
    await limit
    return secrets.decrypt(bytes)
  }
  const store = launch({ clock, secrets: { ...secrets, decrypt } })
  const loading = store.loadSecureCredentials()
  await clock.pass(3_000)
  assert.deepEqual([await loading, store.unreadable()], [{}, true])
  await assert.rejects(store.saveSecureCredentials({ b: 2 }), { name: 'KeyringLocked' })

  const late = store.readLate()
  endWait()
  // Each of the launch's own tries, and one more.
  while (tries < 6) await clock.pass(1_000)
  await clock.pass(60_000)
  assert.deepEqual([tries, clock.waits(), store.unreadable()], [6, [], true])
  await assert.rejects(store.saveSecureCredentials({ b: 2 }), { name: 'KeyringLocked' })
  desktop.system.setKeyring('open')
  assert.deepEqual(await late, { a: 1 })
  await store.saveSecureCredentials({ a: 1, b: 2 })
  assert.deepEqual(await launch().loadSecureCredentials(), { a: 1, b: 2 })
})

test('keys in a keyring that stays locked keep nobody from saving others, and join these once it opens', async () => {
  const { secrets } = desktop.shell
  await launch().saveSecureCredentials({ a: 'old', b: 'old' })
  const old = readFileSync(file)
  let isLocked = true
  /** Another keyring than that one encrypts by now. */
  async function decrypt(bytes: Uint8Array) {
    if (isLocked && old.equals(bytes)) throw Object.assign(new Error('locked'), { name: 'KeyringLocked' })
    return secrets.decrypt(bytes)
  }
  const { document, store } = await read({ secrets: { ...secrets, decrypt } })
  assert.deepEqual(document, {})
  const late = store.readLate()
  await store.saveSecureCredentials({ b: 'new' })
  await store.saveSecureCredentials({ b: 'newer' })
  assert.deepEqual((await read({ secrets: { ...secrets, decrypt } })).document, { b: 'newer' })
  isLocked = false
  for (const _ of [1, 2]) assert.deepEqual((await read()).document, { a: 'old', b: 'newer' })
  desktop.system.setKeyring('open')
  assert.equal(await late, undefined, 'what was saved since stands')
})

test('keys that can’t be read are kept: the launch has none and writes none', async () => {
  const { secrets } = desktop.shell
  const notReadable = 'the credential store is not readable'
  const cases = [
    { text: '{"a":1}', keyring: 'locked', tries: 5, error: 'the operating-system credential store is unavailable' },
    { text: '{"a":1}', keyring: 'lost', tries: 5, error: 'Unsupported state or unable to authenticate data' },
    { text: '[]', tries: 1, error: notReadable },
    { text: 'null', tries: 1, error: notReadable },
    { text: '{"a', tries: 1, error: notReadable },
  ]
  for (const { text, keyring, tries, error } of cases) {
    await launch().saveSecureCredentials({})
    writeFileSync(file, await secrets.encrypt(text))
    const before = readFileSync(file)
    if (keyring === 'locked') desktop.system.setKeyring('locked')
    if (keyring === 'lost') desktop.system.loseKey()
    const { document, store, waits } = await read()
    assert.deepEqual([document, store.unreadable(), waits.length + 1], [{}, true, tries], text)
    assert.deepEqual(lines.splice(0), [
      `credential store unreadable after retries (${error}); saved keys are not loaded this launch`,
    ])
    desktop.system.setKeyring('open')
    await assert.rejects(store.saveSecureCredentials({ b: 2 }), {
      message: 'The operating-system credential store could not be read this launch',
    })
    assert.deepEqual(readFileSync(file), before)
  }
})

test('a folder that can’t be looked into doesn’t count as a first launch', async () => {
  await launch().saveSecureCredentials({})
  const { store } = await read({ folder: file })
  assert.equal(store.unreadable(), true)
})

test('whatever ends a save, and wherever, the next launch has the old keys or the new ones, and no drafts', async () => {
  const steps = ['makeFolder', 'write', 'confirm', 'rename', 'keepNames'] as const
  for (const step of steps) {
    for (const end of ['fails', 'is killed']) {
      await launch().saveSecureCredentials({ key: 'old' })
      const { promise: reached, resolve: reach } = Promise.withResolvers<void>()
      const ending = async (path = '') => {
        if (step === 'write') writeFileSync(path, 'half')
        reach()
        if (end === 'fails') throw new Error('failure')
        await new Promise(() => {})
      }
      const store = launch({ files: { [step]: ending } })
      const saving = store.saveSecureCredentials({ key: 'new' }, step === 'confirm' ? ending : undefined)
      // The new document is in place by then, and some disks can do no more.
      const replaced = step === 'keepNames'
      if (end === 'fails') await (replaced ? saving : assert.rejects(saving, { message: 'failure' }))
      await reached
      assert.deepEqual(await launch().loadSecureCredentials(), { key: replaced ? 'new' : 'old' }, `${step} ${end}`)
      assert.deepEqual(
        readdirSync(folder).filter((name) => name.endsWith('.tmp')),
        [],
      )
    }
  }
})
