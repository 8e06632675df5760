import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { settle } from '../../../test/support/made-up-clock.ts'
import { accountInWorld } from '../../../test/support/signed-in.ts'
import {
  type CredentialDocument,
  createSecureCredentialState,
} from '../../this-computer/credentials/secure-credential-state.ts'
import { brokerAddress, plainAddress } from './broker.ts'
import { createConnectedApps } from './connected-apps.ts'

const OLD = 'a'.repeat(64)

/** This computer beside the hosted service, with what it has saved. */
async function computer(t: TestContext, saved: CredentialDocument = {}, env: NodeJS.ProcessEnv = {}) {
  const { account, hosted, world, clock, signIn } = await accountInWorld(t)
  const writes: CredentialDocument[] = []
  const keys = createSecureCredentialState(saved, async (document, confirm) => {
    await confirm()
    writes.push(document)
  })
  const posted: { access: { url: string; token: string } | null }[] = []
  const lines: string[] = []
  const broker = `${hosted.origin}/api/cloud/connected-apps`
  const apps = createConnectedApps({
    ...keys,
    packaged: true,
    isRemoteClient: () => false,
    env: { KIV_COMPOSIO_BROKER_URL: `${broker}/`, ...env },
    store: { unreadable: () => false, available: async () => true },
    registerByAccount: account.connectedAppsAccess,
    fetch: world.fetch,
    clock,
    server: () => ({ post: (message: never) => posted.push(message) }) as never,
    log: (line) => lines.push(line),
  })
  const asked = () =>
    hosted
      .asked()
      .filter(({ url }) => url.includes('connected-apps'))
      .map(({ method, url }) => `${method} ${url.split('/').at(-1)}`)
  /** Once the server was told what came of it. */
  async function checkedIn() {
    const { length } = posted
    apps.checkIn()
    while (posted.length === length) await settle()
  }
  return { apps, keys, writes, posted, lines, hosted, asked, broker, clock, signIn, checkedIn }
}

test('only a token that the service refuses is replaced, by one that the account brings', async (t) => {
  const { apps, keys, writes, posted, hosted, asked, broker, signIn, checkedIn } = await computer(t, {
    composioBrokerToken: OLD,
    composioInstallationId: 'i0',
    openaiApiKey: 'k',
  })
  await signIn()
  hosted.wish({ wishes: [{ at: 'GET /api/cloud/connected-apps', answer: { status: 500 } }] })
  await checkedIn()
  assert.deepEqual(
    [posted.pop(), writes],
    [{ type: 'marlzelk:managed-composio', access: { url: broker, token: OLD } }, []],
  )

  hosted.wish({})
  // As at a launch: both come at once.
  apps.accountChanged({ account: { id: 'a1', email: '' } })
  await checkedIn()
  await checkedIn()
  const { composioBrokerToken: token, composioInstallationId: id, ...rest } = keys.read()
  assert.match(`${token}`, /^[0-9a-f]{64}$/)
  assert.notEqual(token, OLD)
  assert.notEqual(id, 'i0')
  assert.deepEqual(rest, { openaiApiKey: 'k' })
  assert.deepEqual(posted.at(-1)?.access, { url: broker, token })
  assert.deepEqual([writes.length, asked().filter((one) => one.startsWith('POST'))], [1, ['POST connected-apps']])
  assert.deepEqual(apps.environment.give({ port: 1, dataDir: '' }), {
    KIV_COMPOSIO_BROKER_URL: broker,
    KIV_COMPOSIO_BROKER_TOKEN: token,
  })
})

test('a refused token is gone also where nobody brings another one', async (t) => {
  const { keys, lines, hosted, signIn, checkedIn } = await computer(t, { composioBrokerToken: OLD })
  await checkedIn()
  assert.deepEqual(
    [keys.read(), lines.splice(0)],
    [{}, ['connected-apps registration failed: registration_key_required']],
  )

  await signIn()
  const other = { cloudContractVersion: 1, url: 'https://other.example', installationId: 'i1', token: OLD }
  hosted.wish({ wishes: [{ at: 'POST ', answer: { status: 200, body: other } }] })
  await checkedIn()
  const why = 'the account returned an installation for another service'
  assert.deepEqual([keys.read(), lines], [{}, [`connected-apps registration through the account failed: ${why}`]])
})

test('a service that is out at the sign-in is asked again after an hour, until it gives a token', async (t) => {
  const { apps, keys, posted, hosted, asked, clock, signIn } = await computer(t)
  await signIn()
  const state = { account: { id: 'a1', email: '' } }
  async function told(times: number) {
    apps.accountChanged(state)
    while (posted.length < times) await settle()
  }
  hosted.wish({ wishes: [{ at: 'POST ', answer: { status: 500 } }] })
  await told(1)
  hosted.wish({})
  const { length } = asked()
  await told(1)
  await settle()
  assert.deepEqual([asked().length, keys.read()], [length, {}])

  await clock.pass(3_600_000)
  await told(2)
  assert.match(`${keys.read().composioBrokerToken}`, /^[0-9a-f]{64}$/)
  const whole = asked().length
  await clock.pass(3_600_000)
  await told(2)
  await settle()
  assert.equal(asked().length, whole)
})

test('keys are saved while the service keeps silent, and a key of the person’s own then counts', async (t) => {
  const { apps, keys, posted, hosted, asked, broker, clock, signIn, checkedIn } = await computer(t)
  await signIn()
  hosted.wish({ wishes: [{ at: 'POST /api/cloud/desktop/services', after: 20_000 }] })
  apps.checkIn()
  while (!asked().length) await settle()
  await keys.update((document) => ({ ...document, composioApiKey: 'own' }))
  await clock.pass(20_000)
  while (!posted.length) await settle()
  assert.deepEqual(
    [keys.read(), posted],
    [{ composioApiKey: 'own' }, [{ type: 'marlzelk:managed-composio', access: null }]],
  )

  await keys.update(() => ({ composioApiKey: 'own', composioBrokerToken: OLD }))
  const { length } = asked()
  await checkedIn()
  assert.equal(asked().length, length)
  assert.deepEqual(posted.at(-1)?.access, { url: broker, token: OLD })
})

test('switched off, nothing is asked and the server gets neither address nor token', async (t) => {
  const { apps, asked } = await computer(t, { composioBrokerToken: OLD }, { KIV_COMPOSIO_BROKER: ' OFF ' })
  apps.checkIn()
  await settle()
  assert.deepEqual(asked(), [])
  const given = apps.environment.give({ port: 1, dataDir: '' })
  assert.deepEqual(given, { KIV_COMPOSIO_BROKER_URL: undefined, KIV_COMPOSIO_BROKER_TOKEN: undefined })
})

test('tokens go to an address that nobody else can read along', () => {
  const cases = [
    [' https://apps.example/v//', 'https://apps.example/v'],
    ['https://apps.example/', 'https://apps.example'],
    ['http://127.0.0.1:8080/', 'http://127.0.0.1:8080'],
    ['http://apps.example', ''],
    ['https://me@apps.example', ''],
    ['https://apps.example?a=1', ''],
    ['https://apps.example#a', ''],
    ['apps.example', ''],
  ] as const
  for (const [given, plain] of cases) assert.equal(plainAddress(given), plain, given)
  assert.equal(brokerAddress({ packaged: true, env: { KIV_COMPOSIO_BROKER_URL: 'http://apps.example' } }), '')
})
