import assert from 'node:assert/strict'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import { type ProbeNeeds, probeServer } from './server-probe.ts'

type Answer = string | (() => Response)

const server = (more?: object) => () => Response.json({ environmentId: 'theirs', ...more })
const refusal =
  (error: unknown = 'pair this device from Remote access settings first') =>
  () =>
    Response.json({ error }, { status: 401 })
const page = () => new Response('<p>')

/** Looks at an address on a network where these origins answer, or fail with the engine's name for why. */
async function probe(address: string, answers: Record<string, Answer>, needs: Partial<ProbeNeeds> = {}) {
  const { shell, web } = createMemoryShell()
  for (const [origin, answer] of Object.entries(answers)) {
    if (typeof answer === 'string') web.fail(origin + DESCRIPTOR, answer)
    else web.reply(origin + DESCRIPTOR, answer)
  }
  const { outcome, ...found } = await probeServer(
    { address },
    {
      fetch: shell.profiles.get().fetch,
      ownEnvironmentId: async () => 'mine',
      tailnet: () => true,
      platform: 'linux',
      ...needs,
    },
  )
  return { ...found, asked: web.requests.map(({ url }) => new URL(url).origin) }
}

const refused = 'ERR_CONNECTION_REFUSED'
const noRoute = 'ERR_ADDRESS_UNREACHABLE'
const nas = 'http://nas:8799'
const mini = 'mini.tail1.ts.net'

test('the first place that answers is the server, under the name it gives itself', async () => {
  const { asked, ...found } = await probe('nas:8799', {
    'https://nas:8799': 'ERR_SSL_PROTOCOL_ERROR',
    [nas]: server({ label: `\u202e My\n NAS ${'x'.repeat(80)}`, version: '0.1.147' }),
  })
  assert.deepEqual(asked, ['https://nas:8799', nas])
  assert.deepEqual(found, {
    origin: nas,
    environmentId: 'theirs',
    label: `My NAS ${'x'.repeat(53)}`,
    version: '0.1.147',
    transport: 'private-http',
    code: null,
    credential: null,
  })
  const nameless = await probe(nas, { [nas]: server({ label: ' ', version: 3 }) })
  assert.deepEqual({ ...nameless }, { ...found, label: 'nas:8799', version: null, asked: [nas] })
})

test('each failure is the one problem that the person can put right', async () => {
  const mac = { platform: 'darwin' } as const
  const off = { tailnet: () => false }
  const cases: [address: string, answer: Answer, needs: Partial<ProbeNeeds>, problem: string, reason?: string][] = [
    [nas, refused, {}, 'unreachable', 'refused'],
    [nas, refused, mac, 'unreachable', 'refused'],
    [nas, 'ERR_CONNECTION_TIMED_OUT', {}, 'unreachable', 'timeout'],
    [nas, noRoute, {}, 'unreachable'],
    [nas, noRoute, mac, 'localNetwork'],
    ['https://pro.example', noRoute, mac, 'unreachable'],
    ['https://pro.example', 'ERR_NAME_NOT_RESOLVED', {}, 'dns'],
    ['https://pro.example', 'ERR_CERT_AUTHORITY_INVALID', {}, 'certificate'],
    ['https://pro.example', page, {}, 'notZelk'],
    ['https://pro.example', server({ environmentId: '' }), {}, 'notZelk'],
    ['https://pro.example', () => Response.json({ environmentId: 'x' }, { status: 404 }), {}, 'notZelk'],
    ['https://pro.example', () => Response.redirect('https://other.example'), {}, 'unreachable'],
    [nas, refusal(), {}, 'desktopApp'],
    [nas, refusal({}), {}, 'notZelk'],
    [`https://${mini}`, refusal(), {}, 'desktopAppTailnet'],
    [`https://${mini}`, noRoute, off, 'tailscaleOff'],
    [`https://${mini}`, 'ERR_NAME_NOT_RESOLVED', {}, 'otherTailnet'],
    [`https://${mini}`, noRoute, mac, 'tailnetBlocked'],
    [`https://${mini}`, noRoute, {}, 'tailnetSilent'],
    [`https://${mini}`, refused, {}, 'tailnetSilent'],
    ['http://100.64.0.1', noRoute, mac, 'tailnetBlocked'],
    ['http://100.64.0.1', noRoute, { ...mac, ...off }, 'localNetwork'],
    ['http://localhost:8799', refused, {}, 'loopback'],
  ]
  for (const [address, answer, needs, problem, reason] of cases) {
    const { asked, ...told } = await probe(address, { [address]: answer }, needs)
    assert.deepEqual(told, { problem, host: new URL(address).host, ...(reason && { reason }) }, `${address} ${problem}`)
  }
  assert.deepEqual(await probe('http://pro.example', {}), { problem: 'publicHttp', host: 'pro.example', asked: [] })
})

test('of several failures the one that says most is told', async () => {
  const ways = [`https://${mini}`, `http://${mini}`, `http://${mini}:8799`] as const
  const certificate = await probe(mini, { [ways[0]]: 'ERR_CERT_DATE_INVALID', [ways[1]]: refused, [ways[2]]: refused })
  assert.deepEqual(certificate, { problem: 'certificate', host: mini, asked: ways })
  const app = await probe('nas:8799', { 'https://nas:8799': refusal(), [nas]: page })
  assert.equal('problem' in app && app.problem, 'desktopApp')
  const shared = await probe(mini, { [ways[0]]: refused, [ways[1]]: refused, [ways[2]]: server() })
  assert.equal('transport' in shared && shared.transport, 'tailscale')
})

test('this computer’s own server is no other place; another one on it is', async () => {
  const here = 'http://127.0.0.1:8799'
  const own = { [here]: server({ environmentId: 'mine' }) }
  assert.deepEqual(await probe(here, own), { problem: 'loopback', host: '127.0.0.1:8799', asked: [here] })
  const unknown = { ownEnvironmentId: () => Promise.reject(new Error('no server')) }
  for (const found of [await probe(here, { [here]: server() }), await probe(here, own, unknown)])
    assert.equal('origin' in found && found.origin, here)
})

test('an answer without end is left, even when it can’t be', async () => {
  for (const [status, length, most] of [
    [401, undefined, 5],
    [401, '10', 5],
    [401, '1000000', 0],
    [200, undefined, 65],
  ] as const) {
    let sent = 0
    let left = false
    const body = new ReadableStream<Uint8Array>(
      {
        pull(stream) {
          sent++
          stream.enqueue(new Uint8Array(1_024).fill(32))
        },
        cancel() {
          left = true
          return new Promise(() => {})
        },
      },
      { highWaterMark: 0 },
    )
    const headers = length ? { 'content-length': length } : undefined
    const told = await probe(nas, {}, { fetch: async () => new Response(body, { status, headers }) })
    assert.deepEqual([told, sent, left], [{ problem: 'notZelk', host: 'nas:8799', asked: [] }, most, true])
  }
})

test('sockets’ own errors are understood, and silence ends', async () => {
  const silent = createServer(() => {}).listen(0, '127.0.0.1')
  await new Promise((listening) => silent.once('listening', listening))
  const { port } = silent.address() as AddressInfo
  // Named, so that the address doesn't read as this computer.
  const real = { fetch: (_: string, init: RequestInit) => fetch(`http://127.0.0.1:${port}`, init) }
  const quick = { ...real, timeLimit: () => AbortSignal.timeout(50) }
  assert.deepEqual(await probe(nas, {}, quick), {
    problem: 'unreachable',
    host: 'nas:8799',
    reason: 'timeout',
    asked: [],
  })
  silent.closeAllConnections()
  await new Promise((closed) => silent.close(closed))
  assert.deepEqual(await probe(nas, {}, real), {
    problem: 'unreachable',
    host: 'nas:8799',
    reason: 'refused',
    asked: [],
  })
})
