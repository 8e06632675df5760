import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { type Clock, realClock } from '../../ground/clock.ts'
import { reasonOf } from '../../ground/steps.ts'
import { createTurns } from '../../ground/turns.ts'
import { type AndroidDevice, isPhoneTransport, parseAdbDevices } from './adb-devices.ts'
import { phoneInput } from './phone-input.ts'

const STATUS_TTL_MS = 750
const [RUN_MS, CAPTURE_MS] = [6_000, 8_000]
const MOST_OUTPUT = 32 * 1024 ** 2
const PNG_SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
/** No phone's screen makes a smaller picture. */
const LEAST_CAPTURE = 1024

type AndroidStatus =
  | { readonly available: true; readonly adbPath: string; readonly devices: readonly AndroidDevice[] }
  | { readonly available: false; readonly reasonCode: 'adb-unavailable'; readonly devices: readonly [] }
  | {
      readonly available: false
      readonly reasonCode: 'adb-failed'
      readonly message: string
      readonly devices: readonly []
    }

type Run = (program: string, args: readonly string[], limitMs: number, input?: string) => Promise<Buffer>

/** Its first run leaves a server of the bridge's own behind, which may be the person's: it isn't ours to end. */
const runAdb: Run = async (program, args, timeout, input) => {
  const env = { ...process.env, ADB_TRACE: '' }
  const limits = { timeout, maxBuffer: MOST_OUTPUT, killSignal: 'SIGKILL', windowsHide: true } as const
  const running = promisify(execFile)(program, args, { ...limits, env, encoding: 'buffer' })
  // It can have ended before it took everything.
  running.child.stdin?.on('error', () => {}).end(input)
  return (await running).stdout
}

/** The phone on the cable: its screen, and what the person does there. */
export function createAndroidDeviceController({
  findAdb,
  way = () => [],
  env = process.env,
  run: runBridge = runAdb,
  clock = realClock,
}: {
  findAdb: () => string | undefined
  /** What comes before the arguments of each run, to reach the person's own server of the bridge. */
  way?: () => readonly string[]
  env?: NodeJS.ProcessEnv
  run?: Run
  clock?: Clock
}) {
  const run: Run = async (program, args, ...more) => runBridge(program, [...way(), ...args], ...more)
  let last: { readonly status: AndroidStatus; readonly at: number } | undefined
  /** What the person does there happens in their order, however long each takes. */
  const { inTurn } = createTurns()

  return {
    status,

    async frame(serial: unknown) {
      const device = await ready(serial)
      const png = await run(device.adb, ['-s', device.serial, 'exec-out', 'screencap', '-p'], CAPTURE_MS)
      if (png.length < LEAST_CAPTURE || !png.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE))
        throw new Error('The Android device returned an invalid screen capture')
      return { serial: device.serial, dataUrl: `data:image/png;base64,${png.toString('base64')}` }
    },

    input: (serial: unknown, payload: unknown) => inTurn(() => send(serial, payload)),
  }

  async function send(serial: unknown, payload: unknown) {
    const device = await ready(serial)
    // Every user of this computer can read the arguments of its programs, and this may be a password.
    await run(device.adb, ['-s', device.serial, 'shell'], RUN_MS, `exec input ${phoneInput(payload).join(' ')}\n`)
  }

  async function status({ fresh = false } = {}): Promise<AndroidStatus> {
    if (!fresh && last && clock.now() - last.at < STATUS_TTL_MS) return last.status
    const status = await look()
    last = { status, at: clock.now() }
    return status
  }

  async function look(): Promise<AndroidStatus> {
    const adbPath = findAdb()
    if (!adbPath) return { available: false, reasonCode: 'adb-unavailable', devices: [] }
    try {
      const listed = parseAdbDevices(String(await run(adbPath, ['devices', '-l'], RUN_MS)))
      const devices = listed.filter((device) => isPhoneTransport(device, env.PH_ANDROID_SERIAL))
      return { available: true, adbPath, devices }
    } catch (error) {
      return { available: false, reasonCode: 'adb-failed', message: reasonOf(error), devices: [] }
    }
  }

  async function ready(serial: unknown) {
    if (typeof serial !== 'string' || !serial) throw new Error('An Android device is required')
    const { devices } = await status({ fresh: true })
    const device = devices.find((one) => one.serial === serial)
    if (!device) throw new Error('That Android device is no longer connected')
    if (device.state === 'unauthorized') throw new Error('Unlock the Android phone and allow USB debugging')
    if (device.state !== 'device') throw new Error(`The Android device is ${device.state}`)
    const adb = findAdb()
    if (!adb) throw new Error('Android platform tools are unavailable')
    return { serial, adb }
  }
}
