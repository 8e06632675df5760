import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { resolveAdbBinary } from './adb-path.ts'
import { createAndroidDeviceController } from './android-phone.ts'

const listing = `* daemon started successfully
List of devices attached
PX1            device usb:1-4 product:oriole model:Pixel_6 device:oriole transport_id:3\r
ODD1           offline
LOCKED         unauthorized usb:1-5 transport_id:4
emulator-5554  device product:sdk model:Emulator transport_id:5
10.0.0.7:5555  device model:Tablet
adb-PX2-aB_1._adb-tls-connect._tcp device model:Pixel_7

`
const wireless = 'adb-PX2-aB_1._adb-tls-connect._tcp'
const png = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.alloc(1016)])

let clock: ReturnType<typeof createMadeUpClock>
let runs: string[]
let output: Buffer | Error
let adb: string | undefined
const phoneWith = (env: NodeJS.ProcessEnv = {}) =>
  createAndroidDeviceController({
    findAdb: () => adb,
    env,
    clock,
    async run(_, args, _limit, input = '') {
      if (args[0] !== 'devices') runs.push(args.join(' '), ...(input && [input]))
      if (output instanceof Error) throw output
      return args[0] === 'devices' ? Buffer.from(listing) : output
    },
  })

beforeEach(() => {
  clock = createMadeUpClock()
  runs = []
  output = png
  adb = '/sdk/adb'
})

test('phones on the cable are listed, and without one only that which the person named', async () => {
  const status = await phoneWith().status()
  assert.deepEqual(status.devices, [
    {
      serial: 'PX1',
      state: 'device',
      connection: 'usb',
      model: 'Pixel 6',
      product: 'oriole',
      transportId: '3',
    },
    { serial: 'ODD1', state: 'offline', connection: 'usb', model: 'Android device' },
    { serial: 'LOCKED', state: 'unauthorized', connection: 'usb', model: 'Android device', transportId: '4' },
  ])
  const listed = async (named: string) =>
    (await phoneWith({ PH_ANDROID_SERIAL: named }).status()).devices.some(({ serial }) => serial === named)
  assert.deepEqual(
    [await listed(wireless), await listed('10.0.0.7:5555'), await listed('emulator-5554')],
    [true, false, false],
  )
})

test('a status never fails, and serves for a moment', async () => {
  const phone = phoneWith()
  output = new Error('no permissions')
  const failed = { available: false, reasonCode: 'adb-failed', message: 'no permissions', devices: [] }
  assert.deepEqual(await phone.status(), failed)
  adb = undefined
  assert.deepEqual(await phone.status(), failed)
  await clock.pass(750)
  assert.deepEqual(await phone.status(), { available: false, reasonCode: 'adb-unavailable', devices: [] })
})

test('a picture comes whole or not at all', async () => {
  const phone = phoneWith()
  assert.deepEqual(await phone.frame('PX1'), {
    serial: 'PX1',
    dataUrl: `data:image/png;base64,${png.toString('base64')}`,
  })
  assert.deepEqual(runs, ['-s PX1 exec-out screencap -p'])
  for (const bad of [png.subarray(1), Buffer.alloc(2000)]) {
    output = bad
    await assert.rejects(phone.frame('PX1'), { message: 'The Android device returned an invalid screen capture' })
  }
})

test('taps, swipes, keys and texts arrive as the phone’s own words', async () => {
  const phone = phoneWith()
  const size = { width: 1080, height: 2400 }
  const swipe = { type: 'swipe', ...size, fromX: 0, fromY: 1, toX: 1, toY: 0.5 }
  const sent: [object, string][] = [
    [{ type: 'tap', ...size, x: 0.5, y: 0.25 }, 'tap 540 600'],
    [swipe, 'swipe 0 2400 1080 1200 260'],
    [{ ...swipe, durationMs: 20 }, 'swipe 0 2400 1080 1200 80'],
    [{ ...swipe, durationMs: 5000 }, 'swipe 0 2400 1080 1200 1500'],
    [{ type: 'key', key: 'Escape' }, 'keyevent KEYCODE_BACK'],
    [{ type: 'text', text: 'hello world' }, 'text hello%sworld'],
  ]
  for (const [payload, words] of sent) {
    assert.equal(await phone.input('PX1', payload), undefined)
    assert.deepEqual(runs.splice(0), ['-s PX1 shell', `exec input ${words}\n`], 'no argument, which everybody can read')
  }

  const [coordinates, letters] = ['Invalid Android coordinates', /^Error: Android text currently supports letters/]
  const tap = { type: 'tap', ...size, x: 0.5, y: 0.5 }
  const refused: [unknown, string | RegExp][] = [
    [undefined, 'Invalid Android input'],
    [{ type: 'constructor' }, 'Unsupported Android input'],
    [{ type: 'key', key: 'constructor' }, 'Unsupported Android key'],
    [{ ...tap, x: 1.2 }, coordinates],
    [{ ...tap, width: 99 }, coordinates],
    [{ ...tap, height: 10_001 }, coordinates],
    [{ ...tap, height: '2400' }, coordinates],
    [{ type: 'text', text: 'rm;x' }, letters],
    [{ type: 'text', text: 'a\n' }, letters],
    [{ type: 'text', text: 'a'.repeat(65) }, letters],
  ]
  for (const [payload, message] of refused)
    await assert.rejects(phone.input('PX1', payload), typeof message === 'string' ? { message } : message)
  assert.deepEqual(runs, [])
})

test('what is written quickly arrives in its order, also after a refusal', async () => {
  const arrived: unknown[] = []
  const phone = createAndroidDeviceController({
    findAdb: () => adb,
    env: {},
    clock,
    async run(_, args, _limit, input) {
      if (args[0] === 'devices') return Buffer.from(listing)
      const text = input?.trim().split(' ').at(-1)
      await new Promise((next) => setTimeout(next, text === 'first' ? 20 : 0))
      arrived.push(text)
      return Buffer.alloc(0)
    },
  })
  await Promise.allSettled(['first', 'rm;x', 'second'].map((text) => phone.input('PX1', { type: 'text', text })))
  assert.deepEqual(arrived, ['first', 'second'])
})

test('why a phone can’t be used comes before what is wrong with the wish', async () => {
  const phone = phoneWith()
  for (const [serial, message] of [
    ['', 'An Android device is required'],
    ['emulator-5554', 'That Android device is no longer connected'],
    ['LOCKED', 'Unlock the Android phone and allow USB debugging'],
    ['ODD1', 'The Android device is offline'],
  ]) {
    await assert.rejects(phone.input(serial, undefined), { message })
    await assert.rejects(phone.frame(serial), { message })
  }
})

test('the bridge is found where the person says, then in the app, on the path and where it usually is', () => {
  const env = { KIV_ADB_PATH: '/own/adb', PATH: ':/usr/bin:/opt/bin' }
  const find = (there: string[], platform: NodeJS.Platform = 'linux') =>
    resolveAdbBinary({
      platform,
      env,
      homeDir: '/home/ada',
      resourcesPath: '/app',
      exists: (path) => there.includes(path),
    })
  const order = [
    '/own/adb',
    '/app/android-platform-tools/linux/adb',
    '/usr/bin/adb',
    '/opt/bin/adb',
    '/home/ada/Android/Sdk/platform-tools/adb',
  ]
  for (const [at, path] of order.entries()) assert.equal(find(order.slice(at).reverse()), path)
  assert.equal(find([]), undefined)
  assert.equal(find(['/opt/homebrew/bin/adb']), undefined)
  assert.equal(find(['/opt/homebrew/bin/adb'], 'darwin'), '/opt/homebrew/bin/adb')
})
