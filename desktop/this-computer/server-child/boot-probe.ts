import * as v from 'valibot'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import { tryJson } from '../../ground/try-json.ts'

const BOOT_PROBE_FAST_INTERVAL_MS = 25
const BOOT_PROBE_FAST_WINDOW_MS = 5_000
const BOOT_PROBE_INTERVAL_MS = 500
export const SERVER_BOOT_TIMEOUT_MS = 60_000
/** A server that says it listens is at work, perhaps on old data: it gets this much longer. */
export const SERVER_LISTENING_GRACE_MS = 180_000
/** Whoever has the port can talk without end. */
const MOST_SAID = 65_536

/** What somebody on the port said of themselves; nothing when nobody answered. */
export type Health = { readonly status: number | undefined; readonly json: unknown } | undefined

const serverHealth = v.object({ app: v.literal('marlzelk'), pid: v.number(), static: v.unknown() })

export type ServerIdentityOutcome =
  | { readonly outcome: 'ready'; readonly latencyMs: number }
  | { readonly outcome: 'timeout'; readonly waitedMs: number }
  | { readonly outcome: 'foreign-owner' | 'exited' }

export interface ServerProbe {
  readonly port: number
  /** Read after each answer: a child's number is known later than its first requests. */
  pid(): number | undefined
  readonly bootTimeoutMs: number
  isExited?(): boolean
  isListening?(): boolean
  readonly listeningGraceMs?: number
  readonly listened?: Promise<void>
  readonly clock?: Clock
  readonly askHealth?: typeof askPort
}

/** Asks a port until its server answers as this very child, as somebody else, or not in time. */
export async function pollServerIdentity({
  port,
  pid,
  bootTimeoutMs,
  isExited = () => false,
  isListening = () => false,
  listeningGraceMs = 0,
  listened,
  clock = realClock,
  askHealth = askPort,
}: ServerProbe): Promise<ServerIdentityOutcome> {
  const { now } = clock
  const start = now()
  const left = () => Math.max(0, start + bootTimeoutMs + (isListening() ? listeningGraceMs : 0) - now())
  const timeout = () => ({ outcome: 'timeout', waitedMs: now() - start }) as const
  let announcement = listened

  for (;;) {
    if (isExited()) return { outcome: 'exited' }
    const budget = left()
    if (budget === 0) return timeout()

    const answer = await askHealth(port, Math.ceil(budget))
    if (answer) {
      if (left() === 0) return timeout()
      if (!isOurs(answer)) return { outcome: 'foreign-owner' }
      return { outcome: 'ready', latencyMs: now() - start }
    }

    const interval = now() - start < BOOT_PROBE_FAST_WINDOW_MS ? BOOT_PROBE_FAST_INTERVAL_MS : BOOT_PROBE_INTERVAL_MS
    const waits: Promise<unknown>[] = [wait(clock, Math.max(1, Math.min(interval, left())))]
    if (announcement) {
      waits.push(
        announcement.then(() => {
          announcement = undefined
        }),
      )
    }
    await Promise.race(waits)
  }

  function isOurs({ status, json }: NonNullable<Health>) {
    const expected = pid()
    if (status !== 200 || expected === undefined) return false
    return v.is(serverHealth, json) && json.pid === expected && Boolean(json.static)
  }
}

/** By Node.js's plain client: `fetch` would cost each launch 17 MB, and nothing else needs it that early. */
function askPort(port: number, limitMs: number): Promise<Health> {
  // Imported by its name, the module loads what is behind `fetch` after all.
  const { get } = process.getBuiltinModule('node:http')
  return new Promise((settle) => {
    const asking = get(`http://127.0.0.1:${port}/api/health`, { agent: false }, async (answer) => {
      let said = ''
      try {
        for await (const part of answer.setEncoding('utf8')) {
          said += part
          if (said.length > MOST_SAID) break
        }
      } catch {
        // What broke off is no server's word.
      }
      end({ status: answer.statusCode, json: tryJson(said) })
    }).on('error', () => end(undefined))
    const limit = setTimeout(() => {
      end(undefined)
      asking.destroy()
    }, limitMs)
    function end(health: Health) {
      clearTimeout(limit)
      settle(health)
    }
  })
}

/** What the log says of a child that didn't become the server. */
export function bootFailureMessage(
  port: number,
  identity: { outcome: ServerIdentityOutcome['outcome']; waitedMs?: number },
) {
  const seconds = Math.round((identity.waitedMs ?? 0) / 1000)
  return {
    exited: `child on port ${port} exited before answering /api/health`,
    'foreign-owner': `port ${port} answered health checks from another process`,
    ready: `child on port ${port} answered after it stopped being the current server`,
    timeout: `child on port ${port} did not answer /api/health within ${seconds}s`,
  }[identity.outcome]
}
