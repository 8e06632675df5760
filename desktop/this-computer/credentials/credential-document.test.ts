import assert from 'node:assert/strict'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { Clock } from '../../ground/clock.ts'
import { createCredentialDocument } from './credential-document.ts'
import { credentialEnvironment } from './credential-environment.ts'
import type { CredentialDocument } from './secure-credential-state.ts'
import { createSecureCredentialStore } from './secure-credential-store.ts'

let folder: string
let config: string
let desktop: ReturnType<typeof createMemoryShell>
let lines: string[]

const hasty: Clock = {
  now: () => 0,
  after(ms, run) {
    // No keyring here is slow.
    if (ms < 1_000) setImmediate(run)
    return () => {}
  },
}
const store = (secrets = desktop.shell.secrets) =>
  createSecureCredentialStore({
    folder,
    secrets,
    clock: hasty,
    log: (line) => lines.push(line),
  })
const stored = () => store().loadSecureCredentials()
const settings = () => JSON.parse(readFileSync(config, 'utf8'))

/** The keys after a whole start. */
async function launch({ packaged = true, secrets = desktop.shell.secrets } = {}) {
  const opened = store(secrets)
  const log = (line: string) => lines.push(line)
  const keys = createCredentialDocument({ store: opened, packaged, defaultDir: folder, changed() {}, log })
  await keys.open(await opened.loadSecureCredentials())
  const environment = credentialEnvironment({ read: keys.read, unreadable: opened.unreadable, packaged })
  return { ...keys, environment: environment.give({ port: 1, dataDir: folder }) }
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'credentials-'))
  config = join(folder, 'config.json')
  desktop = createMemoryShell({ folder })
  lines = []
})

test('provider keys leave the settings for the encrypted document, and reach the server from there', async () => {
  await store().saveSecureCredentials({ xaiApiKey: 'kept', openaiApiKey: 'old', metaApiKey: '', assemblyAiApiKey: 'x' })
  const before = {
    groq: { key: ' g ' },
    xai: { key: '  ', model: 'm' },
    openai: { key: 'new' },
    meta: { key: 7 },
    box: ['token'],
    tts: 'key',
    mistral: { key: 'a\0b' },
    other: { key: 'mine' },
  }
  writeFileSync(config, JSON.stringify(before))
  const leftByKilledLaunch = `${config}.77.tmp`
  writeFileSync(leftByKilledLaunch, JSON.stringify(before))
  const { environment } = await launch()
  assert.deepEqual(settings(), { ...before, groq: {}, xai: { model: 'm' }, openai: {} })
  assert.ok(!existsSync(leftByKilledLaunch))
  assert.equal(statSync(config).mode & 0o777, 0o600)
  assert.deepEqual(environment, {
    KIV_CREDENTIAL_STORE: 'ok',
    KIV_GROQ_API_KEY: 'g',
    XAI_API_KEY: 'kept',
    KIV_OPENAI_API_KEY: 'new',
    KIV_BOAT_SIGN_IN: '',
  })
  assert.deepEqual(await stored(), { xaiApiKey: 'kept', openaiApiKey: 'new', metaApiKey: '', groqApiKey: 'g' })
  assert.deepEqual(lines, [])
})

test('a stored key for connected apps beats the one in the settings, which are blanked', async () => {
  const cases = [
    { held: {}, apiKey: ' ak_1 ', after: '', keys: { composioApiKey: 'ak_1' } },
    { held: { composioApiKey: 'ak_0' }, apiKey: 'ak_1', after: '', keys: { composioApiKey: 'ak_0' } },
    { held: {}, apiKey: ' ', after: ' ', keys: {} },
  ]
  for (const { held, apiKey, after, keys } of cases) {
    await store().saveSecureCredentials(held)
    writeFileSync(config, JSON.stringify({ composio: { apiKey, key: 'k', url: 'u', on: true } }))
    const { environment } = await launch()
    assert.deepEqual([settings(), await stored()], [{ composio: { apiKey: after, on: true } }, keys], apiKey)
    assert.equal(environment.COMPOSIO_API_KEY, (keys as CredentialDocument).composioApiKey)
  }
})

test('a key never leaves the settings before it lies encrypted', async () => {
  const text = JSON.stringify({ groq: { key: 'g' }, composio: { apiKey: 'ak_1' }, xai: { key: '' } })
  writeFileSync(config, text)
  desktop.system.setKeyring('locked')
  await launch()
  const refused = 'credential migration failed: The operating-system credential store is unavailable'
  assert.deepEqual([readFileSync(config, 'utf8'), lines.splice(0)], [text, [refused, refused]])

  // The settings can't be written: the next launch finds the same keys again.
  desktop.system.setKeyring('open')
  const inTheWay = `${config}.${process.pid}.tmp`
  mkdirSync(inTheWay)
  assert.equal((await launch()).environment.KIV_GROQ_API_KEY, 'g')
  assert.deepEqual([readFileSync(config, 'utf8'), lines.splice(0).length], [text, 2])
  rmdirSync(inTheWay)
  assert.equal((await launch()).environment.KIV_GROQ_API_KEY, 'g')
  assert.deepEqual(settings(), { groq: {}, composio: { apiKey: '' }, xai: {} })
  assert.deepEqual(lines, [])
})

test('with unreadable keys the settings stay as they are, and nothing can be saved', async () => {
  await store().saveSecureCredentials({ groqApiKey: 'g' })
  desktop.system.loseKey()
  const text = JSON.stringify({ openai: { key: 'o' }, xai: { key: '' }, composio: { apiKey: 'x', url: 'u' } })
  writeFileSync(config, text)
  const { environment, read, updateSecureCredentialDocument } = await launch()
  assert.equal(readFileSync(config, 'utf8'), text)
  assert.deepEqual([read(), environment], [{}, { KIV_CREDENTIAL_STORE: 'unavailable', KIV_BOAT_SIGN_IN: '' }])
  await assert.rejects(
    updateSecureCredentialDocument((keys) => keys),
    /could not be read/,
  )
})

test('no log line quotes damaged settings, and missing ones are no trouble', async () => {
  await launch()
  assert.deepEqual([lines, readdirSync(folder).includes('config.json')], [[], false])
  writeFileSync(config, '{"groq":{"key":secret}}')
  await launch()
  assert.deepEqual([...new Set(lines)], ['credential migration failed: config.json is not valid JSON'])
})

test('a development run leaves the settings alone and its server’s sign-in to the server', async () => {
  const text = JSON.stringify({ groq: { key: 'g' } })
  writeFileSync(config, text)
  const { environment } = await launch({ packaged: false })
  assert.deepEqual([readFileSync(config, 'utf8'), environment], [text, { KIV_CREDENTIAL_STORE: 'ok' }])
})

test('keys in the settings have no launch wait until the person has opened their keyring', async () => {
  const before = { groq: { key: 'g' }, composio: { apiKey: 'c' } }
  writeFileSync(config, JSON.stringify(before))
  let asked = 0
  const encrypt: typeof desktop.shell.secrets.encrypt = async (_, { mayAsk } = { mayAsk: true }) => {
    if (!mayAsk) throw Object.assign(new Error('locked'), { name: 'KeyringLocked' })
    asked += 1
    return new Promise(() => {})
  }
  await launch({ secrets: { ...desktop.shell.secrets, encrypt } })
  assert.deepEqual([settings(), asked], [before, 1])
  await launch()
  assert.deepEqual(settings(), { groq: {}, composio: { apiKey: '' } })
})
