import { stepAfter } from '../../ground/backoff.ts'
import { type Clock, dayClock, isWithin } from '../../ground/clock.ts'
import { CODES_COUNT_MS } from '../cloud-account/code-allowance.ts'
import { connectionError } from './net-errors.ts'

/** After so many failures in a row. */
const PAIR_RETRY_MS = [3_000, 10_000, 30_000, 60_000, 120_000, 300_000]
/** Between any two codes for one Cloud, whatever else happens. */
export const PAIR_FLOOR_MS = 3_000
/** A page that can't connect for this long is likely blocked here: the person is told the address. */
const HINT_MS = 60_000
/** A page that was signed in anew counts as loaded once it has stood this long: some sessions don't stick for long. */
const STANDS_MS = 120_000

export type CloudLook = 'yes' | 'asleep' | 'failing' | 'no'

interface Hold {
  readonly origin: string
  readonly tries: number
  /** The code came, and its page didn't load. */
  readonly page: boolean
  /** The service's own word. */
  readonly limited: boolean
  readonly since: number
  readonly wait: number
  /** Since then a look found the Cloud down. */
  readonly down: boolean
  /** A look has ended a wait early in this run of failures. */
  readonly early: boolean
}

export type CodeWaits = ReturnType<typeof createCodeWaits>

/** Many things make the window look at a Cloud again. This is what keeps it from asking for a code each time. */
export function createCodeWaits({ now }: Pick<Clock, 'now'> = dayClock) {
  let hold: Hold | undefined
  let asked: { readonly origin: string; readonly at: number } | undefined
  let unreached: { readonly origin: string; readonly since: number; readonly named: boolean } | undefined
  /** The place whose page was refused last, and since when its next one stands. */
  let renewed: { readonly origin: string; readonly since: number | undefined } | undefined

  function holdOf(origin: string) {
    prove()
    return hold?.origin === origin ? hold : undefined
  }
  /** A page that has stood long enough did load after all. */
  function prove() {
    if (renewed?.since === undefined || isWithin(STANDS_MS, renewed.since, now())) return
    forget(renewed.origin)
    renewed = undefined
  }
  function forget(origin: string) {
    if (hold?.origin === origin) hold = undefined
    if (unreached?.origin === origin) unreached = undefined
  }

  /** The end of a wait that isn't over. One that began before the clock was set back is. */
  const endOf = (since: number, wait: number) => (isWithin(wait, since, now()) ? since + wait : 0)
  const heldUntil = (origin: string) => {
    const { since = 0, wait = 0 } = holdOf(origin) ?? {}
    return endOf(since, wait)
  }

  /** When the next code may be asked for; nothing when it may be now. */
  function until(origin: string): number | undefined {
    const floor = asked?.origin === origin ? endOf(asked.at, PAIR_FLOOR_MS) : 0
    return Math.max(floor, heldUntil(origin)) || undefined
  }

  /** A code was refused, or its page didn't load. */
  function failed(origin: string, { error, page = false }: { error?: unknown; page?: boolean } = {}) {
    const before = holdOf(origin)
    const tries = (before?.tries ?? 0) + 1
    const { status, retryAfter } = Object(error)
    const limited = status === 429
    const wanted = limited && Number.isFinite(retryAfter) ? Math.max(0, retryAfter * 1000) : 0
    const wait = Math.max(stepAfter(tries, PAIR_RETRY_MS), Math.min(wanted, CODES_COUNT_MS))
    hold = { origin, tries, page, limited, since: now(), wait, down: false, early: before?.early ?? false }
    if (renewed?.origin === origin) renewed = { origin, since: undefined }
  }

  return {
    until,
    /** Whether it is the service's own limit that is waited for. */
    limited: (origin: string): boolean => holdOf(origin)?.limited === true && heldUntil(origin) > 0,
    asking(origin: string) {
      asked = { origin, at: now() }
    },
    failed,
    /**
     * The place refused its own page as signed out. Answers whether the window may sign in there anew at once: not when
     * the page before met the same, which then counts as one that didn't load.
     */
    renews(origin: string): boolean {
      prove()
      const isAgain = renewed?.origin === origin && renewed.since !== undefined
      if (isAgain) failed(origin, { page: true })
      else renewed = { origin, since: undefined }
      return !isAgain
    },
    /** A Cloud that was down and answers again opens at once, whatever the wait; but once in a run of failures. */
    looked(origin: string, answer: CloudLook) {
      const held = holdOf(origin)
      if (!held?.page || held.limited) return
      if (answer !== 'yes') hold = { ...held, down: true }
      else if (held.down && !held.early) hold = { ...held, wait: 0, early: true }
    },
    /** The person wants it tried now. The service's own limit stands. */
    pressed() {
      if (hold && !hold.limited) hold = { ...hold, wait: 0 }
    },
    loaded(origin: string) {
      if (renewed?.origin === origin) renewed = { origin, since: now() }
      else forget(origin)
    },
    failedLoad(origin: string, code: number) {
      if (!connectionError(code)) return
      if (unreached?.origin !== origin) unreached = { origin, since: now(), named: false }
      else if (!isWithin(HINT_MS, unreached.since, now())) unreached = { ...unreached, named: true }
    },
    /** The host that this network seems to block. */
    unreachedHost: (origin: string): string | undefined =>
      unreached?.origin === origin && unreached.named ? URL.parse(origin)?.host : undefined,
    clear() {
      hold = asked = unreached = renewed = undefined
    },
  }
}
