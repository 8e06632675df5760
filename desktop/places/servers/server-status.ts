import { type Clock, dayClock } from '../../ground/clock.ts'
import { compareVersions } from '../ssh-servers/set-up/version-order.ts'
import type { ServerCheck, ServerInstall, ServerReachCause } from './check-server.ts'
import { type PlaceReach, placeReach } from './place-reach.ts'

/** The waits between two looks at a server, in milliseconds. */
const FIRST_MS = 2_000
const LONGEST_MS = 300_000
const HEALTHY_MS = 60_000
/** A server that is away for less may only be starting again. */
const PASSING_MS = 120_000
/** Several things at once, such as waking and a window's focus, are one reason to look. */
const APART_MS = 5_000

/** A server that the person saved by hand. */
export interface SavedServer {
  readonly id: string
  readonly origin: string
  /** The address is this end of a tunnel. */
  readonly tunnelled: boolean
}

type ServerState = 'checking' | 'connected' | 'reconnecting' | 'cantReach' | 'signedOut' | 'insecure'

/** How a saved server is, for the page and the rail. */
interface SavedServerStatus {
  readonly id: string
  readonly state: ServerState
  /** When that began, as the time of day. For one that fails, when it began to. */
  readonly since: number
  readonly version: string | null
  /** It runs an older release than this app. */
  readonly behind: boolean
  readonly install: ServerInstall | null
  /** Only while it fails. */
  readonly cause?: ServerReachCause
  /** What keeps the person from using it. */
  readonly reach?: PlaceReach
}

interface Row {
  readonly server: SavedServer
  state: ServerState
  since: number
  version: string | null
  install: ServerInstall | null
  /** The looks that failed since the last one that didn't. */
  failed: number
  cause?: ServerReachCause | undefined
  looks: number
  callOff?: () => void
}

/** Looks at the saved servers from the first `sync` on: whoever never asks how they are sends nothing to any. */
export function createServerStatus({
  entries,
  check,
  appVersion,
  onChange,
  random = Math.random,
  clock = dayClock,
}: {
  readonly entries: () => readonly SavedServer[]
  readonly check: (origin: string) => Promise<ServerCheck>
  readonly appVersion: string
  /** After every look. */
  readonly onChange: () => void
  readonly random?: () => number
  readonly clock?: Clock
}) {
  const rows = new Map<string, Row>()
  let phase: 'idle' | 'looking' | 'stopped' = 'idle'
  let lastRetry = Number.NEGATIVE_INFINITY

  async function look(row: Row) {
    row.callOff?.()
    row.looks += 1
    const { looks, server } = row
    const found = await check(server.origin).catch(() => ({ kind: 'failing', cause: 'unreachable' }) as const)
    // It was forgotten, has moved, or was looked at again meanwhile.
    if (rows.get(server.id) !== row || row.looks !== looks) return
    const next = note(row, found)
    if (next !== undefined) row.callOff = clock.after(next, () => void look(row))
    onChange()
  }

  /** Answers when to look again; never by itself where only the person can help. */
  function note(row: Row, found: ServerCheck): number | undefined {
    const now = clock.now()
    if (found.kind === 'failing') {
      if (row.failed === 0) row.since = now
      row.state = now - row.since < PASSING_MS ? 'reconnecting' : 'cantReach'
      row.cause = found.cause
      row.failed += 1
      return reconnectDelay(row.failed - 1, random)
    }
    const state = found.kind === 'ok' ? 'connected' : found.reason
    if (row.state !== state) row.since = now
    Object.assign(row, { state, failed: 0, cause: undefined })
    if (found.kind === 'blocked') return undefined
    row.version = found.version
    row.install = found.install
    return HEALTHY_MS
  }

  /** Follows the saved servers. */
  function sync() {
    if (phase === 'stopped') return
    phase = 'looking'
    const wanted = new Map(entries().map((server) => [server.id, server]))
    for (const [id, { server, callOff }] of rows) {
      if (wanted.get(id)?.origin === server.origin) continue
      callOff?.()
      rows.delete(id)
    }
    for (const [id, server] of wanted) {
      if (rows.has(id)) continue
      const unknown = { version: null, install: null, failed: 0, looks: 0 }
      const row: Row = { server, state: 'checking', since: clock.now(), ...unknown }
      rows.set(id, row)
      void look(row)
    }
  }

  /** Looks at one now, however it is, and settles once that is over; without an id, at all that may have come back. */
  async function retry(id?: string): Promise<void> {
    if (id !== undefined) {
      const row = rows.get(id)
      if (row) await look(row)
      return
    }
    const now = clock.now()
    if (Math.abs(now - lastRetry) < APART_MS) return
    lastRetry = now
    for (const row of rows.values()) if (row.failed > 0) void look(row)
  }

  return {
    sync,
    retry,
    /** Something on this computer has just changed that server, such as its tunnel. */
    recheck(id: string) {
      if (phase !== 'looking') return
      const before = rows.get(id)
      sync()
      // A new one is looked at already.
      if (before && rows.get(id) === before) void look(before)
    },
    list: () => [...rows.values()].map((row) => statusOf(row, appVersion)),
    stop() {
      phase = 'stopped'
      for (const { callOff } of rows.values()) callOff?.()
      rows.clear()
    },
  }
}
export type ServerStatus = ReturnType<typeof createServerStatus>

function statusOf({ server, ...row }: Row, appVersion: string): SavedServerStatus {
  const { state, since, version, install, cause } = row
  const behind = versionBehind(version, appVersion)
  const { id, origin, tunnelled } = server
  const reach = placeReach({ origin, tunnelled, status: { state, cause, behind } })
  return { id, state, since, version, behind, install, ...(cause && { cause }), ...(reach && { reach }) }
}

/** Twice as long after each failure, and never quite the same: many apps may wait for one server. */
function reconnectDelay(failedBefore: number, random: () => number): number {
  const half = Math.min(LONGEST_MS, FIRST_MS * 2 ** failedBefore) / 2
  return Math.round(half + half * random())
}

/** What comes before a release, such as a beta, counts as that release. */
const releaseOf = (version: string | null) => /^\d+\.\d+\.\d+/.exec(version ?? '')?.[0]

/** Whether a server runs an older release than the app. One that doesn't name its release never does. */
export const versionBehind = (server: string | null, app: string): boolean =>
  compareVersions(releaseOf(server), releaseOf(app)) === -1
