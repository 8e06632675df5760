import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMadeUpClock, settle } from '../../test/support/made-up-clock.ts'
import { jsonFile } from '../ground/json-file.ts'
import { type Companion, type CompanionStart, ControlRefusal } from './companion/companion.ts'
import { createPairedDevices } from './companion/paired-devices.ts'
import { createSettingsFile } from './companion/settings-file.ts'
import { createPhoneLink } from './link.ts'
import { createPairing } from './pairing.ts'
import type { RemotePolicy } from './remote-policy.ts'

/** A phone link whose companions do what the test says. Each start waits for `comes`. */
function open(t: TestContext, { devices: paired = [] as readonly unknown[] } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'phone-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const devicesFile = join(folder, 'devices.json')
  writeFileSync(devicesFile, JSON.stringify({ more: 'kept', devices: paired }))
  const clock = createMadeUpClock()
  const log: string[] = []
  const happened: string[] = []
  const starts: { readonly given: CompanionStart; comes(): Promise<Companion>; fails(why: string): void }[] = []
  const server = { port: 8799, ready: true }
  let policy: RemotePolicy = { isKnown: true }
  let answer = async (_route: string, _body?: object): Promise<unknown> => ({})
  let isPortTaken = false

  function startCompanion(given: CompanionStart): Promise<Companion> {
    const start = Promise.withResolvers<Companion>()
    const gone = new AbortController()
    given.signal.addEventListener('abort', () => start.reject(given.signal.reason))
    happened.push('start')
    const companion: Companion = {
      ...{ pid: 7, socketPath: '/origin.sock', serverPort: given.serverPort, gone: gone.signal },
      control(route, body) {
        if (route !== 'GET /state') happened.push([route, ...(body ? [JSON.stringify(body)] : [])].join(' '))
        return answer(route, body)
      },
      post: () => true,
      async end() {
        await settle()
        happened.push('end')
        gone.abort()
      },
    }
    starts.push({
      given,
      async comes() {
        start.resolve(companion)
        await settle()
        return companion
      },
      fails: (why) => start.reject(new Error(why)),
    })
    return start.promise
  }

  const settings = createSettingsFile({
    file: jsonFile(join(folder, 'settings.json')),
    remove: assert.fail,
    inUse: () => assert.fail(),
    log: assert.fail,
  })
  const devices = createPairedDevices(devicesFile)
  const link = createPhoneLink({
    ...{ settings, devices, startCompanion, server, clock },
    isRemoteClient: () => false,
    secretKey: async () => undefined,
    savePhoneKey: async (patch) => ({ status: 200, body: patch }),
    policy: async () => policy,
    parts: [
      {
        name: 'address',
        started: () => void happened.push('address'),
        async stopped() {
          await settle()
          happened.push('no address')
        },
        shown: () => ({ address: 'shown' }),
      },
    ],
    changed() {},
    log: (line) => void log.push(line),
  })
  const pairing = createPairing({ link, devices, policy: async () => policy, isPortTaken: () => isPortTaken })
  const on = () => Object.entries(settings.read().routes).flatMap(([route, { on }]) => (on ? [route] : []))
  return {
    ...{ link, pairing, settings, server, clock, log, starts, on, devicesFile },
    /** What happened since the last look. */
    since: () => happened.splice(0),
    latest: () => starts.at(-1) as (typeof starts)[number],
    /** Without a name, nobody knows yet whether anybody does. */
    forbid: (by?: string) => {
      policy = { isKnown: by !== undefined, forbiddenBy: by }
    },
    answers(next: typeof answer) {
      answer = next
    },
    takePort(taken: boolean) {
      isPortTaken = taken
    },
  }
}
const phone = { id: 'phone-1', tokenHash: 'hash', name: 'Phone' }

test('the person turns it on and off: ways in count once it runs, and end before anything else does', async (t) => {
  const { link, latest, on, since } = open(t)
  const starting = link.start()
  const joined = link.start(['relay', 'https', 'nonsense'])
  await settle()
  assert.deepEqual([since(), on()], [['start'], []])
  await latest().comes()
  const state = await starting
  await joined
  assert.deepEqual([state.enabled, (state as { address?: unknown }).address], [true, 'shown'])
  const direct = 'PUT /routes {"wifi":true,"tailscale":false,"tailnetName":null}'
  assert.deepEqual(
    [since(), on()],
    [
      ['address', direct],
      ['wifi', 'relay'],
    ],
  )

  const stopping = link.stop()
  assert.deepEqual([link.companion(), on()], [undefined, []])
  // Asked for at once again, it waits until the earlier one is gone.
  const again = link.start(['wifi'])
  await stopping
  await settle()
  assert.deepEqual(since(), ['no address', 'end', 'start'])
  await latest().comes()
  await again
  assert.deepEqual(on(), ['wifi'])
})

test('a stop ends a start at once, and nothing that waited for it turns a way in on', async (t) => {
  const { link, starts, on, log } = open(t)
  const starting = link.start()
  await settle()
  const { enabled, error } = await link.stop()
  assert.deepEqual([enabled, error, starts[0]?.given.signal.aborted], [false, undefined, true])
  assert.equal((await starting).enabled, false)
  assert.deepEqual([on(), log], [[], []])
})

test('a companion that ends by itself stays away, and one that can’t start says why', async (t) => {
  const { link, latest, starts, log, clock, since } = open(t, { devices: [phone] })
  const starting = link.start()
  await settle()
  const companion = await latest().comes()
  await starting
  since()
  await companion.end()
  await settle()
  assert.deepEqual(since(), ['end', 'no address'])
  assert.deepEqual(log, ['owned companion exited unexpectedly pid=7'])
  assert.deepEqual([link.companion(), starts.length], [undefined, 1])

  const failing = link.start()
  await settle()
  latest().fails('the port is taken')
  assert.equal((await failing).error, 'the port is taken')
  assert.equal((await link.stop()).error, undefined)
  await clock.pass(600_000)
  assert.equal(starts.length, 2)
})

test('at a launch it starts if a device may come, and tries again for a minute as long as somebody wants it', async (t) => {
  const { link, settings, latest, starts, log, clock } = open(t, { devices: [phone] })
  await link.startAtLaunch()
  assert.equal(starts.length, 0, 'no way in is on')
  settings.turn('wifi', true)
  void link.startAtLaunch()
  for (const ms of [5_000, 15_000]) {
    await settle()
    latest().fails('slow')
    await clock.pass(ms)
  }
  assert.equal(starts.length, 3)
  latest().fails('slow')
  await settle()
  settings.turnAllOff()
  await clock.pass(30_000)
  assert.deepEqual(log, [
    'companion start failed: slow; trying again in 5s (1 of 3)',
    'companion start failed: slow; trying again in 15s (2 of 3)',
    'companion start failed: slow; trying again in 30s (3 of 3)',
    'companion start retry skipped: the companion is no longer wanted',
  ])
  assert.equal(starts.length, 3)
})

test('an organization that forbids it is named to whoever turns it on or opens a code, and nothing changes', async (t) => {
  const { link, pairing, settings, forbid, starts, log, on } = open(t, { devices: [phone] })
  forbid('Acme')
  const why = { message: 'Acme does not allow remote access to this computer.' }
  await assert.rejects(link.start(), why)
  await assert.rejects(pairing.open(true), why)
  await pairing.open(false)
  assert.deepEqual([starts.length, on()], [0, []])
  settings.turn('wifi', true)
  await link.wake()
  assert.deepEqual([starts.length, on(), log], [0, ['wifi'], [`companion auto-start skipped: ${why.message}`]])
  forbid()
  await link.startAtLaunch()
  assert.equal(starts.length, 0, 'its word isn’t known yet')
})

test('when this computer’s server has another port, a new companion leads to that', async (t) => {
  const { link, latest, starts, server, on, since } = open(t)
  const starting = link.start(['wifi'])
  await settle()
  await latest().comes()
  await starting
  since()
  await link.serverReady()
  assert.deepEqual(since(), [])
  server.port = 18_799
  void link.serverReady()
  for (let turns = 0; turns < 5; turns += 1) await settle()
  assert.deepEqual(since(), ['no address', 'end', 'start'])
  assert.deepEqual([starts[1]?.given.serverPort, on()], [18_799, ['wifi']])
})

test('phones that may come again while this computer’s server starts anew find the way once that is ready', async (t) => {
  const { link, settings, server, starts } = open(t, { devices: [phone] })
  settings.turn('wifi', true)
  server.ready = false
  await link.wake()
  assert.equal(starts.length, 0)
  server.ready = true
  void link.serverReady()
  await settle()
  assert.equal(starts.length, 1)
})

test('a device goes off the list while nothing runs, and all else in the list stays', async (t) => {
  const other = { id: 'phone-2', tokenHash: 'other', routes: 'local' }
  const { link, pairing, devicesFile, takePort, starts } = open(t, { devices: [phone, other, 'damaged'] })
  const { devices } = await link.state()
  assert.deepEqual(devices, [
    { id: 'phone-1', name: 'Phone' },
    { id: 'phone-2', routes: 'local' },
  ])
  for (const id of ['../other', 'phone?all=1', 'x'.repeat(65), '', undefined]) await pairing.remove(id)
  const removing = pairing.remove('phone-1')
  // The companion reads the list when it starts.
  void link.start()
  await removing
  assert.deepEqual(JSON.parse(readFileSync(devicesFile, 'utf8')), { more: 'kept', devices: [other, 'damaged'] })
  assert.equal(statSync(devicesFile).mode & 0o777, 0o600)
  await settle()
  assert.equal(starts.length, 1)
  await link.stop()

  takePort(true)
  await assert.rejects(pairing.remove('phone-2'), /^Error: port 8811 is already serving another companion/)
  writeFileSync(devicesFile, '{not json')
  await assert.rejects(
    open(t)
      .pairing.remove('phone-2')
      .then(() => pairing.remove('phone-2')),
    /8811/,
  )
  assert.equal(readFileSync(devicesFile, 'utf8'), '{not json')
})

test('a companion that runs changes devices and codes itself, and a failure shows', async (t) => {
  const { link, pairing, latest, answers, since } = open(t)
  const starting = link.start(['wifi'])
  await settle()
  await latest().comes()
  await starting
  since()
  const token = `kiv_pairing_${'a'.repeat(43)}`
  answers(async () => ({ pairing: { token }, devices: [phone], keepAwake: true }))
  const { keepAwake, pairing: code } = await pairing.open(true)
  assert.deepEqual([keepAwake, code], [true, { token }])
  await pairing.open(false, token)
  await pairing.open(false, 'malformed')
  await pairing.open(false)
  await pairing.limit('phone-1', 'local')
  await pairing.allowBrowserControl('phone-1', true)
  await pairing.allowCloudDesktop('phone-1', false)
  await pairing.allowBrowserControl('../phone-1', true)
  assert.deepEqual(since(), [
    'POST /pairing',
    `DELETE /pairing?expectedToken=${token}`,
    'DELETE /pairing?expectedToken=invalid-pairing-token',
    'DELETE /pairing',
    'PUT /devices/phone-1/routes {"routes":"local"}',
    'POST /devices/phone-1/browser-control',
    'DELETE /devices/phone-1/cloud-desktop',
  ])

  const fails = (status: number) =>
    answers(async (route) => {
      if (route !== 'GET /state') throw new ControlRefusal(status)
      return {}
    })
  fails(404)
  await pairing.remove('phone-1')
  await assert.rejects(pairing.allowBrowserControl('phone-1', false), /companion control 404/)
  fails(500)
  await assert.rejects(pairing.remove('phone-1'), /companion control 500/)
  await pairing.limit('phone-1', 'any')
  await pairing.allowCloudDesktop('phone-1', true)
  assert.equal((await pairing.renew()).error, 'Phone pairing could not be updated.')
  answers(() => Promise.reject(new Error('silent')))
  assert.equal((await link.state()).error, 'the companion is not responding')
})
