import type { Clock } from '../clock.ts'
import { FULL_DISK_MS, type Store } from '../workspace/store.ts'

/** After each ask. */
const LASTS_MS = 120_000
/** A computer that gets no answer runs the bots for as long, and then stops by itself. */
const GOES_ON_MS = 90_000

/** The computer that runs the bots of this place, or ran them last. */
interface Home {
  readonly id: 'home'
  readonly holder: string
  readonly computer: string
  readonly until: number
  /** Before it took them, this place ran them. */
  readonly since?: number
  /** The automations that it runs. */
  readonly runs?: readonly string[]
  /** What it had no time for when it ran them before, by automation. It may not have heard that this is still its own. */
  readonly late?: Readonly<Record<string, number>>
  /** It fell silent: what fell due until then is its own, now or once it is back. */
  readonly silentUntil?: number | undefined
}
/** A computer may share its bots with a Cloud. Then it runs them only while it holds that Cloud's lease. */
type HomeState = 'off' | 'waiting' | 'running'

/** The person's bots work in one place at a time: a Cloud rests while a computer of theirs holds its lease. */
export function createHomeLease({
  store,
  clock,
  fellSilent,
  changed,
}: {
  readonly store: Store
  readonly clock: Clock
  /** These automations may have run elsewhere until then. */
  fellSilent(runs: readonly string[], until: number): void
  /** The bots may rest now, or go on. */
  changed(): void
}) {
  const homes = store.records<Home>('home-lease')
  const shared = store.records<{ readonly id: 'shared' }>('home-shared')
  // Whoever ran them before this server started may not hold the lease any more.
  let state: HomeState = shared.get('shared') ? 'waiting' : 'off'
  /** The computer for which this one waits, if it isn't My Cloud itself. */
  let other: string | undefined
  /** While it waits, its bots answer whoever writes to them here. */
  let isAnswering = false
  let callOff = () => {}
  let stopListening = () => {}
  const { steady = clock.now } = clock
  let heardAt = steady()
  const home = () => homes.get('home')
  const isHeld = () => (home()?.until ?? 0) > clock.now()
  /** Whoever runs them elsewhere by now didn't sleep with this computer, as its timers did. */
  const sleptOver = () => state === 'running' && steady() - heardAt >= GOES_ON_MS

  function watch() {
    callOff()
    if (isHeld()) callOff = clock.after((home()?.until ?? 0) - clock.now(), lapse)
    // It ran out while this place was down.
    else if (hasRunOut()) lapse()
  }

  /** Nobody has noted yet that its computer fell silent. */
  function hasRunOut() {
    const { until = 0, silentUntil } = home() ?? {}
    return until > 0 && !isHeld() && silentUntil === undefined
  }

  function noteSilence(silentUntil = (home()?.until ?? 0) - LASTS_MS + GOES_ON_MS) {
    homes.change('home', { silentUntil })
    fellSilent(home()?.runs ?? [], silentUntil)
  }

  function lapse() {
    if (store.fits(() => noteSilence())) changed()
    else callOff = clock.after(FULL_DISK_MS, lapse)
  }

  const lease = {
    home,
    isHeld,
    state: () => state,
    rests: () => isHeld() || state === 'waiting' || sleptOver(),
    answers: () => state === 'waiting' && isAnswering && !isHeld(),
    /** For whom this computer's answers wait, as the person knows it. */
    waitsFor: () => (state === 'waiting' && !isAnswering ? (other ?? 'My Cloud') : undefined),
    /** For whoever is about to take it or give it back: the disk may have been full as it ran out. */
    settle() {
      if (hasRunOut()) store.atOnce(() => noteSilence())
    },
    /** Of what this computer would run next, all that fell due while it ran them and before it fell silent. */
    lateAt(holder: string, next: Readonly<Record<string, number>>): Readonly<Record<string, number>> {
      const known = home()
      if (known?.holder !== holder) return {}
      const { silentUntil = 0, since = 0, late = {} } = known
      const isLate = ([id, due]: [string, number]) => due <= silentUntil && (due > since || late[id] === due)
      return Object.fromEntries(Object.entries(next).filter(isLate))
    },
    /** Answers whose it is from now on. */
    take(holder: string, computer: string, runs: readonly string[] = [], late: Home['late'] = {}): Home {
      const known = home()
      if (known && isHeld() && known.holder !== holder) return known
      const now = clock.now()
      const term =
        known && isHeld() ? { since: known.since ?? 0, late: { ...known.late, ...late } } : { since: now, late }
      const taken = homes.put({ id: 'home', holder, computer, runs, ...term, until: now + LASTS_MS })
      watch()
      changed()
      return taken
    },
    /** `isKnown`: it has said how far it is. */
    release(holder: string, { forget, isKnown }: { readonly forget: boolean; readonly isKnown: boolean }) {
      if (home()?.holder !== holder) return
      if (isHeld() && !isKnown) noteSilence(clock.now())
      if (forget) homes.remove('home')
      else homes.change('home', { until: 0 })
      watch()
      changed()
    },
    /** The desktop is there, and has this computer wait in time. One that stands still can't. */
    heard() {
      if (sleptOver()) return lease.turn('waiting')
      heardAt = steady()
      stopListening()
      if (state === 'running') stopListening = clock.after(GOES_ON_MS, () => lease.turn('waiting'))
    },
    /** What the desktop says of this computer. */
    turn(next: HomeState, { computer, answers = false }: { computer?: string; answers?: boolean } = {}) {
      other = computer
      isAnswering = answers
      if (next === 'off') shared.remove('shared')
      else if (!shared.get('shared')) shared.put({ id: 'shared' })
      state = next
      heardAt = steady()
      lease.heard()
      changed()
    },
    watch,
    rest() {
      callOff()
      stopListening()
    },
  }
  return lease
}
export type HomeLease = ReturnType<typeof createHomeLease>
