import { type Clock, realClock, wait } from '../ground/clock.ts'
import type { Log } from '../ground/log.ts'
import { reasonOf, succeeds } from '../ground/steps.ts'
import { createTurns } from '../ground/turns.ts'
import type { Companion, StartCompanion } from './companion/companion.ts'
import type { PairedDevices } from './companion/paired-devices.ts'
import { anyRouteOn, directRoutes, isRoute, type Route, type RouteChange } from './companion/settings.ts'
import type { SettingsFile } from './companion/settings-file.ts'
import { type CompanionState, restingState, runningState } from './companion/state.ts'
import type { LinkPart, Run } from './link-parts.ts'
import { type RemotePolicy, remoteRefusal } from './remote-policy.ts'

/** The first start after an update can be slow, and phones have no other way in. */
const AGAIN_AFTER_MS = [5_000, 15_000, 30_000]
const PARTS_MS = 5_000
/** What the person's own start turns on, unless it names others. Tailscale and the secure address have switches of their own. */
const USUAL: readonly Route[] = ['wifi', 'relay']

interface Needs {
  readonly settings: SettingsFile
  readonly devices: PairedDevices
  readonly startCompanion: StartCompanion
  /** This computer's server, to which the companion leads. */
  readonly server: { readonly port: number; readonly ready: boolean }
  /** Whether this app only shows another computer. */
  readonly isRemoteClient: () => boolean
  /** The key to which phones seal what only this computer's server may read. */
  readonly secretKey: () => Promise<string | undefined>
  /** Saves a key that somebody changed on their phone. */
  readonly savePhoneKey: (patch: unknown) => Promise<{ readonly status: number; readonly body: unknown }>
  /** The organization's word. Settles once it is known, or can't be. */
  readonly policy: () => Promise<RemotePolicy>
  readonly parts: readonly LinkPart[]
  /** Told of each turn, and whenever somebody has asked how it stands. */
  readonly changed: (state: Pick<CompanionState, 'enabled' | 'error' | 'keepAwake'>) => void
  readonly clock?: Clock
  readonly log: Log
}

/** What a start came to. Nothing of it where somebody ended it. */
interface Started {
  readonly running?: Running
  /** The organization says no. */
  readonly refused?: string
  readonly failed?: string
}

interface Running {
  readonly companion: Companion
  readonly run: Run
  /** Settles once all that joins the link has done its part. */
  readonly joined: Promise<unknown>
}

export type PhoneLink = ReturnType<typeof createPhoneLink>

/**
 * The way from the person's phones to this computer, on and off as one thing.
 *
 * A start can be ended at any moment, and whoever asks for one meanwhile joins it. What has waited looks again whether its own
 * companion still runs before it goes on.
 */
export function createPhoneLink(needs: Needs) {
  const { settings, devices, server, policy, parts, changed, clock = realClock, log } = needs
  let starting: { readonly end: AbortController; readonly done: Promise<Started> } | undefined
  let running: Running | undefined
  let trouble: string | undefined
  let usedAt = Number.NEGATIVE_INFINITY
  let waitsForServer = false
  const routesTold = createTurns()
  let isClosed = false
  /** Settles once no earlier companion is left and nobody changes its list of devices, which the next one reads. */
  let atRest: Promise<unknown> = Promise.resolve()

  /** All at once. One that fails keeps no other from its part. */
  const tellParts = (tell: (part: LinkPart) => unknown) =>
    Promise.all(
      parts.map(async (part) => {
        try {
          await tell(part)
        } catch (error) {
          log(`${part.name}: ${reasonOf(error)}`)
        }
      }),
    )
  const turned = () => changed({ enabled: running !== undefined, keepAwake: settings.read().keepAwake })
  function touched() {
    usedAt = clock.now()
  }

  /** Starts the companion unless it runs. */
  function begin(): Promise<Started> {
    if (running || isClosed) return Promise.resolve({ running })
    if (starting) return starting.done
    const end = new AbortController()
    const done = launch(end.signal).finally(() => {
      if (starting?.end === end) starting = undefined
    })
    starting = { end, done }
    return done
  }

  async function launch(signal: AbortSignal): Promise<Started> {
    trouble = undefined
    try {
      const refused = remoteRefusal(await unlessEnded(signal, policy()))
      if (refused) return { refused }
      await atRest
      const secretKey = await unlessEnded(signal, needs.secretKey())
      const companion = await needs.startCompanion({
        serverPort: server.port,
        settings: settings.read(),
        secretKey,
        greetings: () => parts.flatMap((part) => part.greeting?.() ?? []),
        receive,
        signal,
      })
      if (signal.aborted) {
        await companion.end()
        return {}
      }
      const run = runOf(companion)
      // Each finds the link running.
      const joined = Promise.resolve().then(() => tellParts((part) => part.started?.(run)))
      running = { companion, run, joined }
      companion.gone.addEventListener('abort', () => endedByItself(companion), { once: true })
      touched()
      turned()
      return { running }
    } catch (error) {
      if (signal.aborted) return {}
      trouble = reasonOf(error)
      return { failed: trouble }
    }
  }

  /** Ends a start or a run, whichever there is. Nothing new begins before all of it is gone. */
  function end(): Promise<unknown> {
    const [begun, ran] = [starting, running]
    starting = running = trouble = undefined
    begun?.end.abort()
    if (ran) turned()
    atRest = Promise.all([atRest, begun?.done, ran && endRun(ran.companion)])
    return atRest
  }

  async function endRun(companion: Companion) {
    await Promise.race([tellParts((part) => part.stopped?.()), wait(clock, PARTS_MS)])
    await companion.end()
  }

  function endedByItself(companion: Companion) {
    if (running?.companion !== companion) return
    log(`owned companion exited unexpectedly pid=${companion.pid}`)
    running = undefined
    void tellParts((part) => part.stopped?.())
    turned()
  }

  function runOf({ pid, socketPath, gone, post, control }: Companion): Run {
    let told: string | undefined
    const { inTurn } = createTurns()
    async function tell(address: string | undefined) {
      if (gone.aborted || running?.run !== run || told === address) return
      await control('PUT /hosted-endpoint', { url: address ?? null })
      told = address
    }
    const run: Run = {
      ...{ pid, socketPath, gone, post },
      advertise: (address) => inTurn(() => tell(address)),
    }
    return run
  }

  function receive(from: Pick<Companion, 'post'>, message: unknown) {
    if (parts.some((part) => part.receive?.(message))) return
    const { type, id, patch } = { ...(message as Readonly<Record<string, unknown>> | undefined) }
    if (type !== 'marlzelk:companion-provider-key' || !Number.isSafeInteger(id)) return
    void needs
      .savePhoneKey(patch)
      .then((answer) => from.post({ type: 'marlzelk:companion-provider-key-result', id, ...answer }))
  }

  /** As pages see it. `answer` is the companion's own word, where it has just given one. */
  async function state(answer?: unknown): Promise<CompanionState> {
    const now = answer === undefined ? await readState() : runningState(settings.read(), answer)
    changed(now)
    return Object.assign({}, now, ...parts.map((part) => part.shown?.()))
  }

  async function readState(): Promise<CompanionState> {
    const asked = running
    if (!asked) return restingState(settings.read(), devices.read(), trouble)
    try {
      return runningState(settings.read(), await asked.companion.control('GET /state'))
    } catch {
      if (running !== asked) return readState()
      return { ...runningState(settings.read(), { devices: [] }), error: 'the companion is not responding' }
    }
  }

  /** Turns ways in on or off for good. A companion that runs listens for those alone that are on. */
  async function turn(routes: readonly Route[], on: boolean, change?: RouteChange) {
    for (const route of routes) settings.turn(route, on, change)
    if (!routes.some((route) => route === 'wifi' || route === 'tailscale')) return
    // One after another, or the last click might not be the last that it hears of.
    await succeeds(routesTold.inTurn(tellRoutes))
  }
  async function tellRoutes() {
    const saved = settings.read()
    const tailnetName = saved.routes.tailscale.name ?? null
    await running?.companion.control('PUT /routes', { ...directRoutes(saved), tailnetName })
  }

  /** Whether there is anybody to serve when nobody asks for it in person. */
  const isNeeded = () =>
    server.ready && !needs.isRemoteClient() && anyRouteOn(settings.read()) && (devices.read()?.length ?? 0) > 0

  async function wake(): Promise<Started> {
    // Between two runs of this computer's server it would be asked in vain, and by nobody again.
    waitsForServer ||= !server.ready
    if (!isNeeded()) return {}
    const started = await begin()
    if (started.refused) log(`companion auto-start skipped: ${started.refused}`)
    return started
  }

  async function startAtLaunch() {
    waitsForServer = !server.ready
    let { failed } = await wake()
    for (const [at, ms] of AGAIN_AFTER_MS.entries()) {
      if (!failed) return
      const turn = `${at + 1} of ${AGAIN_AFTER_MS.length}`
      log(`companion start failed: ${failed}; trying again in ${ms / 1000}s (${turn})`)
      await wait(clock, ms)
      if (isClosed || running || starting || !isNeeded())
        return log('companion start retry skipped: the companion is no longer wanted')
      failed = (await wake()).failed
    }
    if (failed) log(`companion start failed: ${failed}; giving up until the app restarts`)
  }

  return {
    state,
    settings,
    isNeeded,
    /** The companion that phones reach now. */
    companion: () => running?.companion,
    run: () => running?.run,
    /** When the person last had to do with it, by the clock that only goes forward. */
    usedAt: () => usedAt,
    touched,
    turn,

    /** The person turns it on, and with it these ways in for good. */
    async start(routes: readonly unknown[] = USUAL): Promise<CompanionState> {
      const started = await begin()
      if (started.refused) throw new Error(started.refused)
      if (started.running && running === started.running) {
        const wanted = routes.filter(isRoute).filter((route) => USUAL.includes(route))
        await turn(wanted, true)
        if (routes.length > 0 && !settings.read().routes.relay.on) await started.running.joined
      }
      return state()
    },
    /** The person turns it off, and every way in with it. */
    async stop(): Promise<CompanionState> {
      settings.turnAllOff()
      void tellParts((part) => part.routesChanged?.())
      await end()
      return state()
    },
    /** Starts it if a device may need it. Never fails, and says nothing to the person. */
    wake: async () => void (await wake()),
    /** Ends it until somebody needs it. Ways in stay as they are. */
    sleep: async () => void (await end()),
    startAtLaunch,
    /** Phones' requests go to this computer's server alone, and never to whoever has its old port. */
    async serverReady() {
      if (waitsForServer) return startAtLaunch()
      if (!running || running.companion.serverPort === server.port) return
      void end()
      await begin()
    },
    /** For good. */
    close() {
      isClosed = true
      return end()
    },

    /** Does something to the list of devices while no companion has it. One that runs or comes up is given back instead. */
    async whileAtRest(work: () => void): Promise<Companion | undefined> {
      while (starting) await starting.done
      if (running) return running.companion
      const working = atRest.then(work)
      atRest = working.catch(() => {})
      await working
    },
    /** A code was opened or closed, or a device came, went or may come by other ways. */
    devicesChanged: () => void tellParts((part) => part.changed?.()),
  }
}

/** Settles with the work, unless the signal comes first. */
async function unlessEnded<Result>(signal: AbortSignal, work: Promise<Result>): Promise<Result> {
  signal.throwIfAborted()
  const ended = new Promise<never>((_, fail) =>
    signal.addEventListener('abort', () => fail(signal.reason), { once: true }),
  )
  return Promise.race([work, ended])
}
