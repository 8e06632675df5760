import { createBackoff, jittered } from '../../ground/backoff.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { MoveStatusReport } from './move-status.ts'

const [MINUTE, HOUR] = [60_000, 3_600_000]
/** Changes come in bursts. */
const SETTLES_MS = 5_000
const GAP_MS = MINUTE
/** How often an unchanged report goes again, while something moves and while nothing does. */
const HEARTBEAT_MS = 15 * MINUTE
const STILL_HEARTBEAT_MS = 6 * HOUR
/** How long a service that takes no reports yet is left alone. */
const OFF_MS = 6 * HOUR
const STILL: ReadonlySet<MoveStatusReport['phase']> = new Set(['none', 'done', 'back'])

/** Tells the hosted service where the move stands, soon after each change. Nothing of the move waits for it. */
export function createMoveStatusSender({
  status,
  signIn,
  send,
  clock = realClock,
  random = Math.random,
  log,
}: {
  /** As it stands now. May fail. */
  readonly status: () => MoveStatusReport
  /** The one that it is told under; nothing while nobody is signed in. */
  readonly signIn: () => string | undefined
  /** Answers whether the service took it. */
  readonly send: (report: MoveStatusReport) => Promise<boolean>
  readonly clock?: Clock
  readonly random?: () => number
  readonly log: Log
}) {
  const backoff = createBackoff({ now: clock.now, random })
  let next: { readonly at: number; readonly callOff: () => void } | undefined
  let told: { readonly what: string; readonly until: number } | undefined
  let notBefore = 0
  let telling = false
  let changedMeanwhile = false
  let closed = false

  return {
    changed,
    close() {
      closed = true
      next?.callOff()
    },
  }

  function changed() {
    changedMeanwhile = telling
    const comesSoon = next !== undefined && next.at - clock.now() <= SETTLES_MS
    if (!telling && !comesSoon) lookIn(SETTLES_MS)
  }

  function lookIn(ms: number) {
    if (closed) return
    next?.callOff()
    const wait = Math.max(ms, SETTLES_MS)
    next = { at: clock.now() + wait, callOff: clock.after(wait, look) }
  }

  async function look() {
    next = undefined
    telling = true
    const wait = await tell()
    telling = false
    lookIn(changedMeanwhile ? SETTLES_MS : wait)
    changedMeanwhile = false
  }

  /** Answers how long nothing more has to be told unless something changes. */
  async function tell(): Promise<number> {
    const report = read()
    if (!report) return HEARTBEAT_MS
    const now = clock.now()
    const what = JSON.stringify(report)
    const wait = Math.max(notBefore, backoff.until(), told?.what === what ? told.until : 0) - now
    if (wait > 0) return wait

    notBefore = now + GAP_MS
    try {
      const isTaken = await send(report.status)
      backoff.ok()
      const pause = isTaken ? (STILL.has(report.status.phase) ? STILL_HEARTBEAT_MS : HEARTBEAT_MS) : OFF_MS
      const until = now + jittered(pause, random)
      if (isTaken) told = { what, until }
      else notBefore = until
      return until - clock.now()
    } catch (error) {
      log(`one home: the Admin hears where the move stands later (${reasonOf(error)})`)
      return backoff.failed(error) - clock.now()
    }
  }

  function read() {
    try {
      const mine = signIn()
      return mine === undefined ? undefined : { signIn: mine, status: status() }
    } catch (error) {
      log(`one home: the move's status could not be read (${reasonOf(error)})`)
      return undefined
    }
  }
}
