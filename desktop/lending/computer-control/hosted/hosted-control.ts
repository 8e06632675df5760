import { release } from 'node:os'
import { join } from 'node:path'
import { type Clock, realClock } from '../../../ground/clock.ts'
import type { Log } from '../../../ground/log.ts'
import { reasonOf } from '../../../ground/steps.ts'
import { type CuaConnection, driverBlocked } from '../../../pages/capabilities/driver-connection.ts'
import { driverFailure } from '../driver-failure.ts'
import { watchDriver } from '../driver-watch.ts'
import { createHelperRestarts } from '../helper-restarts.ts'
import { HOST_BUNDLE_ID } from '../host-bundle-id.ts'
import { missingPermissions } from '../lent/screen-refusals.ts'
import type { LocalControlStatus } from '../linux/runtime-records.ts'
import type { PlatformControl } from '../platform-control.ts'
import { QUIET_DRIVER } from '../quiet-driver.ts'
import { type DriverHost, type DriverLibrary, loadDriverLibrary, type MacPermissions } from './driver-library.ts'
import { driverProgram, hostedProgram, type Place } from './driver-program.ts'
import { socketAlive } from './socket-alive.ts'
import { attachStandalone, standaloneRecord, standaloneSocket } from './standalone-driver.ts'

/** On Windows, a first start can fail only because the system still looks at the new program. */
const RETRIES_MS = [15_000, 60_000]
/** Of macOS 15. */
const OLDEST_KERNEL = 24
const MAX_SOCKET_PATH = 100

interface Running {
  readonly host: DriverHost
  readonly generation: unknown
}

/** macOS and Windows, where the app hosts the driver itself: so what the person allows is allowed to this app. */
export function createHostedControl({
  place,
  publish,
  hadConnection,
  log,
  clock = realClock,
  kernel = release(),
  load = () => loadDriverLibrary(place),
  isAlive = socketAlive,
  attach = attachStandalone,
}: {
  place: Place & { readonly platform: 'darwin' | 'win32' }
  publish(next: CuaConnection): CuaConnection
  /** Whether anything was published in this launch. */
  hadConnection(): boolean
  log: Log
  clock?: Clock
  kernel?: string
  load?: () => Promise<DriverLibrary>
  isAlive?: typeof socketAlive
  attach?: typeof attachStandalone
}): PlatformControl {
  const { platform, env, packaged, folder } = place
  const isMac = platform === 'darwin'
  const isWindows = !isMac
  let running: Running | undefined
  let starting: AbortController | undefined
  /** Each start and each stop begins a new one. */
  let turn = 0
  let callOffRetry = () => {}
  let watch: ReturnType<typeof watchDriver> | undefined
  let restarting: Promise<LocalControlStatus> | undefined

  const unavailable = (reason: string, more = {}): CuaConnection => ({ mode: 'unavailable', ...more, reason })
  const restarts = createHelperRestarts({
    async restart() {
      const { mode, reason } = await start(RETRIES_MS.length)
      if (mode !== 'unavailable') return true
      return driverBlocked(reason) || missingPermissions(reason).length > 0 ? 'needs-person' : false
    },
    report: (reason) => void publish(unavailable(reason)),
    log,
    clock,
  })

  /** The same for as long as the app runs, so that bots' programs find a driver that was started again. */
  function socketPath(): string {
    const name = `cua-kiv-${process.pid}`
    if (isWindows) return `\\\\.\\pipe\\${name}`
    const usual = join(folder('temp'), `${name}.sock`)
    return usual.length < MAX_SOCKET_PATH ? usual : `/tmp/${name}.sock`
  }

  async function start(attempt = 0): Promise<CuaConnection> {
    if (isMac && Number.parseInt(kernel, 10) < OLDEST_KERNEL)
      return publish(
        unavailable('Local desktop control needs macOS 15 Sequoia or later.', {
          reasonCode: 'macos-version-unsupported',
        }),
      )
    callOffRetry()
    turn += 1
    starting?.abort()
    starting = new AbortController()
    const { signal } = starting
    const program = driverProgram(place)
    if (!program) return publish(unavailable('cua-driver binary not found'))

    const record = await reach(program, signal)
    signal.throwIfAborted()
    const works = record.mode !== 'unavailable'
    if (record.mode === 'embedded' && running) void watchExit(running)
    if (works) restarts.started()
    const retryMs = RETRIES_MS[attempt]
    if (isWindows && !works && !driverBlocked(record.reason) && retryMs)
      callOffRetry = clock.after(retryMs, () => void start(attempt + 1).catch(() => {}))
    watchSocket(record)
    return publish(record)
  }

  async function reach(program: string, signal: AbortSignal): Promise<CuaConnection> {
    if (isWindows || packaged || env.MARLZELK_CUA_EMBEDDED === '1') {
      try {
        return await host(program, signal)
      } catch (error) {
        signal.throwIfAborted()
        const failed = `embedded host failed: ${driverFailure(error)}`
        // On Windows a driver that the person runs themselves is none of ours.
        if (isWindows) return unavailable(failed)
        try {
          return (await attach({ home: folder('home'), signal })) ?? unavailable(failed)
        } catch (launch) {
          return unavailable(`${failed}; standalone launch failed: ${reasonOf(launch)}`)
        }
      }
    }
    const socket = standaloneSocket(folder('home'))
    if (await isAlive(socket)) return standaloneRecord(socket, program)
    return unavailable(
      'no running cua-driver daemon; run `cua-driver serve` or grant via `cua-driver permissions grant`',
    )
  }

  async function host(program: string, signal: AbortSignal): Promise<CuaConnection> {
    const library = await load()
    signal.throwIfAborted()
    if (isMac) await askMacOS(library)
    // It gets the app's own environment.
    Object.assign(env, { ...QUIET_DRIVER, ...env })
    const made = library.EmbeddedCuaDriverHost.withOptions({
      binaryPath: hostedProgram(program, place),
      hostBundleId: HOST_BUNDLE_ID,
      socketPath: socketPath(),
      approveCapabilityManifest: false,
      approveSessionPolicy: false,
      dangerouslyBypassApprovals: false,
      environment: [],
      inheritStderr: true,
      noOverlay: false,
      captureStderr: false,
    })
    try {
      const { generation, socketPath: socket } = await made.start({ signal })
      signal.throwIfAborted()
      running = { host: made, generation }
      return {
        mode: 'embedded',
        socketPath: socket,
        mcpCommand: program,
        mcpArgs: ['mcp', '--embedded', '--socket', socket],
        mcpEnv: { ...QUIET_DRIVER, CUA_DRIVER_EMBEDDED: '1', CUA_DRIVER_HOST_BUNDLE_ID: HOST_BUNDLE_ID },
      }
    } catch (error) {
      await discard(made)
      throw error
    }
  }

  async function discard(host: DriverHost) {
    await Promise.try(() => host.stop()).catch(() => {})
    host.uniffiDestroy?.()
  }

  /** One that the app has forgotten first was ended by it. */
  async function died(own: Running | undefined, how: string) {
    if (own && running !== own) return
    running = undefined
    if (own) await discard(own.host)
    restarts.exited(how)
  }

  async function watchExit(own: Running) {
    const how = await own.host.waitForExit(own.generation).then(({ code }) => `code ${code ?? 'none'}`, driverFailure)
    await died(own, how)
  }

  /** It can hang, and the end of the driver's own app is told to nobody. */
  function watchSocket({ mode, socketPath }: CuaConnection) {
    watch?.stop()
    watch = undefined
    if (!isMac || mode === 'unavailable') return
    const own = mode === 'embedded' ? running : undefined
    watch = watchDriver({
      alive: () => isAlive(String(socketPath)),
      restart: () => died(own, 'its socket stopped answering'),
      log,
      clock,
    })
  }

  async function stop() {
    restarts.reset()
    callOffRetry()
    watch?.stop()
    starting?.abort()
    starting = undefined
    turn += 1
    const own = turn
    const last = running
    running = undefined
    if (last) await discard(last.host)
    if (own === turn && hadConnection()) publish(unavailable('desktop-host-stopped'))
  }

  async function startAgain(): Promise<LocalControlStatus> {
    try {
      const stopping = stop()
      const own = turn
      await stopping
      if (own !== turn) throw new Error('Computer use restart cancelled')
      const { mode, reason: message, reasonCode = 'permissions-required' } = await start()
      if (mode !== 'unavailable') return { enabled: true, status: 'ready' }
      return { enabled: false, status: 'error', reasonCode, message }
    } catch (error) {
      log(`${isMac ? 'macOS' : 'Windows'} retry failed: ${reasonOf(error)}`)
      return { enabled: false, status: 'error', reasonCode: 'permissions-required', message: reasonOf(error) }
    }
  }
  const restart = () => {
    restarting ??= startAgain().finally(() => {
      restarting = undefined
    })
    return restarting
  }

  return { start: () => start(), stop, enable: restart, retry: restart }
}

/** The app asks, so that the system gives the permissions to it. */
async function askMacOS({ requestMacOSPermissions: request, hasRequiredMacOSPermissions: suffices }: DriverLibrary) {
  const status: MacPermissions = (await request?.()) ?? { accessibility: false, screenRecording: false }
  if (suffices?.(status)) return
  const missing = [!status.accessibility && 'Accessibility', !status.screenRecording && 'Screen Recording'].filter(
    Boolean,
  )
  const named = missing.join(' and ') || 'macOS permissions'
  throw new Error(`${named} required; grant access in System Settings and restart Marlzelk`)
}
