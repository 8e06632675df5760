import assert from 'node:assert/strict'
import {
  chmodSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { findConnector } from './find-connector.ts'
import type { Guarded } from './guardian.ts'
import { createSecureAddress, type ManagedTunnelState } from './secure-address.ts'
import { removeLeftTokens } from './token-files.ts'

const endpoint = 'https://phones.example'
const token = 'c'.repeat(40)
const target = { pid: process.pid, socketPath: '/tmp/kiv-companion-origin-abc123/origin.sock' }
const served = { endpoint, token, target }

function temporaryFolder(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'secure-address-'))
  t.after(() => rmSync(folder, { recursive: true }))
  return folder
}

/** The address with made-up guardians, of which each notes what it was given and how many run with it. */
function openAddress(t: TestContext, connector: string | undefined = '/connector') {
  const folder = join(temporaryFolder(t), 'tokens')
  const clock = createMadeUpClock()
  const facts = { answer: { app: 'marlzelk' } as object }
  const states: ManagedTunnelState[] = []
  const guardians: { readonly guarded: Guarded; readonly token: string; readonly dies: () => void }[] = []
  let running = 0
  let most = 0
  const address = createSecureAddress({
    connector,
    folder,
    fetch: async () => Response.json(facts.answer),
    startGuardian(guarded) {
      const gone = new AbortController()
      const dies = () => {
        if (!gone.signal.aborted) running -= 1
        gone.abort()
      }
      running += 1
      most = Math.max(most, running)
      guardians.push({ guarded, token: readFileSync(guarded.tokenFile, 'utf8'), dies })
      return { gone: gone.signal, end: async () => dies() }
    },
    changed: (state) => states.push(state),
    clock,
    log: (line) => t.diagnostic(line),
  })
  /** Files are written in real time, which stands still for the clock. */
  async function pass(ms: number, until: () => unknown = () => true) {
    await clock.pass(ms)
    while (!until()) {
      await settle()
      await clock.pass(0)
    }
  }
  return {
    address,
    facts,
    states,
    guardians,
    pass,
    tokens: () => (existsSync(folder) ? readdirSync(folder) : []),
    running: () => running,
    most: () => most,
    is: (status: string) => () => address.state().status === status,
  }
}

test('the address is ready once it leads to this app, and its token is gone by then', async (t) => {
  const { address, guardians, tokens, running, states, pass } = openAddress(t)
  assert.deepEqual(await address.start(served), { status: 'ready', endpoint })
  assert.deepEqual([guardians[0]?.token, tokens()], [token, []])
  assert.ok(!JSON.stringify([states, guardians[0]?.guarded]).includes(token))
  await address.start(served)
  assert.equal(guardians.length, 1)
  // Another companion has another place.
  await address.start({ ...served, target: { ...target, pid: 1 } })
  assert.deepEqual([guardians.length, running()], [2, 1])
  assert.deepEqual(await address.stop(), { status: 'stopped', endpoint })
  await pass(60_000)
  assert.deepEqual([running(), address.state().status], [0, 'stopped'])

  void address.start(served)
  await address.stop()
  assert.equal(guardians.length, 2)

  // The person thinks better of it at once.
  await address.start(served)
  const stopped = address.stop()
  await address.start(served)
  await stopped
  await settle()
  assert.deepEqual([running(), address.state().status], [1, 'ready'])
})

test('whatever else answers there is tried again after 1, 2, 4 … 30 seconds, with one connector at a time', async (t) => {
  const { address, facts, states, pass, is, tokens, most, running } = openAddress(t)
  facts.answer = { app: 'other' }
  void address.start(served)
  const waits: unknown[] = []
  for (let turn = 0; turn < 7; turn += 1) {
    await pass(0, is('starting'))
    while (is('starting')()) await pass(250, () => true)
    const { retryInMs = 0, error } = address.state()
    assert.equal(error, 'The secure connection could not be verified.')
    assert.deepEqual([tokens(), running()], [[], 0])
    waits.push(retryInMs)
    if (turn === 6) facts.answer = { app: 'marlzelk' }
    await pass(retryInMs)
  }
  assert.deepEqual(
    waits,
    [1, 2, 4, 8, 16, 30, 30].map((seconds) => seconds * 1000),
  )
  await pass(0, is('ready'))
  assert.equal(most(), 1)
  assert.equal(states.at(-1)?.status, 'ready')
})

test('a connection that ends, or finds no way back after a sleep, begins anew', async (t) => {
  const { address, facts, guardians, pass, is } = openAddress(t)
  await address.start(served)
  guardians[0]?.dies()
  await pass(0, is('retrying'))
  const stopped = 'The secure connection stopped unexpectedly.'
  assert.deepEqual(address.state(), { status: 'retrying', endpoint, error: stopped, retryInMs: 1000 })
  await pass(1000, is('ready'))

  facts.answer = {}
  address.lookAgain()
  await pass(30_000)
  facts.answer = { app: 'marlzelk' }
  await pass(60_000)
  assert.deepEqual([guardians.length, address.state().status], [2, 'ready'])
  facts.answer = {}
  address.lookAgain()
  await pass(60_000, is('retrying'))
  facts.answer = { app: 'marlzelk' }
  await pass(1000, is('ready'))
  assert.equal(guardians.length, 3)
})

test('without its program, there is no secure address, and nothing tries', async (t) => {
  const { address, guardians, pass } = openAddress(t, '')
  assert.equal((await address.start(served)).status, 'unavailable')
  await pass(3_600_000)
  assert.deepEqual(guardians, [])

  const there = [
    '/r/cloudflared/cloudflared',
    '/a/dist-native/cloudflared/linux-x64/cloudflared',
    '/bin/cloudflared',
    '/mine',
  ]
  const find = (packaged: boolean, env: NodeJS.ProcessEnv, has = there) =>
    findConnector({
      packaged,
      env,
      resources: '/r',
      app: '/a',
      platform: 'linux',
      arch: 'x64',
      exists: (path) => has.includes(path),
    })
  const path = 'here:/bin'
  assert.equal(find(true, { KIV_CLOUDFLARED_PATH: '/mine' }), there[0])
  assert.equal(find(true, { KIV_CLOUDFLARED_PATH: '/mine', KIV_CONTROL_PLANE_URL: '' }), '/mine')
  assert.equal(find(true, { PATH: path }, there.slice(1)), undefined)
  assert.equal(find(false, { KIV_CLOUDFLARED_PATH: 'mine' }), undefined)
  assert.equal(find(false, { PATH: path }), there[1])
  assert.equal(find(false, { Path: path }, ['/bin/cloudflared', 'here/cloudflared']), '/bin/cloudflared')
})

test('a launch removes the tokens of apps that were killed, and nothing else', async (t) => {
  const folder = temporaryFolder(t)
  const id = '0b8f3c52-7d0e-4c2a-9a54-0123456789ab'
  // No process has so high a number.
  const [left, alive] = [`connector-99999999-${id}.token`, `connector-${process.pid}-${id}.token`]
  const open = left.replace('0b8f', '1b8f')
  const link = left.replace('0b8f', '2b8f')
  const others = [left.toUpperCase(), 'connector-099999999-.token', 'notes.txt']
  for (const name of [left, alive, open, ...others]) writeFileSync(join(folder, name), token, { mode: 0o600 })
  chmodSync(join(folder, open), 0o644)
  symlinkSync(join(folder, 'notes.txt'), join(folder, link))
  assert.equal(await removeLeftTokens(folder), 1)
  assert.deepEqual(readdirSync(folder).sort(), [alive, open, link, ...others].sort())
  assert.equal(await removeLeftTokens(join(folder, 'none')), 0)
})
