import { type ChildProcess, spawn } from 'node:child_process'
import { rmSync } from 'node:fs'
import * as v from 'valibot'
import { type Clock, wait } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import { jsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { succeeds } from '../../ground/steps.ts'
import { tailnetOrigin } from '../../places/servers/tailnet.ts'
import { whenEnded } from '../../places/ssh-servers/ssh-client.ts'
import { endLeftProgram } from '../../this-computer/left-program.ts'
import { ENDS_WITH_US } from '../ends-with-us.ts'
import { DEFAULT_HTTPS_SERVE_PORTS, isServed, pickAvailableServePort } from './tailscale-output.ts'
import { runTailscale, tailscaleEnvironment } from './tailscale-tool.ts'

const HTTPS_PORT = 443
/** One that can't serve ends within this time. One that waits for certificates goes on, and never gets its port. */
const SETTLE_MS = 2_500
const END_MS = 3_000
const SAID_MAX = 4_000

/** A server of this computer's, under this computer's name on its tailnet. */
export interface Front {
  readonly name: string
  readonly port: number
}

interface Serving extends Front {
  readonly httpsPort: number
  readonly child: ChildProcess
  readonly exit: Promise<unknown>
  isUp: boolean
  /** Never for the log: it can hold keys. */
  said: string
}

export interface Served {
  /** Where it answers with https. Nothing when Tailscale couldn't be brought to. */
  readonly origin?: string
  /** It takes such wishes from its operator alone, who is somebody else. */
  readonly isDenied?: boolean
}

const aPort = v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(65_535))
const markerForm = cleaner(v.object({ pid: v.number(), port: aPort, httpsPort: v.fallback(aPort, HTTPS_PORT) }))
const argsFor = (httpsPort: number, port: number) => ['serve', `--https=${httpsPort}`, `http://127.0.0.1:${port}`]

/** Without its background mode, Tailscale forgets what it serves when this ends. */
function startServe(cli: string, args: readonly string[]) {
  const [command = '', ...words] = [...ENDS_WITH_US, cli, ...args]
  return spawn(command, words, { stdio: ['ignore', 'ignore', 'pipe'], env: tailscaleEnvironment(), windowsHide: true })
}
const askStatus = async (cli: string) => (await runTailscale(cli, ['serve', 'status', '--json'])).stdout

/**
 * Has Tailscale answer with https for this computer's server: for the tailnet alone, and as long as the program runs that
 * this starts. What the person serves there themselves keeps its port.
 */
export function createTailscaleServe({
  marker,
  start = startServe,
  serveStatus = askStatus,
  endLeft = endLeftProgram,
  ended,
  clock,
  log,
}: {
  /** The file that says what runs. The next launch ends that, if this app is killed. */
  marker: string
  start?: typeof startServe
  serveStatus?: typeof askStatus
  endLeft?: typeof endLeftProgram
  /** It had served, and has ended by itself. */
  ended: () => void
  clock: Clock
  log: Log
}) {
  const file = jsonFile(marker)
  let serving: Serving | undefined
  let isClosed = false
  const logInstead = (why: string) => log(`tailnet: ${why}; listening on the tailnet instead`)

  function forget() {
    serving = undefined
    try {
      rmSync(marker, { force: true })
    } catch {
      // The next launch finds nothing under that number.
    }
  }

  /** Settles once it has ended, or takes too long to. */
  async function stop() {
    if (!serving) return
    const { child, exit } = serving
    forget()
    child.kill('SIGTERM')
    await Promise.race([exit, wait(clock, END_MS)])
  }

  function run(cli: string, front: Front, httpsPort: number): Serving {
    const child = start(cli, argsFor(httpsPort, front.port))
    const { promise: exit, resolve } = Promise.withResolvers<void>()
    const own: Serving = { ...front, httpsPort, child, exit, isUp: false, said: '' }
    serving = own
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      own.said = (own.said + text).slice(-SAID_MAX)
    })
    child.on('error', () => {}) // It has ended, too.
    whenEnded(child, clock, () => {
      resolve()
      if (serving !== own) return
      forget()
      if (!own.isUp) return
      logInstead('tailscale serve ended')
      ended()
    })
    const { pid } = child
    const about = { pid, port: front.port, ...(httpsPort !== HTTPS_PORT && { httpsPort }) }
    // Unwritten, it is only left behind by a killed app.
    if (pid !== undefined) void succeeds(Promise.try(file.write, about))
    return own
  }

  return {
    stop,
    /** As the app ends: nothing starts any more. */
    close() {
      isClosed = true
      return stop()
    },

    /** Where it answers for this server and name already. One for others is ended. */
    async current({ name, port }: Front): Promise<Served | undefined> {
      if (serving?.name === name && serving.port === port)
        return { origin: tailnetOrigin(name, serving.httpsPort, true) }
      await stop()
      return undefined
    },

    async begin(cli: string, front: Front): Promise<Served> {
      const httpsPort = pickAvailableServePort(await serveStatus(cli))
      if (isClosed) return {}
      if (httpsPort === undefined) {
        logInstead(`serve ports (${DEFAULT_HTTPS_SERVE_PORTS.join(', ')}) already serve something`)
        return {}
      }
      let own: Serving
      try {
        own = run(cli, front, httpsPort)
      } catch {
        // As while this computer has no more processes to give.
        return {}
      }
      await Promise.race([own.exit, wait(clock, SETTLE_MS)])
      const hasPort = serving === own && isServed(await serveStatus(cli), httpsPort)
      if (serving === own && hasPort) {
        own.isUp = true
        return { origin: tailnetOrigin(front.name, httpsPort, true) }
      }
      if (isClosed) return {}
      logInstead(`tailscale serve ${serving === own ? 'did not take the port' : 'stopped at once'}`)
      await stop()
      return { isDenied: /access denied/i.test(own.said) }
    },

    /** Ends what an earlier launch has left running. */
    async endLeft() {
      if (serving) return
      let left: ReturnType<typeof markerForm>
      try {
        left = markerForm(file.read())
      } catch {
        return
      }
      const { pid, port, httpsPort } = left ?? {}
      if (pid && port && httpsPort && (await endLeft({ pid, command: argsFor(httpsPort, port).join(' ') })))
        log('tailnet: ending a tailscale serve an earlier run left behind')
      forget()
    },
  }
}
