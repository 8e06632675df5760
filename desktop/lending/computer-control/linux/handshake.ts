import * as v from 'valibot'
import { type Clock, realClock, wait } from '../../../ground/clock.ts'
import { HOST_BUNDLE_ID } from '../host-bundle-id.ts'
import { type AskDaemon, askDaemon } from './ask-daemon.ts'
import type { Session } from './check-driver.ts'
import type { Compositor } from './inspect-driver.ts'
import { Trouble } from './reasons.ts'
import { probeHealth } from './wayland-health.ts'

const BUDGET_MS = 10_000
const PAUSE_MS = 75

const CONTRACT = {
  contract_version: '0.9.0',
  tools_list_schema_version: '1',
  capability_version: '1',
  mcp_protocol_version: '2025-06-18',
  embedded: true,
  host_bundle_id: HOST_BUNDLE_ID,
} as const
/** What the app's bots can't do without. */
const REQUIRED_TOOLS = ['click', 'get_window_state', 'list_apps', 'type_text']

interface DaemonIdentity {
  readonly pid: number
  readonly contract_version: string
  readonly tools_list_schema_version: string
  readonly capability_version: string
  readonly mcp_protocol_version: string
}
export interface Handshake {
  readonly identity: DaemonIdentity
  readonly tools: readonly string[]
}

const answered = v.object({ ok: v.literal(true), result: v.record(v.string(), v.unknown()) })
const toolsForm = v.object({
  schema_version: v.literal('1'),
  capability_version: v.literal('1'),
  tools: v.array(v.unknown()),
})
const toolForm = v.object({ name: v.string() })

/** Proves that the process which the app started answers, and not one that took its place. */
export function validateIdentity(reply: unknown, pid: number | undefined, driverVersion: string): DaemonIdentity {
  if (!v.is(answered, reply)) throw new Trouble('daemonIdentity')
  const identity = reply.result
  const wanted = Object.entries({ driver_version: driverVersion, ...CONTRACT })
  const [field] = wanted.find(([name, value]) => identity[name] !== value) ?? []
  if (field) throw new Trouble('daemonField', { field })
  const isOwned =
    Number.isInteger(identity.pid) && Number(identity.pid) > 0 && (pid === undefined || identity.pid === pid)
  if (!isOwned) throw new Trouble('daemonPid')
  return identity as unknown as DaemonIdentity
}

export function validateTools(reply: unknown): string[] {
  if (!v.is(answered, reply) || !v.is(toolsForm, reply.result)) throw new Trouble('tools')
  const names = new Set(reply.result.tools.flatMap((tool) => (v.is(toolForm, tool) ? [tool.name] : [])))
  const missing = REQUIRED_TOOLS.filter((name) => !names.has(name))
  if (missing.length) throw new Trouble('toolsMissing', { tools: missing.join(', ') })
  return [...names].sort()
}

/** Waits until a daemon that was just started answers for all that it must be. Fails with what was wrong last. */
export async function probeDaemon({
  socketPath,
  pid,
  session,
  driverVersion,
  compositor,
  signal,
  ask = askDaemon,
  clock = realClock,
}: {
  socketPath: string
  pid: number | undefined
  session: Session
  driverVersion: string
  compositor?: Compositor | undefined
  /** Aborted once the daemon is gone, or nobody wants it any more. */
  signal?: AbortSignal
  ask?: AskDaemon
  clock?: Clock
}): Promise<Handshake> {
  const end = clock.now() + BUDGET_MS
  let last: unknown = new Trouble('daemonSilent')
  while (clock.now() < end && !signal?.aborted) {
    try {
      const identity = validateIdentity(await ask(socketPath, { method: 'metadata' }), pid, driverVersion)
      const tools = validateTools(await ask(socketPath, { method: 'list' }))
      if (session === 'wayland') await probeHealth({ socketPath, driverVersion, compositor, ask })
      return { identity, tools }
    } catch (error) {
      last = error
      await wait(clock, PAUSE_MS)
    }
  }
  throw last
}
