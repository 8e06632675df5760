import { type Clock, type StartWatch, wait } from '../../ground/clock.ts'
import { createTurns } from '../../ground/turns.ts'

/** "waiting": this computer shares the bots with My Cloud, and begins no turn while it doesn't hold the lease. */
type Mode = 'off' | 'waiting' | 'running'
/** How far each automation got, in the servers' own words. */
export type Routines = Readonly<Record<string, unknown>>

interface Word {
  readonly state: Mode
  /** The computer that runs the bots instead. */
  readonly computer?: string
  /** While it waits, whoever writes to the bots here gets their answer. Nothing else begins. */
  readonly answers?: boolean
  /** From where the automations go on. */
  readonly routines?: Routines
}

/** Sooner than My Cloud goes on by itself, which is two minutes after it was last asked. */
export const LEASE_LOST_MS = 90_000
const TELL_MS = 6_000

/**
 * Whose turn it is to run the bots, as far as this computer may know: the mode, the lease, and what this computer's
 * server was told. All others only say what happened. A server that may not have heard that it must wait is told again.
 */
export function createTurn({
  tell,
  lost,
  clock,
  startWatch,
}: {
  /** Answers whether this computer's server took it. */
  readonly tell: (word: Word) => Promise<boolean>
  /** The lease may have run out while the bots run here. */
  readonly lost: () => void
  readonly clock: Clock
  readonly startWatch: StartWatch
}) {
  let mode: Mode = 'off'
  let word: Word | undefined
  /** What the server goes by; nothing while nobody knows. */
  let taken: Mode | undefined
  let isAnswering = false
  const { inTurn, idle } = createTurns()
  let said = 0
  /** Since the last ask went out that My Cloud answered with the lease. */
  let confirmed = () => Number.POSITIVE_INFINITY
  /** Since it was last sure that My Cloud runs nothing. */
  let trusted = confirmed
  let stopWatching = () => {}
  /** Since My Cloud said that another computer has the bots. */
  let othersTurn = () => Number.POSITIVE_INFINITY

  const turn = {
    mode: () => mode,
    taken: () => taken,

    /** Answers whether the server waits by now. One that waited already goes on answering if nothing is said of that. */
    wait(about: Pick<Word, 'computer' | 'answers'> = {}) {
      mode = 'waiting'
      return say({ state: 'waiting', ...about })
    },
    /** Another computer has the bots. Its name may be empty. */
    waitFor(computer: string) {
      othersTurn = startWatch()
      return turn.wait({ ...(computer && { computer }), answers: false })
    },
    /** Another computer may still have the bots, as far as anybody heard. */
    isOthers: () => othersTurn() < LEASE_LOST_MS,
    /** The lease is here. Answers whether the bots run. */
    async run(routines: Routines): Promise<boolean> {
      if (await say({ state: 'running', routines })) {
        mode = 'running'
        return true
      }
      // It may have heard it, and its answer got lost.
      if (word?.state === 'running') void turn.wait()
      return false
    },
    /** This computer has nothing to share. */
    stop() {
      mode = 'off'
      stopWatching()
      return say({ state: 'off' })
    },
    /** Says again what the server didn't take. */
    async repeat(): Promise<boolean> {
      await idle()
      return word === undefined || taken === word.state || say(word)
    },
    /**
     * Call the answer with what the server says of itself. What it was told meanwhile is newer. One that doesn't run the
     * bots any more has started anew, or was told to wait by a way home: only the lease lets them run again.
     */
    listen() {
      const before = said
      return (state: Mode, answers = false) => {
        if (said !== before) return
        taken = state
        isAnswering = answers
        if (mode === 'running' && state !== 'running') void turn.wait()
      }
    },

    /** My Cloud gave or renewed the lease, to an ask that went out so long ago. */
    confirm(since: () => number) {
      confirmed = since
      watch(since)
    },
    /** A Cloud that falls asleep runs nothing: the lease is as good as held, until it says something else. */
    rests: watch,
    /** My Cloud may run the bots by now. */
    isSilent: () => trusted() >= LEASE_LOST_MS,
    /** It may have run them since, if it didn't sleep all the time. */
    isOld: () => confirmed() >= LEASE_LOST_MS,
  }
  return turn

  function watch(since = startWatch()) {
    trusted = since
    stopWatching()
    stopWatching = clock.after(LEASE_LOST_MS - since(), () => {
      if (mode === 'running') lost()
    })
  }

  /** One word after another: the last one stands. */
  function say(next: Word): Promise<boolean> {
    const { routines, ...lasting } = next
    word = lasting
    const mine = word
    return inTurn(async () => {
      if (word !== mine) return false
      if (taken === next.state && !next.computer && !routines && (next.answers ?? isAnswering) === isAnswering)
        return true
      taken = undefined
      said += 1
      // Whatever hangs, the next word must get through: it may be that this computer has to wait.
      const took = await Promise.race([tell(next).catch(() => false), wait(clock, TELL_MS).then(() => false)])
      said += 1
      if (took) {
        taken = next.state
        isAnswering = next.answers === true
      }
      return took && word === mine
    })
  }
}
export type Turn = ReturnType<typeof createTurn>
