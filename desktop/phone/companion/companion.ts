import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import * as v from 'valibot'
import type { Child } from '../../../platform/children.ts'
import type { Shell } from '../../../platform/shell.ts'
import { fetchChecked } from '../../ground/checked-fetch.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { ask } from '../../ground/requests.ts'
import { reasonOf } from '../../ground/steps.ts'
import { endLeftProgram } from '../../this-computer/left-program.ts'
import { PORTS } from './ports.ts'
import { makePrivateOrigin, type OriginTarget, originAnswers, removePrivateOrigin } from './private-origin.ts'
import { type CompanionSettings, directRoutes } from './settings.ts'

export const PORT_TAKEN = `port ${PORTS.control} is already serving another companion — stop it and try again`

/** For the system's list of processes. */
export const COMPANION_PROCESS = 'marlzelk-companion'
const leftForm = cleaner(v.object({ pid: v.number() }))

const LOOKS = 40
const LOOK_EVERY_MS = 150
const ANSWER_MS = 4_000
const ANSWER_MAX_BYTES = 2 ** 20
const END_MS = 4_000
const PUBLIC_KEY = /^[\w-]{87}$/

/** A companion that runs: the one program of the app's that others than this computer can reach. */
export interface Companion extends OriginTarget {
  /** The port of this computer's server, to which it passes on what phones ask. */
  readonly serverPort: number
  /** Fires as soon as it is gone, before anybody else can have its private origin. */
  readonly gone: AbortSignal
  /** Asks it as nobody but the app can. Fails with its refusal, and where it says nothing. */
  control(route: string, body?: object): Promise<unknown>
  /** False when it is gone. */
  post(message: object): boolean
  /** Settles once it is gone, and its ports are free. */
  end(): Promise<void>
}

/** What a start of it depends on. */
export interface CompanionStart {
  readonly serverPort: number
  readonly settings: CompanionSettings
  /** The key to which phones seal what only this computer's server may read. */
  readonly secretKey?: string | undefined
  /** What it hears right after its tokens. */
  readonly greetings: () => readonly object[]
  readonly receive: (companion: Pick<Companion, 'post'>, message: unknown) => void
  /** Ends the start at once. */
  readonly signal: AbortSignal
}
export type StartCompanion = (start: CompanionStart) => Promise<Companion>

export class ControlRefusal extends Error {
  readonly status: number

  constructor(status: number) {
    super(`companion control ${status}`)
    this.status = status
  }
}

/** Starts companions. Settles once one serves; fails with the reason for the person, and then leaves nothing behind. */
export function createStartCompanion({
  shell: { startChild, keepPort },
  entry,
  left,
  env,
  version,
  token,
  clock = realClock,
  log,
}: {
  readonly shell: Pick<Shell, 'startChild' | 'keepPort'>
  readonly entry: string
  /** Says which one runs, for the next launch. */
  readonly left: JsonFile
  readonly env: NodeJS.ProcessEnv
  readonly version: string
  /** By it, this computer's server knows the companion. */
  readonly token: string
  readonly clock?: Clock
  readonly log: Log
}): StartCompanion {
  return async ({ serverPort, settings, secretKey, greetings, receive, signal }) => {
    signal.throwIfAborted()
    if (!existsSync(entry)) throw new Error('the companion is missing from this build')
    let port = keepPort(PORTS.control)
    if (!port && (await endLeft())) {
      signal.throwIfAborted()
      port = keepPort(PORTS.control)
    }
    if (!port) throw new Error(PORT_TAKEN)
    const origin = attempt(makePrivateOrigin)
    if (!origin) {
      port.release()
      throw new Error('the private companion origin could not be created')
    }
    const { socketPath } = origin
    const controlToken = randomBytes(32).toString('base64url')
    log(`companion fork ${entry}`)
    const child = startChild(entry, { name: COMPANION_PROCESS, env: environment(), port })
    const exit = Promise.withResolvers<void>()
    const gone = new AbortController()
    child.on('spawn', () => attempt(() => left.write({ pid: child.pid })))
    child.on('message', (message) => {
      const { type } = { ...(message as { readonly type?: unknown } | undefined) }
      if (type !== 'marlzelk:companion-hears') return receive({ post }, message)
      const tokens = { type: 'marlzelk:companion-mutation-token', token, controlToken }
      for (const first of [tokens, ...greetings()]) post(first)
    })
    child.on('exit', (code) => {
      gone.abort()
      removePrivateOrigin(origin)
      port.release()
      log(`companion exited code=${code}`)
      exit.resolve()
    })
    logLines(child, log)

    const endAtOnce = () => void end()
    signal.addEventListener('abort', endAtOnce, { once: true })
    try {
      await becomesReady()
      signal.throwIfAborted()
    } catch (error) {
      await end()
      throw error
    } finally {
      signal.removeEventListener('abort', endAtOnce)
    }
    return { pid: child.pid as number, socketPath, serverPort, gone: gone.signal, control, post, end }

    async function becomesReady() {
      for (let looks = 0; looks < LOOKS; looks += 1) {
        if (gone.signal.aborted) throw new Error('the companion could not start — check the log')
        const answers = child.listensOn(PORTS.control) && (await control('GET /state').catch(() => undefined))
        if (answers && (await originAnswers(socketPath))) return
        await wait(clock, LOOK_EVERY_MS)
      }
      throw new Error('the companion did not come up in time')
    }

    async function control(route: string, body?: object): Promise<unknown> {
      const [method, path] = route.split(' ')
      const answer = await ask(`http://127.0.0.1:${PORTS.control}${path}`, {
        // Who else has the port could show codes of its own, and phones would bring it the person's keys.
        fetch: (url, init) =>
          fetchChecked(new Request(url, init), {
            port: PORTS.control,
            allowed: () => child.listensOn(PORTS.control),
          }),
        method,
        json: body,
        headers: { 'x-marlzelk-control-token': controlToken },
        signal: gone.signal,
        wholeMs: ANSWER_MS,
        maxBytes: ANSWER_MAX_BYTES,
        clock,
      })
      if (answer.outcome === 'nothing') throw answer.error
      if (!answer.ok) throw new ControlRefusal(answer.status)
      if (answer.outcome === 'in-between') throw new Error(`companion control: ${answer.why}`)
      return answer.json
    }

    function post(message: object): boolean {
      try {
        child.post(message)
        return true
      } catch {
        return false
      }
    }

    async function end() {
      child.stop()
      await Promise.race([exit.promise, wait(clock, END_MS)])
      if (gone.signal.aborted) return
      child.stop('at-once')
      await Promise.race([exit.promise, wait(clock, END_MS)])
    }

    function environment() {
      const direct = Object.entries(directRoutes(settings)).flatMap(([route, on]) => (on ? [route] : []))
      const { name } = settings.routes.tailscale
      const given = {
        ...env,
        // It hears that from the app alone, and never from the shell in which the app was started.
        KIV_COMPANION_HOSTED_URL: undefined,
        KIV_APP_VERSION: version,
        KIV_COMPANION_ROUTES: direct.join(),
        KIV_COMPANION_TAILNET_NAME: name ?? undefined,
        KIV_COMPANION_INTERNAL_ORIGIN: socketPath,
        KIV_PHONE_SECRET_PUBLIC_KEY: secretKey && PUBLIC_KEY.test(secretKey) ? secretKey : undefined,
        KIV_PORT: String(serverPort),
        KIV_COMPANION_PORT: String(PORTS.devices),
        KIV_CONTROL_PORT: String(PORTS.control),
      }
      return Object.fromEntries(
        Object.entries(given).flatMap(([variable, value]) => (value === undefined ? [] : [[variable, value]])),
      )
    }
  }

  /** A killed app's companion ends by itself, unless it stands still. Answers whether there was one. */
  async function endLeft(): Promise<boolean> {
    const pid = leftForm(attempt(left.read))?.pid
    return pid !== undefined && (await endLeftProgram({ pid, command: COMPANION_PROCESS }))
  }

  function attempt<Result>(run: () => Result): Result | undefined {
    try {
      return run()
    } catch (error) {
      log(`companion: ${reasonOf(error)}`)
      return undefined
    }
  }
}

function logLines({ output, errors }: Child, log: Log) {
  output.on('data', (text) => log(`[companion] ${String(text).trimEnd()}`))
  errors.on('data', (text) => log(`[companion err] ${String(text).trimEnd()}`))
}
