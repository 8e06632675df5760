import { waitOfLimit } from '../../cloud/cloud-account/code-allowance.ts'
import { isSilence } from '../../cloud/sessions/unanswered.ts'
import { type Clock, isWithin } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { sentence } from '../cloud-send/outcome.ts'
import { FAILURE_PHASES, type FailurePhase, moveFailure } from './failure.ts'
import { FROZEN_RETRY_MAX_MS, type Journal, type OneHomeJournal } from './journal.ts'
import type { KeepChoice } from './keep-choice.ts'
import type { OneHomeCloud, OneHomeNeeds } from './needs.ts'
import { copyWait } from './pauses.ts'
import { aboutPhase } from './phases.ts'
import type { Rest } from './ways-home/try.ts'

const MINUTE = 60_000
const [SOONEST_MS, LATEST_MS] = [250, 360 * MINUTE]
/** After one that stopped this computer for nothing. It doubles with each. */
const FROZEN_RETRY_MS = 60 * MINUTE
const RATE_LIMIT_MAX_MS = 15 * MINUTE
/** A check that got somewhere goes on this soon. */
const RESUME_MS = 5 * MINUTE
const QUEUE_POLL_MS = MINUTE

/** Why the last look held the move back, where only a look finds out. */
type Noted = 'waiting_quiet' | 'thaw_failed' | 'frozen_without_move' | 'local_unavailable'

/** What a look at the move goes by. */
export interface Look {
  /** The service's word, as it came. */
  readonly said: OneHomeCloud | null
  /** What of it counts for the Cloud of this move. */
  readonly cloud: OneHomeCloud | null
  /** How long the next try has still to wait. */
  readonly waits: number
}

/** How the bots come home to this computer again. What isn't there doesn't happen: the bots stay where they are. */
export interface WaysHome {
  /** The Cloud that they moved to ended. */
  ended(move: Move, look: Look): Promise<unknown>
  /** It is gone, by the service's word. `from` is the move, or what this computer's own stop says of one. */
  gone(move: Move, from: OneHomeJournal, word: 'deleted' | 'ended'): Promise<unknown>
  /** The Cloud that had ended may go on after all. */
  lives(move: Move, look: Look): Promise<unknown>
  /** Automations go on here once a backup is in place. Answers whether the look ends with it. */
  switchBack(move: Move): Promise<boolean>
  /** The app may bring them home by itself. */
  byThemselves(move: Move, look: Look): Promise<unknown>
  /** How long until it looks at that again; nothing when it doesn't. */
  nextLook?(): number | undefined
  /** The person keeps them here, and they have moved or come back already. */
  keepHere(move: Move, look: Look): Promise<unknown>
}

interface Given {
  readonly needs: OneHomeNeeds
  readonly ways: Partial<WaysHome>
  readonly journal: Journal
  readonly keep: KeepChoice
  /** With the time of day. */
  readonly clock: Clock
  readonly log: Log
  readonly t: NativeText
  /** Shows the move's line anew. */
  readonly publish: () => void
  /** The time that was waited for has come. */
  readonly onTime: () => void
}

/** The one move as its steps and guards know it: where it stands, what it waits for, and how a try ends. */
export function createMove(given: Given) {
  const { needs, journal, clock, log, publish, onTime } = given
  let stopWaiting = () => {}

  const move = {
    ...given,
    /** The app is closing: nothing is written and nothing lifted any more, and the next start goes on. */
    closed: false,
    /** The app opens again with a backup in place, which no look may touch. */
    restarting: false,
    noted: null as Noted | null,
    /** Work that keeps this computer from stopping, as its server names it. */
    heldBy: null as { readonly name: string; readonly what?: string } | null,
    /** The other computer that moves first. */
    queuedFor: null as string | null,
    /** The person is asked which bots go. */
    choosing: false,
    /** The log has said that another workspace holds the move. */
    heldOff: false,
    onceAnHour: createOnceAnHour(clock),
    /** When My Cloud last had all that is in the copy here. */
    wholeAt: Number.NEGATIVE_INFINITY,
    /** When it was last seen whether My Cloud had lost anything, in this run of the app. */
    lookedForLossAt: Number.NEGATIVE_INFINITY,
    /** My Cloud rests while its bots come home. */
    rest: undefined as Rest | undefined,

    /** The one timer: whoever asks last wins. */
    later(ms: number) {
      stopWaiting()
      if (!move.closed) stopWaiting = clock.after(Math.min(Math.max(ms, SOONEST_MS), LATEST_MS), onTime)
    },

    close() {
      move.closed = true
      stopWaiting()
    },

    /** Lets this computer go on. Answers whether it does; if not, the next look tries again before anything else. */
    async thaw(): Promise<boolean> {
      if (move.closed) return false
      try {
        await needs.local.unfreeze()
      } catch (error) {
        move.noted = 'thaw_failed'
        log(`one home: could not lift the freeze yet (${reasonOf(error)})`)
        move.later(MINUTE)
        return false
      }
      journal.change({ thaw: undefined })
      return true
    },

    /** The move stops before its switch. Written first: a server that goes on by itself must never be taken for stopped. */
    async goOnHere({ phase, thaw }: OneHomeJournal): Promise<boolean> {
      if (!aboutPhase(phase).frozen && !thaw) return true
      journal.change({ phase: 'copy', thaw: true })
      return move.thaw()
    },

    /** Only one computer at a time moves into a Cloud. Answers whether it is another's turn. */
    async isQueued(): Promise<boolean> {
      const other = await needs.lease?.take().catch((error) => {
        log(`one home: could not ask My Cloud which computer moves now (${reasonOf(error)})`)
        return null
      })
      const name = other?.name ?? null
      if (name !== null && move.queuedFor === null)
        log('one home: another computer is moving into My Cloud; this one waits for it')
      if (name !== move.queuedFor) {
        move.queuedFor = name
        publish()
      }
      if (name !== null) move.later(QUEUE_POLL_MS)
      return name !== null
    },

    endTurn: async () => needs.lease?.release().catch(() => {}),

    /** The one way in which everything before the switch fails: the person has their bots back, and it goes again later. */
    async failed(error: unknown): Promise<false> {
      const before = journal.read()
      if (move.closed || !before) return false
      const now = clock.now()
      const frozen = aboutPhase(before.phase).frozen === true
      const tries = (before.tries ?? 0) + 1
      const { progressed, gapKey, gaps } = Object(error)
      const resumes = frozen && progressed === true
      const limit = waitOfLimit(error)
      const hourly = frozen && !resumes && limit === undefined
      const frozenTries = (before.frozenTries ?? 0) + (hourly ? 1 : 0)
      const wait = resumes
        ? RESUME_MS
        : hourly
          ? Math.min(FROZEN_RETRY_MS * 2 ** (frozenTries - 1), FROZEN_RETRY_MAX_MS)
          : Math.min(Math.max(limit ?? 0, copyWait(tries)), limit === undefined ? Infinity : RATE_LIMIT_MAX_MS)
      const facts = failureFacts(error, before, now)
      log(`one home: ${before.phase} failed (${facts.error})`)
      journal.change({
        ...facts,
        phase: 'copy',
        passes: 0,
        tries,
        frozenTries: frozenTries || undefined,
        failingSince: before.failingSince ?? now,
        gapKey,
        gaps,
        retryAt: now + wait,
        hourly: hourly || undefined,
        updating: undefined,
        thaw: frozen || undefined,
      })
      // A computer that can't go on yet is looked at sooner.
      if (!frozen || (await move.thaw())) move.later(wait)
      await move.endTurn()
      return false
    },
  }
  return move
}
export type Move = ReturnType<typeof createMove>

/** What was refused is asked for again after an hour, however often somebody looks. */
function createOnceAnHour({ now }: Clock) {
  const refused = new Map<string, number>()
  return {
    may: (what: string) => !isWithin(60 * MINUTE, refused.get(what) ?? Number.NEGATIVE_INFINITY, now()),
    failed: (what: string) => void refused.set(what, now()),
  }
}

/** What the journal keeps of a failure, whichever step it was. */
export function failureFacts(error: unknown, { phase, failure }: OneHomeJournal, now: number) {
  const { message, errorKey, errorParams } = Object(error)
  // Any other key would let a server show whatever text of the app it likes.
  const isNamed = typeof errorKey === 'string' && errorKey.startsWith('serverError.')
  return {
    error: (!isSilence(error) && sentence(message)) || 'My Cloud did not answer.',
    errorKey: isNamed ? errorKey : undefined,
    errorParams: isNamed ? (errorParams ?? {}) : undefined,
    failure: moveFailure(error, { phase: failingPhase(phase), last: failure, now }),
  }
}

const failingPhase = (phase: string): FailurePhase => FAILURE_PHASES.find((one) => one === phase) ?? 'copy'
