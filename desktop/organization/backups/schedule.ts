import { type Clock, dayClock } from '../../ground/clock.ts'
import { withoutMissing } from '../../ground/forms.ts'
import { createOneTimer } from '../../ground/one-timer.ts'
import { succeeds } from '../../ground/steps.ts'
import { retryDelay } from '../../this-computer/credentials/encrypted-record.ts'
import { isBusy, refusal } from './refusals.ts'
import { readSchedule, type SavedSchedule, type ScheduleFile } from './saved-schedule.ts'

const SECOND = 1_000
const HOUR = 3_600_000
const DAY = 24 * HOUR
/** Once everything is back, a backup that is overdue still leaves the person in peace for a while. */
const REST = HOUR / 4
const CONSENT = 'BACK UP THIS WORKSPACE DAILY'

const TEXTS = {
  unusable: "The saved daily backup schedule couldn't be read, so it was turned off. Turn daily backups on again.",
  locked: "The saved daily backup schedule can't be read right now. Marlzelk tries again every minute.",
  turningOff: 'Turning daily backups off.',
  notTurnedOff:
    'The saved schedule could not be cleared. Unlock your system keychain and turn daily backups off again before restarting.',
  notTurnedOn: 'Daily backups were not enabled. Unlock your system keychain and try again.',
  notAdopted: 'Daily backups could not be updated. Unlock your system keychain; they will retry in an hour.',
  away: 'Daily backups will resume when this installation and the company connection are available.',
  postponed: 'Daily backup postponed. It will retry when this installation is available.',
  failed:
    'The daily backup did not complete. Check your connection, system keychain and free disk space; it will retry in an hour.',
} as const

/** For whom backups are made now, and of which folder. */
export interface Scope {
  readonly key: string
  /** Another one after each sign-in. */
  readonly generation: number
  /** Whether an older app called the same one by this key. */
  adopts(key: string): boolean
}

export interface ScheduleState extends Partial<Omit<SavedSchedule, 'version' | 'scope'>> {
  readonly enabled: boolean
  readonly status: 'off' | 'waiting' | 'running' | 'paused' | 'error'
  readonly message?: string
}

type Held =
  /** Nobody has read it yet, or it can't be read now. */
  | { readonly at: 'unread'; readonly tries: number }
  | { readonly at: 'off' }
  | { readonly at: 'on'; readonly saved: SavedSchedule }
  /** Turned off, and the file may still be there. */
  | { readonly at: 'ending' }
  | { readonly at: 'closed' }

/**
 * Backs this computer up once a day, after the person's typed consent and a whole day later at first. Before each backup,
 * the next try is saved: neither a crash nor a restart brings it forward.
 */
export function createSchedule({
  file,
  scope,
  run,
  onState,
  clock = dayClock,
}: {
  readonly file: ScheduleFile
  /** Nothing while no backup can be made. */
  readonly scope: () => Scope | undefined
  readonly run: (signal: AbortSignal, scope: Scope) => Promise<unknown>
  readonly onState: (state: ScheduleState) => void
  readonly clock?: Clock
}) {
  const timer = createOneTimer(clock)
  let held: Held = { at: 'unread', tries: 0 }
  let view: Pick<ScheduleState, 'status' | 'message'> = { status: 'off' }
  let started: Promise<ScheduleState> | undefined
  let running: AbortController | undefined
  /** Every choice of the person's has its turn: whatever began in an earlier one changes nothing any more. */
  let turn = 0
  let isAway = false
  let restsUntil = 0

  function state(): ScheduleState {
    const { version: _, scope: __, ...times } = held.at === 'on' ? held.saved : ({} as Partial<SavedSchedule>)
    const isLocked = held.at === 'unread' && held.tries > 0
    return { enabled: held.at === 'on' || held.at === 'ending' || isLocked, ...view, ...times }
  }

  function publish(status: ScheduleState['status'], text?: keyof typeof TEXTS): ScheduleState {
    view = withoutMissing({ status, message: text && TEXTS[text] })
    onState(state())
    return state()
  }

  function nextTurn(next: Held) {
    turn += 1
    held = next
    timer.stop()
    running?.abort()
    return inTurn()
  }
  function inTurn() {
    const own = turn
    return () => own === turn
  }

  /** Looks for whom backups can be made, and notes when that ends and begins. */
  function look(): Scope | undefined {
    const found = scope()
    if (!found) isAway = true
    else if (isAway) {
      isAway = false
      restsUntil = clock.now() + REST
    }
    return found
  }
  const isSame = (one: Scope) => {
    const now = scope()
    return now?.key === one.key && now.generation === one.generation
  }
  const isOlder = ({ scope }: SavedSchedule, now: Scope) => scope !== now.key && now.adopts(scope)

  /** A clock that was set back makes no wait longer. */
  const withinDay = (saved: SavedSchedule): SavedSchedule => ({
    ...saved,
    nextBackupAt: Math.min(saved.nextBackupAt, clock.now() + DAY),
  })
  const waitFor = ({ nextBackupAt }: SavedSchedule) =>
    Math.max(nextBackupAt - clock.now(), Math.min(restsUntil - clock.now(), REST))

  function plan() {
    if (held.at !== 'on' || running) return
    held = { at: 'on', saved: withinDay(held.saved) }
    timer.set(look() ? Math.max(waitFor(held.saved), SECOND) : HOUR, wake)
  }

  async function start(): Promise<ScheduleState> {
    if (held.at !== 'unread') return state()
    const { tries } = held
    const isMine = inTurn()
    let saved = await readSchedule(file).catch(() => 'locked' as const)
    if (!isMine()) return state()
    if (saved === 'unusable') {
      const isGone = await succeeds(file.write(null))
      if (!isMine()) return state()
      if (isGone) {
        held = { at: 'off' }
        return publish('off', 'unusable')
      }
      saved = 'locked'
    }
    if (saved === 'locked') {
      held = { at: 'unread', tries: tries + 1 }
      timer.set(retryDelay(tries + 1), start)
      // Told once, not at every try.
      return tries ? state() : publish('paused', 'locked')
    }
    if (!saved) {
      held = { at: 'off' }
      return publish('off')
    }
    // Nothing goes out the moment that a keyring opens.
    if (tries) isAway = true
    held = { at: 'on', saved: withinDay(saved) }
    publish('waiting')
    await wake()
    return state()
  }

  async function wake(): Promise<unknown> {
    if (held.at !== 'on' || running) return undefined
    const found = look()
    if (!found) {
      publish('paused', 'away')
      return plan()
    }
    if (isOlder(held.saved, found)) {
      const isMine = inTurn()
      const isAdopted = await succeeds(adopt(held.saved, found))
      if (!isMine()) return undefined
      if (!isAdopted) {
        publish('error', 'notAdopted')
        return timer.set(HOUR, wake)
      }
    }
    // Somebody else is signed in, or another folder is in use.
    if (held.saved.scope !== found.key) return succeeds(turnOff())
    if (waitFor(held.saved) <= 0) return backUp(held.saved, found)
    publish('waiting')
    return plan()
  }

  async function adopt(saved: SavedSchedule, { key }: Scope) {
    const isMine = inTurn()
    const adopted = { ...saved, scope: key }
    await file.write(adopted)
    if (isMine()) held = { at: 'on', saved: adopted }
  }

  async function backUp(before: SavedSchedule, found: Scope) {
    const isMine = inTurn()
    const stop = new AbortController()
    running = stop
    const save = (times: Partial<SavedSchedule>) => {
      const saved = { ...before, lastAttemptAt, ...times }
      held = { at: 'on', saved }
      return file.write(saved)
    }
    const goOn = () => {
      stop.signal.throwIfAborted()
      if (!isSame(found)) throw refusal('busy')
    }
    const lastAttemptAt = clock.now()
    try {
      await save({ nextBackupAt: lastAttemptAt + HOUR })
      if (!isMine()) return
      goOn()
      publish('running')
      await run(stop.signal, found)
      if (!isMine()) return
      // The person may be looking at another place by now.
      if (scope()) goOn()
      stop.signal.throwIfAborted()
      const now = clock.now()
      await save({ lastBackupAt: now, nextBackupAt: now + DAY })
      if (isMine()) publish('waiting')
    } catch (error) {
      if (!isMine()) return
      // Counted from here: one that takes hours to fail would begin anew at once.
      void save({ nextBackupAt: clock.now() + HOUR }).catch(() => {})
      if (stop.signal.aborted || isBusy(error)) publish('paused', 'postponed')
      else publish('error', 'failed')
    } finally {
      running = undefined
      plan()
    }
  }

  async function turnOn(): Promise<ScheduleState> {
    if (held.at === 'ending') throw new Error('Finish turning daily backups off before enabling them again.')
    const found = look()
    if (!found) throw new Error('Connect your organization in the local desktop before enabling daily backups.')
    const saved = { version: 2, scope: found.key, nextBackupAt: clock.now() + DAY } as const
    const isMine = nextTurn({ at: 'on', saved })
    try {
      await file.write(saved)
    } catch (error) {
      if (isMine()) {
        held = { at: 'off' }
        publish('error', 'notTurnedOn')
      }
      throw error
    }
    if (!isMine()) return state()
    if (!isSame(found)) {
      await turnOff()
      throw new Error('Your organization connection changed.')
    }
    publish('waiting')
    plan()
    return state()
  }

  async function turnOff(): Promise<ScheduleState> {
    const isMine = nextTurn({ at: 'ending' })
    publish('paused', 'turningOff')
    try {
      await file.write(null)
    } catch {
      if (isMine()) publish('error', 'notTurnedOff')
      throw new Error('The saved daily backup schedule could not be cleared.')
    }
    if (!isMine()) return state()
    held = { at: 'off' }
    return publish('off')
  }

  return {
    state,
    /** Reads what is saved, once, and goes on with it. */
    start() {
      started ??= start()
      return started
    },
    /** Turns daily backups on, by the typed consent alone, or off. */
    async configure(input: unknown): Promise<ScheduleState> {
      if (held.at === 'closed') throw new Error('The desktop is shutting down.')
      const asked = JSON.stringify(Object.entries(Object(input)).sort())
      if (asked === JSON.stringify([['enabled', false]])) return turnOff()
      const consent = [
        ['confirmation', CONSENT],
        ['enabled', true],
      ]
      if (asked !== JSON.stringify(consent)) throw new Error('Confirm daily backup of this entire installation.')
      return turnOn()
    },
    /** The organization keeps no backups any more. There may be nothing to turn off. */
    async end(): Promise<void> {
      if (held.at === 'on' || held.at === 'unread') await succeeds(turnOff())
    },
    /** What decides for whom backups are made may have changed. */
    changed() {
      if (held.at !== 'on') return
      const found = look()
      // What is under way ends by itself once nobody may make it any more.
      if (!found) return plan()
      if (isOlder(held.saved, found)) return void succeeds(adopt(held.saved, found)).then(plan)
      if (held.saved.scope !== found.key) return void succeeds(turnOff())
      if (view.message === TEXTS.away) publish('waiting')
      plan()
    },
    close: () => void nextTurn({ at: 'closed' }),
  }
}
