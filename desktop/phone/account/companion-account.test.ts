import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openTestWorld } from '../../../test/support/test-world.ts'
import {
  type CredentialDocument,
  createSecureCredentialState,
} from '../../this-computer/credentials/secure-credential-state.ts'
import type { ConnectorStatus } from './account-state.ts'
import type { AddressNeed } from './address-need.ts'
import { createCompanionAccountService } from './companion-account.ts'
import { createControlPlaneClient } from './control-plane-client.ts'

const [MINUTE, HOUR, DAY] = [60_000, 3_600_000, 86_400_000]
const email = 'me@example.com'

/** A computer beside the control plane, with a made-up connector. `launch` starts the app anew. */
async function openComputer(t: TestContext) {
  const { world, clock } = await openTestWorld(t)
  const controlPlane = await world.controlPlane()
  const client = createControlPlaneClient({ baseURL: controlPlane.origin, fetch: world.fetch, clock })
  const facts = {
    need: null as AddressNeed,
    isOn: true,
    hasRelay: false,
    connector: 'stopped' as ConnectorStatus,
    /** The next write fails. */
    isFull: false,
  }
  const lines: string[] = []
  const credentials = createSecureCredentialState({ openAiApiKey: 'sk' }, async (document, confirm) => {
    if (facts.isFull && document.managedCompanionEndpointUrl) throw new Error('the disk is full')
    await confirm()
  })
  const launch = ({ onDemand = true } = {}) => {
    const service = createCompanionAccountService({
      client,
      readCredentials: credentials.read,
      updateCredentials: credentials.update,
      identity: { name: 'Attic', platform: 'linux', appVersion: '1.0.0' },
      connector: {
        async start() {
          facts.connector = 'ready'
          return 'ready'
        },
        async stop() {
          facts.connector = 'stopped'
        },
        status: () => facts.connector,
      },
      companionIsOn: () => facts.isOn,
      onDemand,
      managedEndpointNeeded: async () => facts.need,
      relay: { capable: () => facts.hasRelay, legacyDevices: async () => 0 },
      clock,
      random: () => 0.5,
      log: (line) => lines.push(line),
    })
    t.after(service.dispose)
    return service
  }
  const mailed = () =>
    JSON.parse(readFileSync(join(controlPlane.dataDir, 'mail.log'), 'utf8').trim().split('\n').at(-1) ?? '').code
  let from = 0
  return {
    controlPlane,
    clock,
    facts,
    lines,
    launch,
    document: (): CredentialDocument => credentials.read(),
    async signIn(service: ReturnType<typeof launch>, as = email) {
      await service.requestCode(as)
      return service.verifyCode(as, mailed())
    },
    /** What the control plane was asked since the last look, but for its health. */
    asked() {
      const all = controlPlane.asked().map(({ method, url }) => `${method} ${url.replace(/^\/(api\/auth|v1)\//, '')}`)
      const now = all.slice(from).filter((route) => route !== 'GET /healthz')
      from = all.length
      return now
    },
    mailed,
  }
}
const ENDPOINT = 'installations/self/endpoint'

test('signed in, this computer has an address that a page may know, and its secrets that none does', async (t) => {
  const { launch, signIn, document, facts } = await openComputer(t)
  const service = launch()
  const state = await signIn(service, ' Me@Example.COM ')
  const { managedCompanionEndpointUrl: endpoint, ...kept } = document()
  assert.deepEqual(state, { available: true, status: 'ready', email, endpoint })
  assert.equal(facts.connector, 'ready')
  const secrets = [
    kept.companionAccountToken,
    kept.companionInstallationCredential,
    kept.managedCompanionConnectorToken,
  ]
  for (const secret of secrets) assert.ok(secret && !JSON.stringify(state).includes(String(secret)))

  // A sign-out leaves only what was there before, and the name by which this computer is known again.
  assert.deepEqual(await service.signOut(), { available: true, status: 'signed-out' })
  const { companionClientInstanceId, openAiApiKey } = kept
  assert.deepEqual(document(), { companionClientInstanceId, openAiApiKey })
  assert.equal(facts.connector, 'stopped')
})

test('an address that nothing needs is given back hours later, and is the same when a phone is paired again', async (t) => {
  const { launch, signIn, facts, clock, asked, document, lines } = await openComputer(t)
  const first = launch()
  const { endpoint } = await signIn(first)
  first.dispose()
  facts.need = false
  await clock.pass(2 * HOUR)
  const later = launch()
  await later.restore()
  assert.match(lines.at(-1) ?? '', /giving it back in 150 min$/)
  asked()
  await clock.pass(2 * HOUR)
  assert.deepEqual([asked(), document().managedCompanionEndpointUrl], [[], endpoint])
  await clock.pass(HOUR)
  assert.deepEqual([asked(), facts.connector], [[`DELETE ${ENDPOINT}`], 'stopped'])
  assert.deepEqual(await later.state(), { available: true, status: 'ready', email })

  assert.equal((await later.prepare()).endpoint, endpoint)
  assert.deepEqual(asked(), ['GET installations/self', `POST ${ENDPOINT}`])
  // Phones that were away for a month are told of as such.
  facts.need = 'unused'
  await clock.pass(6 * HOUR)
  assert.equal((await later.state()).paused, true)
  // While nobody can tell, it stays.
  await later.prepare()
  facts.need = null
  await clock.pass(3 * DAY)
  assert.equal((await later.state()).endpoint, endpoint)
})

test('a removal that was left half done is finished before a new address is asked for', async (t) => {
  const { launch, signIn, facts, clock, asked, controlPlane, document } = await openComputer(t)
  const service = launch()
  await signIn(service)
  facts.need = false
  const halfDone = { status: 503, body: { error: 'endpoint_cleanup_pending' } }
  controlPlane.wish({ wishes: [{ at: `DELETE /v1/${ENDPOINT}`, answer: halfDone }] })
  await clock.pass(6 * HOUR)
  assert.equal(document().managedCompanionEndpointUrl, undefined)
  controlPlane.wish({})
  asked()
  assert.equal((await service.prepare()).status, 'ready')
  assert.deepEqual(asked(), [`DELETE ${ENDPOINT}`, 'GET installations/self', `POST ${ENDPOINT}`])
})

test('what the control plane can’t do now is tried again when it says, as long as somebody wants it', async (t) => {
  const { launch, signIn, facts, clock, asked, controlPlane } = await openComputer(t)
  const service = launch()
  const full = { status: 503, body: { error: 'endpoint_capacity' }, headers: { 'retry-after': '1500' } }
  controlPlane.wish({ wishes: [{ at: `POST /v1/${ENDPOINT}`, answer: full }] })
  const { status, problem, message } = await signIn(service)
  assert.deepEqual([status, problem], ['error', 'busy'])
  assert.match(
    message ?? '',
    /^Secure HTTPS links are temporarily full\. Try again in 25 minutes.* Reference: [\w-]{36}\.$/,
  )
  asked()
  await clock.pass(25 * MINUTE - 1)
  assert.deepEqual(asked(), [])
  controlPlane.wish({})
  await clock.pass(1)
  assert.deepEqual([asked(), (await service.state()).status], [['GET installations/self', `POST ${ENDPOINT}`], 'ready'])

  facts.need = false
  controlPlane.wish({ wishes: [{ at: 'POST', answer: full }] })
  await clock.pass(6 * HOUR)
  await service.prepare()
  await clock.pass(2 * HOUR)
  asked()
  await clock.pass(DAY)
  assert.deepEqual(asked(), [])
})

test('a sign-out ends access at once, and is finished when the control plane is there again', async (t) => {
  const { launch, signIn, facts, controlPlane, document, asked, mailed } = await openComputer(t)
  const service = launch()
  await signIn(service)
  await controlPlane.stop()
  const { status, problem } = await service.signOut()
  assert.deepEqual([status, problem, facts.connector], ['error', 'unreachable', 'stopped'])
  await controlPlane.start()
  asked()
  await service.prepare()
  assert.deepEqual(asked(), [])
  // Also by whoever signs in to the same account in the middle of it.
  await service.requestCode(email)
  assert.equal((await service.verifyCode(email, mailed())).status, 'signed-out')
  assert.equal(document().companionAccountEmail, undefined)
  assert.equal(controlPlane.installations().all().length, 0)

  await signIn(service)
  await controlPlane.stop()
  await service.signOut()
  await controlPlane.start()
  assert.equal((await launch().restore()).status, 'signed-out')
})

test('an account that the control plane refuses holds this computer no longer than for one try', async (t) => {
  const { launch, signIn, controlPlane, document } = await openComputer(t)
  const service = launch()
  await signIn(service)
  controlPlane.people().refuse(email)
  const first = await service.signOut()
  assert.deepEqual([first.status, first.email], ['error', email])
  assert.match(first.message ?? '', /^Your sign-in expired/)
  assert.deepEqual(await service.signOut(), { available: true, status: 'signed-out' })

  await signIn(service)
  controlPlane.people().refuse(email)
  const next = await signIn(service, 'you@example.com')
  assert.deepEqual([next.status, next.email], ['ready', 'you@example.com'])
  assert.equal(document().companionAccountEmail, 'you@example.com')
})

test('a code that nobody types stops no work, and the account shows again after an hour', async (t) => {
  const { launch, signIn, clock, asked, facts } = await openComputer(t)
  const service = launch()
  const signedIn = await signIn(service)
  facts.need = true
  await service.requestCode('you@example.com')
  await assert.rejects(service.verifyCode('you@example.com', '0000 0000'), { message: /^That code is not valid\./ })
  asked()
  await clock.pass(HOUR - 1)
  assert.equal((await service.state()).status, 'signed-out')
  assert.ok(asked().includes(`GET ${ENDPOINT}`))
  await clock.pass(1)
  assert.deepEqual(await service.state(), signedIn)
})

test('an address that is gone comes back with a new token, and one that only doesn’t answer stays', async (t) => {
  const { launch, signIn, controlPlane, clock, asked, facts, document } = await openComputer(t)
  const service = launch()
  const { endpoint } = await signIn(service)
  facts.need = true
  const token = document().managedCompanionConnectorToken
  facts.connector = 'retrying'
  service.connectorChanged('retrying')
  await clock.pass(0)
  asked()
  // One failure may be the network's. After that, it is looked at ever more rarely.
  const looks: number[] = []
  for (let minute = 0; minute < 60; minute += 1) {
    service.connectorChanged('retrying')
    await clock.pass(0)
    if (asked().includes(`GET ${ENDPOINT}`)) looks.push(minute)
    await clock.pass(1000)
  }
  assert.deepEqual(looks, [0])
  assert.equal(document().managedCompanionConnectorToken, token)

  const [installation] = controlPlane.installations().all()
  controlPlane.installations().change(installation?.id ?? '', { endpoint: undefined })
  await clock.pass(HOUR)
  assert.equal((await service.state()).endpoint, endpoint)
  assert.notEqual(document().managedCompanionConnectorToken, token)
})

test('where phones come by the relay, no address is made, and one that is there ends', async (t) => {
  const { launch, signIn, controlPlane, facts, document, clock, asked } = await openComputer(t)
  const service = launch()
  await signIn(service)
  const refusal = { status: 409, body: { error: 'relay_capable', tunnel: 'retired' } }
  controlPlane.wish({ wishes: [{ at: `POST /v1/${ENDPOINT}`, answer: refusal }] })
  assert.deepEqual(await service.retry(), { available: true, status: 'ready', email, tunnelRetired: true })
  assert.deepEqual([facts.connector, document().managedCompanionConnectorToken], ['stopped', undefined])
  // An old phone that still needs one waits for it.
  facts.need = true
  controlPlane.wish({})
  await clock.pass(15 * MINUTE)
  assert.equal((await service.state()).endpoint?.startsWith('https://'), true)

  facts.hasRelay = true
  facts.need = false
  await service.signOut()
  asked()
  await signIn(service)
  await service.prepare()
  assert.ok(!asked().includes(`POST ${ENDPOINT}`))
})

test('what couldn’t be stored here doesn’t stay open there, and phones keep the address that they know', async (t) => {
  const { launch, signIn, controlPlane, facts } = await openComputer(t)
  const service = launch()
  facts.isFull = true
  const { problem } = await signIn(service)
  assert.equal(problem, 'failed')
  assert.deepEqual(controlPlane.installations().all(), [])
  facts.isFull = false
  const { endpoint } = await service.retry()
  facts.isFull = true
  await service.retry()
  facts.isFull = false
  assert.equal((await service.retry()).endpoint, endpoint)
})

test('a computer without a desktop always has its address, and says so while it has none', async (t) => {
  const { launch, signIn, controlPlane, facts, document, asked } = await openComputer(t)
  const service = launch({ onDemand: false })
  facts.need = false
  const broken = { status: 502, body: { error: 'endpoint_unavailable' } }
  controlPlane.wish({ wishes: [{ at: `POST /v1/${ENDPOINT}`, answer: broken }] })
  assert.equal((await signIn(service)).status, 'error')
  asked()
  const again = launch({ onDemand: false })
  assert.equal((await again.restore()).status, 'error')
  assert.deepEqual(asked(), ['GET installations/self', `POST ${ENDPOINT}`])
  controlPlane.wish({})
  const { status, endpoint } = await again.retry()
  assert.deepEqual([status, endpoint], ['ready', document().managedCompanionEndpointUrl])
})
