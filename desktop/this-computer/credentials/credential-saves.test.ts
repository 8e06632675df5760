import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, beforeEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { localOnly, setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { ownerToken } from '../server-child/desktop-mutation-token.ts'
import { createServerFetch } from '../server-child/server-fetch.ts'
import { createCredentialDocument } from './credential-document.ts'
import { createWorkspaceCredentialSave, credentialSaveError } from './credential-saves.ts'
import { createSecureCredentialStore } from './secure-credential-store.ts'
import { phoneKeyCredential, serveCredentialSaves } from './serve-credential-saves.ts'

const requests: unknown[] = []
let answer: { status: number; body: string } | 'never'
const server = createServer(async (request, response) => {
  let body = ''
  for await (const chunk of request) body += chunk
  requests.push([request.method, request.url, request.headers['x-marlzelk-desktop-owner'], JSON.parse(body)])
  if (answer !== 'never') response.writeHead(answer.status).end(answer.body)
})
let folder: string

before(() => new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening)))
after(() => {
  server.closeAllConnections()
  server.close()
})
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'credentials-'))
  requests.length = 0
  answer = { status: 200, body: '{"saved":true}' }
})

async function launch({ packaged = true, ready = true, timeLimit = new AbortController().signal } = {}) {
  const desktop = createMemoryShell({ folder })
  const { secrets, hub } = desktop.shell
  const { port } = server.address() as AddressInfo
  const events: string[] = []
  const proc = packaged ? desktop.shell.startChild('server', { name: 'server', env: {} }) : undefined
  const local = { port, ready, proc, conflictOnly: false, stuck: false }
  const store = createSecureCredentialStore({ folder, secrets, log: assert.fail })
  const changed = () => events.push('changed')
  const keys = createCredentialDocument({ store, packaged, defaultDir: folder, changed, log: assert.fail })
  const save = createWorkspaceCredentialSave({
    packaged,
    server: local,
    toServer: createServerFetch({ server: local, packaged }),
    available: store.available,
    update: keys.updateSecureCredentialDocument,
    connectedAppsKeyCleared: () => events.push('connected apps'),
    t: englishText.t,
    timeLimit: () => timeLimit,
  })
  const saveFromPhone = serveCredentialSaves({ hub, guard: localOnly, save })
  setLocalOrigin('http://127.0.0.1:8799')
  const page = desktop.inside(await desktop.openPage('http://127.0.0.1:8799/'))
  const set = (...values: unknown[]) => page.call('credential:set', ...values)
  if (packaged) await assert.rejects(set('openaiApiKey', 'k'), /Secure credentials are not ready/)
  await keys.open(await store.loadSecureCredentials())
  const token = proc && ownerToken(proc)
  return { ...keys, desktop, set, saveFromPhone, events, token }
}

test('a key goes into the encrypted file and to the server, and an empty text clears it', async () => {
  const { set, events, token } = await launch()
  assert.deepEqual(await set('openaiApiKey', ' k1 '), { saved: true })
  await set('composioApiKey', 'ak_1')
  await set('composioApiKey', ' ')
  await set('anthropicApiKey', 'a', { everyClaudeBot: false, more: 1 })
  answer = { status: 200, body: 'fine' }
  assert.equal(await set('anthropicApiKey', 'a', { everyClaudeBot: true }), null)
  const put = (body: object) => ['PUT', '/api/config?secretStorage=external', token, body]
  assert.deepEqual(requests, [
    put({ openai: { key: 'k1' } }),
    put({ composio: { apiKey: 'ak_1' } }),
    put({ composio: { apiKey: '' } }),
    put({ anthropic: { key: 'a', everyClaudeBot: false } }),
    put({ anthropic: { key: 'a' } }),
  ])
  assert.equal(events.filter((event) => event === 'connected apps').length, 1)
  assert.deepEqual((await launch()).read(), { openaiApiKey: 'k1', anthropicApiKey: 'a' })
})

test('a key that the server doesn’t take leaves everything as it was', async () => {
  const { set, read } = await launch()
  await set('openaiApiKey', 'k1')
  const fails = "Error invoking remote method 'credential:set': "

  answer = { status: 400, body: '{"code":"key_rejected","error":"No."}' }
  await assert.rejects(set('openaiApiKey', 'k2'), { message: `${fails}KeyRejected: No.` })
  answer = { status: 503, body: '' }
  await assert.rejects(set('openaiApiKey', ''), { message: `${fails}Error: Could not save credential (HTTP 503)` })

  assert.deepEqual(read(), { openaiApiKey: 'k1' })
  const restarting = await launch({ ready: false })
  await assert.rejects(restarting.set('openaiApiKey', 'k2'), /Error: The embedded bot server is unavailable$/)
  assert.deepEqual((await launch()).read(), { openaiApiKey: 'k1' })
})

test('a key never goes to another program that has taken the server’s port', async () => {
  const { set, read, desktop } = await launch()
  const [child] = desktop.seen.children
  if (child) child.listening = false
  await assert.rejects(set('openaiApiKey', 'k1'), /not running/)
  assert.deepEqual([requests, read()], [[], {}])
})

test('a server that never answers holds other saves up only for a time', async () => {
  const limit = new AbortController()
  const { set, read } = await launch({ timeLimit: limit.signal })
  answer = 'never'
  const silent = set('openaiApiKey', 'k1')
  const next = set('openaiApiKey', 'k2')
  while (requests.length === 0) await new Promise((done) => setImmediate(done))
  limit.abort()
  await assert.rejects(silent, /Error: This operation was aborted$/)
  await assert.rejects(next, /Error: This operation was aborted$/)
  assert.deepEqual([read(), (await launch()).read()], [{}, {}])
})

test('what can’t be saved is refused before anything happens', async () => {
  const { set, desktop } = await launch()
  const cases = [['constructor', 'k'], ['boatSignIn', 'k'], ['openaiApiKey', 7], ['openaiApiKey', 'k\0'], ['xaiApiKey']]
  for (const values of cases) await assert.rejects(set(...values), /Error: Unsupported credential$/)
  desktop.system.setKeyring('locked')
  await assert.rejects(set('openaiApiKey', 'k'), /Error: The operating-system credential store is unavailable$/)
  desktop.system.setKeyring('refused')
  await assert.rejects(set('openaiApiKey', 'k'), /Error: Your keyring is locked, so the key was not saved\./)
  assert.deepEqual(requests, [])
})

test('a server in development keeps its keys itself', async () => {
  const { set, read } = await launch({ packaged: false })
  await set('openaiApiKey', 'k1')
  assert.deepEqual([requests, read()], [[['PUT', '/api/config', undefined, { openai: { key: 'k1' } }]], {}])
})

test('a phone can save a provider’s key and nothing else', async () => {
  const { saveFromPhone, read } = await launch()
  assert.deepEqual(await saveFromPhone({ openai: { key: 'k1' } }), { status: 200, body: { saved: true } })
  answer = { status: 400, body: '{"code":"key_rejected","error":"No."}' }
  assert.deepEqual(await saveFromPhone({ openai: { key: 'k2' } }), { status: 400, body: { error: 'No.' } })
  const { status } = (await saveFromPhone({ openaiCompat: { key: 'k' } })) as { status: number }
  assert.deepEqual([status, read()], [403, { openaiApiKey: 'k1' }])

  const anthropic = phoneKeyCredential({ anthropic: { key: 'a', everyClaudeBot: false } })
  assert.deepEqual(anthropic, { name: 'anthropicApiKey', value: 'a', options: { everyClaudeBot: false } })
  const others: unknown[] = [
    { openai: { key: 'k' }, xai: { key: 'k' } },
    { openai: { key: 'k', url: 'u' } },
    { openai: { key: 'k', everyClaudeBot: false } },
    { anthropic: { key: 'k', everyClaudeBot: 'no' } },
    { openai: {} },
    { constructor: { key: 'k' } },
    {},
    null,
    'openai',
  ]
  for (const patch of others) assert.equal(phoneKeyCredential(patch), null, JSON.stringify(patch))
})

test('a refusal that the desktop knows is told in the person’s language', () => {
  const t = (key: string) => `translated ${key}`
  const [errorKey, key] = ['serverError.decider.accountRequired', 'native.decider.accountRequired']
  const english = englishText.t(key)
  const cases = [
    { body: { errorKey, error: english }, message: `translated ${key}`, name: 'Error' },
    { body: { errorKey, error: 'Other words.' }, message: 'Other words.', name: 'Error' },
    { body: { errorKey: 'constructor', error: 'Words.' }, message: 'Words.', name: 'Error' },
    { body: { code: 'KeyRejected' }, message: 'Could not save credential (HTTP 403)', name: 'Error' },
    { body: { code: 'key_rejected', error: 7 }, message: 'Could not save credential (HTTP 403)', name: 'KeyRejected' },
  ]
  for (const { body, message, name } of cases) {
    const error = credentialSaveError(403, body, t)
    assert.deepEqual([error.message, error.name, error.status], [message, name, 403])
  }
})
