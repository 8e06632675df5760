import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock, settle } from '../../../../test/support/made-up-clock.ts'
import type { CuaConnection } from '../../../pages/capabilities/driver-connection.ts'
import { HELPER_RESTARTING } from '../helper-restarts.ts'
import type { HostOptions, MacPermissions } from './driver-library.ts'
import { createHostedControl } from './hosted-control.ts'

const allowed = { accessibility: true, screenRecording: true }
const failure = (tag: string, inner: object) => Object.assign(new Error(`EmbeddedDriverError.${tag}`), { tag, inner })

/** A computer on which the driver's library is made up. */
function computer(
  platform: 'darwin' | 'win32',
  {
    packaged = true,
    permissions = allowed,
    installed = false,
    kernel = '24.1',
    temp = '/t',
    starts = [],
  }: {
    packaged?: boolean
    permissions?: MacPermissions
    installed?: boolean
    kernel?: string
    temp?: string
    /** How each start of a host ends; later ones work. */
    starts?: (Error | Promise<void>)[]
  } = {},
) {
  const clock = createMadeUpClock()
  const told: CuaConnection[] = []
  const hosts: { options: HostOptions; end: (code: number) => void; stopped: boolean }[] = []
  let answers = true
  const control = createHostedControl({
    place: { platform, env: {}, packaged, folder: (name) => (name === 'temp' ? temp : `/${name}`), exists: () => true },
    publish(next) {
      told.push(next)
      return next
    },
    hadConnection: () => told.length > 0,
    log() {},
    clock,
    kernel,
    isAlive: async () => answers,
    attach: async () => (installed ? { mode: 'standalone', socketPath: '/standalone' } : undefined),
    load: async () => ({
      requestMacOSPermissions: () => permissions,
      hasRequiredMacOSPermissions: ({ accessibility, screenRecording }) => accessibility && screenRecording,
      EmbeddedCuaDriverHost: {
        withOptions(options) {
          const exit = Promise.withResolvers<{ code: number }>()
          const host = { options, end: (code: number) => exit.resolve({ code }), stopped: false }
          hosts.push(host)
          return {
            async start() {
              const how = starts.shift()
              if (how instanceof Error) throw how
              await how
              return { generation: hosts.length, socketPath: options.socketPath }
            },
            async stop() {
              host.stopped = true
              host.end(0)
            },
            waitForExit: () => exit.promise,
          }
        },
      },
    }),
  })
  return {
    control,
    clock,
    told,
    hosts,
    silence() {
      answers = false
    },
    reasons: () => told.map(({ mode, reason }) => reason ?? mode),
  }
}

test('Windows hosts the twin without a window, and bots start the other one', async () => {
  const { control, told, hosts } = computer('win32')
  await control.start()
  const pipe = `\\\\.\\pipe\\cua-kiv-${process.pid}`
  assert.equal(hosts[0]?.options.binaryPath, '/resources/cua-driver-background.exe')
  assert.deepEqual(told, [
    {
      mode: 'embedded',
      socketPath: pipe,
      mcpCommand: '/resources/cua-driver.exe',
      mcpArgs: ['mcp', '--embedded', '--socket', pipe],
      mcpEnv: {
        CUA_DRIVER_RS_TELEMETRY_ENABLED: 'false',
        CUA_DRIVER_RS_UPDATE_CHECK: 'false',
        CUA_DRIVER_EMBEDDED: '1',
        CUA_DRIVER_HOST_BUNDLE_ID: 'com.marlzelk.app',
      },
    },
  ])
})

test('Windows tries a slow start twice more, and a blocked one never; a driver of the person’s own is none of ours', async () => {
  const slow = () => failure('StartupTimeout', { timeoutMs: 10_000n })
  const { control, clock, reasons } = computer('win32', { starts: [slow(), slow(), slow()], installed: true })
  await control.start()
  assert.deepEqual(clock.waits(), [15_000])
  await clock.pass(15_000)
  assert.deepEqual(clock.waits(), [60_000])
  await clock.pass(60_000)
  assert.deepEqual(
    [clock.waits(), reasons()],
    [[], Array(3).fill('embedded host failed: StartupTimeout: timeoutMs 10000')],
  )

  const denied = failure('Spawn', { binaryPath: 'C:\\d.exe', reason: 'Access is denied. (os error 5)' })
  const blocked = computer('win32', { starts: [denied] })
  await blocked.control.start()
  assert.deepEqual(blocked.clock.waits(), [])
  assert.deepEqual(blocked.reasons(), [
    'embedded host failed: Spawn: binaryPath C:\\d.exe; reason Access is denied. (os error 5)',
  ])
})

test('a Mac says what it lacks, and takes the driver’s own app where that is there', async () => {
  const reasonOn = async (given: Parameters<typeof computer>[1]) => {
    const { control, reasons } = computer('darwin', given)
    await control.start()
    return reasons()
  }
  const permissions = { accessibility: true, screenRecording: false }
  assert.deepEqual(await reasonOn({ permissions }), [
    'embedded host failed: Screen Recording required; grant access in System Settings and restart Marlzelk',
  ])
  assert.deepEqual(await reasonOn({ permissions, installed: true }), ['standalone'])
  assert.deepEqual(await reasonOn({ kernel: '23.6.0' }), ['Local desktop control needs macOS 15 Sequoia or later.'])
  const { control, told } = computer('darwin', { temp: `/${'t'.repeat(100)}` })
  await control.start()
  assert.equal(told[0]?.socketPath, `/tmp/cua-kiv-${process.pid}.sock`)
})

test('a driver that ends or falls silent is started again; one that the app stopped isn’t', async () => {
  const { control, clock, told, hosts, reasons, silence } = computer('darwin')
  await control.start()
  hosts[0]?.end(3)
  await clock.pass(1_000)
  assert.deepEqual(reasons(), ['embedded', HELPER_RESTARTING, 'embedded'])
  silence()
  await clock.pass(30_000)
  assert.deepEqual([reasons().at(-1), hosts[1]?.stopped], [HELPER_RESTARTING, true])
  await control.stop()
  await clock.pass(600_000)
  assert.deepEqual([told.at(-1)?.reason, hosts.length], ['desktop-host-stopped', 2])
})

test('a stop overtakes a start, which then says nothing; two wishes to start anew are one', async () => {
  const slow = Promise.withResolvers<void>()
  const { control, told, hosts } = computer('darwin', { starts: [slow.promise] })
  const starting = assert.rejects(control.start())
  await settle()
  await control.stop()
  slow.resolve()
  await starting
  assert.deepEqual([told, hosts[0]?.stopped], [[], true])

  const [one, other] = await Promise.all([control.enable(), control.retry()])
  assert.deepEqual([one, other, hosts.length], [{ enabled: true, status: 'ready' }, one, 2])
})
