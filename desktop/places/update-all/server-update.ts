import { type Clock, wait } from '../../ground/clock.ts'
import { type Hold, POLL_MS } from './quiet.ts'
import type { Rows, UpdateFailure } from './rows.ts'
import type { UpdateRoutes, UpdateStatus } from './update-routes.ts'

/** How long a server may be silent: a slow computer's restart, with a large database to bring up to date. */
const SILENT_MS = 900_000
/** No look takes longer. What is beyond that, this computer slept. */
const LOOK_MS = 40_000
/** Between this computer's clock and a server's. */
const CLOCKS_APART_MS = 300_000

/** What follows from the answer to "update yourself": its status, with the code where that is 409. */
const REPLIES: Readonly<Record<string, 'follow' | 'compare' | UpdateFailure['why']>> = {
  // It may be stopping for the update already.
  nothing: 'follow',
  202: 'follow',
  '409 running': 'follow',
  '409 up-to-date': 'compare',
  '409 unavailable': 'by-hand',
  429: 'too-soon',
  401: 'signed-out',
  403: 'admin-only',
}

type Run = UpdateStatus['run']
const FAILED = ['rolled-back', 'rollback-failed', 'not-changed', 'not-started']
/** How a server that answers stands: the first that holds, by the run that was asked for. */
const STANDS = [
  ['failed', (run: Run) => FAILED.includes(run?.outcome ?? '')],
  ['requested', (run: Run) => run?.outcome === 'requested'],
  ['running', (run: Run) => run?.outcome === 'running'],
  ['finished', (run: Run, isThere: boolean) => run !== undefined || isThere],
  ['untouched', () => true],
] as const

interface Needs {
  readonly routes: UpdateRoutes
  readonly hold: Hold
  readonly rows: Rows
  readonly clock: Clock
  /** From now on, the server's own updater has it in hand. */
  readonly handedOver: () => void
}

/** Has a server update itself, and follows it until the release that it named answers there. */
export async function updateServer({ id, latest }: { id: string; latest: string }, needs: Needs) {
  const { routes, rows, clock } = needs
  rows.write(id, { phase: 'updating', latest, version: undefined, turns: undefined })
  const askedAt = clock.now()
  const { status, code, told } = await routes.update()
  const then = REPLIES[status === 409 ? `409 ${code}` : (status ?? 'nothing')] ?? 'failed'
  if (then === 'compare') {
    const version = await routes.version()
    if (version === latest) return rows.done(id, version)
    return rows.fail(id, { why: 'mismatch', version: version ?? told?.current })
  }
  if (then !== 'follow')
    return rows.fail(id, { why: then, ...(then === 'by-hand' && told?.command && { command: told.command }) })

  const at = told?.run?.at
  const isThis = (run: NonNullable<Run>) =>
    at === undefined ? (run.at ?? 0) >= askedAt - CLOCKS_APART_MS : run.at === at
  return follow({ id, latest, isThis }, needs)
}

async function follow(
  { id, latest, isThis }: { id: string; latest: string; isThis: (run: NonNullable<Run>) => boolean },
  { routes, hold, rows, clock, handedOver }: Needs,
) {
  let silentMs = 0
  let wasSilent = false
  for (;;) {
    const before = clock.now()
    await wait(clock, POLL_MS)
    const { status } = await routes.status()
    if (!status) {
      handedOver()
      wasSilent = true
      rows.write(id, { phase: 'restarting' })
      const version = await routes.version()
      if (version === latest) return rows.done(id, version)
      silentMs += Math.min(clock.now() - before, LOOK_MS)
      if (silentMs >= SILENT_MS) return rows.fail(id, { why: 'not-back' })
      continue
    }

    silentMs = 0
    // What has restarted takes chats again.
    if (!wasSilent) void hold.take()
    const run = status.run && isThis(status.run) ? status.run : undefined
    const [stands] = STANDS.find(([, holds]) => holds(run, status.current === latest)) ?? []
    if (stands === 'running') handedOver()
    if (stands === 'failed') return rows.fail(id, { why: 'run', status })
    if (stands === 'untouched') return rows.fail(id, { why: 'failed' })
    // What it says of itself isn't enough.
    const version = stands === 'finished' ? await routes.version() : undefined
    if (version === latest) return rows.done(id, version)
    if (version) return rows.fail(id, { why: 'mismatch', version, status })
    rows.write(id, { phase: 'updating' })
  }
}
